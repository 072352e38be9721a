import { codeOf } from '../shared/errors.ts';

/** Whether a commit may have failed while it was flushed. The database can then still hold the change after a restart. */
export const mayHaveCommitted = (error: unknown): boolean => codeOf(error).startsWith('SQLITE_IOERR');
