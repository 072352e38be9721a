/*
 * Runs listHeatItems on a test database and unpacks its grouped answer, to hold it to the order of
 * the items, the values given for empty columns and the match of each item with its case.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { unpackList } from '../../shared/packed-rows.ts';
import { openTestDatabase } from '../test-database.ts';
import { listHeatItems } from './heat-items.ts';

test('the heat map gets the items of every case and workspace, the last changed first', () => {
  const { db } = openTestDatabase(
    { title: 'Fire', reported_at: 't' },
    { status: 'Archived', archived: 1 },
    {},
  );
  // Item 2 was never updated, so its creation date places it. It shares 2024-01-03 with item 3,
  // and the higher id goes first.
  db.exec(`
    INSERT INTO case_map_items (id, case_id, item_type, label, lat, lng, weight, created_at, updated_at) VALUES
      (1, 1, 'pin', 'Door', 1.5, 2, 0, '2024-01-01', '2024-01-05'), (2, 2, '', NULL, NULL, NULL, NULL, '2024-01-03', NULL),
      (3, 1, 'path', NULL, 1, 2, NULL, '2024-01-03', NULL)`);
  const items = unpackList(listHeatItems(db)) as Record<string, unknown>[];
  assert.deepEqual(
    items.map(({ id, caseNo, caseTitle, type }) => [id, caseNo, caseTitle, type]),
    [
      [1, 'CASE-1', 'Fire', 'pin'],
      [3, 'CASE-1', 'Fire', 'path'],
      [2, 'CASE-2', '', 'pin'],
    ],
  );
  const { label, iconSize, lat, weight, updatedAt, reportedAt } = items[0] ?? {};
  assert.deepEqual(
    [label, iconSize, lat, weight, updatedAt, reportedAt],
    ['Door', 'medium', 1.5, 0, '2024-01-05', 't'],
  );
});
