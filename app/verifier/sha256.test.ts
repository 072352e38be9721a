/*
 * Compares `IncrementalSha256` with Node's own SHA-256 on random input, fed in pieces of several
 * sizes.
 */
import assert from 'node:assert/strict';
import { createHash, randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { IncrementalSha256 } from './sha256.ts';

test('the digest is SHA-256 for every length of padding, however the input is split', () => {
  // Lengths up to 260 reach past four blocks and leave every possible remainder of 64.
  for (let length = 0; length <= 260; length++) {
    const bytes = randomBytes(length);
    for (const step of [1, 7, 63, 64, 65, 200]) {
      const hash = new IncrementalSha256();
      for (let at = 0; at < length; at += step) hash.update(bytes.subarray(at, at + step));
      const expected = createHash('sha256').update(bytes).digest('hex');
      // The second `hex()` must not pad again.
      assert.deepEqual([hash.hex(), hash.hex()], [expected, expected], `${length} bytes in steps of ${step}`);
    }
  }
});
