import { codeOf, messageOf } from '../shared/errors.ts';

/** Whether SQLite found a damaged page. No fallback to defaults may hide this error. */
export const isDatabaseDamage = (error: unknown): boolean =>
  codeOf(error).startsWith('SQLITE_CORRUPT') || /database disk image is malformed/i.test(messageOf(error));
