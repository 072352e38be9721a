import { statSync } from 'node:fs';
import { type FileStamp, isSameStamp, stampOf } from './capture/file-identity.ts';

export interface SharedReads<Result> {
  read(path: string): Promise<Result>;
  /** For a file that has just been read in another way. */
  remember(path: string, stamp: FileStamp, result: Result): void;
}

const KEPT_MS = 60_000;

/** Lets one read of a large file serve the requests of the next minute, as long as the file is unchanged. */
export function shareReads<Result>(read: (path: string) => Promise<Result>): SharedReads<Result> {
  const reads = new Map<string, { readonly stamp: FileStamp; readonly result: Promise<Result> }>();

  function keep(path: string, stamp: FileStamp, result: Promise<Result>): Promise<Result> {
    const entry = { stamp, result };
    reads.set(path, entry);
    const forget = () => void (reads.get(path) === entry && reads.delete(path));
    result.then(() => setTimeout(forget, KEPT_MS).unref(), forget);
    return result;
  }

  return {
    async read(path) {
      const stamp = stampOf(statSync(path, { bigint: true }));
      const earlier = reads.get(path);
      return earlier && isSameStamp(earlier.stamp, stamp) ? earlier.result : keep(path, stamp, read(path));
    },
    remember: (path, stamp, result) => void keep(path, stamp, Promise.resolve(result)),
  };
}
