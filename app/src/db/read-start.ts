import { closeSync, openSync, readSync } from 'node:fs';

/** The first bytes of a file, or all of a shorter one. */
export function readStart(path: string, length: number): Buffer {
  const start = Buffer.alloc(length);
  const file = openSync(path, 'r');
  try {
    return start.subarray(0, readSync(file, start));
  } finally {
    closeSync(file);
  }
}
