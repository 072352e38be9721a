/*
 * Checks the case list against rows written straight into SQLite, then checks that its remembered
 * counts equal a fresh count after each of a series of changes. The second test opens one database
 * file twice, because a list keeps its counts between calls and must also notice what the other
 * connection has written. It reads the counts both inside a transaction, where all rows are
 * counted, and outside, where the kept counts are brought up to date. The changes run in order and
 * rely on the rows and ids left by earlier ones.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createRepositories, openQelDb, type QelDb } from '../qel-db.ts';
import { openTestDatabase } from '../test-database.ts';

test('the list shows each case with all that belongs to it, the last changed first', () => {
  const { db, unit } = openTestDatabase(
    { title: 'A "quoted" — title\n', updated_at: '2026-01-01', priority: '' },
    { status: 'Closed', updated_at: '2026-01-03' },
    { status: 'Archived', archived: 1, updated_at: '2026-01-02', closed_at: '2025-12-01' },
  );
  const cases = createRepositories(unit);
  cases.setCaseTags(1, ['Zoo', 'arson'], 'Ana');
  // The first statement puts back the starting `updated_at` after the tags were set, so the
  // expected order does not depend on the clock. Of the four items in case 1, only item 2 counts
  // as in custody: item 1 has an uncounted type, item 4 has no event, and the last event of item 3
  // by id is its release, although its time is the earlier one.
  db.exec(`
    UPDATE cases SET updated_at = '2026-01-01' WHERE id = 1;
    INSERT INTO evidence (id, case_id, item_type) VALUES
      (1, 1, 'file'), (2, 1, 'physical'), (3, 1, 'evidence_file'), (4, 1, 'physical'), (5, 2, 'physical');
    INSERT INTO evidence_custody_events (evidence_id, event_type, actor, resulting_state, created_at) VALUES
      (1, 'received', 'Ana', 'in_custody', '2026-01-01'),
      (2, 'received', 'Ana', 'in_custody', '2026-01-01'),
      (3, 'received', 'Ana', 'in_custody', '2999-01-01'),
      (3, 'released', 'Ana', 'released', '2026-01-01');
    INSERT INTO tasks (case_id, completed_at) VALUES (1, NULL), (1, '2026-01-01'), (1, NULL);
    INSERT INTO findings (case_id, status) VALUES (1, NULL), (1, 'CLOSED'), (1, 'Resolved'), (1, 'Under Review');
    INSERT INTO packages (case_id, version) VALUES (1, 1);`);

  const [closed, open, ...others] = cases.listCases();
  assert.deepEqual(others, []);
  // Case 2 is closed but was given no closing time, so its last change stands in for it.
  assert.deepEqual(
    [closed?.id, closed?.closedAt, closed?.tags, closed?.evidenceCount, closed?.openTasksCount],
    [2, '2026-01-03', [], 1, 0],
  );
  // The empty priority becomes 'MED' just as a missing one would. The findings without a status
  // and under review are the two open ones; 'CLOSED' shows that letter case does not matter.
  assert.deepEqual(open, {
    id: 1,
    caseNo: 'CASE-1',
    title: 'A "quoted" — title\n',
    description: '',
    type: '',
    priority: 'MED',
    status: 'Active',
    archived: false,
    investigator: '',
    secondaryInvestigator: '',
    finalReviewer: '',
    locationCode: '',
    classificationCode: '',
    openedAt: '',
    updatedAt: '2026-01-01',
    closedAt: '',
    tags: ['arson', 'Zoo'],
    evidenceCount: 4,
    custodyCount: 1,
    openTasksCount: 2,
    openFindingsCount: 2,
    packagesCount: 1,
  });

  const withArchived = cases.listCases({ includeArchived: true });
  assert.deepEqual(
    withArchived.map(({ id, status, archived }) => [id, status, archived]),
    [
      [2, 'Closed', false],
      [3, 'Archived', true],
      [1, 'Active', false],
    ],
  );
});

test('the counts stay those of a fresh count after each change, whoever makes it', (t) => {
  const dbPath = join(mkdtempSync(join(tmpdir(), 'case-list-')), 'qel.sqlite');
  const [here, there] = [openQelDb({ dbPath }), openQelDb({ dbPath })];
  t.after(() => [here, there].forEach(({ db }) => void db.close()));
  const [one, other] = ['CASE-1', 'CASE-2'].map((caseNo) => here.createCase({ caseNo, title: caseNo })) as [
    number,
    number,
  ];
  // The audit row belongs in the same transaction as the event: kept counts are renewed only for
  // cases with new audit rows. Evidence 2 is the knife added just before.
  const custody = (resultingState: string) => (qel: QelDb) =>
    qel.runImmediateTransaction(() => {
      qel.addCustodyEvent(2, { actor: 'Ana', resultingState });
      qel.addLog({ category: 'Custody', caseId: one });
    });
  const changes: readonly ((qel: QelDb) => unknown)[] = [
    (qel) => qel.addEvidence(one, { originalName: 'a.jpg', path: '/a.jpg' }),
    (qel) => qel.addPhysicalEvidence(one, { originalName: 'Knife' }),
    custody('in_custody'),
    custody('released'),
    (qel) => qel.removeEvidenceWithAudit({ caseId: one, evidenceId: 1 }, 'Ana'),
    (qel) => qel.addTask(one, { title: 'Ask' }, 'Ana'),
    (qel) => qel.updateTask(one, 1, { completedAt: '2026-01-01' }, 'Ana'),
    (qel) => qel.updateTask(one, 1, { completedAt: null }, 'Ana'),
    (qel) => qel.deleteTask(one, 1, 'Ana'),
    (qel) => qel.addFinding(one, { title: 'Open door' }, 'Ana'),
    (qel) => qel.updateFinding(one, 1, { status: 'Resolved' }, 'Ana'),
    (qel) => qel.updateFinding(one, 1, { status: 'Open' }, 'Ana'),
    (qel) => qel.deleteFinding(one, 1, 'Ana'),
    (qel) => qel.createPackage(one, { filePath: '/p.zip' }),
    (qel) => qel.deletePackage(one, 1),
    // The audit row that is rolled back leaves its id to the next one, which is another case's.
    (qel) => {
      assert.throws(() =>
        here.runImmediateTransaction(() => {
          here.addTask(one, { title: 'Never' }, 'Ana');
          // Index 2 holds the open tasks. This read sees the uncommitted task, and keeping its
          // counts or its newest audit id would spoil the next comparison.
          assert.equal(countsOf(here)[one]?.[2], 1);
          throw new Error('rolled back');
        }),
      );
      qel.addTask(other, { title: 'Next' }, 'Ana');
    },
    (qel) => {
      qel.db.exec(`UPDATE cases SET status = 'Closed' WHERE id = ${other}`);
      qel.archiveCase(other, 'Ana');
      qel.purgeCase(other, 'Ana');
    },
    (qel) => qel.addTask(qel.createCase({ caseNo: 'CASE-3' }), { title: 'New' }, 'Ana'),
  ];
  for (const [index, change] of changes.entries()) {
    const before = countsOf(here);
    // Even positions change the data through the other connection, odd ones through the one whose
    // counts are checked.
    change(index % 2 ? here : there);
    // The transaction forces a full count and leaves the kept counts as they were, so the last
    // assertion still has to catch up through the audit rows.
    const fresh = here.runTransaction(() => countsOf(here));
    // A change that moved no count would prove nothing about keeping them.
    assert.notDeepEqual(fresh, before, String(change));
    assert.deepEqual(countsOf(here), fresh, String(change));
  }
});

/**
 * Keyed by id, so a change in the order of the list does not matter.
 */
const countsOf = (qel: QelDb): Readonly<Record<number, readonly number[]>> =>
  Object.fromEntries(
    qel
      .listCases({ includeArchived: true })
      .map((row) => [
        row.id,
        [row.evidenceCount, row.custodyCount, row.openTasksCount, row.openFindingsCount, row.packagesCount],
      ]),
  );
