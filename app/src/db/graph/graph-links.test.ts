import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDatabase } from '../test-database.ts';
import { createGraphLinks } from './graph-links.ts';

function openLinks() {
  const database = openTestDatabase({}, {}, { status: 'Archived', archived: 1 });
  database.db.exec(`
    INSERT INTO case_people (case_id, first_name) VALUES (1, 'Ana'), (2, 'Bo'), (2, 'Cem'), (3, 'Didi');
    INSERT INTO evidence (id, case_id) VALUES (12, 1);`);
  const links = createGraphLinks(database.unit);
  const create = (caseId: unknown, source: string, target: string, more = {}) => {
    const [[sourceType, sourceId], [targetType, targetId]] = [source.split('_'), target.split('_')];
    return links.createGraphLink({ caseId, sourceType, sourceId, targetType, targetId, ...more }, 'Ana');
  };
  const stored = () => database.db.prepare('SELECT * FROM case_entity_links').all();
  return { ...database, ...links, create, stored };
}

test('a link needs two records that exist, one of them in the case that owns it', () => {
  const { create, stored, audit } = openLinks();
  for (const [caseId, source, target, reason] of [
    [9, 'person_1', 'person_2', /active case no longer exists/],
    [1, 'person_1', 'person_9', /no longer exist\. Refresh/],
    [1, 'person_1', 'Person_1', /linked to itself/],
    [1, 'file_12', 'evidence_12', /linked to itself/],
    [1, 'person_2', 'person_3', /must belong to the active case/],
  ] as const) {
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
