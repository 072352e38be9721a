import { messageOf } from '../../src/shared/errors.ts';

/** The host's error message, without the prefix that the bridge adds. */
export const hostMessageOf = (error: unknown): string =>
  messageOf(error)
    .replace(/^Error invoking remote method '[^']*': /i, '')
    .replace(/^Error: /i, '')
    .trim();
