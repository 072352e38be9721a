import { setImmediate as nextTurn } from 'node:timers/promises';

/** How many items a long loop handles before it lets the host answer other requests. */
export const INVENTORY_CHUNK = 128;
const HASH_CONCURRENCY = 4;
const LARGE_HASH_BYTES = 64 * 1024 * 1024;

/** A large file is hashed alone: parallel reads of large files on one drive are slower than one after another. */
export const hashWeight = ({ sizeBytes }: { readonly sizeBytes: number }): number =>
  sizeBytes >= LARGE_HASH_BYTES ? HASH_CONCURRENCY : 1;

/** Starts the tasks in order, within a budget. After a failure it starts no more, and throws once the running ones have ended. */
export async function forEachBounded<Item>(
  items: readonly Item[],
  task: (item: Item, index: number) => unknown,
  {
    concurrency = HASH_CONCURRENCY,
    weight = () => 1,
  }: { readonly concurrency?: number; readonly weight?: (item: Item) => number } = {},
): Promise<void> {
  const running = new Set<Promise<unknown>>();
  const failures: unknown[] = [];
  let unitsInUse = 0;
  for (const [index, item] of items.entries()) {
    const units = Math.min(concurrency, Math.max(1, weight(item)));
    while (unitsInUse + units > concurrency) await Promise.race(running);
    if (failures.length) break;
    unitsInUse += units;
    const started: Promise<unknown> = Promise.resolve()
      .then(() => task(item, index))
      .catch((error) => failures.push(error))
      .then(() => {
        unitsInUse -= units;
        running.delete(started);
      });
    running.add(started);
  }
  await Promise.all(running);
  if (failures.length) throw failures[0];
}

export async function checkEachInChunks<Item>(
  items: readonly Item[],
  check: (item: Item, index: number) => unknown,
): Promise<void> {
  for (const [index, item] of items.entries()) {
    if (index && index % INVENTORY_CHUNK === 0) await nextTurn();
    check(item, index);
  }
}

/** Small files share a job, which costs more than reading one of them. */
const BATCH_FILES = 64;
const BATCH_BYTES = 16 * 1024 * 1024;

/** Groups files, in their order, into the jobs that `forEachBounded` runs side by side under `hashWeight`. */
export function splitIntoBatches<File>(files: Iterable<File>, sizeOf: (file: File) => number) {
  const batches: { readonly files: File[]; sizeBytes: number }[] = [];
  for (const file of files) {
    let batch = batches.at(-1);
    if (!batch || batch.files.length === BATCH_FILES || batch.sizeBytes + sizeOf(file) > BATCH_BYTES) {
      batch = { files: [], sizeBytes: 0 };
      batches.push(batch);
    }
    batch.files.push(file);
    batch.sizeBytes += sizeOf(file);
  }
  return batches;
}
