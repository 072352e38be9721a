import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRandom } from '../test-random.ts';
import { reconcileNotes, reconcileTexts } from './note-merge.ts';

const mergeNotes = (...versions: Parameters<typeof reconcileNotes>) => reconcileNotes(...versions).text;
const mergeTexts = (...versions: Parameters<typeof reconcileTexts>) => reconcileTexts(...versions).text;
const LONG = 'The-van-left-the-yard-at-noon-and-came-back-at-two.';
const inLines = (text: string): string => text.replaceAll(' ', '\n');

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
    ['one within the other', 'a b c d', 'x y z d', 'a b2 c d', 'b2 x y z d'],
    ['neighbouring lines', 'a b c', 'a2 b c', 'a b2 c', 'a2 b2 c'],
    ['they strike out a line above mine, and go on below', 'a b c d', 'b c d2', 'a b2 c d', 'b2 c d2'],
    ['both have removed a line, and one has added', 'a b c', 'a c', 'a c x', 'a c x'],
    ['what I send once more, and have continued', 'a b', 'a2 x b', 'a2 x y b', 'a2 x y b'],
    ['I move what they have struck out', 'a b c', 'b c', 'b c a', 'b c'],
    ['they move what I have struck out', 'a b c', 'b c a', 'b2 c', 'b2 c'],
    ['both move it', 'a b c', 'b a c', 'b c a', 'b a c'],
    ['they have removed what I change', 'a b c', 'a c', 'a b2 c', 'a b2 c'],
    ['I add where they have changed', 'a b', 'a2 b', 'a y b', 'a2 y b'],
    [
      'I correct what they change, and write it further on',
      'a no b',
      'a no2 b',
      'a yes b no',
      'a no2 yes b no',
    ],
    [
      'I write what they change in two other places',
      'a no b c',
      'a no2 b c',
      'a b no c no',
      'a no2 b no c no',
    ],
    ['I write where a long line stood that I move', `a ${LONG} b`, 'a b', `a y b ${LONG}`, 'a y b'],
    ['I swap a line that they have struck out', 'a b c d', 'b c d', 'd b c a', 'd b c'],
    ['I correct what they change, and write it above', 'a b no', 'a b no2', 'a no b yes', 'a no b no2 yes'],
    [
      'I exchange two answers while they change one',
      'a no b yes',
      'a no2 b yes',
      'a yes b no',
      'a no2 yes b no',
    ],
    [
      'I correct the answer that they change, and give the same to an earlier question',
      'a   b no  c',
      'a   b no2  c',
      'a no  b yes  c',
      'a no  b no2 yes  c',
    ],
    ['and add a line', 'a b no c', 'a b no2 c', 'a no b yes c x', 'a no b no2 yes c x'],
    ['and add lines on top', 'a b yes', 'a b no', 'x y a yes b little', 'x y a yes b no little'],
    [
      'the same to the next question, and add two lines',
      'a no  b  c',
      'a no2  b  c',
      'a yes  b no  c x y',
      'a no2 yes  b no  c x y',
    ],
  ];
  const layouts: readonly ((lines: readonly string[]) => string)[] = [
    (lines) => lines.map((line) => `<p>${line}</p>`).join(''),
    (lines) => `<ul>${lines.map((line) => `<li>${line}</li>`).join('')}</ul>`,
    (lines) => `<div>First${lines.map((line) => `<br>${line}`).join('')}</div>`,
    (lines) => `<div><b>First${lines.map((line) => `<br>${line}`).join('')}</b></div>`,
  ];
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
    // The first line of a block begins in another way than the next ones.
    ['<div>a<br>b<br>c</div>', '<div>b<br>c</div>', '<div>a<br>b2<br>c</div>', '<div>b2<br>c</div>'],
    ['<div>a<br>b</div>', '<div>x<br>a<br>b</div>', '<div>a<br>b2</div>', '<div>x<br>a<br>b2</div>'],
    [
      '<div>a<br>b</div>',
      '<div>a<br><br>b</div>',
      '<div>a<br>b<br><br></div>',
      '<div>a<br><br>b<br><br></div>',
    ],
    ['<div>a</div>', '<div>a</div><div><br></div>', '<div>a2</div>', '<div>a2</div><div><br></div>'],
    // A cut often leaves an empty line behind.
    [
      '<div>a</div><div>b</div>',
      '<div>b</div>',
      '<div><br></div><div>b</div><div>a</div>',
      '<div><br></div><div>b</div>',
    ],
    ['<b><p>a</p><p>b</p></b>', '<b><p>a2</p><p>b</p></b>', '<b><p>a</p></b>', '<b><p>a2</p></b>'],
    [
      '<ol><li>a</li><li>b</li></ol>',
      '<ol><li>b</li></ol>',
      '<ol><li>a</li><li>b2</li></ol>',
      '<ol><li>b2</li></ol>',
    ],
  ];
  for (const [before, theirs, mine, both] of rows) assert.equal(mergeNotes(before, theirs, mine), both);
});

test('it tells whether both have changed the same line', () => {
  const rows: readonly (readonly [before: string, theirs: string, mine: string, hasConflict: boolean])[] = [
    ['a b', 'a2 b', 'a b2', false],
    ['a b', 'a2 b', 'a3 b', true],
    ['a b', 'a2 b', 'a2 b c', false],
    ['a b', 'b', 'a2 b', false],
    ['a b', 'c', 'a2 b', false],
    ['a', 'a x', 'a y', false],
    ['a  b', 'a x b', 'a y b', false],
    ['a \t', 'a \tx', 'a \ty', false], // An indented empty line.
    ['a red ', 'a green', 'a blue', true],
    ['blue', 'red', 'green', true],
    ['a blue b', 'a red b', 'a red green b', false],
    ['a yes', 'a perhaps', 'a no', true],
    ['a b c d', 'a2 b c d', 'd b c a', true], // Swapped, or both corrected.
    [`${LONG} b ${LONG}2`, `${LONG}3 b ${LONG}2`, `${LONG}2 b ${LONG}`, false],
    ['a   b no  c', 'a   b perhaps  c', 'a no  b yes  c', true],
  ];
  for (const [before, theirs, mine, hasConflict] of rows) {
    const merged = reconcileTexts(inLines(before), inLines(theirs), inLines(mine));
    assert.equal(merged.hasConflict, hasConflict, `${theirs}, ${mine}`);
  }
});

test('no struck-out line comes back, and none that was written is lost, whatever two users do', () => {
  const { next, pick } = createRandom(7);
  const toNote = (lines: readonly string[]) => lines.map((line) => `<div>${line || '<br>'}</div>`).join('');
  const readNote = (note: string) => note.split(/<[^>]*>/);
  for (let round = 0; round < 400; round++) {
    const before = Array.from({ length: 1 + next(12) }, (_, place) => pick(`Line ${place}.`, '', 'Again'));
    const struckOut = new Set<string>();
    const written: string[] = [];
    const write = (text: string) => {
      written.push(`${text} ${written.length}`);
      return written.slice(-1);
    };
    const edit = (user: string, calm = 2 + next(6)) =>
      before.flatMap((line) => {
        const above = next(calm) ? [] : next(3) ? write(user) : [''];
        if (next(calm)) return [...above, line];
        struckOut.add(line);
        return [...above, ...(next(2) ? write(`${line} ${user}`) : [])];
      });
    const versions = [edit('Ada'), edit('Ben')] as const;
    const [theirs, mine] = versions;
    const isUnique = (line: string) => line !== '' && line !== 'Again';
    const wanted = [...before.filter((line) => isUnique(line) && !struckOut.has(line)), ...written].sort();
    for (const merged of [
      mergeTexts(before.join('\n'), theirs.join('\n'), mine.join('\n')).split('\n'),
      readNote(mergeNotes(toNote(before), toNote(theirs), toNote(mine))),
    ]) {
      const lines = merged.filter(isUnique);
      const what = JSON.stringify({ before, theirs, mine, merged });
      assert.deepEqual(lines.toSorted(), wanted, what);
      for (const version of versions) {
        const own = version.filter((line) => lines.includes(line));
        assert.deepEqual(
          lines.filter((line) => own.includes(line)),
          own,
          what,
        );
      }
    }
  }
});

test('long notes merge at once, also when their lines are hard to tell apart', () => {
  const { next } = createRandom(7);
  const notes = (lineOf: (place: number, version: number) => string) =>
    [0, 1, 2].map((version) =>
      Array.from({ length: 20_000 }, (_, place) => lineOf(place, version)).join('\n'),
    );
  const start = process.cpuUsage(); // Processor time, which other programs don't add to.
  for (const [before = '', theirs = '', mine = ''] of [
    notes(() => String(next(2))),
    notes((place, version) => `Line ${place} of ${version}`),
  ]) {
    mergeTexts(before, theirs, mine);
  }
  assert.ok(process.cpuUsage(start).user < 10_000_000);
});
