/*
 * Checks the functions that change a stored list and those that count its usage, on plain values
 * and without a page. The expected lists show two rules: an entry that isn't concerned comes back
 * as it was stored, and a conflict comes back as a word instead of a list.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { moveEntry, removeEntry, saveEntry } from './list-changes.ts';
import { CASE_TYPES, DOC_TYPES, LOCATIONS, PRIORITY_TAGS } from './taxonomy-table.ts';
import { describeUsage, tallyCases } from './usage-counts.ts';

const entry = (name: string, code = '', detail = '') => ({ name, code, detail });
/**
 * What a document type looks like once written. The entries saved below have no `detail`, and
 * 'Other' is the category expected for them.
 */
const type = (code: string, name: string) => ({ code, name, category: 'Other' });

test('a document type gets a code that no other has', () => {
  // "Evidence Tin" shortens to EVIDEN, which is taken. EVIDE2 is taken as well, since "evide2"
  // matches in any letter case, so EVIDE3 is left. In "Café Receipt" the é is dropped, and "???"
  // has no usable character at all.
  const stored = [type('EVIDEN', 'Evidence Bag'), type('evide2', 'Evidence Box')];
  const codes = {
    'CCTV / Video': 'CCTVVI',
    'Café Receipt': 'CAFREC',
    '???': 'TYPE',
    'Evidence Tin': 'EVIDE3',
  };
  // Each name is added to the same original list, so the codes don't influence one another.
  for (const [name, code] of Object.entries(codes)) {
    assert.deepEqual(saveEntry(DOC_TYPES, stored, entry(name)), [...stored, type(code, name)]);
  }
});

test('a code that files still bear is not given to another document type', () => {
  // The list is empty, so only the borne INCIDE can force the number. `Object` returns the array
  // itself but loses its type, which lets the result be destructured although it might be a
  // conflict.
  const [added] = Object(saveEntry(DOC_TYPES, [], entry('Incident Log'), undefined, ['INCIDE', 'DOC']));
  assert.equal(added.code, 'INCID2');
});

test('a change touches only its own entry of the stored list', () => {
  // The first two share a code, and the first and last share a name, so a match on just one of
  // these would hit the wrong entry.
  const twins = [type('A', 'Scan'), type('A', 'Slip'), type('B', 'Scan')];
  const tags = [{ label: 'High', code: 'high' }];
  // In the colour row, the edit and the entry as shown both say "muted", so the detail isn't a
  // change and the stored "red" survives. Moving A onto C takes A out first, leaving BCD, and
  // inserts it at C's old index 2: BCAD. Deleting "Fraud" removes both spellings but keeps the
  // null, which can't be read as an entry.
  const rows: [what: string, changed: unknown, expected: unknown][] = [
    ['a case type in use', saveEntry(CASE_TYPES, [' Fraud '], entry('fraud')), 'duplicate'],
    ['renamed to one in use', saveEntry(CASE_TYPES, ['A', 'B'], entry('b'), entry('A')), 'duplicate'],
    ['renamed in letter case', saveEntry(CASE_TYPES, ['ab', 'c'], entry('AB'), entry('ab')), ['AB', 'c']],
    ['a code in use', saveEntry(PRIORITY_TAGS, tags, entry('Higher', 'HIGH')), 'duplicate'],
    ['a location stored as text', saveEntry(LOCATIONS, ['HQ'], entry('Head', 'HQ')), 'duplicate'],
    ['deleted meanwhile', saveEntry(CASE_TYPES, ['B'], entry('C'), entry('A')), 'gone'],
    [
      'an edit keeps a shared code',
      saveEntry(DOC_TYPES, twins, entry('Note', 'A'), entry('Slip', 'A')),
      twins.with(1, type('A', 'Note')),
    ],
    [
      "an edit keeps a colleague's colour",
      saveEntry(
        PRIORITY_TAGS,
        [{ label: 'Low', code: 'LOW', color: 'red' }],
        entry('Lower', 'LOW', 'muted'),
        entry('Low', 'LOW', 'muted'),
      ),
      [{ label: 'Lower', code: 'LOW', color: 'red' }],
    ],
    ['deleting one of two namesakes', removeEntry(DOC_TYPES, twins, entry('Scan', 'A')), twins.slice(1)],
    ['deleting a case type', removeEntry(CASE_TYPES, ['Fraud', ' fraud ', null], entry('Fraud')), [null]],
    ['moved down', moveEntry(CASE_TYPES, [...'ABCD'], entry('A'), entry('C')), [...'BCAD']],
    ['moved up', moveEntry(CASE_TYPES, [...'ABCD'], entry('D'), entry('B')), [...'ADBC']],
    ['moved onto a deleted one', moveEntry(CASE_TYPES, [...'AB'], entry('A'), entry('C')), undefined],
  ];
  for (const [what, changed, expected] of rows) assert.deepEqual(changed, expected, what);
});

test('usage adds cases and files, and a missing source is never shown as 0', () => {
  // The type has a trailing space and the codes differ in letter case from the entries below. The
  // second case names its location in full, and both must count for HO.
  const one = { type: 'fraud ', locationCode: 'ho', priority: 'HIGH', classificationCode: '', count: 1 };
  const cases = tallyCases([one, { ...one, locationCode: 'Head Office' }]);
  const files = { docTypes: {}, priorities: { HIGH: 1 }, classifications: {} };
  assert.deepEqual(describeUsage(PRIORITY_TAGS, entry('High', 'high'), { cases, files }), {
    text: '3',
    title: '2 cases and 1 file using this priority',
  });
  // Case types and locations need just the cases, so 2 can still be told. A priority also counts
  // files, and 2 alone would be too low.
  const withoutFiles = { cases, files: null };
  assert.equal(describeUsage(CASE_TYPES, entry('Fraud'), withoutFiles).text, '2');
  assert.equal(describeUsage(LOCATIONS, entry('Head Office', 'HO'), withoutFiles).text, '2');
  assert.equal(describeUsage(PRIORITY_TAGS, entry('High', 'HIGH'), withoutFiles).text, 'Unavailable');
});
