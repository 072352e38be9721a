/*
 * Locks a map in the running app and compares colours in the stored PNG with those expected at
 * chosen places. A two-coloured photo drawn in the page serves as the plan, and the plan, a
 * rectangle and the view all lie across the 180th meridian. The picture is taken twice from the
 * same case, first in the geographic and then in the interior view mode. `lock` makes each picture
 * and `coloursIn` reads it, both by way of the page.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { PLACEMENT } from '../../app/src/ipc/maps/test-map-workspace.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { createMapFrame } from '../../app/src/shared/maps/map-frame.ts';
import { newFolder } from '../open-app.ts';
import { openSignedIn } from '../signed-in.ts';
import { openMapGateway } from './test-gateway.ts';

declare const qelApi: QelApi;

/**
 * The centre lies on the antimeridian, so the left half shows longitudes just below 180 and the
 * right half those just above -180.
 */
const VIEW = { lat: 0, lng: 180, zoom: 14, width: 1000, height: 500 };

/** Half red and half blue, with the EXIF mark of a phone that was held upright. */
async function takePhoto(page: Page): Promise<Buffer> {
  const data = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 1600, height: 400 });
    const painter = canvas.getContext('2d') as CanvasRenderingContext2D;
    // The index places the halves: red starts at x = 0 and blue at x = 800.
    for (const [at, colour] of ['#f00', '#00f'].entries()) {
      painter.fillStyle = colour;
      painter.fillRect(800 * at, 0, 800, 400);
    }
    return canvas.toDataURL('image/jpeg').split(',')[1] ?? '';
  });
  const jpeg = Buffer.from(data, 'base64');
  const turned = Buffer.from(
    'ffe100224578696600004d4d002a00000008000101120003000000010006000000000000',
    'hex',
  );
  // The mark goes directly behind the two bytes that start every JPEG, and the rest of the picture
  // follows unchanged.
  return Buffer.concat([jpeg.subarray(0, 2), turned, jpeg.subarray(2)]);
}

/** The colours of a picture at these places, which count in its own layout pixels. */
const coloursIn = (page: Page, path: string, places: readonly { readonly x: number; readonly y: number }[]) =>
  page.evaluate(
    async (data, width, points) => {
      // This function runs in the page and can't see the variables of the test, so the picture,
      // the width and the places come in as arguments.
      const image = new Image();
      image.src = `data:image/png;base64,${data}`;
      await image.decode();
      const canvas = new OffscreenCanvas(image.width, image.height);
      const painter = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D;
      painter.drawImage(image, 0, 0);
      // The PNG may have more pixels than the layout. If it were 2000 wide for a layout of 1000,
      // the scale would be 2 and the place (450, 250) would be read at pixel (900, 500).
      const scale = image.width / width;
      return points.map(({ x, y }) =>
        [
          ...painter.getImageData(Math.round(x * scale), Math.round(y * scale), 1, 1).data.subarray(0, 3),
        ].join(),
      );
    },
    readFileSync(path).toString('base64'),
    VIEW.width,
    places,
  );

test('a locked map shows what the page shows, also across the antimeridian', async (t) => {
  const { environment } = await openMapGateway(t);
  const photo = join(newFolder('plan'), 'photo.jpg');
  const app = await openSignedIn(t, { role: 'investigator', dialogs: [[photo]], environment });
  const { page, workspace } = app;
  // The dialog was given this path before the file existed, because drawing the photo takes an
  // open page. It has to be written before the import below.
  writeFileSync(photo, await takePhoto(page));
  const placement = { ...PLACEMENT, centerLat: 0, centerLng: 180, edgeLat: 0, edgeLng: -179.99, opacity: 1 };
  const caseId = await page.evaluate(async (plan) => {
    const { caseId: id } = await qelApi.caseCreate({ autoCaseNumber: true, title: 'Burglary' });
    // From -179.99 to 179.99 is meant the short way, 0.02 degrees across the antimeridian, and not
    // around the world.
    await qelApi.caseMapItemAdd(id, { type: 'rect', lat: 0.015, lng: -179.99, lat2: 0.01, lng2: 179.99 });
    await qelApi.caseMapPlansImport(id, plan);
    return id;
  }, placement);
  const lock = async (viewMode: string) => {
    const artifact = await page.evaluate(
      async (id, view, plan) => {
        // The order counts: the map is unlocked first, the answer names the active plan, that plan
        // is revised to the wanted view mode, and only then is the map locked with the view to be
        // drawn.
        const { mapState } = await qelApi.caseMapStateSet(id, { workspaceId: null, locked: false });
        await qelApi.caseMapPlansRevise(id, mapState.activePlan?.id ?? '', plan);
        const locked = await qelApi.caseMapStateSet(id, { workspaceId: null, locked: true, ...view });
        return locked.mapState.currentArtifact;
      },
      caseId,
      VIEW,
      { ...placement, viewMode },
    );
    return join(workspace, 'qel-data', artifact?.pngRelativePath ?? '');
  };

  const frame = createMapFrame(VIEW, VIEW);
  // A point on the rectangle's northern side, west of the antimeridian, where its outline is
  // expected.
  const edge = frame.toScreen({ lat: 0.015, lng: 179.995 });
  // The last one is where the case's badge would be if the picture were mirrored.
  const places = [{ x: 450, y: 250 }, { x: 550, y: 250 }, edge, { x: 900, y: 450 }, { x: 950, y: 60 }];
  // The first two places lie 50 pixels left and right of the centre at x = 500, one in each half
  // of the photo.
  const [left, right, rect, ...ground] = await coloursIn(page, await lock('geographic'), places);
  assert.deepEqual([left, right, rect], ['254,0,0', '0,0,254', '239,68,68']);
  assert.ok(
    ground.every((colour) => colour !== '233,237,242'),
    `There is a hole in the basemap: ${ground}`,
  );
  // Plan and rectangle keep their colours in this mode, but the two places beside them must be
  // plain white instead of basemap.
  const interior = await coloursIn(page, await lock('interior'), places);
  assert.deepEqual(interior, ['254,0,0', '0,0,254', '239,68,68', '255,255,255', '255,255,255']);
});
