import { readFileSync } from 'node:fs';
import { readRecord } from '../../shared/values/read.ts';
import {
  assertFileJobAuthority,
  type RetryOptions,
  revalidateFileJobAuthority,
} from '../../utils/files/index.ts';
import { type MapErrorCode, offlineMapError } from '../offline-map-error.ts';
import { assertPlainPath } from '../plain-path.ts';

const MAX_RECORD_BYTES = 4096;

/** Reads a small JSON file of the store. Returns null if it is missing, and throws the given error for anything else. */
export function readStoreRecord(
  file: string,
  code: MapErrorCode,
  detail: string,
): Readonly<Record<string, unknown>> | null {
  const stats = assertPlainPath(file);
  if (!stats) return null;
  if (!stats.isFile() || stats.size > MAX_RECORD_BYTES) throw offlineMapError(code, { detail });
  const text = readFileSync(file, 'utf8');
  try {
    return readRecord(JSON.parse(text));
  } catch (cause) {
    throw offlineMapError(code, { detail, cause });
  }
}

/**
 * Checks that the request which changes the maps may still do so, and returns the checks to repeat right before the change
 * itself. Call it for each step that can't be undone.
 */
export async function beforePublishing(folder: string): Promise<RetryOptions> {
  await revalidateFileJobAuthority();
  return {
    verify: () => {
      assertPlainPath(folder);
      assertFileJobAuthority();
    },
  };
}
