import { codeOf, messageOf } from '../shared/errors.ts';

/** What SQLite says of a damaged page, and of a damaged format number in the header. */
const DAMAGE = /database disk image is malformed|^unsupported file format$/i;

/** Whether SQLite found a damaged page. No fallback to defaults may hide this error. */
export const isDatabaseDamage = (error: unknown): boolean =>
  codeOf(error).startsWith('SQLITE_CORRUPT') || DAMAGE.test(messageOf(error));
