/*
 * Reads a Windows file's Authenticode signature and its product version, with one short PowerShell
 * script for each. Both hand the path over in an environment variable and share `outputOf`, which
 * limits the run and returns the trimmed output. They differ in how they fail: the signature
 * reader turns an error into a result with a telling status, while the version reader rejects.
 * Whether a publisher is the expected one isn't decided here.
 */
import { codeOf, messageOf, QelError } from '../shared/errors.ts';
import { readList, readRecord, readText } from '../shared/values/read.ts';
import { type RunProgram, runPowerShell, runProgram } from '../shell/run-program.ts';

/** A file's Authenticode signature. The certificate fields are missing when the signature could not be read. */
export interface PublisherSignature {
  /**
   * PowerShell's own word, or one set here: `UnknownError` stands for an answer without a status.
   */
  readonly status: string;
  readonly statusMessage: string;
  /**
   * For a file without a signer the script prints '' for the certificate's texts, which is not the
   * same as a missing field.
   */
  readonly subject?: string;
  readonly issuer?: string;
  readonly thumbprint?: string;
  /**
   * In UTC, in .NET's round-trip form with seven decimals and a final Z.
   */
  readonly notBefore?: string;
  readonly notAfter?: string;
  readonly enhancedKeyUsageOids?: readonly string[];
  readonly timestampThumbprint?: string;
}

/**
 * Lets a test take the Windows path on any system; left out, both are the real ones.
 */
interface Options {
  readonly platform?: NodeJS.Platform;
  readonly run?: RunProgram;
}

const TIME_LIMIT_MS = 15_000;
const OUTPUT_LIMIT_BYTES = 1024 * 1024;

/**
 * Constructs no .NET objects, so that it also runs in the constrained language mode of Windows application control.
 * Strict mode turns a missing property into a failure instead of an empty list of usages.
 */
const SIGNATURE_SCRIPT = `
$ErrorActionPreference = 'Stop'
Import-Module Microsoft.PowerShell.Security -ErrorAction Stop
Set-StrictMode -Version 2
$signature = Get-AuthenticodeSignature -LiteralPath $env:QEL_SIGNATURE_TARGET
$signer = $signature.SignerCertificate
$stamper = $signature.TimeStamperCertificate
$usages = @()
if ($signer) {
  foreach ($extension in $signer.Extensions) {
    if ($extension.Oid.Value -eq '2.5.29.37') {
      foreach ($usage in $extension.EnhancedKeyUsages) { $usages += [string]$usage.Value }
    }
  }
}
[ordered]@{
  status = [string]$signature.Status
  statusMessage = [string]$signature.StatusMessage
  subject = $(if ($signer) { $signer.Subject } else { '' })
  issuer = $(if ($signer) { $signer.Issuer } else { '' })
  thumbprint = $(if ($signer) { $signer.Thumbprint } else { '' })
  notBefore = $(if ($signer) { $signer.NotBefore.ToUniversalTime().ToString('o') } else { '' })
  notAfter = $(if ($signer) { $signer.NotAfter.ToUniversalTime().ToString('o') } else { '' })
  enhancedKeyUsageOids = $usages
  timestampThumbprint = $(if ($stamper) { $stamper.Thumbprint } else { '' })
} | ConvertTo-Json -Compress
`;

/**
 * The cast turns a missing version into '', so the script prints a blank line instead of failing.
 */
const VERSION_SCRIPT = `
$ErrorActionPreference = 'Stop'
[string](Get-Item -LiteralPath $env:QEL_VERSION_TARGET).VersionInfo.ProductVersion
`;

/**
 * Keeps only hex digits, in upper case, so that thumbprints written differently compare equal: "ab
 * cd" and "AB:CD" both become "ABCD". A text without hex digits gives ''.
 */
export const normalizeThumbprint = (value: unknown): string =>
  readText(value)
    .replace(/[^0-9a-f]/gi, '')
    .toUpperCase();

/** Never throws: a signature that can't be read has the status `VerificationError` or `UnsupportedPlatform`. */
export async function getWindowsSignature(
  filePath: string,
  { platform = process.platform, run = runProgram }: Options = {},
): Promise<PublisherSignature> {
  if (platform !== 'win32') {
    return { status: 'UnsupportedPlatform', statusMessage: 'Authenticode verification requires Windows.' };
  }
  const environment = { QEL_SIGNATURE_TARGET: filePath };
  // A failed run and an answer that can't be parsed both end in the catch, and their message
  // becomes the `statusMessage`.
  try {
    return parseSignature(
      await outputOf(run, SIGNATURE_SCRIPT, environment, 'Authenticode verification failed.'),
    );
  } catch (error) {
    return { status: 'VerificationError', statusMessage: messageOf(error) };
  }
}

/** The product version as the file states it, usually with four components. */
export async function getWindowsProductVersion(
  filePath: string,
  { platform = process.platform, run = runProgram }: Options = {},
): Promise<string> {
  if (platform !== 'win32') throw unreadable('Windows ProductVersion inspection requires Windows.');
  const environment = { QEL_VERSION_TARGET: filePath };
  const version = await outputOf(run, VERSION_SCRIPT, environment, 'ProductVersion inspection failed.');
  // The output is already trimmed, so a blank line counts as no version.
  if (!version) throw unreadable('Downloaded installer does not contain a ProductVersion.');
  return version;
}

const unreadable = (message: string, cause?: unknown) =>
  new QelError('QEL_FILE_INSPECTION_FAILED', message, { cause });

async function outputOf(
  run: RunProgram,
  script: string,
  environment: Readonly<Record<string, string>>,
  failure: string,
): Promise<string> {
  // The clock starts here, so the 15 seconds include PowerShell's own start. Each call needs a new
  // signal, because one that has timed out stays aborted.
  const needs = {
    environment,
    signal: AbortSignal.timeout(TIME_LIMIT_MS),
    maxOutputBytes: OUTPUT_LIMIT_BYTES,
  };
  // An abort's own message doesn't say what was being done, so `failure` replaces it, as it does
  // an empty message. Other errors keep their words, and the original goes along as the cause.
  const { code, output, complaint } = await runPowerShell(run, script, needs).catch((error) => {
    throw unreadable((codeOf(error) !== 'ABORT_ERR' && messageOf(error)) || failure, error);
  });
  // The exit code is checked before the output is used: whatever a failed script printed is
  // dropped, and its trimmed complaint becomes the message.
  if (code !== 0) throw unreadable(complaint.trim() || failure);
  return output.trim();
}

function parseSignature(output: string): PublisherSignature {
  try {
    // Empty output fails here too, as '' is not JSON. A usage that isn't a string is left out
    // without failing the rest: ['1.2', 3] becomes ['1.2'].
    const read = readRecord(JSON.parse(output));
    return {
      status: readText(read.status) || 'UnknownError',
      statusMessage: readText(read.statusMessage),
      subject: readText(read.subject),
      issuer: readText(read.issuer),
      thumbprint: normalizeThumbprint(read.thumbprint),
      notBefore: readText(read.notBefore),
      notAfter: readText(read.notAfter),
      enhancedKeyUsageOids: readList(read.enhancedKeyUsageOids).filter((oid) => typeof oid === 'string'),
      timestampThumbprint: normalizeThumbprint(read.timestampThumbprint),
    };
  } catch (error) {
    throw unreadable(`Invalid Authenticode result: ${messageOf(error)}`, error);
  }
}
