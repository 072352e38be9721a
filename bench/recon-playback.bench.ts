/*
 * Measures how closely several videos follow the session's clock. It records four test videos with
 * ffmpeg, adds them to a session, and places two and then all four of them at the same time of
 * day. For each number and speed it plays, jumps and pauses by keyboard, and compares the time
 * inside each shown picture with the clock on the page. Jumps are judged against bare players that
 * seek in the same videos, which are timed first.
 */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { newFolder, settled } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { median, report } from './measure.ts';

declare const qelApi: QelApi;

const ROUNDS = 5;
const SETTLE_MS = 2000;
/**
 * One picture at the 25 pictures a second that record() asks for.
 */
const FRAME_MS = 40;

/** A minute of 720p with a key frame a second, as cameras record. */
function record(folder: string, name: string): string {
  const picture = 'testsrc2=size=1280x720:rate=25:duration=60';
  const encoder = '-c:v libx264 -preset veryfast -pix_fmt yuv420p -g 25 -c:a aac'.split(' ');
  const sources = ['-f', 'lavfi', '-i', picture, '-f', 'lavfi', '-i', 'sine=duration=60'];
  execFileSync('ffmpeg', ['-v', 'error', ...sources, ...encoder, name], { cwd: folder });
  return join(folder, name);
}

const folder = newFolder('cameras');
const cameras = ['gate.mp4', 'yard.mp4', 'hall.mp4', 'dock.mp4'].map((name) => record(folder, name));
const ends: (() => unknown)[] = [];
/**
 * A single dialog answer with all four files, so one call adds all the clips.
 */
const { page } = await openSignedIn(
  { after: (end) => ends.push(end as () => unknown) },
  { dialogs: [cameras] },
);

async function press(selector: string): Promise<void> {
  await page.waitForSelector(selector, { visible: true });
  await page.click(selector);
  await settled(page);
}

const clipIds = await page.evaluate(async () => {
  const { caseId } = await qelApi.caseCreate({ title: 'Night', autoCaseNumber: true });
  const { id } = await qelApi.reconSessionCreate(caseId, {});
  const added = await qelApi.reconClipAdd(id);
  return added.canceled ? [] : added.ids;
});
await press('#nav-cases');
await press('[data-case-id="1"]');

/** Lays the first videos over each other and the others elsewhere, and shows the session's playback. */
async function show(count: number): Promise<void> {
  // Leaves the session first, so that it is opened anew with the changed times.
  await press('#nav-dashboard');
  await page.evaluate(
    async (ids, together) => {
      for (const [index, id] of ids.entries()) {
        // Months count from 0, so this is 4 March. With a count of 2, the first two clips run from
        // 20:00 to 20:01 UTC, and the others start at 22:00.
        const start = Date.UTC(2026, 2, 4, index < together ? 20 : 22);
        const [clipStartAt, clipEndAt] = [start, start + 60_000].map((time) => new Date(time).toISOString());
        await qelApi.reconClipUpdate(id, { clipStartAt, clipEndAt });
      }
    },
    clipIds,
    count,
  );
  await press('#nav-recon');
  await press('#recon-tab-clips');
  await press('.recon-clip-open');
  await press('#recon-tab-playback');
  // Above 2 means that the player has data beyond the current picture. The count must be exact, so
  // players left from another arrangement keep it waiting too.
  await page.waitForFunction(
    (wanted) => [...document.querySelectorAll('video')].filter((one) => one.readyState > 2).length === wanted,
    {},
    count,
  );
}

/** How long as many players in a bare page take to seek there together. */
const timeBareSeek = (count: number, seconds: number): Promise<number> =>
  page.evaluate(
    async (ids, second) => {
      const until = (video: HTMLVideoElement, event: string) =>
        new Promise((resolve) => video.addEventListener(event, resolve, { once: true }));
      const videos = await Promise.all(
        ids.map(async (id) => {
          const video = document.createElement('video');
          video.src = (await qelApi.reconClipPlaybackUrl(id)).playbackUrl;
          document.body.append(video);
          await until(video, 'canplaythrough');
          return video;
        }),
      );
      const start = performance.now();
      // All players are told to seek before any is waited for. The listeners are added in the same
      // task, so no seeked event can come before them.
      for (const video of videos) video.currentTime = second;
      await Promise.all(videos.map((video) => until(video, 'seeked')));
      const time = performance.now() - start;
      // Taking away the source and loading again makes the browser let go of the video, so that
      // old players do not burden the next round.
      for (const video of videos) {
        video.remove();
        video.removeAttribute('src');
        video.load();
      }
      return time;
    },
    clipIds.slice(0, count),
    seconds,
  );

/** Presses a key, and returns for each picture shown from then on its player, when it came and how late it was. */
const watchPictures = (key: string, duration: number, speed: number) =>
  page.evaluate(
    async (pressed, milliseconds, rate) => {
      const start = Date.UTC(2026, 2, 4, 20);
      const pictures: { player: number; at: number; time: number }[] = [];
      const frames: { at: number; clock: number }[] = [];
      let isOver = false;
      for (const [player, video] of [...document.querySelectorAll('video')].entries()) {
        // The browser calls this once for each request, so it asks again for the next picture
        // until the watch is over. mediaTime is in seconds.
        const note: VideoFrameRequestCallback = (_now, { expectedDisplayTime, mediaTime }) => {
          pictures.push({ player, at: expectedDisplayTime, time: mediaTime * 1000 });
          if (!isOver) video.requestVideoFrameCallback(note);
        };
        video.requestVideoFrameCallback(note);
      }
      const begin = performance.now();
      // Sent when the callbacks are in place, so the first pictures after the key are noted too.
      document.body.dispatchEvent(new KeyboardEvent('keydown', { key: pressed, bubbles: true }));
      while (performance.now() - begin < milliseconds) {
        const at = await new Promise<number>((resolve) => requestAnimationFrame(resolve));
        await new Promise((resolve) => setTimeout(resolve)); // Until the page has drawn its frame.
        const text = document.getElementById('recon-playhead-time')?.textContent ?? '';
        const [hours = 0, minutes = 0, seconds = 0] = text.split(':').map(Number);
        // The page shows the time of day, which setHours reads in the local zone. Less the start,
        // it is the position in the session: where local time is UTC, 20:00:12.480 becomes 12,480
        // ms.
        frames.push({
          at,
          clock: new Date(start).setHours(hours, minutes, 0, Math.round(seconds * 1000)) - start,
        });
      }
      isOver = true;
      // The clock is carried on from the last frame before the picture. At double speed, a clock
      // of 5,000 ms and a picture 10 ms later give 5,020, so a picture from 4,960 is 60 ms late. A
      // negative value means early. Pictures from before the first frame have nothing to compare
      // with and are dropped.
      return pictures.flatMap(({ player, at, time }) => {
        const frame = frames.findLast((one) => one.at <= at);
        return frame
          ? [{ player, after: at - begin, late: frame.clock + (at - frame.at) * rate - time }]
          : [];
      });
    },
    key,
    duration,
    speed,
  );

type Pictures = Awaited<ReturnType<typeof watchPictures>>;

/** What 95 % of the pictures stay below. */
function farthest(pictures: Pictures): number {
  // Early and late count alike. Of 200 distances it takes the one at index 190, and without
  // pictures the result is NaN.
  const distances = pictures.map(({ late }) => Math.abs(late)).sort((one, other) => one - other);
  return distances[Math.floor(distances.length * 0.95)] ?? Number.NaN;
}

/** When the last player had its first picture in step. */
function timeUntilInStep(pictures: Pictures, count: number): number {
  const isInStep = ({ late }: Pictures[number]) => Math.abs(late) <= 60;
  const first = Array.from({ length: count }, (_, player) =>
    pictures.find((one) => one.player === player && isInStep(one)),
  );
  // A single player that never got in step makes the whole result NaN, because Math.max passes it
  // on.
  return Math.max(...first.map((one) => one?.after ?? Number.NaN));
}

for (const count of [2, 4]) {
  const bare: number[] = [];
  await press('#nav-dashboard');
  // Seeks to 7.5, 12.5 and so on up to 27.5 seconds. With a key frame a second, each target lies
  // halfway between two, so the player has to decode its way there.
  while (bare.length < ROUNDS) bare.push(await timeBareSeek(count, 7.5 + 5 * bare.length));
  for (const speed of [1, 2]) {
    const name = `${count} videos at ${speed}x`;
    await show(count);
    await press(`[data-speed="${speed}"]`);
    const pictures = await watchPictures(' ', SETTLE_MS + 6000, speed);
    // The start is left out, since players may need a moment to fall into step.
    const settledPictures = pictures.filter(({ after }) => after > SETTLE_MS);
    report(
      `${name}, from 2 s after Play`,
      farthest(settledPictures),
      60 * speed,
      'ms from the clock, for 95 %',
    );
    // Jumps are measured at normal speed alone, while the videos are still playing. With 80 ms for
    // the bare players, a jump of 240 ms counts as 3.
    if (speed === 1) {
      const jumps: number[] = [];
      while (jumps.length < ROUNDS) {
        jumps.push(timeUntilInStep(await watchPictures('ArrowRight', 3000, speed), count));
      }
      const reference = `times as many players that seek in a bare page (${median(bare).toFixed(0)} ms)`;
      report(`${name}, in step after a jump`, median(jumps) / median(bare), 5, reference);
    }
    // The same key pauses. The clock then stands still, hence a speed of 0.
    const paused = await watchPictures(' ', 1000, 0);
    // Takes the picture on which each player came to rest. A player that showed no new one after
    // the key is left out.
    const last = Array.from({ length: count }, (_, player) =>
      paused.findLast((one) => one.player === player),
    );
    report(`${name}, paused`, farthest(last.flatMap((one) => one ?? [])), FRAME_MS, 'ms from the playhead');
  }
}
for (const end of ends) await end();
