/*
 * Sends lists through packing and reading, and compares the result with what plain JSON would
 * give. The 300 sample rows exceed the 200 from which a list is packed, and some of their members
 * are equal throughout, so that both the table form and the omission of shared values come into
 * play. The last test compares records by identity to see which stretches the reader took from an
 * earlier answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inflate } from '../shared/inflate.ts';
import { createAnswerReader, type PackedStretch, unpackList } from '../shared/packed-rows.ts';
import { packAnswer } from './pack-answer.ts';
import { readAnswer } from './test-answer.ts';

const throughJson = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value));
const rows = Array.from({ length: 300 }, (_, id) => ({
  id,
  name: `file ${id}`,
  flags: ['a'],
  hash: null,
  data: { id, type: 'file', place: { row: id } },
}));

test('an answer with long lists arrives exactly as plain JSON would', async () => {
  const cases = [
    ['equal members', {}],
    ['members in another order', { last: { data: rows[0]?.data, hash: null, flags: [], name: '', id: 1 } }],
    ['one member more', { last: { ...rows[0], extra: 1 } }],
    ['another member', { last: { id: 1, name: '', flags: [], other: null } }],
    ['an undefined member', { last: { ...rows[0], hash: undefined } }],
    [
      'another member deeper inside',
      { last: { ...rows[0], data: { id: 1, type: 'file', place: { x: 1 } } } },
    ],
    ['no record inside', { last: { ...rows[0], data: null } }],
    ['no record', { last: null }],
  ] as const;
  for (const [name, change] of cases) {
    // The odd record comes last: of 301 rows, the first stretch takes 301 % 200 = 101 and still
    // goes as a table, while a later one has to cope with the difference.
    const list = [...rows, ...Object.values(change)];
    for (const answer of [list, { title: 'Case', tags: ['a'], evidence: list, tasks: rows }]) {
      assert.deepEqual(await readAnswer(answer), throughJson(answer), name);
    }
  }
  // None of these holds a long list of records: the last has 300 items, but they are numbers.
  for (const answer of [undefined, null, 'text', [], rows.slice(0, 2), rows.map(({ id }) => id)]) {
    assert.deepEqual(await readAnswer(answer), answer);
  }
});

test('names and repeated values travel once in each stretch of a list', async () => {
  const [packed] = packAnswer(rows);
  const stretch = await inflate((packed as PackedStretch).stretch).json();
  const place = { name: 'place', columns: ['row'] };
  const data = { name: 'data', columns: ['id', place] };
  // `hash` and `type` are missing because they are equal in all rows. `flags` stays, since each
  // row has its own array and values are compared with `===`.
  assert.deepEqual(stretch.columns, ['id', 'name', 'flags', data]);
});

test('what the records of a list share travels once', () => {
  const list = {
    names: ['id', 'label'],
    rows: [
      [7, 1, 'Door'],
      [8, 2, null],
      [7, 3, ''],
    ],
    groupNames: ['caseId', 'caseNo'],
    groups: [
      [7, 'C-7'],
      [8, 'C-8'],
    ],
  };
  assert.deepEqual(unpackList(list), [
    { caseId: 7, caseNo: 'C-7', id: 1, label: 'Door' },
    { caseId: 8, caseNo: 'C-8', id: 2, label: null },
    { caseId: 7, caseNo: 'C-7', id: 3, label: '' },
  ]);
});

test('a long list that comes again holds the same records, but for those near a change', async () => {
  const files = Array.from({ length: 20_000 }, (_, id) => ({ id, name: `photo-${id}.jpg`, note: '' }));
  const longNote = { id: 9000, name: 'photo-9000.jpg', note: 'Seen by a colleague. '.repeat(100) };
  const changes: Readonly<Record<string, readonly object[]>> = {
    none: files,
    'a new file': [{ id: 20_001, name: 'new.jpg', note: '' }, ...files],
    'a note': files.with(9000, longNote),
    'a removed file': files.toSpliced(1000, 1),
  };
  for (const [name, changed] of Object.entries(changes)) {
    const before = createAnswerReader();
    const known = new Set((await readAnswer(files, before)) as object[]);
    const answer = (await readAnswer(changed, createAnswerReader(before.stretches))) as object[];
    assert.deepEqual(answer, changed, name);
    // Stretch sizes are powers of two counted from the end of the list. With a file put first, the
    // last 16,384 records still fall into the same four stretches of 4096, and only the 3617
    // before them are read again.
    const afresh = answer.filter((file) => !known.has(file)).length;
    assert.ok(afresh < 8000, `${name}: ${afresh} records read afresh`);
  }
});
