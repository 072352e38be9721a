import assert from 'node:assert/strict';
import { test } from 'node:test';
import { codeOf, messageOf } from '../../shared/errors.ts';
import { createRepositories } from '../qel-db.ts';
import { openTestDatabase } from '../test-database.ts';
import type { NewCase } from './case-creation.ts';

function openCases(...numbers: string[]) {
  const { db, unit, audit } = openTestDatabase(...numbers.map((case_no) => ({ case_no })));
  return { db, audit, cases: createRepositories(unit) };
}

test('a new case can be worked in at once', () => {
  const { cases, audit } = openCases('CASE-1');
  const id = cases.createCase({ caseNo: ' CASE-2', title: ' Burglary ', investigator: 'Ana', actor: 'Ben' });
  const bundle = cases.getCaseBundle(id);
  assert.equal(bundle?.case.caseNo, 'CASE-2');
  assert.equal(bundle.case.title, 'Burglary');
  assert.deepEqual(bundle.notes, { intake: '', investigation: '', conclusion: '' });
  assert.deepEqual([bundle.mapWorkspace.name, bundle.mapWorkspace.createdBy], ['Incident Map 1', 'Ben']);
  assert.equal(bundle.mapState.updatedAt, bundle.case.openedAt);
  assert.equal(cases.getActiveCaseId('Ben'), id);
  assert.equal(cases.getActiveCaseId('Ana'), null);
  assert.deepEqual(audit(), ['Case created: CASE-2']);
  assert.equal(bundle.logs[0]?.actor, 'Ben', 'who created it, not who investigates');
});

test('a case without a title takes its description', () => {
  const { cases } = openCases();
  const rows: [title: string | undefined, description: string, kept: string][] = [
    [undefined, 'Theft', 'Theft'],
    ['', 'Theft', 'Theft'],
    ['  ', 'Theft', 'Untitled Case'],
  ];
  for (const [index, [title, description, kept]] of rows.entries()) {
    const id = cases.createCase({ caseNo: `C-${index}`, title, description });
    assert.equal(cases.getCaseBundle(id)?.case.title, kept);
  }
});

test('a case that may not be is refused, and leaves nothing behind', () => {
  const { db, cases, audit } = openCases('CASE-7', 'caf\u00e9-1', '\tCASE-8');
  const taken = (number: string) =>
    `Case number conflicts with existing case ${number} under Windows storage rules.`;
  const rows: [given: NewCase, refusal: string, code?: string][] = [
    [{ caseNo: 'case-7' }, taken('CASE-7'), 'QEL_CASE_STORAGE_IDENTITY_COLLISION'],
    [{ caseNo: 'CAFE\u0301-1' }, taken('caf\u00e9-1'), 'QEL_CASE_STORAGE_IDENTITY_COLLISION'],
    [{ caseNo: 'Case-8' }, taken('\tCASE-8'), 'QEL_CASE_STORAGE_IDENTITY_COLLISION'],
    [
      { caseNo: 'CASE-9.' },
      'Case number cannot end with a space or period.',
      'QEL_CASE_STORAGE_IDENTITY_INVALID',
    ],
    [
      { caseNo: '_Physical' },
      "Case number _Physical is reserved for QEL's own folders.",
      'QEL_CASE_STORAGE_IDENTITY_INVALID',
    ],
    [
      { caseNo: '9'.repeat(256) },
      'Case number contains characters or a name that Windows cannot store safely.',
      'QEL_CASE_STORAGE_IDENTITY_INVALID',
    ],
    [
      { caseNo: 'CASE-9', status: ' ARCHIVED' },
      'Cases must be archived through the controlled archive workflow.',
    ],
    [
      { caseNo: 'CASE-9', incidentStartAt: '2026-01-02T10:00', incidentEndAt: '2026-01-02T09:59' },
      'Incident end must be the same as or later than incident start.',
    ],
  ];
  for (const [given, refusal, code = ''] of rows) {
    assert.throws(
      () => cases.createCase({ ...given, actor: 'Ana' }),
      (error) => messageOf(error) === refusal && codeOf(error) === code,
      refusal,
    );
  }
  assert.equal(db.prepare('SELECT count(*) FROM cases').pluck().get(), 3);
  assert.equal(cases.getActiveCaseId('Ana'), null);
  assert.deepEqual(audit(), []);
});

test('a case that shares its folder with another takes no files', () => {
  const { cases } = openCases('CASE-7', 'case-7', 'CASE-8');
  assert.throws(() => cases.assertCaseStorageIdentityUnique(2), {
    code: 'QEL_CASE_STORAGE_IDENTITY_COLLISION',
    message: 'Case case-7 conflicts with CASE-7 under Windows storage rules.',
  });
  assert.deepEqual(cases.assertCaseStorageIdentityUnique(3), { id: 3, case_no: 'CASE-8' });
  assert.throws(() => cases.assertCaseStorageIdentityUnique(4), { message: 'Case not found' });
});
