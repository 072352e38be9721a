/*
 * Writes audit rows to a test database and reads them back: the defaults of a bare entry, and one
 * row for a repeated event. The last group needs no database, as it calls the serializer alone,
 * with metadata just at and just over its size limit.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { describe, test } from 'node:test';
import { openTestDatabase } from '../test-database.ts';
import { MAX_AUDIT_METADATA_BYTES, serializeAuditMetadata } from './audit-log.ts';

test('an entry without details is a row of the system', () => {
  const { unit, db } = openTestDatabase();
  // A case id of 0 and an empty actor count as missing, so the row gets null and `System`.
  const id = unit.addLog({ caseId: 0, actor: '' });
  const { ts, ...row } = db.prepare('SELECT * FROM logs').get() as { ts: string };
  assert.match(ts, /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/);
  assert.deepEqual(row, {
    id,
    level: 'Info',
    category: 'System',
    case_id: null,
    actor: 'System',
    message: '',
    meta_json: null,
  });
});

test('an event that is reported again is recorded once', () => {
  const { unit, audit } = openTestDatabase();
  const meta = { event: 'a', count: 1 };
  const first = unit.addLogOnce({ message: 'first', meta });
  assert.equal(first.inserted, true);
  // Message, level and actor don't identify an event; its category and serialized metadata do.
  assert.deepEqual(unit.addLogOnce({ message: 'again', level: 'Audit', actor: 'Ana', meta }), {
    id: first.id,
    inserted: false,
  });
  unit.addLogOnce({ message: 'other category', category: 'Purge', meta });
  // Equal values in another key order give another JSON text, hence a new row.
  unit.addLogOnce({ message: 'other order', meta: { count: 1, event: 'a' } });
  assert.deepEqual(audit(), ['first', 'other category', 'other order']);
});

describe('the metadata of an audit row', () => {
  const quotes = 2;
  // Each `€` takes 3 bytes: 30,000 of them and the two quotes make 90,002, over the limit of
  // 65,536.
  const rows: [what: string, meta: string, isWhole: boolean][] = [
    ['at the limit', 'x'.repeat(MAX_AUDIT_METADATA_BYTES - quotes), true],
    ['one byte over it', 'x'.repeat(MAX_AUDIT_METADATA_BYTES - quotes + 1), false],
    ['few characters of many bytes', '€'.repeat(30_000), false],
  ];
  for (const [what, meta, isWhole] of rows) {
    test(what, () => {
      const text = JSON.stringify(meta);
      const omission = {
        metadataOmitted: true,
        reason: 'metadata_exceeds_64_kib',
        originalBytes: Buffer.byteLength(text),
        sha256: createHash('sha256').update(text).digest('hex'),
      };
      assert.equal(serializeAuditMetadata(meta), isWhole ? text : JSON.stringify(omission));
    });
  }
});
