/*
 * Feeds `inspectPlanImage` small images built by hand and compares what comes of each with a
 * table. The PNG cases recombine chunks of one whole picture, while the JPEG cases are written out
 * in hex. Results and errors both become strings, so one loop checks both.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inspectPlanImage } from './plan-image.ts';
import { pngChunk, pngOf } from './test-map-workspace.ts';

const hex = (text: string): Buffer => Buffer.from(text.replaceAll(' ', ''), 'hex');
const png = pngOf(30, 20);
/**
 * The signature takes 8 bytes and the header chunk 25, its 13 bytes of data plus 12 around them,
 * so it ends at 33.
 */
const [start, header] = [png.subarray(0, 8), png.subarray(8, 33)];
const end = pngChunk('IEND');
/**
 * Not valid compressed data, which is enough here: the inspection reads chunk types and lengths
 * but decodes no pixels.
 */
const pixels = pngChunk('IDAT', Buffer.alloc(3));
/**
 * The length 000b counts its own two bytes: 2 + 1 + 2 + 2 + 1 + 3 = 11. Height comes before width,
 * so 0014 001e means 30 x 20.
 */
const frame = (marker: string, size = '0014 001e') => `ff${marker} 000b 08 ${size} 01 11 11 00`;
const jpeg = (segments: string, rest = 'ffda 0002 1234 ffd9') => hex(`ffd8 ${segments} ${rest}`);

test('tells a whole image from a broken one by its structure', () => {
  const images: readonly (readonly [name: string, bytes: Buffer, outcome: string])[] = [
    ['PNG', png, 'image/png 30 x 20'],
    ['truncated PNG', png.subarray(0, -5), 'PNG image is truncated.'],
    ['PNG without an end', Buffer.concat([start, header, pixels]), 'PNG image is truncated.'],
    ['PNG with more after its end', Buffer.concat([png, Buffer.alloc(1)]), 'PNG structure is invalid.'],
    ['PNG without pixels', Buffer.concat([start, header, end]), 'PNG structure is invalid.'],
    [
      'PNG with two headers',
      Buffer.concat([start, header, header, pixels, end]),
      'PNG structure is invalid.',
    ],
    ['PNG without a header', Buffer.concat([start, pixels, end]), 'PNG structure is invalid.'],
    ['PNG without height', pngOf(30, 0), 'PNG dimensions are invalid.'],
    ['JPEG', jpeg(`ffe0 0004 ffff ff${frame('c2')}`), 'image/jpeg 30 x 20'],
    ['JPEG that ends before its pixels', jpeg(frame('c0'), 'ffd9 0000'), 'JPEG image is truncated.'],
    ['JPEG that ends within its pixels', jpeg(frame('c0'), 'ffda 0002 1234'), 'JPEG image is truncated.'],
    ['JPEG with tables only', jpeg(frame('c4')), 'JPEG dimensions could not be read.'],
    ['JPEG without width', jpeg(frame('c0', '0014 0000')), 'JPEG dimensions are invalid.'],
    ['JPEG with a segment past its end', jpeg('ffe0 ffff'), 'JPEG structure is invalid.'],
    ['JPEG with bytes between segments', jpeg(`00${frame('c0')}`), 'JPEG structure is invalid.'],
    ['GIF', Buffer.from('GIF89a..'), 'source must be a JPEG or PNG image.'],
  ];
  for (const [name, bytes, outcome] of images) {
    let found: string;
    try {
      const { mime, width, height } = inspectPlanImage(bytes);
      found = `${mime} ${width} x ${height}`;
    } catch (error) {
      // Leaves the part that differs, such as "PNG image is truncated."
      found = String(error).replace('Error: Building-plan ', '');
    }
    assert.equal(found, outcome, name);
  }
});
