import { codeOf, QelError } from '../shared/errors.ts';

const DISK_FULL_CODES = new Set(['ENOSPC', 'EDQUOT', 'SQLITE_FULL']);

/** Whether the error, or one of its causes, comes from a full drive. */
export const isDiskFull = (error: unknown): boolean =>
  DISK_FULL_CODES.has(codeOf(error)) || (error instanceof Error && isDiskFull(error.cause));

export const workspaceDiskFull = (cause: unknown): QelError =>
  new QelError('QEL_WORKSPACE_DISK_FULL', 'The workspace drive is full. Free disk space and try again.', {
    cause,
  });
