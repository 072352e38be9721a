/*
 * Resolves a table of type and id pairs against one small database and compares the cases found.
 * The two case rows hold embedded vehicles and organisations, and the inserts add contacts, tags
 * and evidence around them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDatabase } from '../test-database.ts';
import { resolveGraphNode } from './graph-node-resolver.ts';

test("a link's end leads to the cases of its record, as long as that exists", () => {
  const database = openTestDatabase(
    { vehicles_json: '[{"plate":"A"},{"_qelEntityId":"vehicle-1"}]', orgs_json: '["Bank"]' },
    { orgs_json: '[{"_qelEntityId":"organization-a_b"}]' },
  );
  // The first two phones both reduce to the digits 45123456, so one number leads to cases 1 and 2.
  // Texts such as 'none' yield no key to match.
  database.db.exec(`
    INSERT INTO case_people (case_id, phone, email) VALUES
      (1, '+45 (12) 34-56', ' Ana@Example.org '), (2, '45123456', NULL), (2, '', ''), (2, 'none', ' ');
    INSERT INTO tags (id, name, normalized_name) VALUES (7, 'Fraud', 'fraud'), (8, 'Unused', 'unused');
    INSERT INTO case_tags (case_id, tag_id) VALUES (1, 7), (2, 7);
    INSERT INTO evidence (id, case_id) VALUES (5, 2);`);
  // A place counts only for an entry without an identity: '1_0' finds plate A, but '1_1' fails
  // because that entry answers to 'vehicle-1'. Only the first underscore splits the id, so
  // 'organization-a_b' stays whole.
  const rows: [type: string, id: unknown, caseIds: number[]][] = [
    ['case', 2, [2]],
    ['case', '3', []],
    ['Person', ' 1 ', [1]],
    ['person', '2.5', []],
    ['person', '-1', []],
    ['file', '5', [2]],
    ['tag', 7, [1, 2]],
    ['tag', 8, []],
    ['phone', '+45 123 456', [1, 2]],
    ['phone', 'none', []],
    ['email', 'ANA@EXAMPLE.ORG', [1]],
    ['email', ' ', []],
    ['vehicle', '1_0', [1]],
    ['vehicle', '1_1', []],
    ['vehicle', '1_vehicle-1', [1]],
    ['vehicle', '2_vehicle-1', []],
    ['ORG', '2_organization-a_b', [2]],
    ['org', '1_0', [1]],
    ['org', '1_', []],
    ['planet', '1', []],
  ];
  for (const [type, id, caseIds] of rows) {
    const node = resolveGraphNode(database, type, id);
    assert.deepEqual([node.exists, node.caseIds], [caseIds.length > 0, caseIds], `${type} ${id}`);
  }
  assert.equal(resolveGraphNode(database, ' Org ', ' 1_0 ').type, 'organization');
});
