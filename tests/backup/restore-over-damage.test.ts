import assert from 'node:assert/strict';
import { cpSync, existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { before, describe, test } from 'node:test';
import { openSqliteDatabase } from '../../app/src/db/sqlite-driver.ts';
import { lockCaseDatabaseSession } from '../../app/src/ipc/workspace/encryption/runtime-passphrase.ts';
import { newFolder } from '../open-app.ts';
import { waitFor } from '../wait-for.ts';
import { type DamagedPlace, damageDatabase } from './damage-database.ts';
import { backUp, openRestoreHost, type RestoreHost } from './restore-host.ts';
import { readWorkspace } from './workspace-state.ts';

const PASSPHRASE = 'correct horse';

/** Opens the workspace as the page does: unlocks it, and lets an empty database take the place of a damaged one. */
async function openDamaged({ ask }: RestoreHost): Promise<void> {
  const { recovery, dbLocked } = await ask('qel:bootstrap');
  if (dbLocked) assert.equal((await ask('db:unlockEncryption', { passphrase: PASSPHRASE })).ok, true);
  if (recovery) await ask('qel:acknowledgeRecovery', { markerId: recovery.markerId });
  else if (dbLocked) await openDamaged({ ask } as RestoreHost);
}

test('a backup replaces damaged accounts, too', async () => {
  const home = newFolder('accounts');
  let host = await openRestoreHost(home);
  const zipPath = await backUp(host);
  await host.close();
  const dbPath = join(host.dataDir, 'qel-auth.sqlite');
  damageDatabase(dbPath, { of: 'recovery_codes' });
  host = await openRestoreHost(home);
  host.choose(zipPath);
  assert.ok((await host.ask('db:restore', { restoreAuthDb: true })).authDbRestored);
  await host.close();
  const db = openSqliteDatabase(dbPath);
  assert.equal(db.pragma('quick_check', { simple: true }), 'ok');
  db.close();
});

for (const key of [null, PASSPHRASE]) {
  describe(`a backup replaces ${key ? 'an encrypted' : 'a'} database that is damaged`, () => {
    let home: string;
    let zipPath: string;
    before(async () => {
      home = newFolder('whole');
      const host = await openRestoreHost(home);
      await host.ask('case:create', { title: 'Night round', autoCaseNumber: true });
      if (key) await host.ask('db:enableEncryption', { passphrase: key });
      zipPath = await backUp(host);
      await host.close();
    });

    async function openCopy(place: DamagedPlace): Promise<RestoreHost> {
      const copy = newFolder('damaged');
      cpSync(home, copy, { recursive: true });
      lockCaseDatabaseSession();
      damageDatabase(join(copy, 'Kestrune/qel-data/qel.sqlite'), place, key);
      const host = await openRestoreHost(copy);
      await openDamaged(host);
      return host;
    }

    const PLACES: Readonly<Record<string, DamagedPlace>> = {
      'in its header': { at: 24 },
      'in a table': { of: 'comments' },
      ...(key ? { 'in its salt, too': {} } : { 'in the table of given numbers': { of: 'sqlite_sequence' } }),
    };
    for (const [where, place] of Object.entries(PLACES)) {
      test(where, async () => {
        const host = await openCopy(place);
        host.choose(zipPath);
        const { ok, warnings } = await host.ask('db:restore');
        assert.ok(ok);
        assert.equal(/^Number note: /m.test(warnings.join('\n')), place.of !== 'comments');
        // The next user to sign in must not read that the cases have not been restored.
        assert.equal(existsSync(join(host.dataDir, '.qel-corrupt-db-recovery.json')), false);
        await host.close();
        const { cases } = readWorkspace(host.dataDir, key ?? undefined).rows;
        assert.match(JSON.stringify(cases), /"Night round"/);
      });
    }

    test('and was replaced by one that was damaged, too, and then by one that was lost', async () => {
      let host = await openCopy({});
      const dbPath = join(host.dataDir, 'qel.sqlite');
      async function restartAfter(misfortune: () => void): Promise<void> {
        await host.close();
        misfortune();
        lockCaseDatabaseSession();
        host = await host.restart();
      }
      await restartAfter(() => damageDatabase(dbPath, {}, key));
      await openDamaged(host);
      assert.equal(readdirSync(join(host.dataDir, '_corrupt_db')).length, 2);
      await restartAfter(() => rmSync(dbPath));
      assert.ok(!(await host.ask('qel:bootstrap')).recovery, 'nobody reads that it was damaged');
      await openDamaged(host);
      const { restoreNotes } = await host.ask('qel:bootstrap');
      assert.match(String(restoreNotes), /The case database was missing/);

      host.choose(zipPath);
      assert.ok((await host.ask('db:restore')).ok);
      await host.close();
      const { cases } = readWorkspace(host.dataDir, key ?? undefined).rows;
      assert.match(JSON.stringify(cases), /"Night round"/);
    });

    if (key) return;
    test('and leaves it as it was when the restore is undone', async () => {
      const host = await openCopy({ of: 'comments' });
      const dbPath = join(host.dataDir, 'qel.sqlite');
      host.choose(zipPath);
      const restoring = assert.rejects(host.ask('db:restore'), /Not authenticated|was canceled/); // Or in the middle of a copy.
      await waitFor('the removal of the database', () => !existsSync(dbPath));
      await host.ask('auth:logout');
      await restoring;
      await host.close();
      const db = openSqliteDatabase(dbPath);
      assert.equal(db.prepare('SELECT title FROM cases').pluck().get(), 'Night round');
      assert.throws(() => db.prepare('SELECT * FROM comments').all(), { code: 'SQLITE_CORRUPT' });
      db.close();
    });
  });
}
