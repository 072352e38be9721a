/*
 * Compares the rebuilding of a backup's database with a plain SQLite snapshot of the same data.
 * The source gets 100,000 evidence rows and one audit row for each, is closed, and is opened again
 * with the application's own function. Both ways are then timed in three rounds, and the limit is
 * a ratio, so it depends less on the speed of the machine.
 */
import { join } from 'node:path';
import {
  type BackupDatabaseFiles,
  validateAndNormalizeBackupDatabase,
} from '../app/src/db/backup/rebuild/rebuild-database.ts';
import { openQelDb } from '../app/src/db/qel-db.ts';
import { createConsistentSqliteSnapshot } from '../app/src/db/sqlite-snapshot.ts';
import { newFolder } from '../tests/open-app.ts';
import { measure, timed } from './measure.ts';

const ITEMS = 100_000;
const CASES = 20_000;

const folder = newFolder('rebuild');
const extractedDb = join(folder, 'qel.sqlite');
const filled = openQelDb({ dbPath: extractedDb });
// The remainder spreads the items in turn, five to a case: item 1 goes to case 2, and item 20,000
// to case 1. The log entries are read from the evidence rows, so hashes and sizes agree.
filled.db.exec(`
  CREATE TEMP TABLE numbers AS
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${ITEMS}) SELECT n FROM numbers;
  INSERT INTO cases (id, case_no, status) SELECT n, 'CASE-' || n, 'Active' FROM numbers WHERE n <= ${CASES};
  INSERT INTO evidence (case_id, stored_name, path, size_bytes, sha256_hash)
    SELECT n % ${CASES} + 1, n || '.jpg', '/evidence/CASE-' || (n % ${CASES} + 1) || '/' || n || '.jpg', n,
      lower(hex(randomblob(32))) FROM numbers;
  INSERT INTO logs (ts, level, category, case_id, message, meta_json)
    SELECT '2026-01-01T00:00:00.000Z', 'Audit', 'File', case_id, 'Original file accepted by verified intake',
      json_object('evidenceId', id, 'verifiedIntake', json_object('sha256', sha256_hash, 'sizeBytes', size_bytes))
    FROM evidence`);
filled.db.close();
const { db } = openQelDb({ dbPath: extractedDb }); // Gives each case its map workspace.

await measure(
  `rebuilding a backup of ${ITEMS} evidence and audit rows`,
  { reference: "of SQLite's own copy", limit: 6, rounds: 3 },
  async () => {
    // Each round gets a new folder, so the name of the copy is free. The connection stays open
    // over all rounds: it is the source of the reference copy, and closing the last connection to
    // a WAL database removes the -wal file named here.
    const files: BackupDatabaseFiles = {
      extractedDb,
      extractedWal: `${extractedDb}-wal`,
      extractedShm: null,
      tempDir: newFolder('rebuild'),
      sourcePassphrase: null,
    };
    const copy = join(files.tempDir, 'copy.sqlite');
    return {
      ours: await timed(() => validateAndNormalizeBackupDatabase(files)),
      reference: await timed(() => createConsistentSqliteSnapshot(db, copy)),
    };
  },
);
db.close();
