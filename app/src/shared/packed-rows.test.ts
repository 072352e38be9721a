/*
 * Sends answers through packing, JSON text and unpacking, and compares the result with what plain
 * JSON would have delivered. A second test unpacks a hand-written grouped list.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { packRows, unpackRows } from './packed-rows.ts';

/**
 * Drops members that are undefined, so both sides of a comparison have lost the same ones.
 */
const throughJson = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value));
const rows = Array.from({ length: 300 }, (_, id) => ({ id, name: `file ${id}`, flags: ['a'], hash: null }));

test('a packed answer arrives exactly as plain JSON would', () => {
  const cases = [
    ['equal rows', {}, true],
    ['members in another order', { last: { hash: null, flags: [], name: '', id: 1 } }, true],
    ['one member more', { last: { ...rows[0], extra: 1 } }, false],
    ['another member', { last: { id: 1, name: '', flags: [], other: null } }, false],
    ['an undefined member', { last: { ...rows[0], hash: undefined } }, false],
    ['no record', { last: null }, false],
  ] as const;
  for (const [name, change, isPacked] of cases) {
    // The odd record comes after 300 alike, so one deviation at the very end must still be
    // noticed. An empty change adds no record.
    const answer = { title: 'Case', tags: ['a'], evidence: [...rows, ...Object.values(change)] };
    const packed = throughJson(packRows(answer));
    assert.equal(packed.columns !== undefined, isPacked, name);
    assert.deepEqual(unpackRows(packed), throughJson(answer), name);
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
  // Key 7 stands in two rows that aren't adjacent: both get the same facts, and the rows keep
  // their order.
  assert.deepEqual(unpackRows({ list }), [
    { caseId: 7, caseNo: 'C-7', id: 1, label: 'Door' },
    { caseId: 8, caseNo: 'C-8', id: 2, label: null },
    { caseId: 7, caseNo: 'C-7', id: 3, label: '' },
  ]);
});
