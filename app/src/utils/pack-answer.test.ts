import assert from 'node:assert/strict';
import { test } from 'node:test';
import { unpackList } from '../shared/packed-rows.ts';
import { packAnswer } from './pack-answer.ts';
import { readAnswer } from './test-answer.ts';

const throughJson = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value));
const rows = Array.from({ length: 5000 }, (_, id) => ({ id, name: `Frank Müller ${id}`, place: { x: id } }));

test('an answer with long lists arrives in parts, and exactly as plain JSON would', async () => {
  const list = [...rows, { id: undefined, name: '' }, null];
  for (const answer of [list, { title: 'Case', tags: ['a'], evidence: list, tasks: rows }]) {
    assert.ok([...packAnswer(answer)].length > 2);
    assert.deepEqual(await readAnswer(answer), throughJson(answer));
  }
  for (const answer of [undefined, null, 'text', [], rows.slice(0, 2), { tasks: [] }]) {
    assert.deepEqual(await readAnswer(answer), answer);
  }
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
