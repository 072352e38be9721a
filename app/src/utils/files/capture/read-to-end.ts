import { createHash } from 'node:crypto';
import { fdatasync, read, readSync, write, writeSync } from 'node:fs';
import { promisify } from 'node:util';
import { QelError } from '../../../shared/errors.ts';
import { allEnded } from '../../flow.ts';

const CHUNK_BYTES = 1024 * 1024;
/** A copy is flushed after this many bytes. */
const UNFLUSHED_BYTES = 64 * CHUNK_BYTES;

/** Cancellation and progress for a read. */
export interface ReadWatch {
  throwIfCancelled(): void;
  onChunk?(bytes: number): void;
  /** Receives what is hashed, before it is. The memory is reused once the returned promise has resolved. */
  onBytes?(chunk: Uint8Array): Promise<void> | undefined;
}

/** Both return the number of bytes moved. */
interface Transfer {
  read(file: number, into: Uint8Array): number | Promise<number>;
  write(file: number, chunk: Uint8Array): number | Promise<number>;
}

const readAsync = promisify(read);
const writeAsync = promisify(write);
const flushAsync = promisify(fdatasync);

const syncTransfer: Transfer = {
  read: (file, into) => readSync(file, into),
  write: (file, chunk) => writeSync(file, chunk),
};
const asyncTransfer: Transfer = {
  read: async (file, into) => (await readAsync(file, into, 0, into.length, null)).bytesRead,
  write: async (file, chunk) => (await writeAsync(file, chunk)).bytesWritten,
};

/** Reads an open file to its end and returns its SHA-256; with a second open file, copies it there too. */
export async function hashToEnd(
  file: number,
  expectedBytes: number,
  watch: ReadWatch,
  copy?: number,
): Promise<{ readonly hash: string; readonly sizeBytes: number }> {
  const hash = createHash('sha256');
  const sizeBytes = await readToEnd(file, expectedBytes, watch, copy, (chunk) => {
    const handled = watch.onBytes?.(chunk);
    hash.update(chunk);
    return handled;
  });
  return { hash: hash.digest('hex'), sizeBytes };
}

/**
 * Reads an open file to its end and returns its size. While `inspect` handles a chunk, the thread pool writes that
 * chunk and reads the next. Small files use synchronous calls, which are faster for them.
 */
export async function readToEnd(
  file: number,
  expectedBytes: number,
  watch: ReadWatch,
  copy?: number,
  inspect: (chunk: Uint8Array) => unknown = () => {},
): Promise<number> {
  const transfer = expectedBytes < CHUNK_BYTES ? syncTransfer : asyncTransfer;
  // The extra byte detects a file that has grown.
  const length = Math.min(expectedBytes + 1, CHUNK_BYTES);
  let current = Buffer.allocUnsafe(length);
  let next = Buffer.allocUnsafe(length);
  let sizeBytes = 0;
  let flushing: Promise<void> | undefined;
  let moving: readonly unknown[] = [];
  try {
    let bytes = await transfer.read(file, current);
    while (bytes > 0) {
      watch.throwIfCancelled();
      const chunk = current.subarray(0, bytes);
      const reading = transfer.read(file, next);
      const writing = copy === undefined ? undefined : writeAll(transfer, copy, chunk);
      moving = [reading, writing];
      const inspecting = inspect(chunk);
      [bytes] = await allEnded([reading, writing, inspecting]);
      sizeBytes += chunk.length;
      watch.onChunk?.(chunk.length);
      [current, next] = [next, current];
      if (copy !== undefined && sizeBytes % UNFLUSHED_BYTES === 0) {
        // Flush during the copy, or the final flush would take as long as the copy itself.
        await flushing;
        flushing = flushAsync(copy);
        flushing.catch(() => {}); // Reported by the next `await flushing`.
      }
    }
    await flushing;
    return sizeBytes;
  } finally {
    // If `inspect` has thrown, the caller must not close the file during the next read.
    await Promise.allSettled([flushing, ...moving]);
  }
}

async function writeAll(transfer: Transfer, file: number, chunk: Uint8Array): Promise<void> {
  for (let done = 0; done < chunk.length; ) {
    const written = await transfer.write(file, chunk.subarray(done));
    if (!written) throw new QelError('EIO', 'The captured bytes could not be written.');
    done += written;
  }
}
