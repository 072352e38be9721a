import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mergeNotes, mergeTexts } from './note-merge.ts';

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
  const layouts: readonly ((lines: readonly string[]) => string)[] = [
    (lines) => lines.map((line) => `<p>${line}</p>`).join(''),
    (lines) => `<ul>${lines.map((line) => `<li>${line}</li>`).join('')}</ul>`,
    (lines) => `<div>First${lines.map((line) => `<br>${line}`).join('')}</div>`,
    (lines) => `<div><b>First${lines.map((line) => `<br>${line}`).join('')}</b></div>`,
  ];
  const inLines = (text: string) => text.replaceAll(' ', '\n');
  for (const [what, before, theirs, mine, both] of rows) {
    assert.equal(mergeTexts(inLines(before), inLines(theirs), inLines(mine)), inLines(both), what);
  }
  for (const layout of layouts) {
    const note = (text: string) => layout(text.split(' ').filter(Boolean));
    for (const [what, before, theirs, mine, both] of rows) {
      assert.equal(mergeNotes(note(before), note(theirs), note(mine)), note(both), what);
    }
  }
});

test('what comes of it is whole HTML, with its lines apart', () => {
  const rows: readonly (readonly [before: string, theirs: string, mine: string, both: string])[] = [
    ['', 'x', 'y', '<div>x</div><div>y</div>'],
    ['a<br>b', '<div>x<br>b</div>', '<div>a<br>y</div>', '<div>x<br>y</div>'],
    [
      '<p>a</p>\n<p>b</p>',
      '<p><b>a</b> <i>x</i>.</p><p>b</p>',
      '<p>a</p><p>y</p>',
      '<p><b>a</b> <i>x</i>.</p><p>y</p>',
    ],
    ['<p>a</p>', '<ul><li>a</li></ul>', '<p>ay</p>', '<ul><li>a</li></ul><p>ay</p>'],
    ['<div><p>a</p>b</div>', '<div><p>a</p>x</div>', '<div><p>a</p>y</div>', '<div><p>a</p>x<br>y</div>'],
  ];
  for (const [before, theirs, mine, both] of rows) assert.equal(mergeNotes(before, theirs, mine), both);
});
