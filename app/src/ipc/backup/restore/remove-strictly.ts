import { basename } from 'node:path';
import { codeOf, messageOf, QelError } from '../../../shared/errors.ts';
import { isNameTaken, removeTreeSync } from '../../../utils/files/index.ts';

/**
 * Removes a file or a whole folder, and proves that it is gone. Blocks its thread for about two seconds while another
 * program holds a file open. Returns false when there was nothing.
 */
export function removePathStrict(path: string, { label = basename(path) } = {}): boolean {
  if (!isNameTaken(path)) return false;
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
  if (!isNameTaken(path)) return true;
  throw new QelError('QEL_RESTORE_PATH_LOCKED', `${label} is still present after removal.`, {
    details: { failedPath: path },
  });
}
