/**
 * The program of `killed-replacement.test.ts`: a host that opens the case database of a folder, stores a word in it, tells
 * that, and is killed with the database open. Or it is killed at the given step of the opening.
 */
import fs, { existsSync, writeSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import { unlockCaseDatabase } from '../../app/src/ipc/workspace/encryption/managed-database.ts';
import { setRuntimeCaseDbPassphrase } from '../../app/src/ipc/workspace/encryption/runtime-passphrase.ts';
import { CASE_DB } from '../../app/src/ipc/workspace/workspace-folders.ts';
import { recoverDamagedDatabase } from '../backup/recover-damaged-database.ts';
import { die } from '../kill-at-change.ts';

const [dataDir = '', passphrase = '', word = '', fatalStep = '', startAt = '0'] = process.argv.slice(2);

let steps = 0;
function countSteps(owner: object, names: readonly string[]): void {
  for (const name of names) {
    const change = Reflect.get(owner, name);
    Reflect.set(owner, name, function (this: unknown, ...given: unknown[]) {
      if (++steps === Number(fatalStep)) die();
      return change.apply(this, given);
    });
  }
}
countSteps(fs, ['copyFileSync', 'fsyncSync', 'mkdirSync', 'renameSync', 'rmSync']);
countSteps(Database.prototype, ['close', 'pragma']);
syncBuiltinESMExports();

while (Date.now() < Number(startAt)); // Several hosts open the database at the same instant.
const dbPath = join(dataDir, CASE_DB);
if (passphrase && existsSync(dbPath)) {
  const unlocked = await unlockCaseDatabase({ dataDir, dbPath, passphrase });
  if (!unlocked.ok) throw new Error(unlocked.error);
} else {
  setRuntimeCaseDbPassphrase(passphrase);
}
(await recoverDamagedDatabase(dataDir)).setMeta(word, 'kept');
writeSync(1, word);
die();
