import { setImmediate as nextTurn } from 'node:timers/promises';
import { QelError } from '../../shared/errors.ts';
import { type FileIdentities, type FileIdentityRecord, identitiesOfNow } from './capture/file-identity.ts';
import { assertPresentFile } from './capture/hash-opened.ts';
import { targetPathKey } from './paths.ts';

const MAX_FILES = 100_000;
const CHUNK = 64;

/** Detects that files have changed since it was acquired. It is not a lock: other programs can still write. */
export interface FileReadLease {
  /** Throws if this file, or without a path any of the files, has changed. */
  assertHeld(path?: string): void;
  release(): void;
}

interface LeaseOptions {
  readonly signal?: AbortSignal;
  readonly allowHardLinks?: boolean;
  /** For files whose bytes are compared as well: a cloud folder moves this time when it downloads a file. */
  readonly allowNewChangeTime?: boolean;
}

export async function acquireFileReadLease(
  paths: readonly string[],
  { signal, allowHardLinks = false, allowNewChangeTime = false }: LeaseOptions = {},
): Promise<FileReadLease> {
  if (!paths.length || paths.length > MAX_FILES) throw invalid();
  const records = new Map<string, FileIdentityRecord>();
  for (let start = 0; start < paths.length; start += CHUNK) {
    if (start > 0) await nextTurn();
    assertNotCanceled(signal);
    const now = identitiesOfNow();
    for (const path of paths.slice(start, start + CHUNK)) {
      const record = orRefuse(invalid, () => {
        const found = now.inspect(path, { allowHardLinks });
        assertPresentFile(found);
        return found;
      });
      records.set(targetPathKey(path), record);
    }
  }
  if (records.size < paths.length) throw invalid(); // One file was named twice.

  let isReleased = false;
  return {
    assertHeld(path) {
      assertNotCanceled(signal);
      if (isReleased) throw lost();
      const record = path === undefined ? null : records.get(targetPathKey(path));
      if (record === undefined) throw invalid();
      const now = identitiesOfNow();
      orRefuse(lost, () => {
        for (const each of record ? [record] : records.values()) {
          now.assert(allowNewChangeTime ? withChangeTimeOf(now, each) : each);
        }
      });
    },
    release() {
      isReleased = true;
    },
  };
}

function withChangeTimeOf(now: FileIdentities, record: FileIdentityRecord): FileIdentityRecord {
  const { identity, stamp, allowHardLinks } = record;
  const found = now.inspect(identity.targetPath, { allowHardLinks }).stamp;
  return { ...record, stamp: stamp && found && { ...stamp, ctimeNs: found.ctimeNs } };
}

const invalid = (cause?: unknown) =>
  new QelError('FILE_READ_LEASE_INVALID', 'The selected files could not be safely checked.', { cause });

const lost = (cause?: unknown) =>
  new QelError(
    'FILE_READ_LEASE_LOST',
    'A selected file changed or moved during the operation. Retry the operation.',
    { cause },
  );

function assertNotCanceled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new QelError('FILE_READ_LEASE_CANCELED', 'The file operation was canceled.');
}

/** The original error may name private paths, so it becomes the hidden cause. */
function orRefuse<Result>(refusal: (cause: unknown) => QelError, check: () => Result): Result {
  try {
    return check();
  } catch (error) {
    throw refusal(error);
  }
}
