/*
 * Exercises the case database on real temporary folders: when it refuses to open, how it closes
 * beside a second connection, and what it does about a database file that is missing or damaged.
 * Most tests call `ensureDb` and then look at the folder or the error code. Some replace functions
 * of `node:fs` to step in at an exact moment, and must restore them before they inspect the
 * result.
 */
import assert from 'node:assert/strict';
import fs, { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { describe, test } from 'node:test';
import { openQelDb } from '../../db/qel-db.ts';
import { codeOf } from '../../shared/errors.ts';
import { normalizeCaseNumberingSettings } from '../../shared/settings/case-numbering.ts';
import {
  createFileJobAuthority,
  type FileJobAuthority,
  runWithFileJobAuthority,
} from '../../utils/files/file-job-authority.ts';
import { ensureManagedDirectory } from '../../utils/storage/managed-storage.ts';
import type { CaseDatabase } from './case-database.ts';
import { createCorruptDbRecovery } from './recovery/corrupt-db-recovery.ts';
import { createCorruptDbRecoveryHold } from './recovery/corrupt-db-recovery-hold.ts';
import { readLostDatabaseNote } from './recovery/restore-notes.ts';
import { openTestCaseDatabase } from './test-case-database.ts';

/**
 * The hold and the test share one `recovery`, so a recovery that a test begins is seen by the
 * database. `closed` records that the system log was closed along with it.
 */
function newWorkspace() {
  const dataDir = mkdtempSync(join(tmpdir(), 'case-db-'));
  const recovery = createCorruptDbRecovery(dataDir);
  const closed: string[] = [];
  const caseDb = openTestCaseDatabase(dataDir, {
    recoveryHold: createCorruptDbRecoveryHold(recovery),
    closeSystemLogDb: () => closed.push('system log'),
  });
  return { dataDir, recovery, caseDb, closed };
}

type Workspace = ReturnType<typeof newWorkspace>;

function requestOn(channel: string): FileJobAuthority {
  const isCurrent = { actor: 'ann' };
  return createFileJobAuthority({
    channel,
    request: { window: {}, frame: 'main' },
    session: null,
    // Both checks return the same object, so the sign-in never changes during the request and a
    // refusal must have another cause.
    assertCurrent: () => isCurrent,
    revalidate: async () => isCurrent,
  });
}

describe('an open database is out of reach while', () => {
  // Each `hold` creates its obstacle after the database has been opened. `code` is expected from
  // both the case database and the system log.
  const rows: [what: string, hold: (workspace: Workspace) => void, code: string][] = [
    [
      'a restore is unfinished',
      ({ dataDir }) => writeFileSync(join(dataDir, '.qel-restore-recovery.json'), ''),
      'QEL_RESTORE_RECOVERY_REQUIRED',
    ],
    [
      'a damaged database waits for its administrator',
      ({ recovery }) => recovery.begin('damaged', { actor: 'ann', role: 'admin' }),
      'QEL_DB_RECOVERY_ACKNOWLEDGEMENT_REQUIRED',
    ],
    [
      'someone else maintains the workspace',
      ({ dataDir }) => mkdirSync(join(dataDir, '.qel-coordination/maintenance.lock'), { recursive: true }),
      'QEL_WORKSPACE_MAINTENANCE_ACTIVE',
    ],
    ['the process ends', ({ caseDb }) => caseDb.closeDb(), 'QEL_ENDING'],
  ];
  for (const [what, hold, code] of rows) {
    test(what, () => {
      const workspace = newWorkspace();
      const { caseDb } = workspace;
      // Opened first, because the obstacle has to block a connection that already works, not just
      // a first opening.
      caseDb.ensureDb();
      hold(workspace);
      assert.throws(() => caseDb.ensureDb(), { code });
      assert.throws(() => caseDb.openSystemLogDb(), { code });
    });
  }
});

describe('a request whose database is closed under it', () => {
  test('is refused the one that opens next', () => {
    const { caseDb } = newWorkspace();
    const request = requestOn('cases:list');
    runWithFileJobAuthority(request, () => caseDb.ensureDb());
    caseDb.closeLiveCaseDb({ strict: true });
    const code = 'FILE_JOB_RESOURCE_CHANGED';
    assert.throws(() => runWithFileJobAuthority(request, () => caseDb.ensureDb()), { code });
    // The refused call must not have opened a new database on its way.
    assert.equal(caseDb.getDbRef(), undefined);
    // Opened outside the request this time. The old request stays bound to the connection it began
    // with and is refused although a database is open.
    caseDb.ensureDb();
    assert.throws(() => runWithFileJobAuthority(request, () => caseDb.ensureDb()), { code });
  });

  test('goes on if it has closed it for its own maintenance', () => {
    const { caseDb } = newWorkspace();
    runWithFileJobAuthority(requestOn('db:reset'), () => {
      const before = caseDb.ensureDb();
      // With `resourceReplacement`, and on this channel, the request may go on with the connection
      // that replaces the one it closed.
      caseDb.closeLiveCaseDb({ strict: true, resourceReplacement: true });
      assert.notEqual(caseDb.ensureDb(), before);
    });
  });
});

describe('closing beside another Windows user', () => {
  // A second connection in this process plays the other user. It stays open until the test closes
  // it.
  const openTwice = () => {
    const workspace = newWorkspace();
    workspace.caseDb.ensureDb();
    const other = openQelDb({ dbPath: workspace.caseDb.dbPath });
    return { ...workspace, other };
  };

  test('succeeds for a sign-out, and says what it left undone', (t) => {
    const { caseDb, closed, other } = openTwice();
    // `BEGIN IMMEDIATE` takes the write lock at once and keeps it until `other` is closed, so
    // leaving the WAL mode can't succeed meanwhile.
    other.db.exec('BEGIN IMMEDIATE'); // The other user is saving something large.
    const { db } = caseDb.ensureDb();
    // Bound before the method is replaced, so the replacement can query the time limit without
    // calling itself.
    const pragma = db.pragma.bind(db);
    const waitLimits: number[] = [];
    t.mock.method(db, 'pragma', (source: string) => {
      if (!source.startsWith('busy_timeout'))
        waitLimits.push(Number(pragma('busy_timeout', { simple: true })));
      return pragma(source);
    });
    const { caseDbClosed, failures } = caseDb.closeLiveCaseDb();
    assert.deepEqual(waitLimits, [500, 500], 'no step waits long for the other user');
    // The connection is gone although the journal mode couldn't be changed. Without `strict` that
    // failure is returned, not thrown.
    assert.deepEqual([caseDbClosed, failures.map(({ stage }) => stage)], [true, ['journal_mode_delete']]);
    assert.deepEqual(closed, ['system log']);
    other.db.close();
  });

  test('fails for maintenance, which needs the file for itself', () => {
    const { caseDb, other } = openTwice();
    // The other connection holds no transaction here; being open is enough. The error still
    // reports `caseDbClosed: true`, as the own connection is closed even when the call throws.
    assert.throws(
      () => caseDb.closeLiveCaseDb({ strict: true }),
      (error: Error & { caseDbClosed?: boolean }) =>
        codeOf(error) === 'QEL_DB_CLOSE_FAILED' && error.caseDbClosed === true,
    );
    assert.equal(caseDb.getDbRef(), undefined);
    other.db.close();
  });
});

test('nothing was lost when two users start a new workspace at the same time', (t) => {
  const { dataDir, caseDb } = newWorkspace();
  const look = fs.existsSync;
  t.mock.method(fs, 'existsSync', (path: string) => {
    const isThere = look(path);
    // The other user creates the database and the evidence folder just after this one has looked.
    // The caller still gets the outdated answer that the file is missing, which beside an evidence
    // folder could be taken for a lost database.
    if (path === caseDb.dbPath && !isThere) {
      openQelDb({ dbPath: path }).db.close();
      ensureManagedDirectory(join(dataDir, 'evidence'));
    }
    return isThere;
  });
  // Named imports from `node:fs` keep the former function until this call. It is needed again
  // after the restore, or later tests would still run the replacement.
  syncBuiltinESMExports();
  const db = caseDb.ensureDb();
  t.mock.restoreAll();
  syncBuiltinESMExports();
  assert.deepEqual(readLostDatabaseNote(db, true), []);
});

describe('an empty database gives no id or number again by which originals are stored', () => {
  // `prepare` runs after the folders exist and before the first opening. In the last row it leaves
  // an empty database file, as if an earlier start had created it and then ended.
  const rows: [of: string, prepare: (caseDb: CaseDatabase) => void, options?: object][] = [
    ['a missing one', () => {}],
    ['a damaged one', () => {}, { allowPendingRecovery: true, replacesDamaged: true }],
    ['a missing one, after a crash', ({ dbPath }) => openQelDb({ dbPath }).db.close()],
  ];
  for (const [of, prepare, options] of rows) {
    test(of, () => {
      const { dataDir, caseDb } = newWorkspace();
      const evidence = ensureManagedDirectory(join(dataDir, 'evidence'));
      const makeFolders = (folder: string, ...names: string[]) =>
        names.forEach((name) => void mkdirSync(join(folder, name), { recursive: true }));
      // Only the first folder names and `ev-41` look like numbers to continue from, yet
      // 9007199254740990 must not count, nor may the digits of the backup folder.
      makeFolders(evidence, 'CASE-9007199254740990', '_physical/ev-41', '_physical/backup-20261229');
      const former = ensureManagedDirectory(join(dataDir, 'unit-3'));
      // The same case number exists under the current evidence folder and under another managed
      // one. Each `1.jpg` is made as a folder, since only its existence is checked.
      const photos = [evidence, former].map((root) => join(root, 'CASE-0007/_entity-photos/1.jpg'));
      for (const photo of photos) mkdirSync(photo, { recursive: true });
      makeFolders(dataDir, 'statements/case-3', 'recon-assets/case-12', 'map-plans/case-9007199254740991');
      // A file where a folder is expected. Failing to list it must not keep the other folders from
      // being read.
      writeFileSync(join(dataDir, 'map-snapshots'), 'can not be listed');
      prepare(caseDb);

      const { db, createCase, generateCaseNumber, purgeCase } = caseDb.ensureDb(options);
      const numbering = normalizeCaseNumberingSettings({ yearFormat: 'none' });
      const caseNo = generateCaseNumber(numbering);
      const caseId = createCase({ caseNo });
      const item = db.prepare('INSERT INTO evidence (case_id) VALUES (?)').run(caseId);
      // Each value is one above the highest that counts: `CASE-0007` gives `CASE-0008`,
      // `recon-assets/case-12` beats `statements/case-3` and gives 13, and `ev-41` gives 42.
      assert.deepEqual([caseNo, caseId, item.lastInsertRowid], ['CASE-0008', 13, 42]);
      assert.equal(createCase({ caseNo: 'CASE-0007' }), 14, 'a user may enter an old case again');
      fs.rmSync(join(dataDir, 'map-snapshots'));
      db.exec("UPDATE cases SET status = 'Archived', archived = 1");
      // Case 14 bears the number `CASE-0007`, so its purge meets folders that were there before
      // it. It must succeed and still leave their photos.
      assert.ok(purgeCase(14, 'ann').ok);
      assert.deepEqual(photos.filter(existsSync), photos, 'its purge leaves what it has not stored');
    });
  }
});

test('the last changes of a missing database are on disk before SQLite deletes them', (t) => {
  const { dataDir, caseDb } = newWorkspace();
  ensureManagedDirectory(join(dataDir, 'evidence'));
  const left = `${caseDb.dbPath}-wal`;
  writeFileSync(left, 'the last changes');
  // Holds inode numbers, as the flush gets a descriptor and not a path. They are read as `bigint`
  // because large ones would lose digits as a `number`.
  const flushed = new Set<bigint>();
  const flush = fs.fsyncSync;
  t.mock.method(fs, 'fsyncSync', (file: number) => {
    // A flush counts only while the original `-wal` file exists. One that came after its deletion
    // would leave a moment in which a power cut loses both.
    if (existsSync(left)) flushed.add(fs.fstatSync(file, { bigint: true }).ino);
    flush(file);
  });
  syncBuiltinESMExports();
  caseDb.ensureDb();
  t.mock.restoreAll();
  syncBuiltinESMExports();
  const aside = join(dataDir, '_corrupt_db');
  const folder = join(aside, fs.readdirSync(aside)[0] ?? '');
  const copy = join(folder, basename(left));
  assert.equal(fs.readFileSync(copy, 'utf8'), 'the last changes');
  // Windows can't flush a folder.
  const kept = process.platform === 'win32' ? [copy] : [copy, folder, aside, dataDir];
  const lost = kept.filter((path) => !flushed.has(fs.statSync(path, { bigint: true }).ino));
  assert.deepEqual(lost, []);
});

test('an interrupted purge is looked after when the database opens, and then every five minutes', (t) => {
  // Replaces the clock by which the interval is measured, so five minutes pass without waiting.
  let now = 0;
  t.mock.method(performance, 'now', () => now);
  const { dataDir, caseDb } = newWorkspace();
  const journal = join(dataDir, '.case-purge-journal/purge.json');
  mkdirSync(dirname(journal));
  const leaveJournal = (text: string) => writeFileSync(journal, text);
  const isLeft = () => {
    caseDb.ensureDb();
    return existsSync(journal);
  };

  // The first opening looks at time 0. It can't read this journal and leaves it in place.
  leaveJournal('unreadable');
  assert.equal(isLeft(), true);
  const readable = JSON.stringify({ version: 3, kind: 'case-purge', caseId: 1, entries: [] });
  leaveJournal(readable);
  // One millisecond short of five minutes after the first look, so even a readable journal isn't
  // touched yet. At 300,000 it is handled and removed.
  now = 299_999;
  assert.equal(isLeft(), true);
  now = 300_000;
  assert.equal(isLeft(), false);

  leaveJournal(readable);
  assert.equal(isLeft(), true);
  // The clock still stands at 300,000, so the removal that follows comes from opening anew and not
  // from the interval.
  caseDb.closeLiveCaseDb();
  assert.equal(isLeft(), false);
});
