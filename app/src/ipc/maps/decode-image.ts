import type { Shell } from '../../shell/shell.ts';
import type { ChosenLogo } from '../../utils/branding/branding-store.ts';
import { withTimeout } from '../../utils/flow.ts';

type Browser = Pick<Shell, 'openPicturePage'>;

/** In one message, a large image would keep the host busy. */
const PART_BYTES = 256 * 1024;
const LIMIT_MS = 60_000;

const AS_BITMAP = 'createImageBitmap(new Blob(parts))';
/** Only an image element reads an SVG. It would also take a PNG that is cut off. */
const AS_SVG = `Object.assign(new Image(), {
  src: URL.createObjectURL(new Blob(parts, { type: 'image/svg+xml' })),
}).decode()`;

/** Decodes the image in the browser, and returns what the code returns, which finds the bitmap as `image`. */
async function decodeImage(
  { openPicturePage }: Browser,
  bytes: Buffer,
  {
    decoding = AS_BITMAP,
    code = '',
    refusal,
  }: { readonly decoding?: string; readonly code?: string; readonly refusal: string },
): Promise<unknown> {
  const page = await openPicturePage({
    width: 1,
    height: 1,
    async answerRequest({ url }) {
      const start = new URL(url).pathname.slice(1);
      return new Response(start && new Uint8Array(bytes.subarray(Number(start), Number(start) + PART_BYTES)));
    },
  });
  const work = `(async () => {
    const parts = [];
    for (let start = 0; start < ${bytes.length}; start += ${PART_BYTES}) parts.push(await (await fetch(start)).blob());
    const image = await ${decoding};
    ${code}
  })()`;
  try {
    return await withTimeout(page.evaluate(work), LIMIT_MS, 'The image takes too long to decode.');
  } catch (cause) {
    throw new Error(refusal, { cause });
  } finally {
    await page.close();
  }
}

/** Throws unless the browser that will draw the image can decode it. */
export async function assertImageDecodes(browser: Browser, bytes: Buffer): Promise<void> {
  await decodeImage(browser, bytes, { refusal: 'Building-plan image could not be decoded.' });
}

/** Throws unless the browser can draw the whole logo. */
export async function assertLogoDraws(
  browser: Browser,
  { bytes, mimeType }: Pick<ChosenLogo, 'bytes' | 'mimeType'>,
): Promise<void> {
  const svg = {
    decoding: AS_SVG,
    refusal:
      'SVG logo cannot be drawn: it must be well-formed XML that names its namespace, xmlns="http://www.w3.org/2000/svg".',
  };
  const png = { refusal: 'PNG logo cannot be drawn: the file is cut off or damaged.' };
  await decodeImage(browser, bytes, mimeType === 'image/svg+xml' ? svg : png);
}

/** Returns the image as a PNG data URL, no wider than this many pixels. */
export async function makeImageThumbnail(browser: Browser, bytes: Buffer, maxWidth: number): Promise<string> {
  const code = `
    const canvas = document.createElement('canvas');
    canvas.width = Math.min(image.width, ${maxWidth});
    canvas.height = Math.max(1, Math.round((image.height * canvas.width) / image.width));
    const painter = canvas.getContext('2d');
    painter.imageSmoothingQuality = 'high';
    painter.drawImage(image, 0, 0, canvas.width, canvas.height);
    return canvas.toDataURL();`;
  return String(await decodeImage(browser, bytes, { code, refusal: 'The image could not be decoded.' }));
}
