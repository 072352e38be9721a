import type { Shell } from '../../shell/shell.ts';
import { withTimeout } from '../../utils/flow.ts';

/** In one message, a large image would keep the host busy. */
const PART_BYTES = 256 * 1024;
const LIMIT_MS = 60_000;

const decodingOf = (sizeBytes: number) => `(async () => {
  const parts = [];
  for (let start = 0; start < ${sizeBytes}; start += ${PART_BYTES}) parts.push(await (await fetch(start)).blob());
  (await createImageBitmap(new Blob(parts))).close();
})()`;

/** Throws unless the browser that will draw the image can decode it. */
export async function assertImageDecodes(
  { openPicturePage }: Pick<Shell, 'openPicturePage'>,
  bytes: Buffer,
): Promise<void> {
  const page = await openPicturePage({
    width: 1,
    height: 1,
    async answerRequest({ url }) {
      const start = new URL(url).pathname.slice(1);
      return new Response(start && new Uint8Array(bytes.subarray(Number(start), Number(start) + PART_BYTES)));
    },
  });
  try {
    await withTimeout(
      page.evaluate(decodingOf(bytes.length)),
      LIMIT_MS,
      'The image takes too long to decode.',
    );
  } catch (cause) {
    throw new Error('Building-plan image could not be decoded.', { cause });
  } finally {
    await page.close();
  }
}
