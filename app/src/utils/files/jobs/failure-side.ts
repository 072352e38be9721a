import { lstatSync } from 'node:fs';
import { resolve } from 'node:path';
import { isSamePath } from '../capture/candidates.ts';
import type { CaptureDescriptor } from '../capture/captures.ts';
import { flagsOf, markFailure } from '../failure-flags.ts';
import { isDescendantPath } from '../paths.ts';

interface CopyEnds {
  readonly destPath: string;
  readonly srcPath?: string;
  /** The file's position in its job. */
  readonly index?: number;
}

/**
 * Marks a file-system error with the side of the copy that failed. Windows reports `ENOENT` both for a missing source
 * and for a destination that it can't create.
 */
export function recordFailureSide(thrown: unknown, { destPath, srcPath, index }: CopyEnds): unknown {
  const named = pathsOf(thrown);
  if (!named || flagsOf(thrown).side) return thrown;
  const [source, destination] = [srcPath && resolve(srcPath), resolve(destPath)];
  if (source && (concerns(named, source, destination) || isFailedRead(thrown) || !isRegularFile(source))) {
    return markFailure(thrown, { side: 'source', ...(index !== undefined && { sourceIndex: index }) });
  }
  if (!named.length) return thrown;
  return markFailure(thrown, { side: 'destination', destPathLength: destination.length });
}

/** Runs a step that only concerns the destination, such as creating its folder. */
export function atDestination<Result>(destPath: string, step: () => Result): Result {
  try {
    return step();
  } catch (error) {
    throw recordFailureSide(error, { destPath });
  }
}

/** Runs a step that reads the source or writes the destination, and marks its error with the side. */
export function atEitherEnd<Result>(ends: CopyEnds, step: () => Result): Result {
  try {
    return step();
  } catch (error) {
    throw recordFailureSide(error, ends);
  }
}

/** Marks the error of a publication with the side, by the file that it names. */
export function recordPublicationSide(thrown: unknown, captures: readonly CaptureDescriptor[]): unknown {
  const named = pathsOf(thrown);
  if (!named?.length || flagsOf(thrown).side) return thrown;
  if (captures.some(({ srcPath, destPath }) => concerns(named, srcPath, destPath))) {
    return markFailure(thrown, { side: 'source' });
  }
  const failed = captures.find(({ candidatePath, destPath }) =>
    named.some((path) => covers(path, destPath) || path.startsWith(candidatePath)),
  );
  return failed
    ? markFailure(thrown, { side: 'destination', destPathLength: failed.destPath.length })
    : thrown;
}

/** Whether one of the paths is `file` or a parent of it, but not of `otherFile`. */
const concerns = (paths: readonly string[], file: string, otherFile: string): boolean =>
  paths.some((path) => covers(path, file) && !covers(path, otherFile));

const covers = (path: string, file: string): boolean =>
  isSamePath(path, file) || isDescendantPath(path, file);

/** The paths that a failed system call named, or null for any other failure. */
function pathsOf(thrown: unknown): readonly string[] | null {
  if (!(thrown instanceof Error) || !('syscall' in thrown)) return null;
  const { path, dest } = thrown as NodeJS.ErrnoException & { readonly dest?: string };
  return [path, dest].flatMap((one) => (one ? [resolve(one)] : []));
}

/** A damaged disk fails while an open file is read, and that error names no path. */
const isFailedRead = (thrown: unknown): boolean => (thrown as NodeJS.ErrnoException).syscall === 'read';

function isRegularFile(path: string): boolean {
  try {
    return lstatSync(path).isFile();
  } catch {
    return false;
  }
}
