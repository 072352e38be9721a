/*
 * Turns planned originals into one checked archive inside a build folder that the caller provides
 * and later removes. Data goes from the originals to hashed copies, from the copies to the ZIP,
 * and from the ZIP to a hash and size for the caller to publish. Access is checked again between
 * the steps, and a mismatch at any of them throws before a result is returned.
 */
import { join } from 'node:path';
import {
  acquireFileReadLease,
  assertFileIdentity,
  type FileIdentityRecord,
  inspectFileIdentity,
  runFileJob,
} from '../../../utils/files/index.ts';
import { hashQuietly } from '../entries/expected-entries.ts';
import { nameUnreadFile } from '../entries/unread-file.ts';
import { verifyZipEntriesAgainstExpected } from '../entries/verify-zip-entries.ts';
import type { ExportGuard } from '../export-guard.ts';
import type { SelectedOriginal } from './selected-evidence.ts';
import { BUILD_NAMES } from './zip-staging.ts';

export interface VerifiedZip {
  readonly builtPath: string;
  readonly builtIdentity: FileIdentityRecord;
  readonly sha256: string;
  readonly sizeBytes: number;
}

/** Reads each original once: the copy is hashed as it is made, and the archive is built from the copies. */
export async function buildSelectedZip(
  { signal, revalidate, assertCurrent }: ExportGuard,
  originals: readonly SelectedOriginal[],
  buildFolder: string,
  reportStep: (step: string) => void,
): Promise<VerifiedZip> {
  const sourceDir = join(buildFolder, BUILD_NAMES.copies);
  const builtPath = join(buildFolder, BUILD_NAMES.archive);
  const job = { signal, broadcast: false };

  reportStep('Copying selected originals');
  assertCurrent();
  const files = originals.map(({ srcPath, relativePath }) => ({
    srcPath,
    destPath: join(sourceDir, relativePath),
  }));
  const beforePublish = async () => void (await revalidate());
  const { results } = await runFileJob(
    'copyFilesAndHash',
    { files },
    {
      ...job,
      beforePublish,
      // Skips file index 0 and events that carry a phase, so the text changes only with the count
      // of files.
      onProgress({ fileIndex, fileCount, phase }) {
        if (fileIndex && !phase) reportStep(`Copying selected originals: ${fileIndex} of ${fileCount}`);
      },
    },
  ).catch((error) => {
    throw nameUnreadFile(error, (index) => `${originals[index]?.label} (${originals[index]?.caseNo})`);
  });
  if (results.length !== files.length)
    throw new Error('Selected evidence staging did not copy every requested file.');
  // Results are matched to originals by position, so the copy job must keep their order. A missing
  // result counts as a mismatch too.
  const changed = originals.find(
    ({ sha256, sizeBytes }, index) =>
      results[index]?.hash !== sha256 || results[index].sizeBytes !== sizeBytes,
  );
  if (changed) throw new Error(`${changed.label} does not match its recorded hash. Nothing was exported.`);
  await revalidate();

  reportStep('Building selected ZIP');
  await runFileJob('zipDirectory', { sourceDir, destZipPath: builtPath }, job);
  const builtIdentity = inspectFileIdentity(builtPath);
  // The lease holds no handle, so it needs no release.
  const lease = await acquireFileReadLease([builtPath]);
  // Runs after each pass over the archive: the hash just taken counts only if the file is still
  // the one inspected above.
  async function confirmUnchanged(): Promise<void> {
    await revalidate();
    lease.assertHeld();
    assertFileIdentity(builtIdentity);
  }
  const first = await hashQuietly(builtPath, signal);
  await confirmUnchanged();

  reportStep('Verifying selected ZIP');
  await verifyZipEntriesAgainstExpected(builtPath, originals, { signal, assertCurrent });
  await confirmUnchanged();
  const { hash: sha256, sizeBytes } = await hashQuietly(builtPath, signal);
  await confirmUnchanged();
  // The hashes before and after the entry check must agree, so the returned hash describes the
  // bytes that were verified.
  if (sha256 !== first.hash || sizeBytes !== first.sizeBytes) {
    throw new Error('The ZIP changed while it was verified. Nothing was saved. Try again.');
  }
  return { builtPath, builtIdentity, sha256, sizeBytes };
}
