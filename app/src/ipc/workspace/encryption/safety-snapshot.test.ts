/*
 * Exercises the snapshot functions directly on real files, without the worker or the journal. Each
 * test starts from a fresh temporary workspace whose small plain database has just been copied
 * into a snapshot, then damages the snapshot, the live files or the folder's contents. The checks
 * cover both the refusal and what is left on disk afterwards, since a refused restore or removal
 * must change nothing.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { noFileLinks } from '../../../../../tests/lacking.ts';
import { openSqliteDatabase } from '../../../db/sqlite-driver.ts';
import { hashFilePath, removeTreeSync } from '../../../utils/files/index.ts';
import { writeCaseDbSecurityConfig } from './security-config.ts';
import { createSnapshot, newSafetyDir, removeSnapshot, validateSnapshot } from './snapshot-files.ts';
import { restoreSnapshot } from './snapshot-restore.ts';

function newSnapshot() {
  const dataDir = mkdtempSync(join(tmpdir(), 'snapshot-'));
  const dbPath = join(dataDir, 'qel.sqlite');
  const db = openSqliteDatabase(dbPath);
  db.exec('CREATE TABLE t (x); INSERT INTO t VALUES (1)');
  db.close();
  // This only builds a path; createSnapshot makes the folder. With 'enable' a missing security
  // config is accepted, whereas 'disable' would throw.
  const safetyDir = newSafetyDir(dataDir, 'enable');
  const snapshot = createSnapshot({ dataDir, dbPath, key: null, operation: 'enable', safetyDir });
  return { dataDir, dbPath, safetyDir, snapshot };
}

test('a snapshot that is not the one of the journal, byte for byte, is refused', () => {
  // Rewrites the manifest and returns its new hash. Passed on as the journal's hash, it gets past
  // the integrity check, so that the later checks are reached.
  const reseal =
    (change: (manifest: { schemaVersion: number; files: object[] }) => void) => (folder: string) => {
      const path = join(folder, 'snapshot-manifest.json');
      const manifest = JSON.parse(readFileSync(path, 'utf8'));
      change(manifest);
      writeFileSync(path, JSON.stringify(manifest));
      return hashFilePath(path);
    };
  const [first = {}] = [{ name: '../qel.sqlite', sizeBytes: 1, sha256: '' }];
  for (const [tamper, message] of [
    [(folder: string) => writeFileSync(join(folder, 'snapshot-manifest.json'), '{}'), /manifest integrity/],
    [(folder: string) => writeFileSync(join(folder, 'qel.sqlite'), 'x'), /check failed for qel\.sqlite/],
    [(folder: string) => writeFileSync(join(folder, 'qel.sqlite'), ''), /file is empty: qel\.sqlite/],
    [(folder: string) => removeTreeSync(join(folder, 'qel.sqlite')), /check failed for qel\.sqlite/],
    [
      reseal((manifest) => {
        manifest.schemaVersion = 2;
      }),
      /version is unsupported/,
    ],
    [
      reseal((manifest) => {
        manifest.files = [];
      }),
      /contains no files/,
    ],
    [
      reseal((manifest) => {
        manifest.files = [first];
      }),
      /unsafe file name/,
    ],
    [
      reseal((manifest) => {
        // Doubles the list: the first qel.sqlite record verifies, then the second is refused
        // because its name is already taken.
        manifest.files.push(...manifest.files);
      }),
      /unsafe file name/,
    ],
  ] as const) {
    const { dataDir, safetyDir, snapshot } = newSnapshot();
    // Only the resealing cases return a hash. The others return nothing and keep the original one,
    // so a replaced manifest fails at once.
    const manifestSha256 = tamper(safetyDir) || snapshot.manifestSha256;
    assert.throws(() => validateSnapshot(dataDir, { ...snapshot, manifestSha256 }), {
      code: 'QEL_DB_SECURITY_SNAPSHOT_INVALID',
      message,
    });
  }
  const { dataDir, snapshot } = newSnapshot();
  // The journal holds a null hash until the copy is finished, and no manifest matches that.
  assert.throws(() => validateSnapshot(dataDir, { ...snapshot, manifestSha256: null }), /manifest integrity/);
  for (const safetyDir of [dataDir, join(dataDir, 'db_snapshot/db_security'), null]) {
    assert.throws(() => validateSnapshot(dataDir, { ...snapshot, safetyDir }), /not managed by QEL/);
  }
});

test('a restore puts back exactly what the snapshot holds, or leaves everything in place', () => {
  const { dataDir, dbPath, snapshot } = newSnapshot();
  const before = readFileSync(dbPath);
  writeFileSync(dbPath, 'rewritten');
  writeFileSync(`${dbPath}-journal`, 'old');
  writeCaseDbSecurityConfig(dataDir);
  if (!noFileLinks) {
    // The database is renamed before the -shm name is looked at, so the link stops the restore
    // after one move. The unchanged names and content below prove that this move was undone.
    symlinkSync(dbPath, `${dbPath}-shm`);
    const names = readdirSync(dataDir);
    assert.throws(() => restoreSnapshot({ dataDir, dbPath, snapshot }), /contains a reparse point/);
    assert.deepEqual(readdirSync(dataDir), names);
    assert.equal(readFileSync(dbPath, 'utf8'), 'rewritten');
    removeTreeSync(`${dbPath}-shm`);
  }

  restoreSnapshot({ dataDir, dbPath, snapshot });
  // The old journal and the config are gone: both were moved into the snapshot's folder, and a
  // snapshot of a plain database has no config to put back.
  assert.deepEqual(readdirSync(dataDir), ['db_snapshot', 'qel.sqlite']);
  // The first 100 bytes are SQLite's file header, in which a copy may differ, for example in its
  // change counter.
  assert.deepEqual(readFileSync(dbPath).subarray(100), before.subarray(100));
});

test('a snapshot is removed only if nothing outside it can be hurt', () => {
  const { dataDir, safetyDir } = newSnapshot();
  const outside = join(dataDir, 'outside');
  writeFileSync(outside, 'kept');
  const foreign = join(safetyDir, 'foreign');
  for (const [put, message] of [
    [() => symlinkSync(outside, foreign), /foreign is a reparse point, so the snapshot was kept/],
    [() => linkSync(outside, foreign), /foreign has another hard link/],
    [() => mkdirSync(foreign), /foreign is not a regular file/],
  ] as const) {
    if (/reparse/.test(message.source) && noFileLinks) continue;
    put();
    assert.throws(() => removeSnapshot(dataDir, safetyDir), message);
    // Takes away the link, not its target, so the next case meets a single foreign entry.
    removeTreeSync(foreign);
  }
  assert.throws(() => removeSnapshot(dataDir, dataDir), /not managed by QEL/);
  // The refused removals have overwritten nothing, because all entries are checked before the
  // first is zeroed.
  assert.match(readFileSync(join(safetyDir, 'qel.sqlite'), 'latin1'), /^SQLite/);
  assert.deepEqual(removeSnapshot(dataDir, safetyDir), []);
  assert.equal(existsSync(safetyDir), false);
  // Removing a missing snapshot succeeds, so a cleanup can be repeated after a crash.
  assert.deepEqual(removeSnapshot(dataDir, safetyDir), []);
  assert.equal(readFileSync(outside, 'utf8'), 'kept');
});
