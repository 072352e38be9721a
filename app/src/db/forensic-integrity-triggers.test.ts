/*
 * Runs SQL against real SQLite databases to see which changes the integrity triggers refuse and
 * which they let pass. `open` migrates a database and installs the triggers, and `openRecords`
 * adds the rows that the statements aim at. The refusals run on three connections to one file,
 * because a purge permission belongs to a single connection and another program brings its own
 * settings. The last tests follow that permission through nested purges and a thrown error, then
 * damage the trigger set and open the file again to see it rebuilt.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, describe, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import {
  createPurgeAuthorization,
  FORENSIC_TRIGGER_DEFINITIONS,
  installForensicIntegrityTriggers,
} from './forensic-integrity-triggers.ts';
import { migrateDatabase } from './schema/migrate.ts';
import { prepareConnection } from './sqlite-driver.ts';

/**
 * As long as a SHA-256 digest in hexadecimal. Statements that must count as a change use another
 * text, such as 'other', and those that must not change a hash repeat this one.
 */
const HASH = 'a'.repeat(64);

/** One protected record of each kind, in a case with two map workspaces; the first one's map is locked. */
const RECORDS = `
  INSERT INTO cases (id, case_no, status) VALUES (1, 'C-1', 'Active'), (2, 'C-2', 'Active');
  INSERT INTO case_map_workspaces VALUES ('w1', 1, 'A', 1, 'me', 't', 't'), ('w2', 1, 'B', 2, 'me', 't', 't');
  INSERT INTO evidence (id, case_id, path, sha256_hash, source_mac_times_json) VALUES
    (1, 1, '/a', '${HASH}', '{}'), (2, 1, '/b', NULL, NULL), (3, 1, '/c', '', NULL);
  INSERT INTO evidence_custody_events (id, evidence_id, event_type, actor, resulting_state, created_at)
    VALUES (1, 1, 'received', 'me', 'in_custody', 't');
  INSERT INTO packages (id, case_id, package_hash, version) VALUES (1, 1, '${HASH}', 1);
  INSERT INTO logs (id, ts, level, category, message) VALUES (1, 't', 'Audit', 'Case', 'said');
  INSERT INTO case_statements (
      id, case_id, statement_number, status, title, original_sha256, pdf_sha256, signed_copy_sha256,
      recorded_at, created_by, created_at, updated_at)
    VALUES
      (1, 1, 1, 'finalized', 'T', '${HASH}', '${HASH}', NULL, 't', 'me', 't', 't'),
      (2, 1, 2, 'voided', 'T', NULL, NULL, '${HASH}', 't', 'me', 't', 't'),
      (3, 1, 3, 'draft', 'T', NULL, NULL, NULL, 't', 'me', 't', 't');
  INSERT INTO case_map_artifacts VALUES
    ('a1', 1, 'w1', 1, NULL, '{}', 'p', '${HASH}', 9, 'me', 't'), ('a2', 1, 'w2', 2, NULL, '{}', 'p', '${HASH}', 9, 'me', 't');
  INSERT INTO case_map_plan_revisions VALUES
    ('r1', 'p', 1, 'w1', 1, NULL, 'n', 'n', 'p', '${HASH}', 1, 'image/png', 1, 1, 0, 0, 0, 1, 1, 2, 19, 'interior', 'me', 't', NULL),
    ('r2', 'p', 1, 'w2', 2, NULL, 'n', 'n', 'p', '${HASH}', 1, 'image/png', 1, 1, 0, 0, 0, 1, 1, 2, 19, 'interior', 'me', 't', NULL);
  INSERT INTO case_map_workspace_state (workspace_id, case_id, is_locked, current_artifact_id) VALUES ('w1', 1, 1, 'a1');
  INSERT INTO case_map_workspace_state (workspace_id, case_id) VALUES ('w2', 1);
  INSERT INTO case_map_state (case_id) VALUES (1);
  INSERT INTO recon_sessions (id, case_id) VALUES (1, 1), (2, 1);
  INSERT INTO recon_sources (id, session_id, file_hash) VALUES (1, 1, '${HASH}'), (2, 1, '');
  INSERT INTO recon_clips (id, session_id, file_hash) VALUES (1, 1, '${HASH}'), (2, 1, NULL);
  INSERT INTO recon_map_clips VALUES (1, 1, 'a1', '', 5, NULL, 0, 't', 't');`;

function open(file = ':memory:') {
  const db = new Database(file);
  // Registered before the migration, because a file opened for the second time already has
  // triggers that call `qel_purge_authorized`.
  const purge = createPurgeAuthorization(db);
  prepareConnection(db);
  migrateDatabase(db);
  // Passes on what the installation reports, so that a test can tell a rebuilt set from one that
  // was left alone.
  return { db, purge, triggers: installForensicIntegrityTriggers(db) };
}

/**
 * Without a file, each call gets a database of its own in memory. A file can take the records only
 * once, since the triggers refuse a second custody event or log row with the same id.
 */
function openRecords(file?: string) {
  const opened = open(file);
  // The triggers are already active here, so the order of the inserts counts: the locked state of
  // workspace w1 is accepted only because its artifact a1 exists by then.
  opened.db.exec(RECORDS);
  return opened;
}

/** The rule, and what it refuses. */
const REFUSED: [rule: string, ...attempts: string[]][] = [
  [
    'evidence SHA-256 is immutable after initial assignment',
    "UPDATE evidence SET sha256_hash = 'other' WHERE id = 1",
    'UPDATE evidence SET sha256_hash = NULL WHERE id = 1',
    "UPDATE evidence SET sha256_hash = 'x' WHERE id = 3",
    `INSERT INTO evidence (id, case_id, source_mac_times_json) VALUES (1, 1, '{}')
     ON CONFLICT (id) DO UPDATE SET sha256_hash = 'other'`,
    "INSERT OR REPLACE INTO evidence (id, case_id, sha256_hash) VALUES (3, 1, 'other')",
  ],
  [
    'evidence source timestamps are immutable after initial assignment',
    "UPDATE evidence SET source_mac_times_json = '[]' WHERE id = 1",
  ],
  ['evidence ID is immutable', 'UPDATE evidence SET rowid = 9 WHERE id = 2'],
  [
    'package hash is immutable after initial assignment',
    "UPDATE packages SET package_hash = 'other' WHERE id = 1",
    "INSERT OR REPLACE INTO packages (id, case_id, version, package_hash) VALUES (1, 1, 1, 'other')",
  ],
  ['package version is immutable after initial assignment', 'UPDATE packages SET version = 2 WHERE id = 1'],
  [
    'Reconstruction source SHA-256 is immutable after initial assignment',
    "UPDATE recon_sources SET file_hash = '' WHERE id = 1",
    "INSERT OR REPLACE INTO recon_sources (id, session_id, file_hash) VALUES (1, 1, 'other')",
  ],
  [
    'Reconstruction clip SHA-256 is immutable after initial assignment',
    'UPDATE recon_clips SET file_hash = NULL WHERE id = 1',
    "INSERT OR REPLACE INTO recon_clips (id, session_id, file_hash) VALUES (1, 1, 'other')",
  ],
  [
    'audit log rows are append-only',
    'UPDATE logs SET message = message',
    "INSERT OR REPLACE INTO logs (id, ts, level, category, message) VALUES (1, 't', 'Audit', 'Case', 'new')",
    "UPDATE sqlite_sequence SET seq = 0; REPLACE INTO logs (id, ts, level, category) VALUES (1, 't', 'l', 'c')",
    "INSERT INTO logs (id, ts, level, category) VALUES (1, 't', 'l', 'c') ON CONFLICT (id) DO UPDATE SET message = 'new'",
  ],
  ['audit log rows can be deleted only by authorized case purge', 'DELETE FROM logs'],
  ['custody event rows are append-only', "UPDATE evidence_custody_events SET notes = 'new'"],
  [
    'custody events can be deleted only by authorized case purge',
    'DELETE FROM evidence_custody_events',
    'DELETE FROM evidence WHERE id = 1',
    `INSERT OR REPLACE INTO evidence (id, case_id, sha256_hash, source_mac_times_json) VALUES (1, 1, '${HASH}', '{}')`,
    `INSERT OR REPLACE INTO evidence_custody_events (id, evidence_id, event_type, actor, resulting_state, created_at)
     VALUES (1, 1, 'released', 'me', 'released', 't')`,
  ],
  [
    'statement original SHA-256 is immutable after initial assignment',
    "UPDATE case_statements SET original_sha256 = 'other' WHERE id = 1",
  ],
  [
    'statement PDF SHA-256 is immutable after initial assignment',
    "UPDATE case_statements SET pdf_sha256 = 'other' WHERE id = 1",
  ],
  [
    'statement signed-copy SHA-256 is immutable after initial assignment',
    "UPDATE case_statements SET signed_copy_sha256 = 'other' WHERE id = 2",
  ],
  [
    'finalized statement content is immutable',
    ...[
      ...[
        'case_id',
        'statement_number',
        'revision_number',
        'supersedes_id',
        'source_kind',
        'title',
        'method',
      ],
      ...['provider_entity_type', 'provider_entity_id', 'provider_name', 'provider_role', 'statement_form'],
      ...['location', 'language', 'interpreter_name', 'taken_at', 'recorded_at', 'created_by', 'body_html'],
      ...['original_relative_path', 'original_name', 'original_mime', 'original_size_bytes'],
      ...['pdf_relative_path', 'pdf_size_bytes', 'previous_pdf_sha256', 'signature_method', 'signer_name'],
    ].map((column) => `UPDATE case_statements SET ${column} = '9' WHERE id = 1`),
    'UPDATE case_statements SET title = NULL WHERE id = 2',
  ],
  [
    'finalized statement lifecycle is immutable',
    "UPDATE case_statements SET status = 'draft' WHERE id = 1",
    "UPDATE case_statements SET status = 'finalized' WHERE id = 2",
  ],
  [
    'statement revisions can be deleted only by authorized case purge',
    'DELETE FROM case_statements WHERE id = 3',
    'DELETE FROM cases WHERE id = 1',
    `INSERT OR REPLACE INTO case_statements (id, case_id, statement_number, recorded_at, created_by, created_at, updated_at)
     VALUES (9, 1, 1, 't', 'me', 't', 't')`,
    'UPDATE OR REPLACE case_statements SET id = 1 WHERE id = 3',
    'UPDATE OR REPLACE case_statements SET statement_number = 1 WHERE id = 3',
  ],
  ['map artifacts are immutable', "UPDATE case_map_artifacts SET png_relative_path = 'other'"],
  [
    'map artifacts can be deleted only by authorized case purge',
    "DELETE FROM case_map_artifacts WHERE id = 'a2'",
    `INSERT OR REPLACE INTO case_map_artifacts VALUES ('a2', 1, 'w2', 2, NULL, '[]', 'p', '${HASH}', 9, 'me', 't')`,
  ],
  ['building plan revisions are immutable', 'UPDATE case_map_plan_revisions SET opacity = 0.5'],
  [
    'building plan revisions can be deleted only by authorized case purge',
    'DELETE FROM case_map_plan_revisions',
    `INSERT OR REPLACE INTO case_map_plan_revisions VALUES
     ('r3', 'p', 1, 'w1', 1, NULL, 'new', 'n', 'p', '${HASH}', 1, 'image/png', 1, 1, 0, 0, 0, 1, 1, 2, 19, 'interior', 'me', 't', NULL)`,
  ],
  [
    'Timeline Recon map clip provenance is immutable',
    'UPDATE recon_map_clips SET session_id = 2',
    "UPDATE recon_map_clips SET map_artifact_id = 'a2'",
    'UPDATE recon_map_clips SET duration_ms = 6',
    "UPDATE recon_map_clips SET created_at = 'u'",
    "INSERT OR REPLACE INTO recon_map_clips VALUES (1, 1, 'a1', '', 6, NULL, 0, 't', 't')",
  ],
  [
    'building plan state requires a same-case active revision',
    'UPDATE case_map_state SET plan_view_enabled = 1',
    "INSERT INTO case_map_state (case_id, active_plan_revision_id) VALUES (2, 'r1')",
  ],
  [
    'locked map state requires a same-case retained artifact',
    'UPDATE case_map_state SET is_locked = 1',
    "UPDATE case_map_state SET current_artifact_id = 'a1'",
    "INSERT INTO case_map_state (case_id, is_locked, current_artifact_id) VALUES (2, 1, 'a1')",
  ],
  [
    'map workspace state requires same-workspace records',
    "UPDATE case_map_workspace_state SET active_plan_revision_id = 'r2' WHERE workspace_id = 'w1'",
    "UPDATE case_map_workspace_state SET plan_view_enabled = 1 WHERE workspace_id = 'w2'",
    "INSERT OR REPLACE INTO case_map_workspace_state (workspace_id, case_id) VALUES ('w2', 2)",
  ],
  [
    'locked map workspace requires its retained artifact',
    "UPDATE case_map_workspace_state SET is_locked = 1 WHERE workspace_id = 'w2'",
    "UPDATE case_map_workspace_state SET is_locked = 1, current_artifact_id = 'a1' WHERE workspace_id = 'w2'",
    "UPDATE case_map_workspace_state SET is_locked = 0 WHERE workspace_id = 'w1'",
    "INSERT INTO case_map_workspace_state (workspace_id, case_id, is_locked) VALUES ('w2', 1, 1) ON CONFLICT DO NOTHING",
  ],
];

describe('the database refuses', () => {
  // A file rather than memory, because the three connections below must see the same rows and
  // triggers.
  const file = join(mkdtempSync(join(tmpdir(), 'guarded-')), 'qel.sqlite');
  // Fills the file and closes it, so that the connections below meet a database that already has
  // its triggers, as on a later start.
  openRecords(file).db.close();
  const { db } = open(file);
  // Has its own purge counter. A purge that runs here leaves the counter behind `db` at 0.
  const other = open(file);
  const foreign = new Database(file); // Another program's connection: it has none of our settings.
  // Only defines the SQL function that the triggers call. Without it, statements would fail for
  // the unknown function and not because of a rule.
  createPurgeAuthorization(foreign);
  // The tests run after this callback has returned, so closing the connections at its end would
  // leave them nothing to work with.
  after(() => {
    db.close();
    other.db.close();
    foreign.close();
  });
  // The rule serves as the test's title and as the expected message, so its wording must match the
  // trigger definition to the letter.
  for (const [rule, ...attempts] of REFUSED) {
    test(`because ${rule}`, () => {
      // The attempts share one set of rows. That works because RAISE(ABORT) undoes the refused
      // statement, so the next attempt finds the records as they were. An earlier statement in the
      // same text does stay: the reset of `sqlite_sequence` is kept, and the log row is then
      // protected by the lookup of its id.
      for (const attempt of attempts) {
        // An object makes `assert.throws` compare the whole message, so a refusal by a different
        // rule fails the test.
        const refusal = { message: `QEL integrity rule: ${rule}` };
        assert.throws(() => db.exec(attempt), refusal, attempt);
        // A purge on another connection authorises nothing on this one.
        other.purge.run(() => assert.throws(() => db.exec(attempt), refusal, attempt));
        // The pattern is matched against the error's name and message, and covers just the prefix
        // that the rules share. On this connection any rule of the set may be the one that
        // refuses.
        assert.throws(() => foreign.exec(attempt), /^SqliteError: QEL integrity rule: /, attempt);
      }
    });
  }
});

// Counterparts of the refusals: changes that come close to a rule without breaking it, so that a
// condition made too strict shows up.
describe('the database lets pass', () => {
  // What counts as unset differs by table. Evidence 2 may get a hash because it has NULL, while
  // the empty text of evidence 3 is refused above. Reconstruction source 2 has an empty text as
  // well but may be filled, because its triggers are built with `allowEmptyInitial`. The map
  // example must clear the artifact in the same update that unlocks, since an unlocked map may not
  // keep one.
  const passing: [what: string, sql: string][] = [
    ['a first hash', "UPDATE evidence SET sha256_hash = 'first' WHERE id = 2"],
    ['the same hash again', `UPDATE evidence SET sha256_hash = '${HASH}' WHERE id = 1`],
    [
      'a first hash of files that had an empty one',
      "UPDATE recon_sources SET file_hash = 'first' WHERE id = 2",
    ],
    [
      'a signed copy of a final statement',
      "UPDATE case_statements SET signed_copy_sha256 = 'first', signature_status = 'signed' WHERE id = 1",
    ],
    ['the voiding of a draft', "UPDATE case_statements SET status = 'voided' WHERE id = 3"],
    [
      'an opened map, and its next lock',
      `UPDATE case_map_workspace_state SET is_locked = 0, current_artifact_id = NULL;
       UPDATE case_map_workspace_state SET is_locked = 1, current_artifact_id = 'a2' WHERE workspace_id = 'w2'`,
    ],
  ];
  for (const [what, sql] of passing) {
    test(what, () => {
      // Fresh records for each statement, so none depends on what another changed. The test passes
      // if nothing is thrown.
      openRecords().db.exec(sql);
    });
  }
});

// Follows the purge counter: 1 in the outer purge, 2 in the inner one, 1 again after it, and 0
// once the error has left the outer one.
test('a purge may delete protected records, but only while it runs', () => {
  const { db, purge } = openRecords();
  // Used inside and outside a purge, so that the permission is the only thing that makes the
  // difference.
  const remove = () => db.exec('DELETE FROM evidence_custody_events');
  assert.throws(() =>
    purge.run(() => {
      // Deletes the event at depth 2. The return lowers the counter to 1, which still counts as
      // authorised.
      purge.run(remove);
      remove(); // The inner purge has not ended the outer one.
      // A purge lifts the ban on deleting only. The update trigger of the log has the condition
      // TRUE and never asks for a permission.
      assert.throws(() => db.exec("UPDATE logs SET message = 'new'"), /append-only/);
      // Leaves the purge by an error, so that the counter has to be lowered by the `finally` block
      // in `run`.
      throw new Error('given up');
    }),
  );
  // The purge has deleted the only event, and no transaction brings it back. The triggers fire
  // once for each row, so without a new event the last deletion would find nothing to refuse and
  // pass.
  db.exec(`INSERT INTO evidence_custody_events (evidence_id, event_type, actor, resulting_state, created_at)
    VALUES (1, 'received', 'me', 'in_custody', 't')`);
  assert.throws(remove, /authorized case purge/);
});

describe('the next open builds the set anew', () => {
  // The third value lists the triggers that the next open must report as missing. After a mere
  // change of version it is empty, because the set is still complete, and yet it is built again.
  const changes: [what: string, sql: string, missing: string[]][] = [
    [
      'after a trigger was removed',
      'DROP TRIGGER qel_logs_append_only_update',
      ['qel_logs_append_only_update'],
    ],
    [
      'after another version',
      "UPDATE meta SET value = '6' WHERE key = 'forensic_integrity_triggers_version'",
      [],
    ],
  ];
  for (const [what, sql, missing] of changes) {
    test(what, () => {
      // The change has to outlive its connection, which a database in memory would not.
      const file = join(mkdtempSync(join(tmpdir(), 'triggers-')), 'qel.sqlite');
      // The records are needed for the last check: an update of an empty log would fire no
      // trigger.
      const first = openRecords(file);
      first.db.exec(sql);
      first.db.close();
      // Installs again for either reason: a name is absent from `sqlite_master`, or the stored
      // version '6' differs from the current '7'.
      const { db, triggers } = open(file);
      // The version is spelled out here, so raising `FORENSIC_TRIGGER_SCHEMA_VERSION` means
      // changing this line too. The count follows the definitions by itself.
      const set = { installed: true, version: '7', triggerCount: FORENSIC_TRIGGER_DEFINITIONS.length };
      assert.deepEqual(triggers, { ...set, repairedMissingTriggers: missing });
      // The report alone would not show that the triggers work, so this tries the very one that
      // the first case dropped.
      assert.throws(() => db.exec("UPDATE logs SET message = 'new'"), /append-only/);
      db.close();
    });
  }
});
