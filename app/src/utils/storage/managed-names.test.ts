/*
 * Checks how free text becomes the name of a folder or file. A case number is either kept almost
 * as typed or refused with a message, because a silent change could lead two cases to one folder.
 * Parts of file names are never refused but cleaned until they fit. The functions are pure, so the
 * tests are plain tables of input and result.
 */
import assert from 'node:assert/strict';
import { posix, win32 } from 'node:path';
import { describe, test } from 'node:test';
import {
  findManagedCaseIdentityCollision,
  managedFolderKey,
  normalizeManagedCaseIdentity,
  sanitizeSegment,
} from './managed-names.ts';

describe('a case number gives a folder name that Windows keeps as it is', () => {
  // A tab at the end is trimmed, while a space there is refused below. The accent typed as a
  // separate character is joined to its letter. COM0, COM10 and CONSOLE only resemble the reserved
  // device names.
  const accepted: [caseNo: string, segment: string][] = [
    ['  2024-001', '2024-001'],
    ['2024-001\t', '2024-001'],
    ['Cafe\u0301 1', 'Café 1'],
    ['CONSOLE', 'CONSOLE'],
    ['COM10', 'COM10'],
    ['COM0', 'COM0'],
  ];
  for (const [caseNo, segment] of accepted) {
    test(`${JSON.stringify(caseNo)} is stored in ${segment}`, () => {
      const key = segment.toLowerCase();
      assert.deepEqual(normalizeManagedCaseIdentity(caseNo), { caseNo: segment, segment, key });
    });
  }

  // In "2024-001.\t" the period comes to light only after trimming, so it takes a second check to
  // find it.
  const refused: [caseNo: string, message: RegExp][] = [
    ['2024-001 ', /cannot end with a space or period/],
    ['2024-001.', /cannot end with a space or period/],
    ['2024-001.\t', /cannot end with a space or period/],
    ['2024-001.\r\n', /cannot end with a space or period/],
    ['', /is required/],
    ['\t', /is required/],
    ['.\n', /cannot be a relative storage path/],
    ['..\t', /cannot be a relative storage path/],
    ['CON', /cannot store safely/],
    ['con.txt', /cannot store safely/],
    ['Lpt9', /cannot store safely/],
    ['A/B', /cannot store safely/],
    ['A\u001fB', /cannot store safely/],
  ];
  for (const [caseNo, message] of refused) {
    test(`${JSON.stringify(caseNo)} is refused`, () => {
      assert.throws(() => normalizeManagedCaseIdentity(caseNo), {
        code: 'QEL_CASE_STORAGE_IDENTITY_INVALID',
        message,
      });
    });
  }
});

test('two cases never share a folder', () => {
  // The first row ends with a space and so has no valid folder. That is why the search for
  // "case-002" finds nothing.
  const rows = [
    { id: 1, case_no: 'case-002 ' },
    { id: 2, case_no: 'CASE-001' },
  ];
  assert.equal(findManagedCaseIdentityCollision(rows, 'case-001'), rows[1]);
  // Leaving out its own row lets a case keep its number when it is saved again.
  assert.equal(findManagedCaseIdentityCollision(rows, 'case-001', 2), null);
  assert.equal(findManagedCaseIdentityCollision(rows, 'case-002'), null);
});

test('a folder is known by the name under which the system opens it', () => {
  const rows: [rules: typeof win32, segment: string, key: string][] = [
    [win32, 'Statements. ', 'statements'],
    [win32, 'exports:x', 'exports'],
    [posix, 'Exports.', 'Exports.'],
  ];
  for (const [rules, segment, key] of rows) assert.equal(managedFolderKey(segment, rules), key);
});

test('any text makes a safe part of a name', () => {
  // The emoji takes two code units, the 120th and 121st. The cut at 120 would leave half of it, so
  // that half goes too and 119 characters remain.
  const rows: [text: string, part: string][] = [
    ['  a  b:c  ', 'a_b_c'],
    ['***', 'item'],
    ['_a__b_', 'a_b'],
    ['x'.repeat(130), 'x'.repeat(120)],
    [`${'x'.repeat(119)}😀`, 'x'.repeat(119)],
    ['photo\u202egpj', 'photo_gpj'],
  ];
  for (const [text, part] of rows) assert.equal(sanitizeSegment(text), part);
});
