/*
 * Fixes today in 2026, so the limit of 20 years ahead falls between 46, read as 2046, and 47, read
 * as 1947; other input comes back unchanged.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { completeYear } from './short-years.ts';

test('two digits are the year that people mean by them', () => {
  const now = new Date(2026, 2, 5);
  for (const [typed, meant] of [
    ['0026-03-05', '2026-03-05'],
    ['0005-03-05T14:05', '2005-03-05T14:05'],
    ['0046-03-05', '2046-03-05'],
    ['0047-03-05', '1947-03-05'],
    ['2026-03-05', '2026-03-05'],
    ['0202-03-05', '0202-03-05'],
    ['', ''],
  ] as const) {
    assert.equal(completeYear(typed, now), meant);
  }
});
