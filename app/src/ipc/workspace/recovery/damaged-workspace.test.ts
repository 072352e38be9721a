/*
 * Runs a recovery on real SQLite files in temporary folders, from the damage to the new database.
 * Each call of start stands for one process: a second call on the same folder shares the files
 * with the first, but not its memory, which is how a restart is played through. The later groups
 * write or begin a marker without a damaged database and check only what the hold lets through.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import { noFolderLinks } from '../../../../../tests/lacking.ts';
import { openQelDb } from '../../../db/qel-db.ts';
import { openTestCaseDatabase } from '../test-case-database.ts';
import { isSqliteCorruptError } from './corrupt-db-quarantine.ts';
import { createCorruptDbRecovery } from './corrupt-db-recovery.ts';
import { createCorruptDbRecoveryHold } from './corrupt-db-recovery-hold.ts';
import { createDamagedWorkspace } from './damaged-workspace.ts';

const ANN = { actor: 'ann', role: 'admin' };
const VIC = { actor: 'vic', role: 'viewer' };
const HELD = { code: 'QEL_DB_RECOVERY_ACKNOWLEDGEMENT_REQUIRED' };

/** What one process has of the workspace. */
function start(dataDir: string) {
  // The acknowledgements that a process has verified live in this object. A new one has verified
  // none, so an acknowledged marker holds the workspace closed again.
  const recovery = createCorruptDbRecovery(dataDir);
  const hold = createCorruptDbRecoveryHold(recovery);
  // The database gets the same hold that the tests query, so ensureDb refuses as a channel check
  // would.
  const caseDb = openTestCaseDatabase(dataDir, { recoveryHold: hold });
  return { caseDb, hold, ...createDamagedWorkspace({ dataDir, caseDb, recovery }) };
}

const newFolder = () => mkdtempSync(join(tmpdir(), 'damaged-'));

type Damage = (file: Buffer) => void;
/**
 * An SQLite file starts with a header of 100 bytes. This overwrites bytes 0 to 99 and leaves the
 * rest, while `pages` keeps the header and overwrites everything from byte 100 on.
 */
const header: Damage = (file) => file.fill(7, 0, 100);
const pages: Damage = (file) => file.fill(7, 100);

/** A folder whose database can't be read any more, and what lies in its place. */
function damagedFolder(damage: Damage) {
  const dataDir = newFolder();
  const dbPath = join(dataDir, 'qel.sqlite');
  // Creates a real database and closes it, so that the file is complete before its bytes are read
  // and changed.
  openQelDb({ dbPath }).db.close();
  const file = readFileSync(dbPath);
  damage(file);
  writeFileSync(dbPath, file);
  return { dataDir, file };
}

function damageMetBy({ caseDb }: ReturnType<typeof start>): unknown {
  try {
    caseDb.ensureDb();
  } catch (error) {
    return error;
  }
  // Stands after the try block, since the catch would otherwise return this failure as if it were
  // the damage.
  return assert.fail('The database opened.');
}

const acknowledgementsIn = ({ caseDb }: ReturnType<typeof start>) =>
  caseDb.ensureDb().db.prepare("SELECT actor FROM logs WHERE message LIKE '%acknowledged'").pluck().all();

for (const [what, damage] of Object.entries({ header, pages })) {
  test(`a database whose ${what} can't be read is kept, and an administrator lets a new one take its place`, async () => {
    const { dataDir, file } = damagedFolder(damage);
    const host = start(dataDir);
    const error = damageMetBy(host);
    assert.ok(isSqliteCorruptError(error, dataDir));

    // The second call joins the run of the first. Both get the same state, and its detectedBy is
    // 'vic' although Ann asked too.
    const [state, same] = await Promise.all([host.setAside(error, VIC), host.setAside(error, ANN)]);
    assert.deepEqual([state, state.status, state.detectedBy], [same, 'acknowledgement_required', 'vic']);
    assert.deepEqual(state.moved, ['qel.sqlite']);
    assert.deepEqual(readFileSync(join(state.quarantineDir, 'qel.sqlite')), file);
    assert.throws(() => host.caseDb.ensureDb(), HELD);
    // Setting aside leaves the place empty. The new database appears only with the
    // acknowledgement, whose audit row has to be stored in it.
    assert.equal(existsSync(host.caseDb.dbPath), false);

    await assert.rejects(host.acknowledge('another', ANN), { code: 'QEL_DB_RECOVERY_STATE_CHANGED' });
    await host.acknowledge(state.markerId, ANN);
    // The marker is still there with the status 'acknowledged', and this process has verified it,
    // so the repeated call answers without writing a second audit row.
    assert.equal((await host.acknowledge(state.markerId, ANN)).alreadyAcknowledged, true);
    assert.deepEqual(acknowledgementsIn(host), ['ann']);
    host.caseDb.closeDb();
  });
}

for (const areKept of [true, false]) {
  const files = areKept ? '' : ', also if the damaged files have been deleted';
  test(`after a restart the workspace stays closed until an administrator opens it${files}`, async () => {
    const { dataDir } = damagedFolder(header);
    const before = start(dataDir);
    const { markerId } = await before.setAside(damageMetBy(before), ANN);
    await before.acknowledge(markerId, ANN);
    before.caseDb.closeDb();
    // The receipt goes with the folder. The marker in the data folder holds the same time, person
    // and role, and finalizeAcknowledged falls back on it.
    if (!areKept) rmSync(join(dataDir, '_corrupt_db'), { recursive: true });

    const after = start(dataDir);
    // Vic is no administrator, so the state comes back unchanged and the next line finds the
    // database still held.
    assert.equal((await after.resumePendingCorruptDbRecovery(VIC))?.status, 'acknowledged');
    assert.throws(() => after.caseDb.ensureDb(), HELD);
    // Ann's call checks the audit row and removes the marker, so nothing is pending. The row is
    // built from stored records alone, which is why one 'ann' is found below and not two.
    assert.equal(await after.resumePendingCorruptDbRecovery(ANN), null);
    assert.deepEqual(acknowledgementsIn(after), ['ann']);
    assert.equal(readdirSync(dataDir).includes('.qel-corrupt-db-recovery.json'), false);
    after.caseDb.closeDb();
  });
}

test('a file that no key has opened yet may be healthy, and stays where it is', () => {
  const { dataDir } = damagedFolder(header);
  const error = damageMetBy(start(dataDir));
  // A damaged header and a missing key give the same error. With this file in the folder the
  // database may be encrypted, so the error no longer proves damage.
  writeFileSync(join(dataDir, 'qel-db-security-intent.json'), '');
  assert.equal(isSqliteCorruptError(error, dataDir), false);
});

describe('while a recovery is pending', () => {
  const session = (role: string) => ({
    userId: 1,
    username: 'ann',
    displayName: '',
    role,
    requirePasswordChange: false,
    requireRecoveryRenewal: false,
  });
  // A row without a code must pass. 'auth:touch' shows that channels are listed one by one: the
  // prefix that it shares with allowed channels doesn't help it.
  const rows: [channel: string, role: string, code?: string][] = [
    ['qel:bootstrap', 'viewer'],
    ['qel:acknowledgeRecovery', 'admin'],
    ['db:unlockEncryption', 'admin'],
    ['db:unlockEncryption', 'investigator', 'QEL_DB_RECOVERY_ADMIN_REQUIRED'],
    ['auth:touch', 'admin', HELD.code],
    ['cases:list', 'admin', HELD.code],
  ];
  for (const [channel, role, code] of rows) {
    test(`${channel} ${code ? 'is held back from' : 'passes for'} the role ${role}`, () => {
      const dataDir = newFolder();
      createCorruptDbRecovery(dataDir).begin('damaged', VIC);
      // Starts a new process view after begin has written the marker, so the hold knows of the
      // recovery only from the disk.
      const ask = () => start(dataDir).hold.assertChannelAccess(channel, session(role));
      if (code) assert.throws(ask, { code });
      else ask();
    });
  }
});

describe('a marker holds everything back if it', () => {
  // Has the three required fields but no folder, so the rows about folders add one. The status
  // 'done' is refused before any folder is looked at.
  const valid = { markerId: 'recovery-1-1', status: 'quarantine_pending', createdAt: '2026-01-01' };
  const rows: [what: string, marker: (dataDir: string) => object | string][] = [
    ['is no record', () => '{'],
    ['says too little', () => ({ ...valid, status: 'done' })],
    ['names a folder elsewhere', (dataDir) => ({ ...valid, quarantineDir: join(dataDir, 'evidence') })],
    [
      'names a folder behind a link',
      (dataDir) => {
        const link = join(dataDir, '_corrupt_db');
        // The link takes the place of the root folder itself. The path 'x' below it looks as if it
        // were inside the data folder, but leads to the system's temporary folder.
        symlinkSync(tmpdir(), link, 'junction');
        return { ...valid, quarantineDir: join(link, 'x') };
      },
    ],
  ];
  for (const [what, markerOf] of rows) {
    test(what, { skip: what.includes('link') && noFolderLinks }, () => {
      const dataDir = newFolder();
      const marker = markerOf(dataDir);
      const text = typeof marker === 'string' ? marker : JSON.stringify(marker);
      writeFileSync(join(dataDir, '.qel-corrupt-db-recovery.json'), text);
      const code = 'QEL_DB_RECOVERY_MARKER_INVALID';
      // 'qel:paths' is open to everyone during a valid recovery, even without a session. That it
      // throws here shows that the marker is read before the channel is looked up.
      assert.throws(() => start(dataDir).hold.assertChannelAccess('qel:paths', null), { code });
    });
  }
});
