import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { after, before, describe, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { PATH_COLUMNS } from '../../app/src/db/path-columns.ts';
import { lockCaseDatabaseSession } from '../../app/src/ipc/workspace/encryption/runtime-passphrase.ts';
import { createWorkFolder } from '../../app/src/ipc/workspace/recovery/leftover-folders.ts';
import { WorkspaceMaintenanceCoordinator } from '../../app/src/ipc/workspace/workspace-maintenance-coordinator.ts';
import { RUNNING_BACKUP_PREFIX, runFileJob } from '../../app/src/utils/files/index.ts';
import { isReadOnly } from '../alter-original.ts';
import { RED } from '../cases/photos.ts';
import { noFfmpeg, onWindows } from '../lacking.ts';
import { newFolder } from '../open-app.ts';
import { waitFor } from '../wait-for.ts';
import { backUp, fillWorkspace, openRestoreHost, type RestoreHost, writeFile } from './restore-host.ts';
import { readWorkspace } from './workspace-state.ts';

let zipPath: string;
let original: ReturnType<typeof readWorkspace>;

before(async () => {
  const source = await openRestoreHost(newFolder('from'));
  await fillWorkspace(source);
  await addUnusualFiles(source);
  original = readWorkspace(source.dataDir);
  zipPath = await backUp(source);
  await source.close();
});

/** Photos of a person and a vehicle, and a physical item with a file of its own, as older versions made them. */
async function addUnusualFiles({ ask, choose, dataDir }: RestoreHost): Promise<void> {
  const caseId = 1;
  const { id } = await ask('casePeople:add', { caseId, payload: { firstName: 'Bob' } });
  const { vehicles } = await ask('case:update', { caseId, patch: { vehicles: [{ plate: 'A 1' }] } });
  const photographed = [
    ['person', id],
    ['vehicle', vehicles[0]._qelEntityId],
  ];
  for (const [entityType, entityKey] of noFfmpeg ? [] : photographed) {
    await ask('caseEntityPhoto:set', { caseId, entityType, entityKey, originalDataUrl: RED });
  }
  choose(writeFile(join(newFolder('originals'), 'key.txt'), 'a key'));
  await ask('evidence:add', { caseId });
  const db = new Database(join(dataDir, 'qel.sqlite'));
  db.exec("UPDATE evidence SET item_type = 'physical' WHERE original_name = 'key.txt'");
  db.close();
}

/** Every file that a row names, by what the row says. */
function namedFiles(dataDir: string): string[] {
  const db = new Database(join(dataDir, 'qel.sqlite'), { readonly: true });
  const columns = PATH_COLUMNS.flatMap(({ table, columns }) => columns.map((column) => [table, column]));
  const paths = columns.flatMap(([table, column]) =>
    db.prepare<[], string>(`SELECT ${column} FROM ${table} WHERE ${column} <> ''`).pluck().all(),
  );
  const vehicles = db
    .prepare<[], string>(
      "SELECT value ->> 'photoOriginalPath' FROM cases, json_each(vehicles_json) WHERE value ->> 'photoOriginalPath' <> ''",
    )
    .pluck()
    .all();
  db.close();
  return [...paths, ...vehicles].map((path) => resolve(dataDir, path));
}

const stagedFolders = () => readdirSync(tmpdir()).filter((name) => name.startsWith('qel-restore-'));

/** Without what adapting a row to its new place changes. */
const comparable = ({ rows }: ReturnType<typeof readWorkspace>, name: string) =>
  rows[name]?.map((row) => ({ ...(row as object), updated_at: null }));

test('a backup restored into another workspace gives the same records and files', async () => {
  const host = await openRestoreHost(newFolder('to'));
  const { caseId } = await host.ask('case:create', { title: 'Replaced', autoCaseNumber: true });
  host.choose(writeFile(join(newFolder('originals'), 'old.txt'), 'old'));
  await host.ask('evidence:add', { caseId });
  const evidenceRoot = join(host.dataDir, 'evidence', 'own root'); // Within the default root, which is replaced too.
  const storage = { evidenceRoot, useCustomEvidenceRoot: true };
  await host.ask('settings:set', { key: 'storage', value: storage });
  host.choose(zipPath);
  const answer = await host.ask('db:restore');
  assert.deepEqual([answer.ok, answer.restoredCaseCount, answer.requiresRelaunch], [true, 1, undefined]);
  const restored = readWorkspace(host.dataDir);
  const named = namedFiles(host.dataDir);
  await host.close();

  const moved = Object.entries(original.files).map(([path, hash]) => [
    path.replace(/^evidence\//, 'evidence/own root/'),
    hash,
  ]);
  assert.deepEqual(restored.files, Object.fromEntries(moved));
  // The restore itself writes there, for instance that purging is paused.
  const ownTables = ['logs', 'settings', 'meta', 'given_numbers'];
  for (const name of Object.keys(original.rows).filter((table) => !ownTables.includes(table))) {
    const rows = JSON.stringify(comparable(restored, name)).replace(/[\\/]+own root(?=[\\/])/g, '');
    assert.deepEqual(JSON.parse(rows), comparable(original, name), name);
  }
  assert.equal(named.length, noFfmpeg ? 7 : 9); // Without FFmpeg there are no photos.
  assert.deepEqual(
    named.filter((path) => !path.startsWith(host.dataDir) || !existsSync(path)),
    [],
  );
  assert.deepEqual(named.filter(isReadOnly), onWindows ? named : []);
  assert.deepEqual(stagedFolders(), []);
});

test('a restart waits until the page has shown what the restore found', async () => {
  const source = await openRestoreHost(newFolder('odd'));
  const db = new Database(join(source.dataDir, 'qel.sqlite'));
  db.exec('DROP TABLE comments; CREATE TABLE comments (other); INSERT INTO comments VALUES (1)');
  db.close();
  const odd = await backUp(source);
  await source.close();

  const host = await openRestoreHost(newFolder('accounts'));
  host.choose(odd);
  const { authDbRestored, warnings } = await host.ask('db:restore', { restoreAuthDb: true });
  assert.ok(authDbRestored);
  assert.equal(warnings[1], 'Row-count note: comments: expected 1, got 0');
  assert.match(warnings.at(-2), /^Account note: .* sign in with a user name and password from the backup\./);
  assert.deepEqual(host.restarts, []);
  await host.ask('app:relaunch');
  await waitFor('the restart', () => host.restarts.includes('quit'));
  assert.deepEqual(host.restarts, ['relaunch', 'quit']);
  await host.close();
});

test('an encrypted backup needs its own passphrase, and keeps it', async () => {
  const passphrase = 'correct horse';
  const source = await openRestoreHost(newFolder('encrypted'));
  await source.ask('case:create', { title: 'Secret', autoCaseNumber: true });
  assert.equal((await source.ask('db:enableEncryption', { passphrase })).ok, true);
  const encrypted = await backUp(source);
  await source.close();
  lockCaseDatabaseSession(); // The other computer has never seen the passphrase.

  let host = await openRestoreHost(newFolder('plain'));
  host.choose(encrypted);
  const first = await host.ask('db:restore');
  assert.deepEqual([first.reason, first.zipPath], ['passphrase_required', encrypted]);
  const retry = (given: string) => host.ask('db:restore', { zipPath: encrypted, passphrase: given });
  assert.equal((await retry('Correct horse')).reason, 'invalid_passphrase');
  assert.equal((await retry(passphrase)).ok, true);
  host = await host.restart();
  assert.equal((await host.ask('db:getEncryptionStatus')).enabled, true);
  assert.match(JSON.stringify(readWorkspace(host.dataDir, passphrase).rows.cases), /Secret/);

  host.choose(zipPath);
  const { warnings } = await host.ask('db:restore');
  assert.match(warnings.join('\n'), /^Encryption note: .* no longer encrypted\./m);
  host = await host.restart();
  assert.equal((await host.ask('db:getEncryptionStatus')).enabled, false);
  assert.match(JSON.stringify(readWorkspace(host.dataDir).rows.cases), /Night round/);
  await host.close();
});

describe('the workspace is as it was when a restore is refused', () => {
  let host: RestoreHost;
  let live: string;
  before(async () => {
    host = await openRestoreHost(newFolder('live'));
    await fillWorkspace(host);
    live = JSON.stringify(stateOf(host));
  });
  after(() => host.close());

  const stateOf = ({ dataDir }: RestoreHost) => {
    const { files, rows } = readWorkspace(dataDir);
    return [files, { ...rows, logs: [] }];
  };

  async function assertRefused(message: RegExp, path = zipPath): Promise<void> {
    host.choose(path);
    await assert.rejects(host.ask('db:restore'), message);
    assert.equal(JSON.stringify(stateOf(host)), live);
    assert.deepEqual(stagedFolders(), []);
  }

  /** A copy of the backup in which `change` has altered the files. */
  async function alter(change: (folder: string, meta: Record<string, unknown>) => unknown): Promise<string> {
    const [folder, path] = [newFolder('altered'), join(newFolder('archive'), 'altered.zip')];
    await runFileJob('extractArchive', { zipPath, destDir: folder });
    const metaPath = join(folder, 'backup_meta.json');
    const meta = JSON.parse(readFileSync(metaPath, 'utf8'));
    await change(folder, meta);
    writeFileSync(metaPath, JSON.stringify(meta));
    await runFileJob('zipDirectory', { sourceDir: folder, destZipPath: path });
    return path;
  }

  /** States a new or changed file in the archive's inventory. */
  function declare(folder: string, meta: Record<string, unknown>, path: string): void {
    const others = (meta.inventory as { readonly path: string }[]).filter((entry) => entry.path !== path);
    const bytes = readFileSync(join(folder, path));
    const sha256 = createHash('sha256').update(bytes).digest('hex');
    meta.inventory = [...others, { path, sizeBytes: bytes.length, sha256 }];
  }

  /** Removes a file from the archive and from its inventory. */
  function withdraw(folder: string, meta: Record<string, unknown>, name: RegExp): void {
    const isNamed = ({ path }: { readonly path: string }) => name.test(path);
    const inventory = meta.inventory as { readonly path: string }[];
    rmSync(join(folder, inventory.find(isNamed)?.path ?? ''));
    meta.inventory = inventory.filter((entry) => !isNamed(entry));
  }

  const FAULTS: Readonly<
    Record<string, [message: RegExp, change: (folder: string, meta: Record<string, unknown>) => unknown]>
  > = {
    'a foreign archive': [
      /does not use the required QEL root layout/,
      (folder) => rmSync(join(folder, 'qel.sqlite')),
    ],
    'a changed file': [
      /^Error: Backup file SHA-256 mismatch: exports\/list\.csv$/,
      (folder) => writeFileSync(join(folder, 'exports/list.csv'), 'car'),
    ],
    'an undeclared file': [
      /^Error: Backup contains an undeclared file: exports\/more\.csv$/,
      (folder) => writeFileSync(join(folder, 'exports/more.csv'), ''),
    ],
    'a missing file': [/missing an inventoried file/, (folder) => rmSync(join(folder, 'exports/list.csv'))],
    'an incomplete backup': [/marks this archive as incomplete/, (_folder, meta) => delete meta.complete],
    'a version that is no number': [
      /metadata is invalid/,
      (_folder, meta) => Object.assign(meta, { formatVersion: '0' }),
    ],
    'counts of files that it does not hold': [
      /^Error: Building-plan backup counts do not match backup metadata\.$/,
      (_folder, meta) => Object.assign(meta, { mapPlans: { recordCount: 9 } }),
    ],
    'a plan that its database does not name': [
      /^Error: Building-plan backup contains an unreferenced file\.$/,
      (folder, meta) => {
        writeFile(join(folder, 'map-plans/plan.png'), '');
        declare(folder, meta, 'map-plans/plan.png');
      },
    ],
    'data of a newer version': [
      /^Error: This backup needs QEL 99\.0\.0 or later\./,
      (folder, meta) => {
        const db = new Database(join(folder, 'qel.sqlite'));
        db.exec('CREATE TABLE not_yet_known (id); INSERT INTO not_yet_known VALUES (1)');
        db.close();
        meta.appVersion = '99.0.0';
        declare(folder, meta, 'qel.sqlite');
      },
    ],
    'a map whose picture is not the recorded one': [
      /^Error: The retained Incident Map snapshot no longer matches its recorded integrity baseline\.$/,
      (folder, meta) => {
        const isPicture = ({ path }: { readonly path: string }) => path.startsWith('map-snapshots/');
        const picture = (meta.inventory as { readonly path: string }[]).find(isPicture);
        assert.ok(picture);
        writeFileSync(join(folder, picture.path), readFileSync(join(folder, picture.path)).fill(7, 60));
        declare(folder, meta, picture.path);
      },
    ],
    'a statement whose file is not the recorded one': [
      /is missing or changed in the restore archive\. No live data was changed\./,
      (folder, meta) => withdraw(folder, meta, /letter\.txt$/),
    ],
    'an original that it lacks': [
      /^Error: The backup lacks the original of EV-1: van\.txt\. No live data was changed\.$/,
      (folder, meta) => withdraw(folder, meta, /_van_\w+\.txt$/),
    ],
    'a video that its list does not name': [
      /^Error: The backup lacks the file of Timeline Reconstruction clip 7\. No live data was changed\.$/,
      (folder, meta) => {
        const db = new Database(join(folder, 'qel.sqlite'));
        db.exec(`INSERT INTO recon_sessions (id, case_id) VALUES (1, 1);
          INSERT INTO recon_clips (id, session_id, file_path, file_size) VALUES (7, 1, '/videos/lobby.mp4', 5)`);
        db.close();
        declare(folder, meta, 'qel.sqlite');
      },
    ],
  };
  for (const [what, [message, change]] of Object.entries(FAULTS)) {
    test(`for ${what}`, async () => assertRefused(message, await alter(change)));
  }

  test('for a truncated archive', async () => {
    const path = writeFile(join(newFolder('archive'), 'short.zip'), readFileSync(zipPath));
    truncateSync(path, 5000);
    await assertRefused(/end-of-directory metadata was not found/, path);
  });

  test('for an archive with a damaged file', async () => {
    const archive = readFileSync(zipPath);
    archive.write('X', archive.indexOf('I saw a van.'));
    const path = writeFile(join(newFolder('archive'), 'damaged.zip'), archive);
    await assertRefused(/^Error: The backup file is damaged\. No live data was changed\./, path);
  });

  test('while a second user is at work', async () => {
    const leave = new WorkspaceMaintenanceCoordinator().registerInstance(host.dataDir, { version: '' });
    const unread = writeFile(join(newFolder('archive'), 'any.zip'), 'An archive may take hours to read.');
    await assertRefused(/^Error: Close QEL for every other Windows user/, unread);
    leave();
  });

  test('while a backup is running, as is all else that would end it', async () => {
    const folder = createWorkFolder(host.dataDir, RUNNING_BACKUP_PREFIX);
    await assertRefused(/^Error: A backup is running\. Restore when it has finished\.$/);
    for (const channel of ['db:reset', 'db:enableEncryption']) {
      await assert.rejects(host.ask(channel, { passphrase: 'correct horse' }), {
        code: 'QEL_BACKUP_RUNNING',
      });
    }
    assert.equal(JSON.stringify(stateOf(host)), live);
    rmSync(folder, { recursive: true });
  });

  test('for a path that the page has made up', async () => {
    const answer = await host.ask('db:restore', { zipPath });
    assert.deepEqual([answer.ok, answer.reason], [false, 'untrusted_path']);
  });

  test('for a second restore at once', async () => {
    const first = host.ask('db:restore'); // Its dialog is closed.
    assert.deepEqual(await host.ask('db:restore'), { ok: false, reason: 'busy' });
    assert.deepEqual(await first, { ok: false, reason: 'cancelled' });
  });

  test('when the administrator signs out in the middle', async () => {
    host.choose(zipPath);
    const restoring = assert.rejects(host.ask('db:restore'), /Not authenticated/);
    await waitFor('the replacement', () => existsSync(join(host.dataDir, '.qel-restore-recovery.json')));
    await assert.rejects(host.ask('evidence:list', { caseId: 1 }), { code: 'QEL_RESTORE_RECOVERY_REQUIRED' });
    await host.ask('auth:logout');
    await restoring;
    assert.equal(JSON.stringify(stateOf(host)), live);
    assert.deepEqual(readdirSync(join(host.dataDir, 'db_snapshot/db_restore')), []);
    await host.signIn();
  });
});
