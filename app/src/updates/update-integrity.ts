/*
 * Decides whether a downloaded installer may be used. The file is measured and hashed against the
 * release's metadata, then its publisher signature and stated product version are judged, and
 * finally it is measured and hashed once more. The first check that fails throws, so a returned
 * result means that each of them passed. The update service runs this after a download and again
 * before a launch, and keeps the result in its record for that second run.
 */
import { createHash } from 'node:crypto';
import { createReadStream, promises } from 'node:fs';
import {
  getWindowsProductVersion,
  getWindowsSignature,
  type PublisherSignature,
} from '../security/windows-authenticode.ts';
import { APP_PRODUCT_NAME } from '../shared/app-meta.ts';
import { type Checksum, normalizeRequiredChecksum } from './checksum.ts';
import { updateRefused } from './refusal.ts';
import {
  type SigningPolicy,
  UPDATE_SIGNING_POLICY,
  validateWindowsPublisherSignature,
} from './update-signing-policy.ts';
import { assertInstallerProductVersion } from './update-version.ts';

/** What the release says that the installer is. */
export interface ExpectedInstaller {
  readonly filePath: string;
  readonly rawChecksum: string | null;
  /** 0 skips the size check. */
  readonly expectedSize: number;
  /**
   * Null ends in a refusal, because no product version can equal it.
   */
  readonly expectedVersion: string | null;
  readonly currentVersion: string;
  /**
   * Anything but `win32` is refused, though only after the checksum has matched.
   */
  readonly platform: NodeJS.Platform;
}

/** How the signature and the product version are read, and whose signature is trusted. */
export interface PublisherChecks {
  readonly signingPolicy: SigningPolicy;
  getWindowsSignature(filePath: string): Promise<PublisherSignature>;
  getWindowsProductVersion(filePath: string): Promise<string>;
}

export interface InstallerIntegrity {
  readonly size: number;
  readonly checksumAlgorithm: Checksum['algorithm'];
  readonly checksum: string;
  readonly signerThumbprint: string;
  readonly signerSubject: string | null;
  readonly signingPolicyVersion: number;
  readonly productVersion: string;
}

const SYSTEM_CHECKS: PublisherChecks = {
  signingPolicy: UPDATE_SIGNING_POLICY,
  getWindowsSignature,
  getWindowsProductVersion,
};

/** Checks size, checksum, publisher and version, and throws the first refusal. Changes nothing on disk. */
export async function verifyDownloadedInstallerIntegrity(
  { filePath, rawChecksum, expectedSize, expectedVersion, currentVersion, platform }: ExpectedInstaller,
  checks: PublisherChecks = SYSTEM_CHECKS,
): Promise<InstallerIntegrity> {
  const { algorithm, digest } = normalizeRequiredChecksum(rawChecksum);
  // A size of 0 stands for an empty file as well as for a missing one, a folder or a link.
  const size = await regularFileSize(filePath);
  if (!size) throw updateRefused('Downloaded installer is empty or unavailable.');
  // Comparing sizes first spares hashing a file that was cut short.
  if (expectedSize > 0 && size !== expectedSize) {
    throw updateRefused('Downloaded installer size did not match the published release metadata.');
  }
  // A read error here rejects with the stream's own error, while the second hashing below turns it
  // into a refusal.
  if ((await hashFile(filePath, algorithm)) !== digest) {
    throw updateRefused('Downloaded installer failed checksum verification.');
  }
  if (platform !== 'win32') {
    throw updateRefused(`${APP_PRODUCT_NAME} automatic installer launch is supported only on Windows.`);
  }

  // The publisher comes before the version, since a version is only a claim until its signer is
  // accepted.
  const signer = validateWindowsPublisherSignature(
    await checks.getWindowsSignature(filePath),
    checks.signingPolicy,
  );
  const stated = await checks.getWindowsProductVersion(filePath);
  const productVersion = assertInstallerProductVersion(stated, expectedVersion, currentVersion);

  // The two readers opened the file by name, so it may have been swapped since it was hashed.
  const isUnchanged =
    (await regularFileSize(filePath)) === size &&
    (await hashFile(filePath, algorithm).catch(() => null)) === digest;
  // A file that has vanished measures 0 and an unreadable one hashes to null, so both are refused
  // here too.
  if (!isUnchanged) throw updateRefused('Downloaded installer changed during verification.');
  return {
    size,
    checksumAlgorithm: algorithm,
    checksum: digest,
    signerThumbprint: signer.thumbprint,
    signerSubject: signer.subject,
    signingPolicyVersion: checks.signingPolicy.version,
    productVersion,
  };
}

/** Returns 0 for a missing file, a folder or a link. */
async function regularFileSize(filePath: string): Promise<number> {
  // `lstat` does not follow a link, so a link is never taken for the regular file it points to.
  const stats = await promises.lstat(filePath).catch(() => null);
  return stats?.isFile() ? stats.size : 0;
}

async function hashFile(filePath: string, algorithm: Checksum['algorithm']): Promise<string> {
  const hash = createHash(algorithm);
  // Reading in pieces of at most 1 MiB keeps a large installer from being held in memory whole.
  for await (const chunk of createReadStream(filePath, { highWaterMark: 1024 * 1024 })) hash.update(chunk);
  return hash.digest('hex');
}
