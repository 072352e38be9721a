import { messageOf } from '../../src/shared/errors.ts';

/** For SQLite's own words, which would alarm a user. */
const IN_USE = 'The database is in use by another session. Wait a moment and try again.';

/** The host's error message, without the prefix that the bridge adds. */
export const hostMessageOf = (error: unknown): string =>
  messageOf(error)
    .replace(/^Error invoking remote method '[^']*': /i, '')
    .replace(/^Error: /i, '')
    .trim()
    .replace(/^database is locked$/, IN_USE);
