/*
 * Checks the text helpers with tables of inputs and expected results, chosen at the edges where
 * their rules change.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { escapeHtml, fmtBytes, initials, searchForm } from './text.ts';

test('sizes read as people write them, up to the last unit', () => {
  // 10239 bytes are 9.999 KB, still below 10, so they keep a decimal and round to 10.0; 10240 lose
  // it. Beyond the last unit the amount grows instead: 1024 TB.
  const rows: [bytes: unknown, text: string][] = [
    [undefined, '0 B'],
    [-5, '0 B'],
    ['many', '0 B'],
    [1023, '1023 B'],
    [1024, '1.0 KB'],
    [1280, '1.3 KB'],
    [10239, '10.0 KB'],
    [10240, '10 KB'],
    [1048575, '1024 KB'],
    [1048576, '1.0 MB'],
    [1024 ** 5, '1024 TB'],
  ];
  for (const [bytes, text] of rows) assert.equal(fmtBytes(bytes), text);
});

test('text stays text in HTML and in its attributes', () => {
  assert.equal(escapeHtml(`<b a="1" c='2'>&`), '&lt;b a=&quot;1&quot; c=&#39;2&#39;&gt;&amp;');
  assert.equal(escapeHtml(null), '');
});

test('texts are compared without regard to letter case, in Greek and Turkish too', () => {
  // The Σ that ends the first query becomes ς in lower case, and matches inside the longer name
  // only because both forms are folded into σ.
  for (const [text, query] of [
    ['Οδυσσέας', 'ΟΔΥΣ'],
    ['ΝΙΚΟΣ', 'νικος'],
    ['Yıldız', 'YILDIZ'],
    ['İbrahim', 'ibrahim'],
    ['Zoe\u0308', 'ZOË'],
  ]) {
    assert.ok(searchForm(text).includes(searchForm(query)), text);
  }
});

test('initials are the first and the last name’s', () => {
  assert.deepEqual(['  Sara  Maria Lee ', 'sara', 'x', ' '].map(initials), ['SL', 'SA', 'X', '??']);
});
