/*
 * Checks the CSV export and the summary against the same five events, chosen so that each one
 * meets an edge case. Every test fills its own database through openSession, so neither depends on
 * the other having run. The export is read back from disk and compared with the hash, size and
 * count that the writer returned.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openTestDatabase } from '../test-database.ts';
import { summarizeReconEvents, writeReconEventsCsv } from './event-reports.ts';
import { createReconRepository } from './recon-repository.ts';

/** Two logs, of which the second comes first at equal times. */
function openSession() {
  const { db, unit } = openTestDatabase({});
  // Source 1 has no name, so its rows must show the file name from its path. Event 12 has neither
  // a time nor an exclusion flag, and event 13 lies before 1970.
  db.exec(`
    INSERT INTO recon_sessions (id, case_id) VALUES (1, 1);
    INSERT INTO recon_sources (id, session_id, source_name, file_path, source_precedence) VALUES (1, 1, '', '/x/doors.csv', 2), (2, 1, 'Till', '', 1);
    INSERT INTO recon_events (id, session_id, source_id, category, recon_ts, description, is_excluded, corrected_fields_json, review_note) VALUES
      (9, 1, 1, 'access', '2024-01-15T14:30:00.000Z', '=1+1', 0, '{"b":1,"a":[null]}', 'Seen'),
      (10, 1, 1, 'access', '2024-01-15T14:30:00.000Z', 'a "b"', 0, NULL, ' '),
      (11, 1, 2, '', '2024-01-15T14:30:00.000Z', 'till', 1, '{}', NULL),
      (12, 1, 2, 'pos', '', 'soon', NULL, NULL, NULL),
      (13, 1, 2, 'pos', '1969-07-20T20:17:00.000Z', 'early', 0, NULL, NULL)`);
  return { db, sources: createReconRepository(unit).listReconSources(1) };
}

test('the chronology has every event in one order, and is hashed as it is written', () => {
  const { db, sources } = openSession();
  const path = join(mkdtempSync(join(tmpdir(), 'events-')), 'events.csv');
  const { sha256, sizeBytes, eventCount } = writeReconEventsCsv(db, { sessionId: 1, sources, path });
  const text = readFileSync(path, 'utf8');
  assert.deepEqual(
    { sha256, sizeBytes, eventCount },
    {
      sha256: createHash('sha256').update(text).digest('hex'),
      sizeBytes: Buffer.byteLength(text),
      eventCount: 5,
    },
  );
  // The file ends with a line break, so the last element of the split is empty and is cut off
  // below.
  const [heading = '', ...rows] = text.split('\r\n');
  assert.equal(heading.split(',').length, 26);
  // Event 13 of 1969 precedes event 12, which sorts as 1970. The other three share a time: source
  // 2 has precedence 1 and goes first, then ids 9 and 10 decide.
  assert.deepEqual(
    rows.slice(0, -1).map((row) => row.split(',', 4).join()),
    ['13,1,2,"Till"', '12,1,2,"Till"', '11,1,2,"Till"', '9,1,1,"doors.csv"', '10,1,1,"doors.csv"'],
  );
  // Event 9 is the fourth row. Its formula gets an apostrophe, its JSON keys are sorted, and the
  // expected "true" can only be its conflict cell, as it isn't excluded.
  const edited = rows[3] ?? '';
  for (const cell of [`"'=1+1"`, '"{""a"":[null],""b"":1}"', '"false"', '"true"'])
    assert.ok(edited.includes(cell), cell);
});

test('a session is summarised by what its events need to be trusted', () => {
  const { db } = openSession();
  // Null flags count as included, and neither '{}' nor a note of one space counts as a correction
  // or a note. Equal category counts are ordered by label.
  assert.deepEqual(summarizeReconEvents(db, 1), {
    total: 5,
    included: 4,
    excluded: 1,
    conflicts: 2,
    corrected: 1,
    reviewNotes: 1,
    missingTime: 1,
    categories: [
      { label: 'access', count: 2 },
      { label: 'pos', count: 2 },
      { label: 'Uncategorized', count: 1 },
    ],
  });
  assert.equal(summarizeReconEvents(db, 2).total, 0);
});
