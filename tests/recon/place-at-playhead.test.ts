import assert from 'node:assert/strict';
import { test } from 'node:test';
import { settled } from '../open-app.ts';
import { openRecon } from './open-recon.ts';

const MIDNIGHT = Date.UTC(2026, 2, 4);
const isoAt = (seconds: number) => new Date(MIDNIGHT + seconds * 1000).toISOString();
const LOG = `Event Time,Event Type\n${isoAt(10)},Door forced\n${isoAt(300)},Armed`;

const film = (label: string) => ({
  ...{ label, filePath: `${label}.mp4`, originalName: `${label}.mp4`, importedFrom: '' },
  ...{ fileSize: 1, fileHash: '', durationMs: 300 },
});

test('a recording is placed at the time to which its user has last brought the playhead', async (t) => {
  const { page, db } = await openRecon(t, {
    log: LOG,
    prepare(given) {
      given.addReconClips(1, ['hall', 'store'].map(film), 'Ada', MIDNIGHT + 10_000);
      given.addReconClips(1, [film('yard')], 'Ada', MIDNIGHT + 300_000);
    },
  });
  async function press(selector: string): Promise<void> {
    await page.click(selector);
    await settled(page);
  }
  const playhead = () => page.$eval('#recon-playhead-time', ({ textContent }) => `${textContent}`);
  /** Where no picture has to be ready. */
  async function playUntil(seconds: number): Promise<void> {
    await press('#recon-tab-align');
    await page.evaluate(() => (document.activeElement as HTMLElement).blur());
    await page.keyboard.press('Space');
    const isPast = (time: string) => `${document.getElementById('recon-playhead-time')?.textContent}` > time;
    await page.waitForFunction(isPast, { polling: 'raf' }, isoAt(seconds).slice(11, 23));
    await page.keyboard.press('Space');
  }
  const startOf = (clipId: number) => db.getReconClip(clipId)?.clipStartAt?.slice(11, 23);
  async function place(clipId: number): Promise<string | undefined> {
    await press('#recon-tab-clips');
    await press(`[data-qel-action="recon-show-clip"][data-clip-id="${clipId}"]`);
    await press('#recon-drawer [title^="Set start"]');
    return startOf(clipId);
  }

  await press('.recon-feed-row');
  assert.equal(await place(1), '00:00:10.000');

  // On from there, but not by a look at the next recording, which the page shows where the first one ends.
  await playUntil(10.1);
  await playUntil(10.2);
  const entered = await playhead();
  await press('#recon-tab-clips');
  await press('[data-qel-action="recon-show-clip"][data-clip-id="2"]');
  await playUntil(10.4);
  await press('[data-qel-action="recon-fit"]');
  assert.equal(await place(2), entered);

  // From an event, also where a recording without a time lies.
  await press('#recon-tab-align');
  await press('.recon-feed-row + .recon-feed-row');
  await playUntil(300.1);
  const armed = await playhead();
  assert.equal(await place(3), armed);

  // The next key is for playback, and not for the button that was clicked.
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Space');
  await settled(page);
  assert.equal(startOf(3), armed);

  // From a recording that has its time.
  await press('[data-qel-action="recon-show-clip"][data-clip-id="1"]');
  await playUntil(10.1);
  const left = await playhead();
  assert.equal(await place(3), left);

  // With the log's clock corrected, the event has another time.
  await press('#recon-tab-align');
  await press('.recon-feed-row');
  await page.type('.recon-offset-input', '5\n');
  await settled(page);
  assert.equal(await place(3), left);
  assert.match(
    await page.$eval('body', ({ textContent }) => `${textContent}`),
    /Press an event or the timeline/,
  );
});
