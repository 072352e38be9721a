import assert from 'node:assert/strict';
import { test } from 'node:test';
import { safeName } from './safe-name.ts';

test('a safe name keeps everything that Windows allows', () => {
  for (const [given, expected] of [
    ['a/b\\c:d?.tar.gz', 'a_b_c_d_.tar.gz'],
    [' <"Zoë"|😀>*\t ', '__Zoë__😀___'],
    ['a..b', 'a..b'],
    ['   ', 'file'],
    [null, 'file'],
  ]) {
    assert.equal(safeName(given), expected);
  }
});
