/*
 * Runs links made by hand through creation, refusal and removal on a test database, and checks the
 * stored rows, the audit messages and the summaries in the log. `openLinks` gives each test its
 * own database and a `create` that splits node ids such as `person_1` into the type and id of a
 * request. The tests count on ids that follow the order of the inserts, so new people belong after
 * the existing ones.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { splitNodeId } from '../../shared/graph/graph-data.ts';
import { openTestDatabase } from '../test-database.ts';
import { createGraphLinks } from './graph-links.ts';

function openLinks() {
  // Cases 1 and 2 are active, case 3 is archived. The people get ids 1 to 4: Ana in case 1, Bo and
  // Cem in case 2, Didi in case 3.
  const database = openTestDatabase({}, {}, { status: 'Archived', archived: 1 });
  database.db.exec(`
    INSERT INTO case_people (case_id, first_name) VALUES (1, 'Ana'), (2, 'Bo'), (2, 'Cem'), (3, 'Didi');
    INSERT INTO evidence (id, case_id) VALUES (12, 1);`);
  const links = createGraphLinks(database.unit);
  const create = (caseId: unknown, source: string, target: string, more = {}) => {
    const [[sourceType, sourceId], [targetType, targetId]] = [splitNodeId(source), splitNodeId(target)];
    return links.createGraphLink({ caseId, sourceType, sourceId, targetType, targetId, ...more }, 'Ana');
  };
  const summaries = () =>
    database.db.prepare("SELECT meta_json ->> 'summary' FROM logs ORDER BY id").pluck().all();
  const stored = () => database.db.prepare('SELECT * FROM case_entity_links').all();
  return { ...database, ...links, create, summaries, stored };
}

test('a link needs two records that exist, one of them in the case that owns it', () => {
  const { create, stored, audit } = openLinks();
  // Each row passes the checks before its own. `Person_1` is the same node as `person_1` once its
  // type is normalized, and `file_12` and `evidence_12` both mean evidence row 12.
  for (const [caseId, source, target, reason] of [
    [9, 'person_1', 'person_2', /active case no longer exists/],
    [1, 'person_1', 'person_9', /no longer exist\. Refresh/],
    [1, 'person_1', 'Person_1', /linked to itself/],
    [1, 'file_12', 'evidence_12', /linked to itself/],
    [1, 'person_2', 'person_3', /must belong to the active case/],
  ] as const) {
    // An answer that is ok turns into an empty text, which matches none of the patterns, so a link
    // made by mistake fails the test.
    const answer = create(caseId, source, target);
    assert.match(answer.ok ? '' : answer.error, reason);
  }
  assert.throws(() => create(3, 'person_4', 'person_1'), /Archived cases are read-only/);
  assert.deepEqual([stored(), audit()], [[], []]);
});

test('a link is stored with its case as text, audited, and removed as long as that case may change', () => {
  const { create, stored, audit, deleteGraphLink, db } = openLinks();
  const created = create('1', 'Person_1', 'person_2', { relationship: 'x'.repeat(150), notes: ' seen ' });
  assert.ok(created.ok);
  // The insert leaves `created_at` to the database, so only its form can be checked.
  const { created_at, ...link } = stored()[0] as Record<string, unknown>;
  assert.match(String(created_at), /^\d{4}-.*Z$/);
  assert.deepEqual(link, {
    id: created.id,
    case_id: '1',
    source_type: 'person',
    source_id: '1',
    target_type: 'person',
    target_id: '2',
    relationship: 'x'.repeat(100),
    notes: 'seen',
  });

  db.exec("UPDATE cases SET archived = 1, status = 'Archived' WHERE id = 1");
  // The attempt must leave the link in place, because the removal below still finds it.
  assert.throws(() => deleteGraphLink(created.id, 'Bo'), /Archived cases are read-only/);
  db.exec("UPDATE cases SET archived = 0, status = 'Active' WHERE id = 1");
  assert.deepEqual(deleteGraphLink(` ${created.id} `, 'Bo'), { ok: true });
  assert.deepEqual(deleteGraphLink(created.id, 'Bo'), { ok: false, error: 'Link not found.' });
  assert.deepEqual(deleteGraphLink(null, 'Bo'), { ok: false, error: 'Missing linkId.' });
  assert.deepEqual(audit(), [
    `Manual link created: ${'x'.repeat(100)}`,
    `Manual link removed: ${'x'.repeat(100)}`,
  ]);
});

test('the audit log names who was linked, as they are called then, but nobody of another case', () => {
  const { db, create, summaries, deleteGraphLink } = openLinks();
  db.exec(`
    INSERT INTO case_people (case_id, first_name, phone) VALUES (1, 'ana ', '0171 5551234'), (2, 'Ana', NULL);
    UPDATE cases SET vehicles_json = '[{"make":"Saab","plate":"AB 1"}]' WHERE id = 1;`);
  // Ana and `ana ` count as one name, so both get numbers, even where only one of them is an end
  // of the link.
  for (const [source, target, summary] of [
    ['person_1', 'person_5', 'Ana (no. 1) knows ana (no. 5)'],
    ['person_2', 'person_5', 'somebody of another case knows ana (no. 5)'],
    ['phone_01715551234', 'vehicle_1_0', '0171 5551234 knows Saab AB 1'],
    ['case_1', 'case_2', 'CASE-1 knows another case'],
  ] as const) {
    assert.ok(create(1, source, target, { relationship: 'knows' }).ok);
    assert.equal(summaries().at(-1), summary);
  }

  db.exec(`
    DELETE FROM case_people WHERE id = 1;
    UPDATE case_people SET first_name = 'Karl' WHERE id = 5;`);
  // In order of creation, `links[1]` joins person 2 and person 5. Karl shares his name with
  // nobody, so his number is gone.
  const links = db.prepare<[], string>('SELECT id FROM case_entity_links ORDER BY rowid').pluck().all();
  assert.deepEqual(deleteGraphLink(links[1], 'Bo'), { ok: true });
  assert.equal(summaries().at(-1), 'somebody of another case knows Karl');
});
