import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRepositories } from '../qel-db.ts';
import { openTestDatabase } from '../test-database.ts';

test('the list shows each case with all that belongs to it, the last changed first', () => {
  const { db, unit } = openTestDatabase(
    { title: 'A "quoted" — title\n', updated_at: '2026-01-01', priority: '' },
    { status: 'Closed', updated_at: '2026-01-03' },
    { status: 'Archived', archived: 1, updated_at: '2026-01-02', closed_at: '2025-12-01' },
  );
  const cases = createRepositories(unit);
  cases.setCaseTags(1, ['Zoo', 'arson'], 'Ana');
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
  assert.deepEqual(
    [closed?.id, closed?.closedAt, closed?.tags, closed?.evidenceCount, closed?.openTasksCount],
    [2, '2026-01-03', [], 1, 0],
  );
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
