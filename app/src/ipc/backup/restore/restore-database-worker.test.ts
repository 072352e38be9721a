/*
 * Runs the real adaptRestoredDatabase job on small databases in temporary folders. Each case
 * prepares a rebuilt database together with the files that a restore would have installed, lets
 * the job adapt it, and then opens the result or expects a refusal. Between them they cover
 * matching originals to files, stopping at unproven media, and encryption.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { sha256 } from '../../../db/cases/embedded-records.ts';
import { openQelDb, type QelDb } from '../../../db/qel-db.ts';
import { openSqliteDatabase } from '../../../db/sqlite-driver.ts';
import { runRestoreDatabaseJob } from './restore-database-jobs.ts';

/**
 * Stands for the evidence root of another computer. No test puts a file there, so paths below it
 * have to be moved to the workspace.
 */
const OTHER_ROOT = 'E:\\Other';

/**
 * Matches a database with one case and nothing else. Evidence that a test adds therefore shows up
 * as a count warning.
 */
const COUNTS = {
  cases: 1,
  evidence: 0,
  tasks: 0,
  findings: 0,
  comments: 0,
  mapArtifacts: 0,
  mapPlanRevisions: 0,
  reconMapClips: 0,
};

/** A rebuilt database whose case 1 has its files in a workspace of this computer. */
function prepareRestore(
  fill: (db: QelDb, evidenceRoot: string) => void,
  files: Readonly<Record<string, string>> = {},
) {
  const dataDir = mkdtempSync(join(tmpdir(), 'restore-'));
  const evidenceRoot = join(dataDir, 'evidence');
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(evidenceRoot, name)), { recursive: true });
    writeFileSync(join(evidenceRoot, name), content);
  }
  const dbPath = join(dataDir, 'rebuilt.sqlite');
  const db = openQelDb({ dbPath });
  // The first case gets id 1, which the fill functions rely on.
  db.createCase({ caseNo: 'C-1' });
  // Another computer's root together with an unrelated key, to show that only the root settings
  // are changed.
  db.setSetting('storage', { evidenceRoot: OTHER_ROOT, useCustomEvidenceRoot: true, autoArchive: true });
  fill(db, evidenceRoot);
  // Closed before the job runs, since the worker opens the same file itself.
  db.db.close();
  const adapt = (sourcePassphrase: string | null = null) =>
    runRestoreDatabaseJob('adaptRestoredDatabase', {
      dataDir,
      evidenceRoot,
      dbPath,
      archive: { folder: dataDir, formatVersion: 0 },
      expectedCounts: COUNTS,
      sourcePassphrase,
      createdAt: '',
      requester: 'ann',
      keptAccounts: null,
    });
  return { dbPath, adapt };
}

/**
 * Records an original with its size and hash but writes no file. The files come from the map given
 * to prepareRestore, so records and disk can disagree.
 */
function addFile(db: QelDb, root: string, storedName: string, content: string): void {
  const path = join(root, 'C-1', storedName);
  const evidenceId = db.addEvidence(1, { storedName, path, sizeBytes: content.length });
  db.recordEvidenceHash({ caseId: 1, evidenceId }, { path, hash: sha256(content) }, 'Ann');
}

test('each original gets its own file, also where a backup had to rename it', async () => {
  // The three photo contents are all six characters long, so size can't tell them apart; only the
  // hash can.
  const originals = [
    ['photo.jpg', 'second'],
    ['Photo.jpg', 'first.'],
    ['photo_1.jpg', 'third.'],
    ['photo.jpg', 'second'],
    ['lone.pdf', 'lone'],
    ['con.txt', 'device'],
  ] as const;
  // The names mislead on purpose: photo.jpg holds 'first.', which belongs to the record Photo.jpg.
  // The two equal records of 'second' must share out photo_1.jpg and photo_2.jpg between them.
  const files = {
    'C-1/photo.jpg': 'first.',
    'C-1/photo_1.jpg': 'second',
    'C-1/photo_1_1.jpg': 'third.',
    'C-1/photo_2.jpg': 'second',
    'C-1/lone.pdf': 'lone',
    'C-1/_con.txt': 'device',
  };
  // In the second round the recorded paths already lie in this workspace, where photo.jpg exists
  // but has the wrong content for its record.
  for (const isOwnBackup of [false, true]) {
    const { dbPath, adapt } = prepareRestore((db, evidenceRoot) => {
      const root = isOwnBackup ? evidenceRoot : OTHER_ROOT;
      for (const [name, content] of originals) addFile(db, root, name, content);
    }, files);
    assert.deepEqual(await adapt(), { countWarnings: ['evidence: expected 0, got 6'], dueCases: [] });
    const db = openQelDb({ dbPath });
    const paths = db.db.prepare<[], string>('SELECT path FROM evidence ORDER BY id').pluck().all();
    assert.deepEqual(
      paths.map((path) => readFileSync(path, 'utf8')),
      originals.map(([, content]) => content),
    );
    // Equal contents would hide two records that point to one file, so the paths must differ too.
    assert.equal(new Set(paths).size, paths.length);
    const { evidenceRoot, useCustomEvidenceRoot, autoArchive } = Object(db.getSetting('storage'));
    // The workspace uses its default folder, which is stored as an empty root, and autoArchive has
    // survived.
    assert.deepEqual([evidenceRoot, useCustomEvidenceRoot, autoArchive], ['', false, true]);
    db.db.close();
  }
});

test('a restore stops where a file cannot be proven', async () => {
  const attach = (db: QelDb) => {
    db.addPhysicalEvidence(1, { originalName: 'Phone' });
    const attachmentPath = 'E:\\Other\\_physical\\ev-1\\receipt';
    db.unaudited('test', () => db.setEvidenceMedia(1, { attachmentPath, attachmentHash: sha256('receipt') }));
  };
  const addPhoto = (db: QelDb) =>
    db.db.exec(`INSERT INTO case_people (case_id, photo_original_path) VALUES (1, 'E:\\Other\\p.png')`);
  // Both records lead to C-1/a. Its content proves the first, so the second finds its name taken.
  const addTwins = (db: QelDb, evidenceRoot: string) => {
    addFile(db, OTHER_ROOT, 'a', 'one');
    addFile(db, evidenceRoot, 'a', 'two');
  };
  // The attachment is tried twice: once with no file installed, and once with a file whose content
  // has changed.
  for (const [fill, files, message] of [
    [attach, {}, /^Restore cannot continue because custody media for EV-1 failed verification: /],
    [attach, { '_physical/ev-1/receipt': 'changed' }, /EV-1 failed verification: .* does not match/],
    [addTwins, { 'C-1/a': 'one' }, /file name of evidence 2 belongs to another item/],
    [addPhoto, {}, /person photo 1 in case C-1 is outside the managed evidence directory/],
  ] as const) {
    await assert.rejects(prepareRestore(fill, files).adapt(), { message });
  }
});

test('an encrypted backup stays encrypted, and leaves no journal', async () => {
  const { dbPath, adapt } = prepareRestore(() => {});
  assert.deepEqual(await adapt("it's secret"), { countWarnings: [], dueCases: [] });
  // Without the key the file doesn't even look like a database.
  assert.throws(() => openSqliteDatabase(dbPath), { code: 'SQLITE_NOTADB' });
  const db = openSqliteDatabase(dbPath, { key: "it's secret", readonly: true });
  // Only the database file is copied into place, so it must not depend on a write-ahead log.
  assert.equal(db.pragma('journal_mode', { simple: true }), 'delete');
  db.close();
});
