/*
 * Checks locking and unlocking through the repositories, on a test database with one case and two
 * workspaces. openLocks prepares these and returns a lock helper, which uses the first workspace
 * unless it is given another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRepositories } from '../qel-db.ts';
import { openTestDatabase } from '../test-database.ts';

const VIEW = { lat: 49.28, lng: -123.12, zoom: 15.375, width: 1800, height: 900 };

function openLocks() {
  const { db, unit, audit } = openTestDatabase();
  const maps = createRepositories(unit);
  const caseId = maps.createCase({ caseNo: 'C-1', actor: 'Ana' });
  const [first] = maps.listMapWorkspaces(caseId);
  const second = maps.createMapWorkspace(caseId, { name: 'Yard', actor: 'Ana' });
  const lock = (id: string, workspaceId = String(first?.id)) =>
    maps.publishMapSnapshot(caseId, {
      artifact: {
        id,
        sceneJson: '{"version":3}',
        pngRelativePath: `map-snapshots/case-1/${id}.png`,
        pngSha256: 'a'.repeat(64),
        pngSizeBytes: 9,
        createdAt: '2026-01-01T00:00:00.000Z',
      },
      view: VIEW,
      workspaceId,
      actor: 'Ana',
    });
  return { db, maps, caseId, first: String(first?.id), second: second.id, lock, audit };
}

test('each lock adds a picture after the one before it, and an unlock keeps them all', () => {
  const { db, maps, caseId, first, second, lock, audit } = openLocks();
  // Written straight to the table, so that the assertions below show whether a lock or an unlock
  // changes the heatmap settings.
  db.exec("UPDATE case_map_workspace_state SET heatmap_radius = 7, heatmap_gradient_json = '[1]'");
  const { currentArtifact, ...state } = lock('a');
  // The expected values are laid over a copy of the state, so the two are equal only if the state
  // had them already.
  assert.deepEqual({ ...state, ...VIEW, locked: true, heatmapRadius: 7, heatmapGradient: [1] }, state);
  assert.deepEqual(currentArtifact?.scene, { version: 3 });
  lock('b', second);
  lock('c');
  // Lock numbers run through the whole case, predecessors through one workspace: 'c' is the third
  // lock but follows 'a'.
  assert.deepEqual(
    [first, second]
      .flatMap((id) => maps.listMapArtifacts(caseId, id))
      .map((one) => [one.id, one.lockSequence, one.predecessorId]),
    [
      ['a', 1, null],
      ['c', 3, 'a'],
      ['b', 2, null],
    ],
  );

  const unlock = () => maps.unlockMapSnapshot(caseId, { actor: 'Ben' });
  const unlocked = unlock();
  assert.deepEqual(
    { ...unlocked, ...VIEW, locked: false, currentArtifact: null, heatmapRadius: 7 },
    unlocked,
  );
  // A second unlock changes nothing and logs nothing, so the last four messages still begin with
  // the lock of 'a'.
  assert.deepEqual(unlock(), unlocked);
  assert.equal(maps.listMapArtifacts(caseId, first).length, 2);
  const locks = audit()
    .slice(-4)
    .map((message) => String(message).replace('Incident map export view ', ''));
  assert.deepEqual(locks, ['locked', 'locked', 'relocked', 'unlocked']);
});
