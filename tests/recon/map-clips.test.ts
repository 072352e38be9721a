import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { alterOriginal } from '../alter-original.ts';
import { noFfmpeg } from '../lacking.ts';
import { newFolder, passTime } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inBothThemes } from '../pictures.ts';
import { press } from '../settings/open-settings.ts';
import { openSignedIn } from '../signed-in.ts';
import { makeRecording } from './recordings.ts';

declare const qelApi: QelApi;

const VIEW = { lat: 49.28, lng: -123.12, zoom: 16, width: 1000, height: 500 };

/** Locks a map on which a van turns right after 5 of its 10 seconds, and opens a session of its case. */
async function openSession(page: Page): Promise<void> {
  await page.evaluate(async (view) => {
    const { caseId } = await qelApi.caseCreate({ title: 'Night', autoCaseNumber: true });
    const [{ lat, lng }, step] = [view, 0.002];
    const corner = { lat: lat + step, lng };
    const end = { lat: lat + step, lng: lng + step / Math.cos((lat * Math.PI) / 180) };
    const pathPoints = [{ lat, lng }, corner, end];
    const motionPathId = Number((await qelApi.caseMapItemAdd(caseId, { type: 'path', pathPoints })).id);
    await qelApi.caseMapItemAdd(caseId, { lat, lng, iconKey: 'vehicle', motionPathId });
    await qelApi.caseMapStateSet(caseId, { ...view, locked: true, workspaceId: null });
    await qelApi.reconSessionCreate(caseId, { title: 'Night round' });
  }, VIEW);
  await press(page, '#nav-cases');
  await press(page, '#allcases-tbody [data-case-id]');
  await press(page, '#nav-recon');
  await press(page, '#recon-tab-clips');
}

const TIME = '.recon-map-pane > .recon-pane-badge--time';
const SAVE = '#recon-drawer .btn-primary';
const textOf = (page: Page, selector: string) => page.$eval(selector, (element) => element.textContent);

/** Adds the map to the session and lets it begin at this time. */
async function addMap(page: Page, start: string): Promise<void> {
  await press(page, '[data-qel-action="recon-pick-map"]');
  await press(page, '[data-qel-action="recon-add-map"]');
  await page.type('#recon-map-clip-start', start);
  await press(page, SAVE);
}

/** Whether something is drawn in the middle of the map pane. */
const isMiddleDrawn = (page: Page) =>
  page.$eval('.recon-map-pane > canvas', (canvas) => {
    const painter = (canvas as HTMLCanvasElement).getContext('2d') as CanvasRenderingContext2D;
    const { width, height } = canvas as HTMLCanvasElement;
    return painter.getImageData(width / 2, height / 2, 1, 1).data[3] === 255;
  });

test('a locked map is placed on the timeline, and its markers follow the playhead', async (t) => {
  const { page, answerDialogs } = await openSignedIn(t, { role: 'investigator' });
  await page.setViewport({ width: 1100, height: 700 });
  await openSession(page);
  await addMap(page, '2026-03-04 22:14:55 +00:00');
  assert.match((await textOf(page, '#recon-map-clip-list')) ?? '', /03\/04 22:14:55 · 12s/);

  await addMap(page, '2026-03-04 22:15:00 +00:00');
  assert.match((await textOf(page, '#toast-container')) ?? '', /Only one map can play at a time\./);
  const typed = await page.$eval('#recon-map-clip-start', (field) => (field as HTMLInputElement).value);
  assert.equal(typed, '2026-03-04 22:15:00 +00:00');
  await inBothThemes(page, async () => assert.deepEqual(await findFlaws(page), []));

  // The field of the start shows whole seconds.
  await page.evaluate(() => qelApi.reconMapClipUpdate(1, { clipStartAt: '2026-03-04T22:14:55.500Z' }));
  await press(page, '[data-qel-action="recon-pin-map-clip"][data-map-clip-id="1"]');
  await press(page, '[title="Open map clip at 03/04 22:14:55"]');
  await press(page, '#db-modal-confirm'); // Drops the refused map.
  await page.type('#recon-map-clip-label', '(van)');
  await press(page, SAVE);
  const clips = await page.evaluate(() => qelApi.reconMapClipList(1));
  const renamed = clips.find(({ id }) => id === 1);
  assert.match(renamed?.label ?? '', /\(van\)/);
  assert.equal(renamed?.clipStartAt, '2026-03-04T22:14:55.500Z');

  await press(page, '#recon-tab-playback');
  assert.equal(await textOf(page, TIME), '00:00:00');
  assert.equal(await isMiddleDrawn(page), false);
  await press(page, '[data-qel-action="recon-map-follow"]');
  for (const time of ['00:00:05', '00:00:10']) {
    await page.keyboard.press('ArrowRight');
    await passTime(page, 100);
    assert.equal(await textOf(page, TIME), time);
    assert.ok(await isMiddleDrawn(page));
  }
  await inBothThemes(page, async () => assert.deepEqual(await findFlaws(page), []));

  await page.keyboard.press('ArrowRight'); // Past the end of this map.
  await press(page, '#recon-tab-clips');
  await press(page, '[data-qel-action="recon-open-map-clip"][data-map-clip-id="2"]');
  await press(page, '#recon-drawer [title^="Set start"]');
  const second = await page.evaluate(async () =>
    (await qelApi.reconMapClipList(1)).find(({ id }) => id === 2),
  );
  assert.equal(second?.clipStartAt, '2026-03-04T22:15:10.500Z');

  await t.test('and play beside a video that can’t be played', { skip: noFfmpeg }, async () => {
    answerDialogs([makeRecording(newFolder('videos'), 'plain.mp4')]);
    const path = await page.evaluate(async () => {
      const added = await qelApi.reconClipAdd(1);
      const [clip] = ('clips' in added && added.clips) || [];
      await qelApi.reconClipUpdate(clip?.id ?? 0, { isPinned: true });
      return clip?.filePath ?? '';
    });
    alterOriginal(path, 'changed');
    await press(page, '#nav-cases');
    await press(page, '#nav-recon');
    await press(page, '#recon-tab-playback');
    assert.match((await textOf(page, '#recon-video-grid')) ?? '', /has changed since import/);
    await press(page, '#recon-play-btn');
    assert.equal(await page.$eval('#recon-play-btn', (one) => (one as HTMLElement).title), 'Pause');
  });
});
