import assert from 'node:assert/strict';
import { closeSync, cpSync, existsSync, openSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { before, describe, test } from 'node:test';
import { openSqliteDatabase } from '../../app/src/db/sqlite-driver.ts';
import { lockCaseDatabaseSession } from '../../app/src/ipc/workspace/encryption/runtime-passphrase.ts';
import { newFolder } from '../open-app.ts';
import { waitFor } from '../wait-for.ts';
import { backUp, openRestoreHost, type RestoreHost } from './restore-host.ts';
import { readWorkspace } from './workspace-state.ts';

const PASSPHRASE = 'correct horse';

interface Place {
  /** A table or an index; the first page belongs to the schema. */
  readonly of?: string;
  readonly at?: number;
  readonly bytes?: number;
}

/** Overwrites a part of a page of a closed database. */
function damage(
  dbPath: string,
  key: string | null,
  { of = 'sqlite_schema', at = 0, bytes = 100 }: Place,
): void {
  const db = openSqliteDatabase(dbPath, { key });
  const root = db.prepare('SELECT rootpage FROM sqlite_schema WHERE name = ?').pluck().get(of) ?? 1;
  const offset = (Number(root) - 1) * Number(db.pragma('page_size', { simple: true })) + at;
  db.close();
  const file = openSync(dbPath, 'r+');
  writeSync(file, Buffer.alloc(bytes, 0xa7), 0, bytes, offset);
  closeSync(file);
}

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
  damage(dbPath, null, { of: 'recovery_codes' });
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

    async function openCopy(place: Place): Promise<RestoreHost> {
      const copy = newFolder('damaged');
      cpSync(home, copy, { recursive: true });
      lockCaseDatabaseSession();
      damage(join(copy, 'Kestrune/qel-data/qel.sqlite'), key, place);
      const host = await openRestoreHost(copy);
      await openDamaged(host);
      return host;
    }

    const PLACES: Readonly<Record<string, Place>> = {
      'in its header': {},
      'behind the salt of its header': { at: 24, bytes: 70 },
      'in its schema': { at: 1000 },
      'in a table': { of: 'comments' },
      'in a table that is read at the start': { of: 'settings' },
      'in an index': { of: 'idx_comments_case' },
      'in the table of given numbers': { of: 'sqlite_sequence' },
    };
    for (const [where, place] of Object.entries(PLACES)) {
      test(where, async () => {
        const host = await openCopy(place);
        host.choose(zipPath);
        const { ok, warnings } = await host.ask('db:restore');
        assert.ok(ok);
        assert.equal(/^Number note: /m.test(warnings.join('\n')), place.of === 'sqlite_sequence');
        await host.close();
        const { cases } = readWorkspace(host.dataDir, key ?? undefined).rows;
        assert.match(JSON.stringify(cases), /"Night round"/);
      });
    }

    test('and leaves it as it was when the restore is undone', async () => {
      const host = await openCopy({ of: 'comments' });
      const dbPath = join(host.dataDir, 'qel.sqlite');
      host.choose(zipPath);
      const restoring = assert.rejects(host.ask('db:restore'), /Not authenticated/);
      await waitFor('the removal of the database', () => !existsSync(dbPath));
      await host.ask('auth:logout');
      await restoring;
      await host.close();
      const db = openSqliteDatabase(dbPath, { key });
      assert.equal(db.prepare('SELECT title FROM cases').pluck().get(), 'Night round');
      assert.throws(() => db.prepare('SELECT * FROM comments').all(), { code: 'SQLITE_CORRUPT' });
      db.close();
    });
  });
}
