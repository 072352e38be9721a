import { messageOf } from '../../src/shared/errors.ts';

/** What the host said when it refused a request, without the frame that the bridge puts around it. */
export const hostMessageOf = (error: unknown): string =>
  messageOf(error)
    .replace(/^Error invoking remote method '[^']*': /i, '')
    .replace(/^Error: /i, '')
    .trim();
