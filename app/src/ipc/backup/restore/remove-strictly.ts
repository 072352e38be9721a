import { basename } from 'node:path';
import { codeOf, messageOf, QelError } from '../../../shared/errors.ts';
import { isNameTaken, removeTreeSync } from '../../../utils/files/index.ts';

const LONGEST_WAIT_MS = 2000;
const PAUSE_MS = 50;

/**
 * Removes a file or a whole folder, and proves that it is gone. Blocks its thread for about two seconds while another
 * program holds a file open. Returns false when there was nothing.
 */
export function removePathStrict(path: string, { label = basename(path) } = {}): boolean {
  if (!isNameTaken(path)) return false;
  // Windows keeps the name of a removed file until the last program has closed it.
  for (let waitedMs = 0; isNameTaken(path); waitedMs += PAUSE_MS) {
    if (waitedMs > LONGEST_WAIT_MS) {
      throw new QelError('QEL_RESTORE_PATH_LOCKED', `${label} is still present after removal.`, {
        details: { failedPath: path },
      });
    }
    if (waitedMs) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS);
    remove(path, label);
  }
  return true;
}

function remove(path: string, label: string): void {
  try {
    removeTreeSync(path);
  } catch (cause) {
    throw new QelError(
      'QEL_RESTORE_PATH_LOCKED',
      `${label} could not be replaced. Close every other QEL window and try again.`,
      {
        cause,
        details: { failedPath: path, originalCode: codeOf(cause), originalError: messageOf(cause) },
      },
    );
  }
}
