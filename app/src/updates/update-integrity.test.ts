/*
 * Checks the verifier of downloaded installers with a small text file and made-up Windows answers.
 * The helper starts from a combination that passes, and each case changes as little as it needs
 * to. The accepted cases show which differences are tolerated; the refused ones name the message,
 * so a case can't pass because some other check failed.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { IDENTITY_OID, INSTALLER, INSTALLER_SHA256, SIGNATURE, trustedPublisher } from './test-releases.ts';
import {
  type ExpectedInstaller,
  type PublisherChecks,
  verifyDownloadedInstallerIntegrity,
} from './update-integrity.ts';
import { ARTIFACT_PUBLIC_TRUST_OID, CODE_SIGNING_OID } from './update-signing-policy.ts';

type Change = Partial<ExpectedInstaller & PublisherChecks>;

function verify(change: Change) {
  // A new folder for each call, because one case overwrites the file.
  const filePath = join(mkdtempSync(join(tmpdir(), 'installer-')), 'Setup.exe');
  writeFileSync(filePath, INSTALLER);
  const expected: ExpectedInstaller = {
    filePath,
    rawChecksum: INSTALLER_SHA256,
    expectedSize: INSTALLER.length,
    expectedVersion: '2.0.0',
    currentVersion: '1.0.0',
    platform: 'win32',
  };
  // One change object is spread over both arguments, so a case can alter the expectations, the
  // publisher checks or both.
  return verifyDownloadedInstallerIntegrity({ ...expected, ...change }, { ...trustedPublisher(), ...change });
}

const signed = (change: object): Change => ({
  getWindowsSignature: async () => ({ ...SIGNATURE, ...change }),
});
const trusting = (trustedThumbprints: string[], trustedArtifactIdentityOids: string[]): Change => ({
  signingPolicy: { version: 2, trustedThumbprints, trustedArtifactIdentityOids },
});

test('a genuine installer is accepted', async () => {
  const sha512 = createHash('sha512').update(INSTALLER).digest('hex');
  // Size 0 stands for no published size. The suffix "-beta.3" is tolerated beside a ProductVersion
  // of 2.0.0.0. The thumbprint with colons and small letters equals the signature's forty A's and
  // suffices without any usage identifiers.
  const changes: Change[] = [
    { expectedSize: 0, expectedVersion: '2.0.0-beta.3' },
    { rawChecksum: `SHA-512: ${sha512.toUpperCase()}` },
    { ...trusting(['aa:'.repeat(20)], []), ...signed({ enhancedKeyUsageOids: [] }) },
  ];
  for (const change of changes) assert.equal((await verify(change)).productVersion, '2.0.0');
});

test('an installer that differs in any respect is refused', async () => {
  async function swapWhileReading(path: string): Promise<string> {
    // Capitals keep the length at 12 bytes, so comparing sizes wouldn't notice the swap; the
    // content has to be checked again after the version is read.
    writeFileSync(path, INSTALLER.toUpperCase());
    return '2.0.0';
  }
  // Some values are well formed on purpose. Forty B's make the policy count as configured, so that
  // case gets as far as the trust check, and the identity with a 5 added shows that a matching
  // beginning isn't enough. The SHA-256 digest labelled sha512 fails on its length.
  const rows: [Change, RegExp][] = [
    [{ rawChecksum: ' ' }, /checksum is required/],
    [{ rawChecksum: `sha512:${INSTALLER_SHA256}` }, /must be a valid SHA-256/],
    [{ filePath: tmpdir() }, /empty or unavailable/],
    [{ expectedSize: 1 }, /size did not match/],
    [{ rawChecksum: '0'.repeat(64) }, /failed checksum verification/],
    [{ platform: 'linux' }, /only on Windows/],
    [trusting(['AA'], [ARTIFACT_PUBLIC_TRUST_OID]), /policy is not configured/],
    [signed({ status: 'HashMismatch' }), /not have a valid Authenticode signature/],
    [signed({ thumbprint: '' }), /not trusted/],
    [signed({ enhancedKeyUsageOids: [CODE_SIGNING_OID, IDENTITY_OID] }), /not trusted/],
    [signed({ enhancedKeyUsageOids: [ARTIFACT_PUBLIC_TRUST_OID, IDENTITY_OID] }), /not trusted/],
    [trusting(['B'.repeat(40)], [`${IDENTITY_OID}5`]), /not trusted/],
    [{ expectedVersion: '2.0.1' }, /ProductVersion did not match/],
    [{ currentVersion: '2.0.0' }, /Release 2.0.0 is not newer than installed version 2.0.0/],
    [{ getWindowsProductVersion: swapWhileReading }, /changed during verification/],
  ];
  for (const [change, refusal] of rows) await assert.rejects(verify(change), refusal);
});
