import { QelError } from '../../shared/errors.ts';

export interface DecodedPhoto {
  readonly bytes: Buffer;
  readonly mimeType: string;
  readonly extension: string;
}

export const MAX_ENTITY_PHOTO_BYTES = 25 * 1024 * 1024;

/** The accepted formats and their magic bytes. */
const FORMATS: Readonly<Record<string, { readonly extension: string; readonly signature: RegExp }>> = {
  'image/jpeg': { extension: '.jpg', signature: /^ffd8ff/ },
  'image/png': { extension: '.png', signature: /^89504e470d0a1a0a/ },
  'image/webp': { extension: '.webp', signature: /^52494646.{8}57454250/ },
};

/** Room for line breaks and the data URI's prefix. */
const MARGIN = 4096 + 64;

export const photoInvalid = (message: string): QelError => new QelError('ENTITY_PHOTO_INVALID', message);

/** Decodes the image in a data URI from the page. */
export function decodeEntityPhotoDataUrl(value: unknown): DecodedPhoto {
  const refuse = (fault: string) => photoInvalid(`Original entity photo ${fault}`);
  const url = typeof value === 'string' ? value : '';
  if (url.length > Math.ceil(MAX_ENTITY_PHOTO_BYTES / 3) * 4 + MARGIN) {
    throw refuse('exceeds the allowed size.');
  }
  const comma = url.indexOf(',');
  const mimeType = /^data:(.*);base64$/.exec(url.slice(0, Math.max(comma, 0)))?.[1] ?? '';
  const format = Object.hasOwn(FORMATS, mimeType) && FORMATS[mimeType];
  if (!format) throw refuse('must be a JPEG, PNG, or WebP image.');

  const text = url.slice(comma + 1).replace(/[\r\n]/g, '');
  const bytes = Buffer.from(text, 'base64');
  // The decoder skips invalid characters, so check that re-encoding gives the same text.
  if (!bytes.length || bytes.toString('base64') !== text) throw refuse('contains invalid image data.');
  if (bytes.length > MAX_ENTITY_PHOTO_BYTES) throw refuse('exceeds the allowed size.');
  if (!format.signature.test(bytes.toString('hex', 0, 12))) {
    throw refuse('content does not match its image type.');
  }
  return { bytes, mimeType, extension: format.extension };
}
