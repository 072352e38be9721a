import { deflateRawSync } from 'node:zlib';

/**
 * Packs a long text or many bytes for the page, which unpacks them with `inflate` (`shared/inflate.ts`). The link to the
 * page costs more time for each character than this does.
 */
export const deflate = (content: string | Uint8Array): string =>
  // The lowest level takes a quarter of the time, and the result is hardly longer.
  deflateRawSync(content, { level: 1 }).toString('base64');
