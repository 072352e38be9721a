/*
 * Hashes the entries of a ZIP one after another and reports a result for each. `hashZipEntries`
 * hands each entry to `digestZipEntry`, which picks the reader for plain or encrypted data. A
 * progress callback feeds the tracker and watches for cancellation, which reaches the reader
 * through an abort signal shared by the whole run.
 */
import { codeOf, messageOf } from '../../../shared/errors.ts';
import type { ZipEntryHash } from '../jobs/job-types.ts';
import type { JobWork } from '../jobs/worker-job.ts';
import { decryptWinZipAesStoreEntry } from './winzip-aes.ts';
import {
  consumeZipEntry,
  type EntryReadOptions,
  getLocalEntryDataInfo,
  type ZipEntry,
  type ZipEntryDigest,
  type ZipReader,
} from './zip-reader.ts';

/** Reads one of the reader's entries, encrypted or not. */
export async function digestZipEntry(
  reader: ZipReader,
  entry: ZipEntry,
  { password = '', ...options }: EntryReadOptions & { readonly password?: string | undefined },
): Promise<ZipEntryDigest> {
  if (!entry.encrypted) return (await consumeZipEntry(reader, entry.name, options)) as ZipEntryDigest;
  // Decryption works on the descriptor itself, so it has to be told where the entry's data begins.
  return decryptWinZipAesStoreEntry({
    ...options,
    fd: reader.fd,
    dataOffset: getLocalEntryDataInfo(reader, entry).dataOffset,
    compressedSize: entry.compSize,
    uncompressedSize: entry.uncompSize,
    password,
  });
}

/** An entry that can't be read is a result, so that the entries after it are still checked. */
export const hashZipEntries: JobWork<'hashZipEntries'> = async ({ reader, password }, job) => {
  const entries = [...reader.entries.values()];
  const tracker = job.trackProgress(entries.reduce((sum, { uncompSize }) => sum + uncompSize, 0));
  const cancellation = new AbortController();
  const hashes: ZipEntryHash[] = [];
  for (const entry of entries) {
    const started = performance.now();
    let bytesRead = 0;
    const onBytes: EntryReadOptions['onBytes'] = ({ bytesProcessed }) => {
      // `bytesProcessed` is a running total for the entry, while the tracker takes increments:
      // reports of 100 and 250 add 100 and 150.
      tracker.add(bytesProcessed - bytesRead);
      bytesRead = bytesProcessed;
      try {
        job.throwIfCancelled();
      } catch (error) {
        cancellation.abort(error); // The reader ignores what its progress listener throws.
      }
    };
    const outcome = await digestZipEntry(reader, entry, {
      password,
      onBytes,
      signal: cancellation.signal,
    }).then(
      ({ hash }) => ({ hash, error: null }),
      (error) => ({ hash: null, error: { code: codeOf(error), message: messageOf(error) } }),
    );
    // An aborted read arrives as an ordinary error outcome. Checking again here ends the job
    // instead of recording the cancellation as an unreadable entry.
    job.throwIfCancelled();
    hashes.push({ ...outcome, name: entry.name, bytesRead, elapsedMs: performance.now() - started });
  }
  return { hashes };
};
