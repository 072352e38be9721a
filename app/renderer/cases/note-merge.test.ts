import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mergeLines } from './note-merge.ts';

test('two users’ changes of one note come together, and no text is lost', () => {
  const rows: readonly (readonly [
    what: string,
    before: string,
    theirs: string,
    mine: string,
    both: string,
  ])[] = [
    ['only they have changed it', 'a b', 'a x b', 'a b', 'a x b'],
    ['only I have', 'a b', 'a b', 'a', 'a'],
    ['in different places', 'a b c', 'x b c', 'a b y', 'x b y'],
    ['mine before theirs', 'a b c', 'a b y', 'x b c', 'x b y'],
    ['both go on at the end', 'a', 'a x', 'a y', 'a x y'],
    ['both begin', '', 'x', 'y', 'x y'],
    ['the same line', 'a b c', 'a bx c', 'a by c', 'a bx by c'],
    ['one within the other', 'a b c d', 'x y z d', 'a b2 c d', 'x y z a b2 c d'],
    ['they have removed what I change', 'a b c', 'a c', 'a b2 c', 'a b2 c'],
    ['I add where they have changed', 'a b', 'a2 b', 'a y b', 'a2 y b'],
  ];
  const lines = (text: string) => text.split(' ').filter(Boolean);
  for (const [what, before, theirs, mine, both] of rows) {
    assert.equal(mergeLines(lines(before), lines(theirs), lines(mine)).join(' '), both, what);
  }
});
