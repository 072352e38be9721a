/*
 * Decides whether the bytes of a file may serve as the report logo, and returns its type, size and
 * extension. `inspectLogo` checks the byte count, picks PNG or SVG by the file name, and has the
 * matching reader find the width and height. Both readers hand their result to `assertDimensions`,
 * which holds the rules on size and shape. A broken rule is thrown as an error with a message of
 * its own, and the first one found ends the inspection.
 */
import { extname } from 'node:path';
import { QelError } from '../../shared/errors.ts';

export const MAX_LOGO_BYTES = 512 * 1024;
/** The logo slot in a report's header. */
export const SLOT_WIDTH = 220;
export const SLOT_HEIGHT = 88;
export const SLOT_ASPECT_RATIO = SLOT_WIDTH / SLOT_HEIGHT;
/**
 * Ten times the slot on each side, so the largest permitted logo has the slot's own ratio of 2.5.
 */
const MAX_SOURCE_WIDTH = 2200;
const MAX_SOURCE_HEIGHT = 880;
const ASPECT_TOLERANCE = 0.02;

const PNG_SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');
/**
 * A PNG starts with 8 signature bytes, then the header chunk's 4-byte length and 4-byte type. The
 * width follows at 16 and the height at 20, each as a 4-byte big-endian number.
 */
const PNG_WIDTH_OFFSET = 16;
const PNG_HEIGHT_OFFSET = 20;

/**
 * Tried in this order on the raw text, and the first match gives the message. The patterns also
 * match inside comments and text content, and `href` is refused even when it points into the same
 * file. They carry no `g` flag, so `test` keeps no position from one file to the next.
 */
const UNSAFE_SVG: readonly (readonly [pattern: RegExp, refusal: string])[] = [
  // A namespace prefix, as in `<s:script>`, names the same element.
  [
    /<(?:[^\s<>:]+:)?(?:script|foreignobject|iframe|object|embed)/i,
    'SVG logo contains unsupported embedded content.',
  ],
  [/\son[a-z]+\s*=|javascript\s*:/i, 'SVG logo contains unsafe attributes.'],
  [
    /\b(?:href|xml:base)\s*=|url\s*\(|@import\b/i,
    'SVG logo must be self-contained and cannot reference external resources.',
  ],
];

interface Dimensions {
  readonly width: number;
  readonly height: number;
}

export interface InspectedLogo extends Dimensions {
  readonly mimeType: 'image/png' | 'image/svg+xml';
  readonly extension: '.png' | '.svg';
}

const refusal = (message: string): QelError => new QelError('QEL_LOGO_INVALID', message);

/** Throws the rule that the file breaks. The name's extension chooses the type, never the content. */
export function inspectLogo(bytes: Buffer, fileName: string): InspectedLogo {
  // Comes first, so that the decoding and the patterns below work on a bounded text. Exactly
  // 524288 bytes still pass.
  if (bytes.length > MAX_LOGO_BYTES) throw refusal('Logo file must be 512 KB or smaller.');
  const extension = extname(fileName).toLowerCase();
  if (extension === '.png') {
    return { mimeType: 'image/png', ...assertDimensions(readPngDimensions(bytes)), extension };
  }
  if (extension !== '.svg') throw refusal('Logo must be an SVG or PNG file.');
  const text = bytes.toString('utf8');
  assertSafeSvg(text);
  return { mimeType: 'image/svg+xml', ...assertDimensions(parseSvgDimensions(text)), extension };
}

export function assertDimensions({ width, height }: Dimensions): Dimensions {
  // Zero stands for a side that could not be read, here and in the stored record. This check has
  // to precede the division below, where a height of 0 or a `NaN` would give no usable ratio.
  if (![width, height].every((side) => Number.isFinite(side) && side > 0)) {
    throw refusal('Logo dimensions could not be read.');
  }
  if (width > MAX_SOURCE_WIDTH || height > MAX_SOURCE_HEIGHT) {
    throw refusal('Logo must be no larger than 2200 x 880px.');
  }
  // The tolerance is a difference between ratios, not a percentage: 221 / 88 is off by about 0.011
  // and passes, 230 / 88 is off by about 0.114 and fails.
  if (Math.abs(width / height - SLOT_ASPECT_RATIO) > ASPECT_TOLERANCE) {
    throw refusal('Logo must match the 220:88 PDF logo aspect ratio.');
  }
  return { width, height };
}

function readPngDimensions(bytes: Buffer): Dimensions {
  if (!bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE)) {
    throw refusal('PNG file signature is invalid.');
  }
  // A file cut short gives 0 here, which `assertDimensions` turns into a refusal. Reading past the
  // end of the buffer would throw a `RangeError` instead.
  const read = (offset: number) => (bytes.length >= offset + 4 ? bytes.readUInt32BE(offset) : 0);
  return { width: read(PNG_WIDTH_OFFSET), height: read(PNG_HEIGHT_OFFSET) };
}

function assertSafeSvg(text: string): void {
  for (const [pattern, message] of UNSAFE_SVG) if (pattern.test(text)) throw refusal(message);
}

function parseSvgDimensions(text: string): Dimensions {
  // One regular expression for the whole tag would take quadratic time on a file of unclosed tags.
  const start = text.search(/<svg\b/i);
  const end = text.indexOf('>', start);
  if (start < 0 || end < 0) throw refusal('SVG file is missing an <svg> root element.');
  const tag = text.slice(start, end);
  // The blank before the name keeps `stroke-width` from being taken for `width`, and the closing
  // quote must be the same as the opening one. A missing attribute gives an empty text.
  const attribute = (name: string) =>
    new RegExp(`\\s${name}\\s*=\\s*(["'])(.*?)\\1`, 'is').exec(tag)?.[2]?.trim() ?? '';
  // Accepts a plain number or one in `px`. Other units such as `100%` or `220pt` give 0, which
  // sends the caller on to the `viewBox`.
  const length = (name: string) => Number(/^(\d+(?:\.\d+)?)(?:px)?$/i.exec(attribute(name))?.[1] ?? 0);

  const stated = { width: length('width'), height: length('height') };
  if (stated.width && stated.height) return stated;
  const viewBox = attribute('viewBox')
    .split(/[\s,]+/)
    .map(Number);
  // The first two numbers are the origin and don't matter for the size. With `width="100%"
  // height="88" viewBox="0,0 440 176"` the stated height is dropped too, and the result is 440 x
  // 176. A missing `viewBox` becomes the single number 0 and fails the test for four.
  const [, , width = 0, height = 0] = viewBox;
  if (viewBox.length === 4 && viewBox.every(Number.isFinite) && width > 0 && height > 0)
    return { width, height };
  throw refusal('SVG logo must include width/height or a valid viewBox.');
}
