/*
 * Feeds the photo decoder data URIs built here, first some it must accept, then a table it must
 * refuse. Refusals are matched on code and wording, so a row also shows which check stopped it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decodeEntityPhotoDataUrl, MAX_ENTITY_PHOTO_BYTES } from './decode-photo.ts';

/**
 * Zeros pad the three signature bytes up to `size`: `jpeg(4)` is ff d8 ff 00, or `/9j/AA==` in
 * base64.
 */
const jpeg = (size: number) => Buffer.concat([Buffer.from('ffd8ff', 'hex')], size);
const url = (bytes: Buffer, type = 'image/jpeg') => `data:${type};base64,${bytes.toString('base64')}`;

test('a photo is taken only in its proper form', () => {
  for (const size of [4, MAX_ENTITY_PHOTO_BYTES]) {
    const { bytes, mimeType, extension } = decodeEntityPhotoDataUrl(url(jpeg(size)));
    assert.deepEqual([bytes.length, mimeType, extension], [size, 'image/jpeg', '.jpg']);
  }
  assert.equal(decodeEntityPhotoDataUrl('data:image/jpeg;base64,/9j/\r\nAA==\n').bytes.length, 4);

  // `AB==` decodes to the same zero byte as `AA==` but doesn't re-encode to itself. One byte over
  // the limit takes as many base64 characters as the limit itself, 34,952,536, so only the byte
  // count catches it. The 35,000,000 line breaks fail on raw length, before they are stripped.
  const rows: [value: unknown, refusal: RegExp][] = [
    [undefined, /must be a JPEG, PNG, or WebP image/],
    [url(jpeg(4), 'image/gif'), /must be a JPEG, PNG, or WebP image/],
    [url(jpeg(4), 'constructor'), /must be a JPEG, PNG, or WebP image/],
    ['data:image/jpeg,/9j/AA==', /must be a JPEG, PNG, or WebP image/],
    ['data:image/jpeg;base64,', /contains invalid image data/],
    ['data:image/jpeg;base64,/9j/ AA==', /contains invalid image data/],
    ['data:image/jpeg;base64,/9j/AB==', /contains invalid image data/],
    ['data:image/jpeg;base64,/9j/AA', /contains invalid image data/],
    [url(jpeg(4), 'image/png'), /content does not match its image type/],
    [url(jpeg(MAX_ENTITY_PHOTO_BYTES + 1)), /exceeds the allowed size/],
    [`data:image/jpeg;base64,${'\n'.repeat(35_000_000)}`, /exceeds the allowed size/],
  ];
  for (const [value, refusal] of rows) {
    assert.throws(() => decodeEntityPhotoDataUrl(value), { code: 'ENTITY_PHOTO_INVALID', message: refusal });
  }
});
