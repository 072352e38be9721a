/*
 * Drives the signed-in app through Puppeteer with films whose pictures carry their own number, so
 * that a test can tell which moment of a film is on screen. The outer test prepares five files,
 * creates case 1 with session 1 and opens the clips tab. The subtests then share that page, the
 * session and the files on disk, and must run in this order: the second one lays yard over gate,
 * and without that overlap the third would not find two videos to compare. Later ones open clips
 * by id, which outlasts a change of label.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { alterOriginal } from '../alter-original.ts';
import { noFfmpeg } from '../lacking.ts';
import { newFolder, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inBothThemes } from '../pictures.ts';
import { newestToast } from '../settings/open-settings.ts';
import { openSignedIn } from '../signed-in.ts';
import type * as NumberedFilm from './numbered-film.ts';
import { damageMiddle, recordNumbers, teachNumbers } from './numbered-film.ts';

/**
 * Both names exist in the page, where the functions handed to Puppeteer run; here they are
 * declared for the types.
 */
declare const qelApi: QelApi;
declare const readPictureNumber: typeof NumberedFilm.readPictureNumber;

/** Runs in the page. Tells whether there are two videos, and each shows the picture of the playhead's time. */
async function isInStep(): Promise<boolean> {
  const clips = await qelApi.reconClipList(1);
  const clock = document.getElementById('recon-playhead-time')?.textContent ?? '';
  const [hours = 0, minutes = 0, seconds = 0] = clock.split(':').map(Number);
  const distances = [...document.querySelectorAll('video')].map((video) => {
    const label = video.parentElement?.querySelector('.recon-pane-badge--cam')?.textContent;
    const clip = clips.find((one) => one.label === label);
    // A badge without a matching clip gives an invalid date. The distance is then NaN, which fails
    // the comparison below, so a wrong label can't count as being in step.
    const start = Date.parse(clip?.clipStartAt ?? clip?.assumedStartAt ?? '');
    // The clock shows no date, so its time is set on the day of the clip's start. With a start at
    // 20:00:00 and a clock at 20:00:02.5 the playhead is 2500 ms into the clip, which at 40 ms a
    // picture is number 62.
    const playhead = new Date(start).setHours(hours, minutes, 0, Math.round(seconds * 1000));
    return Math.abs(readPictureNumber(video) - Math.floor((playhead - start) / 40));
  });
  // One picture more or less is allowed. The count is needed too, as every is true of an empty
  // list.
  return distances.length === 2 && distances.every((distance) => distance <= 1);
}

/**
 * The condition is text that the page evaluates on each frame until it holds, so it can't use
 * variables of this module.
 */
const until = (page: Page, condition: string) => page.waitForFunction(condition, { polling: 'raf' });

test('videos come in, play in step and say what is wrong with them', { skip: noFfmpeg }, async (t) => {
  const folder = newFolder('cameras');
  const noVideo = join(folder, 'notes.mp4');
  // It is named like a video but holds plain text, so it must be left out with a message while the
  // others come in.
  writeFileSync(noVideo, 'no video');
  const cameras = ['gate.mp4', 'yard.mov', 'hall.mp4'].map((name) => recordNumbers(folder, name));
  const porch = recordNumbers(folder, 'porch.mp4');
  damageMiddle(porch);
  // One file dialog answers with all five paths; the first subtest opens it.
  const { page } = await openSignedIn(t, { dialogs: [[...cameras, porch, noVideo]] });
  await teachNumbers(page);
  const press = async (selector: string) => {
    await page.waitForSelector(selector, { visible: true });
    await page.click(selector);
    await settled(page);
  };
  const findClip = async (name: string) => {
    const clips = await page.evaluate(() => qelApi.reconClipList(1));
    const clip = clips.find(({ label }) => label === name);
    assert.ok(clip);
    const start = clip.clipStartAt ?? clip.assumedStartAt ?? '';
    // An empty start gives an empty end, as toISOString would throw on an invalid date. A start at
    // 20:00:00 with 10,000 ms ends at 20:00:10.
    const end = start && new Date(Date.parse(start) + clip.durationMs).toISOString();
    return { ...clip, start, end: clip.clipEndAt ?? end };
  };
  const saveField = async (field: string, text: string) => {
    // The old text is selected and deleted first, so that an empty text clears the field too;
    // typing nothing would leave it as it was.
    await page.$eval(field, (one) => (one as HTMLInputElement).select());
    await page.keyboard.press('Backspace');
    await page.type(field, text);
    await press('#recon-drawer .btn-primary');
  };
  const inStep = () => page.waitForFunction(isInStep);
  await page.evaluate(async () => {
    const { caseId } = await qelApi.caseCreate({ title: 'Night', autoCaseNumber: true });
    await qelApi.reconSessionCreate(caseId, { title: 'Night' });
  });
  for (const control of ['#nav-cases', '[data-case-id="1"]', '#nav-recon', '#recon-tab-clips'])
    await press(control);

  await t.test('they are laid on the timeline one after the other', async () => {
    await press('[data-qel-action="recon-add-clip"]');
    const [gate, yard] = [await findClip('gate'), await findClip('yard')];
    assert.deepEqual([gate.end, gate.durationMs], [yard.start, 10_000]);
    assert.match(
      await page.$eval('#toast-container', (one) => one.textContent),
      /Skipped 1 unsupported video: notes\.mp4\./,
    );
  });

  await t.test('a typed start moves the end along, and a time that can’t be read is refused', async () => {
    const [{ start }, yard] = [await findClip('gate'), await findClip('yard')];
    await press(`.recon-clip-open[data-clip-id="${yard.id}"]`);
    await saveField('#recon-clip-start', 'tonight');
    assert.equal(await newestToast(page), 'Enter a valid 24-hour clip start with its UTC offset.');
    // Gives yard the start of gate, in whole seconds: 2026-03-04T20:00:00.123Z is typed as
    // 2026-03-04 20:00:00 +00:00 and comes back with .000Z. From here on the two clips overlap.
    await saveField('#recon-clip-start', `${start.slice(0, 19).replace('T', ' ')} +00:00`);
    const moved = await findClip('yard');
    assert.equal(moved.start, `${start.slice(0, 19)}.000Z`);
    assert.equal(Date.parse(moved.end) - Date.parse(moved.start), 10_000);
  });

  await t.test('paused pictures are those of the playhead, after playing and after a jump', async () => {
    await press('#recon-tab-playback');
    await inStep();
    await press('#recon-play-btn');
    // This would hold at once if there were no videos, but inStep has just found two.
    await until(page, '[...document.querySelectorAll("video")].every((one) => one.currentTime > 1)');
    await press('#recon-play-btn');
    await inStep();
    await page.keyboard.press('ArrowRight');
    await inStep();
  });

  await t.test('a video that was changed on disk is refused, until it is as it was', async () => {
    const hall = await findClip('hall');
    // The bytes are kept because the refusal must end once the very same content is back.
    const original = readFileSync(hall.filePath);
    alterOriginal(hall.filePath, 'changed');
    await press('#recon-tab-clips');
    await press(`.recon-clip-open[data-clip-id="${hall.id}"]`);
    const words = await page.$eval('#recon-video-grid', ({ textContent }) => textContent);
    assert.match(words, /Playback preparation failed.*has changed since import/);
    alterOriginal(hall.filePath, original);
    await press('#recon-video-grid [data-qel-action="recon-retry-clip"]');
    // Above 2, the browser has the current picture and some of what follows. Without a video the
    // comparison is with undefined and stays false, so the wait goes on.
    await until(page, 'document.querySelector("video")?.readyState > 2');
  });

  await t.test('one whose file was away for a moment is shown as it was recorded', async () => {
    const hall = await findClip('hall');
    const address = () => page.$eval('video', ({ src }) => src);
    const original = await address();
    const open = `.recon-clip-open[data-clip-id="${hall.id}"]`;
    await press('#recon-tab-align');
    renameSync(hall.filePath, `${hall.filePath}.away`);
    await press('#recon-tab-clips');
    await press(open);
    // The file is away, so the player must give up its video before the file is put back;
    // otherwise the return would prove nothing.
    await until(page, '!document.querySelector("video")');
    await settled(page);
    renameSync(`${hall.filePath}.away`, hall.filePath);
    // No button is pressed here: the video has to come back by itself as time passes.
    await passTime(page, 3000);
    await until(page, 'document.querySelector("video")?.readyState > 2');
    await page.$eval('video', (video) => video.dispatchEvent(new Event('error'))); // It is back at once.
    await settled(page);
    await until(page, 'document.querySelector("video")?.readyState > 2');
    // The same address means that the same file is played as before the interruption, and not
    // another one in its place.
    assert.equal(await address(), original);

    // A copy that has made room for others is made anew, in the same way.
    const openYard = `.recon-clip-open[data-clip-id="${(await findClip('yard')).id}"]`;
    const showYard = async () => {
      await press(openYard);
      // The address is awaited before the readiness, as the video of the clip shown before may
      // still be there and ready. Yard plays from a copy, which the word in its address gives
      // away.
      await until(page, '/remux/.test(document.querySelector("video")?.src)');
      await until(page, 'document.querySelector("video")?.readyState > 2');
    };
    await showYard();
    const copy = fileURLToPath(await address());
    await press('#recon-tab-align');
    // Removed while another tab is open; opening yard again must then put a copy at the same path.
    rmSync(copy);
    await press('#recon-tab-clips');
    await showYard();
    assert.ok(existsSync(copy));
  });

  await t.test('a damaged video plays to its end', async () => {
    await press(`.recon-clip-open[data-clip-id="${(await findClip('porch')).id}"]`);
    // The current picture is enough here, as the film can't be expected to have good data after
    // it.
    await until(page, 'document.querySelector("video")?.readyState > 1');
    await page.keyboard.press('ArrowRight'); // Into the damaged part, at which the browser gives up.
    await until(page, '!document.querySelector("video")');
    await page.keyboard.press('ArrowRight');
    await page.waitForFunction(() => {
      const video = document.querySelector('video');
      // Pictures count from 0 and last 40 ms, so 10 seconds hold the numbers 0 to 249. Above 247
      // is one of the last two.
      return video && readPictureNumber(video) > 247;
    });
  });

  await t.test(
    'a new name leaves the start as it is, and an empty start takes the clip off the timeline',
    async () => {
      const hall = await findClip('hall');
      const open = `.recon-clip-open[data-clip-id="${hall.id}"]`;
      await press(open); // Moves the playhead to its start.
      await saveField('#recon-clip-label', 'Hall');
      // The lookup is by label and minds capitals, so from here on the clip is found as Hall.
      assert.equal((await findClip('Hall')).start, hall.start);
      await press(open);
      await press('#recon-drawer [title^="Set start"]');
      // Kept for comparison, as the button writes the playhead's time, which need not equal the
      // earlier start to the millisecond.
      const placed = await findClip('Hall');
      await saveField('#recon-clip-start', '');
      assert.deepEqual([(await findClip('Hall')).start, (await findClip('Hall')).end], ['', '']);
      await press(open);
      // A clip without a start has no time to move the playhead to, so the playhead still stands
      // where the clip was placed before, and the button must give back the same start and end.
      await press('#recon-drawer [title^="Set start"]');
      assert.deepEqual(
        [(await findClip('Hall')).start, (await findClip('Hall')).end],
        [placed.start, placed.end],
      );
    },
  );

  await t.test('nothing is cut off or out of reach in a small window', async () => {
    await page.setViewport({ width: 1100, height: 700 });
    await inBothThemes(page, async (theme) =>
      assert.deepEqual(await findFlaws(page), [], `drawer, ${theme}`),
    );
    await press('#recon-tab-playback');
    // The drawer was checked above as the last subtest left it. Full screen is entered at the end
    // of the first round, so that the second round checks it.
    for (const where of ['playback', 'full screen']) {
      await inBothThemes(page, async (theme) =>
        assert.deepEqual(await findFlaws(page), [], `${where}, ${theme}`),
      );
      if (where === 'playback') await press('.recon-fullscreen-btn');
    }
    const [time, playhead] = await page.$$eval('#recon-fullscreen-time, #recon-playhead-time', (all) =>
      all.map(({ textContent }) => textContent),
    );
    assert.equal(time, playhead);
    await page.keyboard.press('Escape');
  });

  await t.test('nothing plays on unseen', async () => {
    await press('#recon-play-btn');
    await press('#nav-dashboard');
    // The elements themselves must be gone, as a video that is merely hidden goes on playing.
    assert.equal(await page.$$eval('video', ({ length }) => length), 0);
  });
});
