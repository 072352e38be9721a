import { QelError } from '../../shared/errors.ts';
import type { VerificationProgress } from '../../shared/packages/verification.ts';
import { forEachBounded, hashWeight, splitIntoBatches } from '../../utils/bounded-work.ts';
import { runFileJob, type ZipEntry, type ZipEntryHash, type ZipReader } from '../../utils/files/index.ts';

export interface PackageVerificationOptions {
  readonly password?: string | undefined;
  /** Its exceptions are ignored. The last report has `completed` equal to `total`. */
  readonly onProgress?: ((progress: VerificationProgress) => void) | undefined;
  readonly signal?: AbortSignal | undefined;
}

const BYTE_PROGRESS_INTERVAL_MS = 250;

/**
 * Hashes the entries in workers, side by side, and returns the outcomes by name. An encrypted entry that fails ends the
 * whole pass. `total` is the number of declarations: those without an entry here count as completed.
 */
export async function hashPackageEntries(
  reader: ZipReader,
  entries: ReadonlySet<ZipEntry>,
  total: number,
  { password, onProgress, signal }: PackageVerificationOptions,
) {
  const batches = splitIntoBatches(entries, ({ uncompSize }) => uncompSize);
  const totalBytes = batches.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
  const outcomes = new Map<string, ZipEntryHash>();
  let bytesProcessed = 0;
  let lastReport = 0;

  function report(): void {
    lastReport = performance.now();
    try {
      onProgress?.({ completed: total - entries.size + outcomes.size, total, bytesProcessed, totalBytes });
    } catch {
      // A failed progress report must not make a sound package look damaged.
    }
  }

  async function hashBatch({ files }: { readonly files: readonly ZipEntry[] }): Promise<void> {
    const batch = new Map(files.map((file) => [file.name, file]));
    let counted = 0;
    function countUpTo(bytes: number): void {
      bytesProcessed += bytes - counted;
      counted = bytes;
    }
    const { hashes } = await runFileJob(
      'hashZipEntries',
      { reader: { ...reader, entries: batch }, password },
      {
        signal,
        broadcast: false,
        onProgress({ transferred }) {
          if (typeof transferred === 'number') countUpTo(transferred);
          if (performance.now() - lastReport >= BYTE_PROGRESS_INTERVAL_MS) report();
        },
      },
    );
    for (const outcome of hashes) {
      const { name, error } = outcome;
      if (error && batch.get(name)?.encrypted) throw new QelError(error.code, error.message);
      outcomes.set(name, outcome);
    }
    countUpTo(hashes.reduce((sum, { bytesRead }) => sum + bytesRead, 0));
    report();
  }

  report();
  await forEachBounded(batches, hashBatch, { weight: hashWeight });
  return { outcomes, totalBytes, bytesProcessed };
}
