/*
 * Checks that reconstructions survive a backup and a restore, twice in a row. Two cases are filled
 * through the app's own calls, read into plain records and backed up; a second home restores that
 * backup, must read the same, and makes the backup that the third home restores. In each restored
 * home an original is then deleted, and the next backup must stop and report it.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { VIEW } from '../../app/src/ipc/maps/test-map-workspace.ts';
import { backUp, openRestoreHost, type RestoreHost, writeFile } from '../backup/restore-host.ts';
import { newFolder } from '../open-app.ts';

const LOG = 'Event Time,Door\n2024-01-15 14:30,Lobby\n2024-01-15 14:31,Dock\n';

async function importLog({ ask, choose }: RestoreHost, title: string): Promise<void> {
  const { caseId } = await ask('case:create', { title, autoCaseNumber: true });
  const { id: sessionId } = await ask('recon:sessionCreate', { caseId, payload: { title } });
  // The choice has to be made before recon:sourceAdd, which takes the file from it.
  choose(writeFile(join(newFolder('logs'), `${title}.CSV`), LOG));
  const { sourceId } = await ask('recon:sourceAdd', { sessionId, category: 'access' });
  assert.equal((await ask('recon:parseSource', { sessionId, sourceId })).eventCount, 2);

  const drawn = { type: 'path', pathPoints: [VIEW, { ...VIEW, lat: 49.29 }] };
  const { id: motionPathId } = await ask('caseMapItems:add', { caseId, payload: drawn });
  // This item refers to the path above by its id, a link that has to hold after a restore.
  await ask('caseMapItems:add', { caseId, payload: { ...VIEW, motionPathId } });
  const { mapState } = await ask('caseMapState:set', { caseId, payload: { ...VIEW, locked: true } });
  await ask('recon:mapClipAdd', { sessionId, mapArtifactId: mapState.currentArtifact.id });
}

async function readSessions({ ask }: RestoreHost) {
  const sessions = [];
  for (const sessionId of [1, 2]) {
    const [source] = await ask('recon:sourceList', { sessionId });
    const events = await ask('recon:eventList', { sessionId });
    const { ok } = await ask('recon:sourceGetPreview', { sourceId: source.id });
    const [map] = await ask('recon:mapClipList', { sessionId });
    const { scene } = await ask('recon:mapClipScene', { mapClipId: map.id });
    // The path differs with each home and the time of change isn't compared, so both are blanked.
    // Ids and the rest must match exactly.
    sessions.push({ source: { ...source, filePath: '', updatedAt: '' }, events, ok, map, scene });
  }
  return sessions;
}

test('reconstructions are whole after a restore, and after a restore of the restored workspace', async () => {
  const first = await openRestoreHost(newFolder('first'));
  for (const title of ['Night', 'Day']) await importLog(first, title);
  const sessions = await readSessions(first);
  // Checked before anything is compared, as sessions that were broken from the start would equal
  // their restored selves.
  assert.deepEqual(
    sessions.map(({ source, ok }) => [source.originalName, ok]),
    [
      ['Night.CSV', true],
      ['Day.CSV', true],
    ],
  );
  let zipPath = await backUp(first);
  await first.close();

  for (const home of ['second', 'third']) {
    let host = await openRestoreHost(newFolder(home));
    host.choose(zipPath);
    assert.equal((await host.ask('db:restore')).ok, true);
    host = await host.restart();
    assert.deepEqual(await readSessions(host), sessions);
    const assets = join(host.dataDir, 'recon-assets');
    assert.deepEqual(readdirSync(assets).sort(), ['case-1', 'case-2']);
    // Taken for the next home before the original is removed below, as a backup is stopped after
    // that.
    zipPath = await backUp(host);

    const [{ filePath }] = await host.ask('recon:sourceList', { sessionId: 1 });
    // Existence alone wouldn't do: a path that still led into an earlier home could exist as well.
    assert.ok(filePath.startsWith(assets) && existsSync(filePath));
    rmSync(filePath);
    host.choose(join(newFolder('backup'), 'backup.zip'));
    const { reason, files } = await host.ask('db:backup');
    assert.deepEqual([reason, files.length], ['stopped', 1]);
    await host.close();
  }
});
