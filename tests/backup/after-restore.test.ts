import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { before, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { listTree } from '../list-tree.ts';
import { newFolder } from '../open-app.ts';
import { waitFor } from '../wait-for.ts';
import { backUp, fillWorkspace, openRestoreHost, type RestoreHost, writeFile } from './restore-host.ts';

let zipPath: string;

before(async () => {
  const source = await openRestoreHost(newFolder('from'));
  await fillWorkspace(source);
  zipPath = await backUp(source);
  await source.close();
});

/** Restores the backup and starts anew, as the page does. Returns the new host, and what the user was told. */
async function restore(host: RestoreHost, path = zipPath) {
  host.choose(path);
  const { warnings } = await host.ask('db:restore');
  return { host: await host.restart(), notes: warnings.join('\n') };
}

test('a second restore keeps what the first one has replaced, for thirty days', async () => {
  let host = await openRestoreHost(newFolder('twice'));
  const snapshots = join(host.dataDir, 'db_snapshot/db_restore');
  writeFile(join(snapshots, '2020-01-02T03-04-05-678Z/qel.sqlite'), 'long ago');
  const { caseId } = await host.ask('case:create', {
    title: 'Taken in since the backup',
    autoCaseNumber: true,
  });
  host.choose(writeFile(join(newFolder('originals'), 'last.txt'), 'the only copy'));
  await host.ask('evidence:add', { caseId });

  ({ host } = await restore(host));
  const [first = ''] = readdirSync(snapshots);
  const second = await restore(host);
  const kept = readdirSync(snapshots);
  assert.equal(kept.length, 2);
  const originals = listTree(join(snapshots, first, 'evidence')).filter((path) => path.endsWith('.txt'));
  assert.deepEqual(
    originals.map((path) => readFileSync(join(snapshots, first, 'evidence', path), 'utf8')),
    ['the only copy'],
  );
  assert.match(second.notes, /^Safety note: The replaced workspace \([\d.]+ [KM]B\) is kept in .*\.$/m);
  assert.ok(second.notes.includes(join(snapshots, kept[1] ?? '')));
  await second.host.close();
});

test('a restore of the accounts that is undone restarts the application, since nobody could sign in', async () => {
  const host = await openRestoreHost(newFolder('undone'));
  host.choose(zipPath);
  const restoring = assert.rejects(host.ask('db:restore', { restoreAuthDb: true }), /Not authenticated/);
  while (existsSync(join(host.dataDir, 'qel-auth.sqlite'))) await turn();
  await host.ask('auth:logout');
  await restoring;
  await waitFor('the restart', () => host.restarts.includes('quit'));
  assert.deepEqual(host.restarts, ['relaunch', 'quit']);
  await host.close();
});
