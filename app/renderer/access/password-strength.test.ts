/*
 * Checks passwordStrength against a table of passwords and their expected scores.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { passwordStrength } from './password-strength.ts';

test('length, mixed letters, digits and signs make a password stronger', () => {
  // 'abc def' has 7 characters and earns 1 for its space; the last entry earns all five merits but
  // stops at 4.
  const scores: Record<string, number> = {
    '': 0,
    'aB1!x': 0,
    abcdef: 0,
    abcdefgh: 1,
    'abc def': 1,
    abcdefghijkl: 2,
    abcdefghijkl1: 3,
    'Abcdefgh1!': 4,
    Abcdefghijkl1é: 4,
  };
  for (const [password, score] of Object.entries(scores))
    assert.equal(passwordStrength(password), score, password);
});
