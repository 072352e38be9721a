/*
 * Checks that a database and its log stay together when another database takes the place of a
 * missing one. Hosts run as child processes that store a word and are killed, so that their last
 * changes may still be in the log. Files are moved away and back between the runs, and the next
 * start then tells which words it finds, whether a loss is noted and how many journals were set
 * aside. The words show whose changes survived.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { before, describe, test } from 'node:test';
import { encryptCaseDatabase } from '../../app/src/ipc/workspace/encryption/change-encryption.ts';
import { unlockCaseDatabase } from '../../app/src/ipc/workspace/encryption/managed-database.ts';
import { setRuntimeCaseDbPassphrase } from '../../app/src/ipc/workspace/encryption/runtime-passphrase.ts';
import { writeCaseDbSecurityConfig } from '../../app/src/ipc/workspace/encryption/security-config.ts';
import { quarantineCorruptLocalDatabase } from '../../app/src/ipc/workspace/recovery/corrupt-db-quarantine.ts';
import { readLostDatabaseNote } from '../../app/src/ipc/workspace/recovery/restore-notes.ts';
import { openTestCaseDatabase } from '../../app/src/ipc/workspace/test-case-database.ts';
import { ensureManagedDirectory } from '../../app/src/utils/storage/managed-storage.ts';
import { recoverDamagedDatabase } from '../backup/recover-damaged-database.ts';
import { buildProgram } from '../build-program.ts';
import { backdateLock, forEachStep, hasDied } from '../kill-at-change.ts';
import { newFolder } from '../open-app.ts';

let program = '';
before(async () => {
  program = await buildProgram('replacing-host', "import './tests/workspace/replacing-host.ts';");
});

/** Runs a host until it is killed. Returns the word that it has told to be stored, or '' if it was killed before. */
async function runHost(
  dataDir: string,
  passphrase: string,
  word: string,
  { step = 0, startAt = 0 } = {},
): Promise<string> {
  const args = [program, dataDir, passphrase, word, String(step), String(startAt)];
  const child = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'pipe'] });
  let [told, errors] = ['', ''];
  child.stdout.on('data', (text) => (told += text));
  child.stderr.on('data', (text) => (errors += text));
  await once(child, 'close');
  // A host has to be killed even if no step is given; one that exits by itself hasn't left the
  // state that the tests need.
  assert.ok(hasDied(child), errors);
  // The last line, so that anything printed before it doesn't count: "a\ntheirs" gives "theirs",
  // and no output gives "".
  return told.split('\n').at(-1) ?? '';
}

const openDatabase = async (dataDir: string, passphrase: string) => {
  backdateLock(dataDir);
  // Forgets the passphrase of the opening before, so that this one depends on the given passphrase
  // alone.
  setRuntimeCaseDbPassphrase(null);
  const caseDb = openTestCaseDatabase(dataDir);
  const { dbPath } = caseDb;
  if (passphrase) assert.equal((await unlockCaseDatabase({ dataDir, dbPath, passphrase })).ok, true);
  return caseDb;
};

const WORDS = ['ours', 'our last', 'theirs', 'their last'];

/** Which words the next start finds in a whole database, and the journals that were set aside. */
async function startAgain(dataDir: string, passphrase: string) {
  const caseDb = await openDatabase(dataDir, passphrase);
  const { db, getMeta } = caseDb.ensureDb();
  assert.equal(db.pragma('integrity_check', { simple: true }), 'ok');
  // Keeps the order of `WORDS`, whichever word was stored first. A word counts if anything is
  // stored under it.
  const words = WORDS.filter(getMeta);
  const isNoted = Boolean(getMeta('replaces_missing_database'));
  caseDb.closeLiveCaseDb({ strict: true });
  const aside = join(dataDir, '_corrupt_db');
  const names = existsSync(aside) ? readdirSync(aside, { recursive: true, encoding: 'utf8' }) : [];
  // Counts logs and rollback journals at any depth, but not the "-shm" files.
  return { words, isNoted, aside: names.filter((name) => /-(wal|journal)$/.test(name)).length };
}

const FILES = ['qel.sqlite', 'qel.sqlite-wal', 'qel.sqlite-shm'];
const RECORD = 'qel-db-replacement.json';

/**
 * Skips names that don't exist, and replaces a file of the same name. A file in `to` without a
 * counterpart in `from` stays, which is how the log of one database comes to lie beside another.
 */
function moveFiles(from: string, to: string, names = FILES): string {
  for (const name of names) {
    if (existsSync(join(from, name))) renameSync(join(from, name), join(to, name));
  }
  return to;
}

/**
 * Has managed evidence but no database, so the first start takes the database for missing.
 */
function newWorkspace(passphrase: string): string {
  const dataDir = newFolder('workspace');
  ensureManagedDirectory(join(dataDir, 'evidence'));
  if (passphrase) writeCaseDbSecurityConfig(dataDir);
  return dataDir;
}

// An empty key stands for a plain database, and skips both the configuration and the unlocking.
// The encrypted databases have different keys, so neither key opens the other's file.
for (const [form, ourKey, theirKey] of [
  ['plain', '', ''],
  ['encrypted', 'our passphrase', 'their passphrase'],
] as const) {
  describe(`a missing ${form} database`, () => {
    /** Ours is missing, and was killed before. Theirs has taken its place, and is killed. */
    async function replaceDatabase(taken = FILES) {
      const dataDir = newFolder('workspace');
      if (ourKey) writeCaseDbSecurityConfig(dataDir);
      await runHost(dataDir, ourKey, 'ours');
      ensureManagedDirectory(join(dataDir, 'evidence')); // Only now is a missing database a loss.
      await startAgain(dataDir, ourKey);
      // "ours" has reached the database file, because `startAgain` closed it. "our last" is still
      // in the log when the host is killed, so the tests can tell by it whether the log came back.
      await runHost(dataDir, ourKey, 'our last');
      const elsewhere = moveFiles(dataDir, newFolder('elsewhere'), taken);
      await runHost(dataDir, theirKey, 'theirs');
      return { dataDir, elsewhere };
    }

    test('comes back whole beside the log of the one that was killed in its place', async () => {
      const { dataDir, elsewhere } = await replaceDatabase();
      // Replaces only their database file, so their log now lies beside ours. It must be set
      // aside, and "our last" is missing because our own log stayed elsewhere.
      moveFiles(elsewhere, dataDir, ['qel.sqlite']);
      assert.deepEqual(await startAgain(dataDir, ourKey), { words: ['ours'], isNoted: false, aside: 1 });
      assert.equal(existsSync(join(dataDir, RECORD)), false);
    });

    test('comes back beside a log that holds only a small change', async () => {
      const { dataDir, elsewhere } = await replaceDatabase();
      // Moves "theirs" from the log into the database file, so that the log of the next host holds
      // little more than "their last".
      await startAgain(dataDir, theirKey);
      await runHost(dataDir, theirKey, 'their last');
      moveFiles(elsewhere, dataDir, ['qel.sqlite']);
      assert.deepEqual(await startAgain(dataDir, ourKey), { words: ['ours'], isNoted: false, aside: 1 });
    });

    test('keeps its own log if that comes back, too', async () => {
      const { dataDir, elsewhere } = await replaceDatabase();
      // Our log replaces theirs, so there is none left to set aside.
      moveFiles(elsewhere, dataDir);
      const whole = { words: ['ours', 'our last'], isNoted: false, aside: 0 };
      assert.deepEqual(await startAgain(dataDir, ourKey), whole);
    });

    test('has left its log, which is kept', async () => {
      // Our log stays behind without its database. The start that makes the new database must set
      // it aside rather than use it.
      const { dataDir } = await replaceDatabase(['qel.sqlite']);
      assert.deepEqual(await startAgain(dataDir, theirKey), { words: ['theirs'], isNoted: true, aside: 1 });
      const caseDb = await openDatabase(dataDir, theirKey);
      const [note = ''] = readLostDatabaseNote(caseDb.ensureDb(), true);
      caseDb.closeLiveCaseDb({ strict: true });
      assert.match(note, /_corrupt_db.*: put qel\.sqlite-wal from there beside it before QEL is started/);
    });
  });

  describe(`the ${form} database that takes a missing one's place keeps its own log`, () => {
    test('after a kill at any step of its beginning', async () => {
      let killed = 0;
      await forEachStep(async (step) => {
        const dataDir = newWorkspace(theirKey);
        const told = await runHost(dataDir, theirKey, 'theirs', { step });
        if (!told) killed++;
        // The loop ends with the first kill that leaves the record behind; the steps before it are
        // all tried.
        const hasBegun = existsSync(join(dataDir, RECORD));
        await runHost(dataDir, theirKey, 'their last');
        // A host that was killed before it told its word must not have stored it.
        const words = told ? ['theirs', 'their last'] : ['their last'];
        const whole = { words, isNoted: true, aside: 0 };
        assert.deepEqual(await startAgain(dataDir, theirKey), whole, `Killed at step ${step}.`);
        return !hasBegun;
      });
      assert.ok(killed > 5, `Only ${killed} were killed.`);
    });

    test('if two hosts begin it at the same instant', async () => {
      const dataDir = newWorkspace(theirKey);
      // Both hosts get the same instant, far enough ahead for both processes to have started.
      const startAt = Date.now() + 2000;
      const hosts = ['theirs', 'their last'].map((word) => runHost(dataDir, theirKey, word, { startAt }));
      await Promise.all(hosts);
      const whole = { words: ['theirs', 'their last'], isNoted: true, aside: 0 };
      assert.deepEqual(await startAgain(dataDir, theirKey), whole);
    });

    test('whatever the small file says that names it', async () => {
      const dataDir = newWorkspace(theirKey);
      await runHost(dataDir, theirKey, 'theirs');
      // Empty, cut off, and well-formed but naming another database. None of them may cost the
      // database its log.
      const told = ['', '{"data', '{"database":"of an earlier one"}'];
      for (const text of told) {
        writeFileSync(join(dataDir, RECORD), text);
        await runHost(dataDir, theirKey, 'their last');
      }
      const whole = { words: ['theirs', 'their last'], isNoted: true, aside: 0 };
      assert.deepEqual(await startAgain(dataDir, theirKey), whole);
    });
  });
}

test('a database that replaced a damaged one comes back whole, too, whenever the start without it was killed', async () => {
  await forEachStep(async (step) => {
    const dataDir = newWorkspace('');
    writeFileSync(join(dataDir, 'qel.sqlite'), 'damaged');
    const ours = await recoverDamagedDatabase(dataDir);
    ours.setMeta('ours', 'kept');
    ours.db.close();
    const elsewhere = moveFiles(dataDir, newFolder('elsewhere'));
    const told = await runHost(dataDir, '', 'theirs', { step });
    // Ours was closed before it was moved, so a log that the killed host has left may now lie
    // beside it.
    moveFiles(elsewhere, dataDir);
    backdateLock(dataDir);
    const { db, getMeta } = await recoverDamagedDatabase(dataDir);
    // Only "ours" may be found: "theirs" here would mean that the other log was applied to our
    // database.
    const found = [db.pragma('integrity_check', { simple: true }), ...WORDS.filter(getMeta)];
    assert.deepEqual(found, ['ok', 'ours'], `Killed at step ${step}.`);
    assert.deepEqual(readLostDatabaseNote({ getMeta }, true), []);
    db.close();
    // Goes on until a host gets as far as telling its word.
    return !told;
  });
});

test('the small file goes before the database that it names is encrypted or set aside', async () => {
  const dataDir = newWorkspace('');
  // Asserts that the record outlives an ordinary start, so that its absence later is due to the
  // quarantine or the encryption.
  const begin = async () => {
    await runHost(dataDir, '', 'theirs');
    await startAgain(dataDir, '');
    assert.ok(existsSync(join(dataDir, RECORD)));
  };
  await begin();
  quarantineCorruptLocalDatabase(dataDir, { quarantineDir: newFolder('aside') }, 'damaged');
  assert.ok(!existsSync(join(dataDir, RECORD)));

  // The first database is in quarantine by now, so this host begins another one, with a record of
  // its own.
  await begin();
  const passphrase = 'a passphrase';
  const snapshot = {
    safetyDir: null,
    manifestSha256: null,
    expectedPreState: null,
    containsPlaintext: false,
  };
  await encryptCaseDatabase({ dataDir, dbPath: join(dataDir, 'qel.sqlite'), passphrase, snapshot });
  assert.ok(!existsSync(join(dataDir, RECORD)));
  // Writes to the encrypted database without a record and is killed, so "their last" shows that
  // the log is still kept.
  await runHost(dataDir, passphrase, 'their last');
  const whole = { words: ['theirs', 'their last'], isNoted: true, aside: 0 };
  assert.deepEqual(await startAgain(dataDir, passphrase), whole);
});
