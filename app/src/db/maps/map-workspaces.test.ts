/*
 * Exercises the map repository on a test database and checks what removal, locks and archiving
 * allow. Each test calls `openMaps` for a case of its own and for shortcuts that add, list and
 * lock workspaces. Locks and archiving are written by plain SQL, so the tests show how the
 * repository reacts to these states, not how it reaches them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRepositories } from '../qel-db.ts';
import { openTestDatabase } from '../test-database.ts';

/**
 * A new case already has a workspace, 'Incident Map 1'. The lock helper updates the state row and
 * so needs one to exist, and its scene is deliberately broken JSON.
 */
function openMaps() {
  const { db, unit, audit } = openTestDatabase();
  const maps = createRepositories(unit);
  const caseId = maps.createCase({ caseNo: 'C-1', actor: 'Ana' });
  const add = (name: string) => maps.createMapWorkspace(caseId, { name, actor: 'Ana' });
  const names = () => maps.listMapWorkspaces(caseId).map(({ name }) => name);
  /** Locks a workspace as a retained snapshot does. */
  const lock = (workspaceId: string) =>
    db.exec(`
      INSERT INTO case_map_artifacts VALUES
        ('a', ${caseId}, '${workspaceId}', 1, NULL, '{', 'x.png', '${'0'.repeat(64)}', 9, 'Ana', '');
      UPDATE case_map_workspace_state SET is_locked = 1, current_artifact_id = 'a'
        WHERE workspace_id = '${workspaceId}'`);
  return { db, maps, caseId, add, names, lock, audit };
}

test('a removed workspace takes its items along and gives way to its neighbour', () => {
  const { db, maps, caseId, add, names, audit } = openMaps();
  const [first] = maps.listMapWorkspaces(caseId);
  const [yard, roof] = [add('Yard'), add(` ${'x'.repeat(130)}`)];
  // The name is trimmed before it is cut. The other way round, the leading space would count and
  // leave 119 letters.
  assert.equal(roof.name, 'x'.repeat(120));
  maps.addMapItem(caseId, { workspaceId: yard.id, lat: 1, lng: 1 }, 'Ana');

  const remove = (id = '') => maps.removeMapWorkspace(caseId, id, { actor: 'Ana' });
  const removed = remove(yard.id);
  // The workspace before the removed one takes over.
  assert.deepEqual([removed.removedItemCount, removed.workspace.id], [1, first?.id]);
  assert.equal(db.prepare('SELECT count(*) FROM case_map_items').pluck().get(), 0);
  // Nothing comes before the first workspace, so the one after it takes over.
  assert.equal(remove(first?.id).workspace.id, roof.id);
  assert.throws(() => remove(roof.id), { code: 'QEL_MAP_WORKSPACE_LAST' });
  // Only one workspace is left here, yet a wrong id gets its own error rather than the one about
  // the last workspace.
  for (const id of ['', 'unknown']) assert.throws(() => remove(id), /does not belong to this case/);
  // The order follows the highest one in use, 3 for the roof, and not the number of workspaces
  // left.
  assert.equal(add('Cellar').sortOrder, 4, 'after the last one');
  assert.deepEqual(names(), [roof.name, 'Cellar']);
  // Two entries follow it, the removal of the first workspace and the creation of the cellar. The
  // refused removals leave none.
  assert.equal(audit().at(-3), 'Draft Incident Map workspace deleted: Yard');
});

test('a locked workspace keeps its name and its content, and its history outlives the lock', () => {
  const { db, maps, caseId, add, names, lock } = openMaps();
  const yard = add('Yard');
  const itemId = maps.addMapItem(caseId, { workspaceId: yard.id, lat: 1, lng: 1 }, 'Ana');
  lock(yard.id);
  assert.equal(maps.requireMapWorkspace(caseId, yard.id).locked, true);
  const state = maps.getMapState(caseId, yard.id);
  // A scene that can't be parsed becomes null, while its text is kept and the map stays locked.
  assert.deepEqual(
    [state.locked, state.currentArtifact?.scene, state.currentArtifact?.sceneJson],
    [true, null, '{'],
  );
  const isLocked = { code: 'QEL_INCIDENT_MAP_LOCKED' };
  const changes: readonly (() => unknown)[] = [
    () => maps.renameMapWorkspace(caseId, yard.id, { name: 'Roof', actor: 'Ana' }),
    () => maps.addMapItem(caseId, { workspaceId: yard.id, lat: 1, lng: 1 }, 'Ana'),
    () => maps.updateMapItem(caseId, itemId, { workspaceId: yard.id, label: 'x' }, 'Ana'),
    () => maps.removeMapItem(caseId, itemId, 'Ana', yard.id),
    () => maps.deactivateMapPlan(caseId, { workspaceId: yard.id, actor: 'Ana' }),
  ];
  for (const change of changes) assert.throws(change, isLocked);
  add('Roof');
  const remove = () => maps.removeMapWorkspace(caseId, yard.id, { actor: 'Ana' });
  assert.throws(remove, { code: 'QEL_MAP_WORKSPACE_LOCKED' });
  // Does what unlocking does and leaves the snapshot in its table, which is enough to prevent the
  // removal.
  db.exec('UPDATE case_map_workspace_state SET is_locked = 0, current_artifact_id = NULL');
  assert.throws(remove, { code: 'QEL_MAP_WORKSPACE_HISTORY_RETAINED' });
  maps.renameMapWorkspace(caseId, yard.id, { name: 'Gate', actor: 'Ana' });
  assert.deepEqual(names(), ['Incident Map 1', 'Gate', 'Roof']);
});

test('an archived case shows its maps and refuses to change them', () => {
  const { db, maps, caseId } = openMaps();
  maps.addMapItem(caseId, { lat: 1, lng: 1 }, 'Ana');
  db.exec("UPDATE cases SET archived = 1, status = 'Archived'");
  assert.equal(maps.listMapItems(caseId).length, 1);
  assert.equal(maps.getMapState(caseId).locked, false);
  // `assert.throws` matches the pattern against the error as a string, which begins with the
  // error's name.
  const archived = /^Error: Archived cases are read-only/;
  assert.throws(() => maps.addMapItem(caseId, { lat: 1, lng: 1 }, 'Ana'), archived);
  assert.throws(() => maps.createMapWorkspace(caseId, { name: 'x', actor: 'Ana' }), archived);
});
