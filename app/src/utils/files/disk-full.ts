import { codeOf } from '../../shared/errors.ts';

const DISK_FULL_CODES = ['ENOSPC', 'EDQUOT', 'SQLITE_FULL'];

/** Whether the error, or any error that caused it, reports a full disk. */
export const isDiskFull = (error: unknown): boolean =>
  DISK_FULL_CODES.includes(codeOf(error)) || (error instanceof Error && isDiskFull(error.cause));
