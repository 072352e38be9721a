/*
 * Checks `safeName` against a table of names. The tab becomes "_" because replacing comes before
 * trimming.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { safeName } from './safe-name.ts';

test('a safe name keeps everything that Windows allows, except what can disguise the file', () => {
  for (const [given, expected] of [
    ['a/b\\c:d?.tar.gz', 'a_b_c_d_.tar.gz'],
    [' <"Zoë"|😀>*\t ', '__Zoë__😀___'],
    ['a..b', 'a..b'],
    ['photo\u202egpj.exe', 'photo_gpj.exe'],
    ['   ', 'file'],
    [null, 'file'],
  ]) {
    assert.equal(safeName(given), expected);
  }
});
