/*
 * Tests the building plan requests against a real map workspace: importing, revising, activating
 * and displaying. The cases follow a plan through its versions, change the workspace while the
 * file dialog is open, offer files that must be refused, and damage a stored image. Most of them
 * check the files on disk as well as the answer, since a refused import must leave nothing behind.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import { describe, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { alterOriginal } from '../../../../tests/alter-original.ts';
import { noFileLinks } from '../../../../tests/lacking.ts';
import { openMapWorkspace, PLACEMENT, pngOf } from './test-map-workspace.ts';

test('a plan comes in once, and every later version refers to the same image', async () => {
  const { ask, db, granted, importPlan, planFiles } = openMapWorkspace();
  // The name has outer spaces, which are trimmed, and markup, which stays as plain text. The hash
  // and plan id come from the page and must not be taken over: the display check below compares
  // the hash with the stored one.
  const forged = { ...PLACEMENT, name: ' <b>Rez-de-chaussée</b> ', sourceSha256: '0', planId: 'x' };
  const first = (await importPlan(pngOf(30, 20), '平面図 .JPG', forged)).mapState.activePlan;
  assert.ok(first);
  const [file = ''] = planFiles();
  assert.equal(planFiles().length, 1);
  // The upload is called .JPG but holds PNG bytes, and the stored file ends in .png: its ending
  // follows the content.
  assert.match(file, /_平面図\.png$/);
  assert.deepEqual(
    [first.name, first.revisionNumber, first.sourceOriginalName, first.sourceWidthPx, first.sourceHeightPx],
    ['<b>Rez-de-chaussée</b>', 1, '平面図 .JPG', 30, 20],
  );

  const revise = (revisionId: string, patch: object) =>
    ask('caseMapPlans:revise', { revisionId, patch: { ...PLACEMENT, ...patch } });
  const second = (await revise(first.id, { opacity: 0.05 })).mapState.activePlan;
  // This names the first revision again, although the second is already active. The new version
  // must still follow the second, so the list shows 3 after 2 and not a branch from 1.
  const { mapState } = await revise(first.id, { viewMode: 'interior' });
  assert.deepEqual(
    mapState.planRevisions.map(({ revisionNumber, predecessorId }) => [revisionNumber, predecessorId]),
    [
      [1, null],
      [2, first.id],
      [3, second?.id],
    ],
  );
  // The second version shows the very file that came in with the first, and access is granted to
  // that one file.
  const display = await ask('caseMapPlans:getDisplay', { revisionId: second?.id });
  assert.deepEqual([display.url, display.sha256], [pathToFileURL(file).href, first.sourceSha256]);
  assert.deepEqual(granted, [file]);

  // Returns the active revision's number and whether the plan view is on, so each step below reads
  // as a pair.
  const shown = async (verb: string, payload: object = {}) => {
    const { mapState: state } = await ask(`caseMapPlans:${verb}`, payload);
    return [state.activePlan?.revisionNumber, state.planViewEnabled];
  };
  assert.deepEqual(await shown('setView', { enabled: false }), [3, false]);
  // Activating an older revision also turns the view back on, which the step before had switched
  // off.
  assert.deepEqual(await shown('activate', { revisionId: first.id }), [1, true]);
  assert.deepEqual(await shown('deactivate'), [undefined, false]);
  // Deactivating twice is allowed, but the log below has only one entry for it.
  assert.deepEqual(await shown('deactivate'), [undefined, false]);
  await assert.rejects(shown('setView', { enabled: true }), /active building plan is required/);
  await assert.rejects(shown('setView', { enabled: 'true' }), /must be boolean/);
  const messages = db.db
    .prepare("SELECT message FROM logs WHERE message LIKE 'Building plan%'")
    .pluck()
    .all();
  // The revisions carry the name from PLACEMENT, so only the first shows the forged one. The two
  // refused setView calls leave no entry.
  assert.deepEqual(messages, [
    'Building plan revision published: <b>Rez-de-chaussée</b> R01',
    'Building plan revision published: Ground floor R02',
    'Building plan revision published: Ground floor R03',
    'Building plan view disabled',
    'Building plan revision activated: <b>Rez-de-chaussée</b> R01',
    'Building plan deactivated',
  ]);
});

describe('while the user looks for a plan,', () => {
  type Workspace = ReturnType<typeof openMapWorkspace>;
  // Each row changes something while the dialog is open. A null refusal means that the import must
  // succeed all the same.
  const rows: readonly (readonly [
    what: string,
    act: (workspace: Workspace) => unknown,
    refusal: RegExp | null,
  ])[] = [
    ['a colleague may draw on the map', ({ db }) => db.addMapItem(1, { lat: 1, lng: 1 }, 'Ben'), null],
    [
      'nobody may add a plan',
      ({ db }) =>
        db.publishMapPlanRevision(1, {
          planId: 'p',
          placement: PLACEMENT,
          source: {
            sourceOriginalName: 'a.png',
            sourceRelativePath: 'map-plans/a.png',
            sourceSha256: '0'.repeat(64),
            sourceSizeBytes: 1,
            sourceMime: 'image/png',
            sourceWidthPx: 1,
            sourceHeightPx: 1,
          },
          actor: 'Ben',
        }),
      /Incident Map changed before the building plan could be published/,
    ],
    [
      'nobody may lock and unlock the map',
      ({ db }) =>
        db.db.exec(`
          INSERT INTO case_map_artifacts
          SELECT 'a', 1, id, 1, NULL, '{}', 'x.png', '${'0'.repeat(64)}', 9, 'Ben', '' FROM case_map_workspaces`),
      /Incident Map changed before the building plan could be published/,
    ],
    ['the user may not sign out', ({ state }) => (state.isSignedIn = false), /Not authenticated/],
    [
      'the workspace may not change',
      ({ state }) => (state.evidenceRoot = 'elsewhere'),
      /The workspace changed before the building plan could be published/,
    ],
  ];
  for (const [what, act, refusal] of rows) {
    test(what, async () => {
      const workspace = openMapWorkspace();
      // Runs the change at the one moment that matters: after the handler has noted the state of
      // the map, and before it has a file to import.
      workspace.dialog.whileOpen = () => act(workspace);
      const importing = workspace.importPlan();
      if (refusal) await assert.rejects(importing, refusal);
      else await importing;
      // A refusal must leave no copy in the plan folder, and a success exactly one.
      assert.equal(workspace.planFiles().length, refusal ? 0 : 1);
    });
  }
});

test('refuses a file that is no plan, before it copies anything', async (t) => {
  const { ask, dialog, importPlan, planFolder } = openMapWorkspace();
  dialog.filePaths = [];
  assert.deepEqual(await ask('caseMapPlans:import', { payload: PLACEMENT }), { ok: false, canceled: true });
  await assert.rejects(importPlan(Buffer.alloc(7)), /must be a regular JPEG or PNG file/);
  // One byte over the limit: 25 × 1024 × 1024 is 26214400. The bytes are all zero, yet the error
  // names the size, so the size is tested before the content.
  await assert.rejects(importPlan(Buffer.alloc(25 * 1024 * 1024 + 1)), /must be 25 MB or smaller/);
  await assert.rejects(
    importPlan(pngOf(1, 1), 'x.png', { ...PLACEMENT, opacity: 0.04 }),
    /opacity is invalid/,
  );
  await t.test('also behind a link', { skip: noFileLinks }, async () => {
    // Writes the target of the link. It is refused for its content, so the different error below
    // shows that the link itself is noticed first.
    await assert.rejects(importPlan(Buffer.alloc(7), 'real.png'));
    const [real = ''] = dialog.filePaths;
    const link = join(dirname(real), 'link.png');
    fs.symlinkSync(real, link);
    dialog.filePaths = [link];
    await assert.rejects(ask('caseMapPlans:import', { payload: PLACEMENT }), /cannot use a reparse point/);
  });
  // Not even the folder may exist, which proves that the refusals came before any copying.
  assert.equal(fs.existsSync(planFolder), false);
});

test('shows no plan whose image is not the recorded one', async () => {
  const { ask, granted, importPlan, planFiles } = openMapWorkspace();
  const revisionId = (await importPlan()).mapState.activePlan?.id;
  const [file = ''] = planFiles();
  const bytes = fs.readFileSync(file);
  bytes[20] = 1; // A byte of the header that its checksum doesn't protect here.
  // The altered file keeps its length, so comparing sizes alone would not notice the difference.
  alterOriginal(file, bytes);
  const show = () => ask('caseMapPlans:getDisplay', { revisionId });
  await assert.rejects(show(), /no longer matches its recorded integrity baseline/);
  fs.rmSync(file);
  await assert.rejects(show(), /building-plan source is missing/);
  // No window got access to the file, neither while it was altered nor once it was gone.
  assert.deepEqual(granted, []);
});
