/*
 * Tests both limits of a password right at their edges, with characters that take one, two or four
 * bytes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getPasswordWriteError } from './password-rules.ts';

test('a password is counted in characters at its least and in bytes at its most', () => {
  const tooShort = 'Password must be at least 8 characters.';
  const tooLong = 'Password must be 72 UTF-8 bytes or fewer.';
  // Four emoji have a `length` of 8 but count as 4 characters. Eighteen take 18 × 4 = 72 bytes and
  // just fit.
  const rows: [password: string, error: string | null][] = [
    ['', tooShort],
    ['1234567', tooShort],
    ['😀'.repeat(4), tooShort],
    [' 123456 ', null],
    ['😀'.repeat(18), null],
    ['😀'.repeat(19), tooLong],
    ['é'.repeat(36), null],
    ['é'.repeat(37), tooLong],
    ['a'.repeat(73), tooLong],
  ];
  for (const [password, error] of rows) assert.equal(getPasswordWriteError(password), error, password);
});
