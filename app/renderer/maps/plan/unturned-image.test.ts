/*
 * Runs withoutExif over short hex strings and compares the rejoined parts with the expected bytes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutExif } from './unturned-image.ts';

const bytesOf = (text: string) => new Uint8Array(Buffer.from(text.replaceAll(' ', ''), 'hex'));

test('a plan loses its EXIF data and nothing else', () => {
  const png = '89504e470d0a1a0a 0000000049484452aaaaaaaa';
  // In the first file, length 0005 counts itself and three data bytes, so seven bytes go with the
  // marker; the later ffe1 stays because ffda ends the search.
  const cases = [
    ['ffd8 ffe00004aaaa ffe10005457869 ffda0002ffe10002', 'ffd8 ffe00004aaaa ffda0002ffe10002'],
    ['ffd8 ff ffe10003aa ffdb0002', 'ffd8 ff ffdb0002'],
    [`${png} 0000000265584966bbbbcccccccc 0000000049454e44dddddddd`, `${png} 0000000049454e44dddddddd`],
    ['ffd8 ffe1ffff', 'ffd8'],
    ['ffd8', 'ffd8'],
  ] as const;
  for (const [file, expected] of cases) {
    assert.deepEqual(new Uint8Array(Buffer.concat([...withoutExif(bytesOf(file))])), bytesOf(expected), file);
  }
});
