/*
 * Damages the case database and checks that it is set aside, replaced and acknowledged. The first
 * tests run the recovery in child processes that are killed at one file change after another, then
 * recover again in this process and inspect the result. The last test goes through the
 * application, where the workspace stays locked until an administrator acknowledges the damage.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { readLostDatabaseNote } from '../../app/src/ipc/workspace/recovery/restore-notes.ts';
import { ensureManagedDirectory } from '../../app/src/utils/storage/managed-storage.ts';
import { ADMIN, askHost, askOne, setUp } from '../access/ask-host.ts';
import { buildProgram } from '../build-program.ts';
import { backdateLock } from '../kill-at-change.ts';
import { newFolder, openApp } from '../open-app.ts';
import { recoverDamagedDatabase } from './recover-damaged-database.ts';

/** Recovers the workspace, but is killed right before the n-th file is moved into place. */
const PROGRAM = `
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { recoverDamagedDatabase } from './tests/backup/recover-damaged-database.ts';

const [dataDir, fatalChange] = process.argv.slice(2);
let changes = 0;
for (const name of ['renameSync', 'linkSync']) {
  const change = fs[name];
  fs[name] = (...args) => {
    if (++changes === Number(fatalChange)) process.kill(process.pid, 'SIGKILL');
    return change(...args);
  };
}
syncBuiltinESMExports();
(await recoverDamagedDatabase(dataDir)).db.close();
process.exit(0);
`;

/**
 * The texts differ, so the contents of a folder tell which database it holds and whether one has
 * overwritten the other.
 */
const DAMAGED = ['damaged', 'damaged, too'].map((text) => text.padEnd(8192));
for (const files of [DAMAGED.slice(0, 1), DAMAGED]) {
  const what = files.length > 1 ? 'the second damaged database in a row' : 'a damaged database';
  test(`${what} survives a recovery that is killed at any step, and is acknowledged once`, async () => {
    const program = await buildProgram('recover-damaged-database', PROGRAM);

    /** Returns whether the process finished, and the state after the next start. */
    async function killAt(change: number): Promise<boolean> {
      const dataDir = newFolder('killed');
      ensureManagedDirectory(join(dataDir, 'evidence')); // Without it, a missing database is no loss.
      const damage = (text = '') => writeFileSync(join(dataDir, 'qel.sqlite'), text);
      for (const earlier of files.slice(0, -1)) {
        damage(earlier);
        (await recoverDamagedDatabase(dataDir)).db.close();
      }
      // The last damage is the one whose recovery gets killed. Any earlier one has been recovered
      // without interruption before.
      damage(files.at(-1));
      const child = spawn(process.execPath, [program, dataDir, String(change)], { stdio: 'ignore' });
      // The exit code is 0 only if the program reaches its end; after a kill by signal it is null.
      await once(child, 'close');
      // A killed process cannot release its lock, so the lock is made to look old before the next
      // start.
      backdateLock(dataDir);

      const { db, getMeta } = await recoverDamagedDatabase(dataDir);
      const aside = join(dataDir, '_corrupt_db');
      const folders = readdirSync(aside).sort();
      assert.deepEqual(
        folders.map((name) => readFileSync(join(aside, name, 'qel.sqlite'), 'utf8')),
        files,
      );
      assert.ok(folders.every((name) => existsSync(join(aside, name, 'recovery-acknowledgement.json'))));
      assert.deepEqual(readLostDatabaseNote({ getMeta }, true), []);
      const acknowledged =
        "SELECT count(*) FROM logs WHERE message = 'Corrupt database recovery acknowledged'";
      // One entry is right for two damaged databases too, because the second damage overwrites the
      // database that logged the first recovery.
      assert.equal(db.prepare(acknowledged).pluck().get(), 1);
      db.close();
      return child.exitCode === 0;
    }

    let isOver = false;
    // Tries the changes in batches of eight until a run survives. If a recovery made ten changes,
    // runs 1 to 8 would be killed, then 9 and 10, while run 11 would finish and end the loop.
    for (let change = 1; !isOver; change += 8) {
      const runs = await Promise.all(Array.from({ length: 8 }, (_, index) => killAt(change + index)));
      isOver = runs.includes(true);
    }
  });
}

test('a damaged database keeps the workspace closed until an administrator has read about it', async (t) => {
  const before = await openApp(t);
  await setUp(before.page);
  await before.close();
  writeFileSync(join(before.workspace, 'qel-data/qel.sqlite'), 'damaged');

  const { page } = await openApp(t, before);
  const { token } = await askOne(page, 'auth:login', ADMIN);
  const { recovery } = await askOne(page, 'qel:bootstrap', { token });
  const { status, markerId, detectedBy } = recovery as Record<string, unknown>;
  assert.deepEqual([status, detectedBy], ['acknowledgement_required', 'ann']);
  // Even an administrator's token is refused on these channels before the acknowledgement.
  for (const channel of ['auth:listUsers', 'dialog:showOpen']) {
    const [outcome] = await askHost(page, [{ channel, payload: { token } }]);
    assert.match(outcome?.refusal ?? '', /locked until an administrator/);
  }
  // The marker from the bootstrap answer ties the acknowledgement to this damage. Afterwards the
  // workspace opens with a new database that has no cases.
  await askOne(page, 'qel:acknowledgeRecovery', { token, markerId });
  assert.deepEqual((await askOne(page, 'qel:bootstrap', { token })).cases, []);
});
