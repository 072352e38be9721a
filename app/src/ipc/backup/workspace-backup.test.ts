/*
 * Runs the real `db:backup` handler against a workspace on disk, then judges the archive, the
 * answer, the audit log and what is left in the folders. `openBackupWorkspace` builds the
 * workspace and catches the handler as it is registered; tests then damage files or records
 * through its helpers and call `backUp`. The helpers share one `state` object, whose `chosenPath`,
 * `isSignedIn` and `whileCopying` can be changed between calls or in the middle of one. Stopped
 * backups answer with a list of files, while other failures reject, and the table of troubles
 * checks both as text.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { describe, test } from 'node:test';
import { alterOriginal } from '../../../../tests/alter-original.ts';
import { noArchivers, noFileLinks } from '../../../../tests/lacking.ts';
import { readZip } from '../../../../tests/read-zip.ts';
import { runDatabaseJob } from '../../db/backup/database-jobs.ts';
import { openQelDb } from '../../db/qel-db.ts';
import { openSqliteDatabase } from '../../db/sqlite-driver.ts';
import { describeStoppingFile, type StoppingFile } from '../../shared/backup/readiness.ts';
import { cancelFileJob, getIntegrityStaging, onFileJobEvent } from '../../utils/files/index.ts';
import { createAuthDb } from '../access/auth-db.ts';
import type { AttachHandlers, Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { PLACEMENT } from '../maps/test-map-workspace.ts';
import { openStatementWorkspace } from '../statements/test-workspace.ts';
import { setRuntimeCaseDbPassphrase } from '../workspace/encryption/case-db-security.ts';
import { registerDbMaintenanceHandlers } from './workspace-backup.ts';

interface Answer {
  readonly ok: boolean;
  readonly reason?: string;
  readonly filePath?: string;
  readonly restoreRefusal?: string | null;
  readonly files?: readonly StoppingFile[];
  readonly isCancelled?: boolean;
}

/**
 * Recorded hashes are computed from text rather than from the file, so a test can record one
 * content and write another.
 */
const sha256 = (content: string) => createHash('sha256').update(content).digest('hex');
type Handler = (payload: object, call: Call) => Promise<Answer>;

/** A workspace with an account, an attached statement and an export. `chosenPath` is where the backup is saved. */
async function openBackupWorkspace() {
  const workspace = openStatementWorkspace();
  const { context, call, db, outputFolder } = workspace;
  // `Object.assign` extends the workspace's own `state` instead of copying it, so what a test sets
  // here is seen by the helpers that already hold that object.
  const state = Object.assign(workspace.state, { whileCopying() {} });
  const { dataDir } = context;
  const authDb = createAuthDb();
  authDb.initAuthDb(dataDir);
  let backUp: Handler | undefined;
  // Stands in for the real registration: it keeps the `db:backup` handler so that tests can call
  // it directly, with no window or channel between.
  const attach = ((_table: object, given: Record<string, Handler>) => {
    backUp = given['db:backup'];
  }) as unknown as AttachHandlers;
  // The handler asks for this path after the destination is chosen and before anything is staged.
  // That makes it a fixed point at which `whileCopying` can change the workspace during a running
  // backup.
  const watched = {
    ...authDb,
    getStoredAuthDbPath() {
      state.whileCopying();
      return authDb.getStoredAuthDbPath();
    },
  };
  registerDbMaintenanceHandlers({ ...context, authDb: watched, attach } as unknown as IpcHandlerContext);
  const { originalRelativePath } = await workspace.attachOriginal();
  state.chosenPath = join(outputFolder, 'backup.zip');

  // Content defaults to the relative name, so a test can work out the size and hash of such a file
  // from its name alone.
  function write(name: string, content = name): string {
    const path = join(dataDir, name);
    fs.mkdirSync(dirname(path), { recursive: true });
    fs.writeFileSync(path, content);
    return path;
  }
  write('exports/report.pdf');
  // No record refers to this file until `addPlan` publishes a plan with the same path. Before
  // that, a backup must leave it out.
  write('map-plans/case-1/leftover.png');

  return {
    ...workspace,
    state,
    write,
    statementFile: () => join(dataDir, String(originalRelativePath)),
    // Expects exactly one file in the output folder, so it also proves that the backup, or the
    // older one, is still there. The hidden folder beside the destination and the staging copies
    // must both be gone.
    assertNothingElseLeft() {
      assert.deepEqual(fs.readdirSync(outputFolder), ['backup.zip']);
      assert.deepEqual(fs.readdirSync(getIntegrityStaging().root), []);
    },
    /** An original with its recorded hash, whose file may hold something else. */
    addOriginal(name: string, { storedName = 'photo.jpg', recorded = name } = {}): string {
      // The file lies on disk under `name` and holds `name` as its content, while `storedName`
      // decides what it is called in the archive. `sizeBytes` is `name.length`, which equals the
      // byte size only for ASCII names.
      const path = write(`evidence/C-1/${name}`, name);
      const id = db.addEvidence(1, { originalName: name, storedName, path, sizeBytes: name.length });
      // The hash is of `recorded`, not of the file. With the name `damaged` and `recorded:
      // 'original'`, the size of 7 still agrees and only the hash tells the difference.
      db.db.exec(`UPDATE evidence SET sha256_hash = '${sha256(recorded)}' WHERE id = ${id}`);
      return path;
    },
    backUp: async () => backUp?.({}, call),
    /** `7z` and `unzip` test the archive, too. */
    readArchive() {
      const { chosenPath: zip } = state;
      // Where the two programs aren't installed, the archive is still checked by `readZip` below.
      if (!noArchivers) {
        execFileSync('unzip', ['-tqq', zip]);
        execFileSync('7z', ['t', zip]);
      }
      const entries = readZip(zip);
      // An entry that isn't there reads as the text `undefined`, so a comparison fails plainly and
      // parsing a missing `backup_meta.json` throws.
      const read = (path: string) => String(entries.get(path));
      const names = [...entries.keys()];
      return { read, names, meta: JSON.parse(read('backup_meta.json')) };
    },
    auditMessages: () =>
      db.db.prepare("SELECT message FROM logs WHERE message LIKE 'Database backup%'").pluck().all(),
  };
}

type Workspace = Awaited<ReturnType<typeof openBackupWorkspace>>;

test('a backup holds every file with its hash, and two originals of one name stay apart', async () => {
  const ws = await openBackupWorkspace();
  ws.addOriginal('one');
  // Differs from `photo.jpg` only in case, so the two would overwrite each other when extracted to
  // a file system that ignores case. The second is therefore packed as `PHOTO_1.jpg`.
  ws.addOriginal('two', { storedName: 'PHOTO.jpg' });
  ws.addOriginal('aux', { storedName: 'aux.txt' });
  fs.mkdirSync(join(ws.context.dataDir, 'exports/empty'));
  const { ok, filePath } = (await ws.backUp()) ?? {};
  assert.deepEqual({ ok, filePath }, { ok: true, filePath: ws.state.chosenPath });

  const { read, names, meta } = ws.readArchive();
  // Takes out the inventory, checked separately below, and three values this test doesn't compare.
  // The remaining facts are compared whole, so a field added to the metadata fails here until it
  // is listed.
  const { inventory, createdAt, appVersion, dbEncryption, ...facts } = meta;
  assert.deepEqual([read('evidence/C-1/photo.jpg'), read('evidence/C-1/PHOTO_1.jpg')], ['one', 'two']);
  assert.ok(!names.includes('map-plans/case-1/leftover.png')); // No record names it.
  assert.ok(names.includes('evidence/C-1/_aux.txt')); // Windows can't extract a file named "aux".
  // `backup_meta.json` can't be in the inventory that it contains, and folder entries, which end
  // in a slash, have no content to hash. The comparison below also requires the inventory to
  // follow the order of the archive.
  const files = names.filter((name) => !name.endsWith('/') && name !== 'backup_meta.json');
  assert.deepEqual(
    inventory.map(({ path }: { path: string }) => path),
    files,
  );
  const folders = ['evidence', 'exports', 'recon', 'statements', 'map-snapshots', 'map-plans'];
  const noAssets = { recordCount: 0, uniqueAssetCount: 0, recoveredRecordCount: 0, opaqueRecordCount: 0 };
  assert.deepEqual(facts, {
    formatVersion: 7,
    complete: true,
    qualifications: { firstObservedBaselines: 0 },
    snapshotMethod: 'vacuum_into',
    dbFile: 'qel.sqlite',
    includesAuthDb: true,
    includes: ['qel.sqlite', 'qel-auth.sqlite', ...folders],
    recon: { manifest: 'recon/recon_assets.json', ...noAssets, derivedHashRecordCount: 0 },
    maps: { recordCount: 0 },
    mapPlans: { recordCount: 0, uniqueSourceCount: 0 },
  });
  // Folders have entries of their own, without which an empty one such as `exports/empty` would be
  // lost on extraction.
  for (const folder of [...folders, 'recon/assets', 'exports/empty']) assert.ok(names.includes(`${folder}/`));
  assert.deepEqual(ws.auditMessages(), ['Database backup created']);
  ws.assertNothingElseLeft();
});

test('a backup that no restore would accept says so', async () => {
  const ws = await openBackupWorkspace();
  assert.equal((await ws.backUp())?.restoreRefusal, null);
  // Foreign keys must be off for the insert, since there is no case 99. The backup is still made,
  // and only `restoreRefusal` tells of the broken reference.
  ws.db.db.exec(`
    PRAGMA foreign_keys = OFF;
    INSERT INTO packages (case_id, version, name, created_at) VALUES (99, 1, 'Of a deleted case', '')`);
  assert.match((await ws.backUp())?.restoreRefusal ?? '', /foreign key check at packages$/);
  ws.assertNothingElseLeft();
});

/** Returns the file of a building plan. */
function addPlan({ db, context }: Workspace): string {
  // The file written by `openBackupWorkspace` holds its own path as content, so the hash and size
  // recorded below are true until a test changes it.
  const sourceRelativePath = 'map-plans/case-1/leftover.png';
  const { id: workspaceId } = db.createMapWorkspace(1, { name: 'Yard', actor: 'Ana' });
  const source = {
    sourceOriginalName: 'plan.png',
    sourceRelativePath,
    sourceSha256: sha256(sourceRelativePath),
    sourceSizeBytes: sourceRelativePath.length,
    sourceMime: 'image/png',
    sourceWidthPx: 1,
    sourceHeightPx: 1,
  };
  db.publishMapPlanRevision(1, { planId: 'p', workspaceId, placement: PLACEMENT, source, actor: 'Ana' });
  return join(context.dataDir, sourceRelativePath);
}

/**
 * One line per file, in the order of the answer. An answer without files gives an empty text, so a
 * backup that unexpectedly succeeds can't match the patterns of the troubles.
 */
const refusalOf = (answer: Answer | undefined): string =>
  (answer?.files ?? []).map(describeStoppingFile).join('\n');

test('one refusal names every original that is lost or damaged, and a cancel those found by then', async (t) => {
  const ws = await openBackupWorkspace();
  fs.rmSync(ws.addOriginal('lost'));
  ws.addOriginal('damaged', { recorded: 'original' });
  // Leaves 3 of 9 bytes, so the size alone gives this one away, whereas `damaged` keeps its size
  // and has to be read.
  fs.truncateSync(ws.addOriginal('shortened'), 3);
  const plan = addPlan(ws);
  // Keeps the size of the plan, so that only its hash can reveal the change.
  fs.writeFileSync(plan, 'X'.repeat(fs.statSync(plan).size));
  fs.writeFileSync(ws.statementFile(), 'ORIGINAL');
  const video = ws.write('recon-assets/case-1/lobby.mp4', 'LOBBY');
  ws.db.db.exec(`INSERT INTO recon_sessions (id, case_id) VALUES (1, 1);
    INSERT INTO recon_clips (session_id, file_path, file_size, file_hash) VALUES (1, '${video}', 5, '${sha256('lobby')}')`);

  const counts: unknown[] = [];
  // Does nothing in the first run, which therefore goes on to the end and finds all the files. The
  // second run gets the real cancel.
  let cancel = (_jobId: string) => {};
  onFileJobEvent(({ failedCount, jobId }) => {
    if (!failedCount) return;
    counts.push(failedCount);
    cancel(jobId);
  });
  t.after(() => onFileJobEvent(() => {}));
  const whole = await ws.backUp();
  assert.equal(whole?.isCancelled, false);
  const named = whole?.files?.map(({ label, place }) => [label, basename(place)]);
  // EV-3 comes before EV-2: the missing and the shortened original are reported ahead of the one
  // whose content had to be hashed.
  assert.deepEqual(named, [
    ['EV-1: lost', 'lost'],
    ['EV-3: shortened', 'shortened'],
    ['EV-2: damaged', 'damaged'],
    ['Timeline Reconstruction, clip lobby.mp4', 'lobby.mp4'],
    ['STM-001 R01 original', basename(ws.statementFile())],
    ['Yard, building plan Ground floor', 'leftover.png'],
  ]);
  // The first event that reports failures already counts both `lost` and `shortened`. The cancel
  // below is sent at that event, so those two must be in the cancelled answer.
  assert.equal(counts[0], 2);

  cancel = cancelFileJob;
  const cancelled = await ws.backUp();
  assert.equal(cancelled?.isCancelled, true);
  assert.match(refusalOf(cancelled), /EV-1: lost\..*\n.*EV-3: shortened\./);
  assert.deepEqual(fs.readdirSync(ws.outputFolder), []);
});

/**
 * Each row has a title, a cause that runs before the backup, and a pattern for the refusal. Since
 * `.` matches no line break, a pattern with `^` and `$` also fixes how many files are named.
 */
const TROUBLES: readonly [string, (ws: Workspace) => unknown, message: RegExp][] = [
  [
    'two lost originals, a lost statement and a lost building plan',
    (ws) => {
      for (const name of ['one', 'two']) fs.rmSync(ws.addOriginal(name));
      fs.rmSync(ws.statementFile());
      fs.rmSync(addPlan(ws));
    },
    /^Case \S+ EV-1: one\. The original file is missing\. It belongs at \S+one\nCase .* EV-2: two\. .*\n.* STM-001 R01 original\. The file is missing or has changed\. .*\n.* Yard, building plan Ground floor\. The managed building-plan source is missing\. It belongs at \S+leftover\.png$/,
  ],
  [
    'two originals of the same size with other bytes',
    (ws) => {
      // All three names and the recorded `...` are 3 bytes long, so no size differs. Only `two`
      // has its true hash, and the pattern admits just EV-1 and EV-3.
      for (const name of ['one', 'two', 'six'])
        ws.addOriginal(name, { recorded: name === 'two' ? name : '...' });
    },
    /^Case \S+ EV-1: one\. .* its SHA-256 has changed\. It belongs at .*\nCase \S+ EV-3: six\. .*$/,
  ],
  [
    'a folder in the place of an original',
    (ws) => {
      // Something still exists at the path, so the refusal must say that it can't be read, not
      // that it is missing.
      const path = ws.addOriginal('one');
      fs.rmSync(path);
      fs.mkdirSync(path);
    },
    /EV-1: one\. The original file could not be read\./,
  ],
  [
    'a link among the exports',
    (ws) => fs.symlinkSync('/etc/hostname', join(ws.context.dataDir, 'exports/host')),
    /^Folder exports\. Backup staging cannot include symbolic links: host$/,
  ],
  [
    'a forged record, which hides no damaged file',
    (ws) => {
      ws.addOriginal('one', { recorded: 'two' });
      // Copying the row through a temporary table avoids naming every column. The path `../key`
      // leads out of the statements folder and must be refused, while the damaged EV-1 is still
      // named on the next line.
      ws.db.db.exec(`CREATE TEMP TABLE forged AS SELECT * FROM case_statements;
        UPDATE forged SET id = 9, statement_number = 9, original_relative_path = '../key';
        INSERT INTO case_statements SELECT * FROM forged`);
    },
    /^Folder statements\. STM-009 R01 original has an invalid .*\n.* EV-1: one\. /,
  ],
  [
    'a changed building plan',
    (ws) => fs.writeFileSync(addPlan(ws), 'X'.repeat('map-plans/case-1/leftover.png'.length)),
    /Yard, building plan Ground floor\. The managed building-plan source no longer matches its recorded integrity baseline\./,
  ],
  [
    'a lost statement of two revisions',
    (ws) => {
      // Both revisions now refer to one file. The pattern allows a single line, so the lost file
      // is named once, under R01.
      ws.db.db.exec(`CREATE TEMP TABLE amended AS SELECT * FROM case_statements;
        UPDATE amended SET id = 7, revision_number = 2;
        INSERT INTO case_statements SELECT * FROM amended`);
      fs.rmSync(ws.statementFile());
    },
    /^Case \S+ STM-001 R01 original\. The file is missing or has changed\. It belongs at .*$/,
  ],
  [
    'a statement of the same size with other bytes',
    (ws) => alterOriginal(ws.statementFile(), 'ORIGINAL'),
    /^Case \S+ STM-001 R01 original\. The file is missing or has changed\. It belongs at /,
  ],
  [
    'a sign-out',
    ({ state }) => {
      // Signing out at this point comes after the destination was chosen, so it is the checks
      // during the backup that have to notice it.
      state.whileCopying = () => {
        state.isSignedIn = false;
      };
    },
    /^Not authenticated$/,
  ],
  [
    'an audit row that is refused',
    ({ db }) =>
      db.db.exec(`CREATE TEMP TRIGGER refuse BEFORE INSERT ON logs WHEN NEW.message LIKE 'Database backup%'
        BEGIN SELECT RAISE(ABORT, 'no audit'); END`),
    /^no audit$/,
  ],
];

describe('no backup is made, and the older one stays, after', () => {
  for (const [trouble, cause, message] of TROUBLES) {
    test(trouble, { skip: /^a link/.test(trouble) && noFileLinks }, async () => {
      const ws = await openBackupWorkspace();
      fs.writeFileSync(ws.state.chosenPath, 'older');
      await cause(ws);
      // Turns an answer and a rejection alike into text, so one pattern per row serves for both.
      const refusal = await ws.backUp().then(
        (answer) => refusalOf(answer),
        (error) => error.message,
      );
      assert.match(refusal, message);
      // Matters most for the refused audit row, which fails when the archive is already complete:
      // without its audit row, the new archive may not take the place of the older one.
      assert.equal(fs.readFileSync(ws.state.chosenPath, 'utf8'), 'older');
      assert.deepEqual(ws.auditMessages(), []);
      ws.assertNothingElseLeft();
    });
  }
});

test('a second backup is told to wait', async () => {
  const ws = await openBackupWorkspace();
  // Not awaited: the handler marks itself as running before its first wait, so the next call finds
  // it busy.
  const first = ws.backUp();
  assert.deepEqual(await ws.backUp(), { ok: false, reason: 'busy' });
  assert.equal((await first)?.ok, true);
  ws.state.chosenPath = '';
  // The answer is `cancelled` and no longer `busy`, which shows that the mark is cleared once a
  // backup ends.
  assert.deepEqual(await ws.backUp(), { ok: false, reason: 'cancelled' });
});

test('the copy of an encrypted database stays encrypted, and comes with its security record', async (t) => {
  const ws = await openBackupWorkspace();
  const { dataDir, caseDb } = ws.context;
  const [dbPath, key] = [ws.db.dbPath, 'correct horse'];
  // The connection is closed before the file is encrypted under it. `ws.db` stays closed from here
  // on, so helpers that use it, such as `addOriginal` and `auditMessages`, can't be called in this
  // test.
  ws.db.db.close();
  await runDatabaseJob('rekeyDatabase', { dbPath, key: null, newKey: key });
  setRuntimeCaseDbPassphrase(key);
  // The passphrase isn't kept in the workspace, so it would otherwise outlast this test.
  t.after(() => setRuntimeCaseDbPassphrase(null));
  const db = openQelDb({ dbPath, openDatabase: (path) => openSqliteDatabase(path, { key }) });
  // Puts the reopened connection where the handler looks for it, since the old one is closed.
  Object.assign(caseDb, { ensureDb: () => db, getDbRef: () => db });
  const config = { enabled: true, version: 1, cipher: 'sqleet', scope: 'case-db' };
  fs.writeFileSync(join(dataDir, 'qel-db-security.json'), JSON.stringify(config));

  assert.equal((await ws.backUp())?.ok, true);
  const { read, meta } = ws.readArchive();
  // An unencrypted SQLite file begins with this text, so its absence shows that the copy wasn't
  // decrypted on the way.
  assert.ok(!read('qel.sqlite').startsWith('SQLite format 3'));
  assert.deepEqual(JSON.parse(read('qel-db-security.json')), config);
  assert.equal(meta.dbEncryption.enabled, true);
  assert.equal(meta.includes[2], 'qel-db-security.json');

  // The records that tell which originals to expect now lie in an encrypted database, and a lost
  // file must be noticed there as well.
  fs.rmSync(ws.statementFile());
  const refusal = await ws.backUp();
  assert.deepEqual(
    refusal?.files?.map(({ label }) => label),
    ['STM-001 R01 original'],
  );
});
