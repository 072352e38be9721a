/*
 * Puts seven map items of different types and an imported building plan into a new case through
 * the page's own bridge, then reads them back. The callback given to page.evaluate runs in the
 * browser, so it sees only its argument and the page's globals, and only plain data comes back for
 * the checks. The path is added before the pin, which needs its ID, and the expected list of types
 * follows the order of adding.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { PLACEMENT, pngOf } from '../../app/src/ipc/maps/test-map-workspace.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { newFolder } from '../open-app.ts';
import { openSignedIn } from '../signed-in.ts';

declare const qelApi: QelApi;

test('the page draws a map with everything on it, over a building plan', async (t) => {
  const plan = join(newFolder('plan'), 'Erdgeschoß 📐.png');
  writeFileSync(plan, pngOf(3000, 2000));
  const { page } = await openSignedIn(t, { role: 'investigator', dialogs: [[plan]] });

  const drawn = await page.evaluate(async (placement) => {
    const { caseId } = await qelApi.caseCreate({ autoCaseNumber: true, title: 'Burglary' });
    const { workspace } = await qelApi.caseMapWorkspacesCreate(caseId, 'Yard');
    // The item's own fields come last, so they win over the shared position.
    const add = (item: object) =>
      qelApi.caseMapItemAdd(caseId, { workspaceId: workspace.id, lat: 49.28, lng: -123.12, ...item });
    const [lat2, lng2] = [49.281, -123.121];
    const pathPoints = [
      { lat: 49.28, lng: -123.12 },
      { lat: lat2, lng: lng2 },
    ];
    const path = await add({ type: 'path', pathPoints });
    // The label looks like markup and has to come back letter for letter. No type is given, and
    // the item is stored as a pin.
    const pin = await add({ label: '<img src=x onerror=alert(1)> 犯人', motionPathId: path.id });
    await add({ type: 'circle', radiusM: 50 });
    await add({ type: 'rect', lat2, lng2 });
    await add({ type: 'text', label: 'مخرج' });
    await add({ type: 'arrow', lat2, lng2 });
    await add({ type: 'fov', lat2, lng2, fovAngleDeg: 60 });
    await qelApi.caseMapItemUpdate(caseId, pin.id, { workspaceId: workspace.id, note: 'Seen at 9' });

    const imported = await qelApi.caseMapPlansImport(caseId, { ...placement, workspaceId: workspace.id });
    if (!imported.ok || !('mapState' in imported)) throw new Error('No plan was chosen.');
    const revisionId = imported.mapState.activePlan?.id ?? '';
    const { url } = await qelApi.caseMapPlansGetDisplay(caseId, revisionId, workspace.id);
    const image = new Image();
    image.src = url;
    // Decoding rejects when the picture can't be read, and the width below is known only once it
    // has loaded.
    await image.decode();
    const bundle = await qelApi.caseGetBundle(caseId, workspace.id);
    const [newest, ...others] = await qelApi.globalHeatMapItems();
    return {
      inHeatMap: [newest?.caseTitle, newest?.type, newest?.iconSize, others.length],
      types: bundle?.mapItems.map(({ type }) => type),
      pin: bundle?.mapItems[1],
      plan: bundle?.mapState.activePlan?.sourceOriginalName,
      width: image.naturalWidth,
    };
  }, PLACEMENT);
  assert.deepEqual(drawn.types, ['path', 'pin', 'circle', 'rect', 'text', 'arrow', 'fov']);
  assert.deepEqual(
    [drawn.pin?.label, drawn.pin?.note, drawn.pin?.motionSpeed],
    ['<img src=x onerror=alert(1)> 犯人', 'Seen at 9', 'person-medium'],
  );
  // The pin was added second but changed last, by its note. It leads the list, and the other six
  // of the seven items follow.
  assert.deepEqual(drawn.inHeatMap, ['Burglary', 'pin', 'medium', 6]);
  assert.deepEqual([drawn.plan, drawn.width], ['Erdgeschoß 📐.png', 3000]);
});
