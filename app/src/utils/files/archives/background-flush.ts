import { fdatasync } from 'node:fs';
import { promisify } from 'node:util';

const FLUSH_EVERY_BYTES = 64 * 1024 * 1024;
const flush = promisify(fdatasync);

export interface BackgroundFlush {
  /** Counts written bytes, and starts a flush once enough have gathered. */
  add(bytes: number): void;
  /** Flushes the rest. Rejects if any flush failed. */
  finish(): Promise<void>;
  /** Waits for the flushes under way, and never rejects. Await it before closing the file. */
  settle(): Promise<unknown>;
}

/** Flushes an archive while it is written, or the last flush would take as long as the writing. */
export function createBackgroundFlush(file: number): BackgroundFlush {
  let flushing = Promise.resolve();
  let unflushedBytes = 0;
  function start(): Promise<void> {
    unflushedBytes = 0;
    flushing = flushing.then(() => flush(file));
    flushing.catch(() => {}); // Reported by `finish`.
    return flushing;
  }
  return {
    add(bytes) {
      unflushedBytes += bytes;
      if (unflushedBytes >= FLUSH_EVERY_BYTES) void start();
    },
    finish: start,
    settle: () => Promise.allSettled([flushing]),
  };
}
