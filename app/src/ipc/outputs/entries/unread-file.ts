import { messageOf, QelError } from '../../../shared/errors.ts';
import { flagsOf } from '../../../utils/files/index.ts';

/** Names the file that a copy job could not read. Returns any other failure as it is. */
export function nameUnreadFile(error: unknown, nameOf: (index: number) => string): unknown {
  const { sourceIndex, ...flags } = flagsOf(error);
  if (sourceIndex === undefined) return error;
  const message = `${nameOf(sourceIndex)} could not be read. ${messageOf(error)}`;
  return new QelError('EXPORT_FILE_UNREAD', message, { ...flags, cause: error });
}
