/*
 * Times how the application takes in and prepares videos, and sets the times against shell tools
 * doing like work on the same files. Two recordings are made first; takeIn hands one to the
 * application and yields the clip that prepare and the address check then use. Both send their
 * work through request, which also gathers in longestWaits how long the host stayed silent, so the
 * report on that comes after the measurements. Cleanup functions gather in ends and run last.
 */
import assert from 'node:assert/strict';
import { execFile, execFileSync } from 'node:child_process';
import { rmSync, utimesSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { requestWhileAsking } from './longest-wait.ts';
import { measure, median, report, timed } from './measure.ts';

/**
 * Exists in the page alone: a function given to page.evaluate runs there and sees none of this
 * file's variables, so ids are passed as arguments.
 */
declare const qelApi: QelApi;

const folder = newFolder('recon-videos');
const ends: (() => unknown)[] = [];
const app = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });
const { page } = app;
const sessionId = await page.evaluate(async () => {
  const { caseId } = await qelApi.caseCreate({ title: 'Night', autoCaseNumber: true });
  return (await qelApi.reconSessionCreate(caseId, {})).id;
});
const longestWaits: number[] = [];

/** Repeats ten seconds of a camera until the file has that size. */
function record(name: string, encoder: string, bytes: number): void {
  const picture = 'testsrc2=size=1920x1080:rate=25:duration=10,noise=alls=20:allf=t';
  // Only ten seconds are encoded; the second command repeats them with -c copy. At 20 Mbit/s they
  // take about 25 MB, so 2 GiB need some 86 repeats.
  const script = `
    ffmpeg -f lavfi -i ${picture} -f lavfi -i sine=duration=10 ${encoder} start-${name}
    ffmpeg -stream_loop -1 -i start-${name} -c copy -fs ${bytes} ${name}`;
  execFileSync('sh', ['-ec', script], { cwd: folder, stdio: 'ignore' });
}

/** The best of three runs in a row: in a virtual machine, the first to fill fresh memory pays for it. */
async function bestOf(run: () => Promise<number>): Promise<number> {
  const times: number[] = [];
  while (times.length < 3) {
    // Flushes what earlier runs wrote, so that their disk writes do not slow the run being timed.
    execFileSync('sync');
    times.push(await run());
  }
  return Math.min(...times);
}

const shell = async (script: string): Promise<number> => {
  const time = await timed(() => promisify(execFile)('sh', ['-c', script], { cwd: folder }));
  // Goes after the clock has stopped; ffmpeg does not overwrite an existing file without asking.
  rmSync(join(folder, 'out.mp4'), { force: true });
  return time;
};

async function request<Channel extends 'reconClipAdd' | 'reconPreparePlayback'>(
  channel: Channel,
  id: number,
) {
  const start = performance.now();
  const { answer, longestWait } = await requestWhileAsking<Channel>(page, channel, ...([id] as never));
  longestWaits.push(longestWait);
  assert.ok(answer.ok);
  return { answer, time: performance.now() - start };
}

async function takeIn(name: string) {
  // The answer must be waiting before the request that asks for a file.
  app.answerDialogs([join(folder, name)]);
  const { answer, time } = await request('reconClipAdd', sessionId);
  const [clipId = 0] = 'ids' in answer ? answer.ids : [];
  const clips = await page.evaluate((id) => qelApi.reconClipList(id), sessionId);
  return { clipId, time, original: clips.find(({ id }) => id === clipId)?.filePath ?? '' };
}

async function prepare({ clipId, original }: { readonly clipId: number; readonly original: string }) {
  // Comes before the timed request, so that a later round cannot reuse what an earlier one
  // prepared.
  await page.evaluate(() => qelApi.reconPurgeProxyCache());
  utimesSync(original, new Date(), new Date()); // A file that was just checked would not be read again.
  return (await request('reconPreparePlayback', clipId)).time;
}

record('camcorder.mts', '-c:v libx264 -preset veryfast -b:v 20M -c:a ac3', 2 * 1024 ** 3);
record('phone.mp4', '-c:v libx265 -preset ultrafast -b:v 10M -c:a aac', 40 * 1024 ** 2);

const copy = 'cp camcorder.mts out.mp4 && openssl dgst -sha256 camcorder.mts out.mp4';
await measure(
  'a video of 2 GiB taken in',
  { reference: `times ${copy}`, limit: 0.85, rounds: 3 },
  async () => ({
    ours: await bestOf(async () => {
      const { time, original } = await takeIn('camcorder.mts');
      // Keeps copies of 2 GiB from piling up; the time was taken before.
      rmSync(dirname(original), { recursive: true });
      return time;
    }),
    reference: await bestOf(() => shell(copy)),
  }),
);

/**
 * The camcorder's picture is H.264 already, so it is copied and only its sound converted; the
 * phone's H.265 picture is encoded anew.
 */
const byHand = {
  'camcorder.mts': '-c:v copy -c:a aac',
  'phone.mp4':
    '-c:v libx264 -preset veryfast -crf 31 -pix_fmt yuv420p -g 30 -keyint_min 30 -vf fps=30,scale=1280:720 -c:a aac -b:a 96k',
};
for (const [name, args] of Object.entries(byHand)) {
  const clip = await takeIn(name);
  const script = `openssl dgst -sha256 ${name} && ffmpeg -v error -i ${name} ${args} -movflags +faststart out.mp4`;
  await measure(`${name} prepared`, { reference: `times ${script}`, limit: 1.1, rounds: 3 }, async () => ({
    ours: await prepare(clip),
    reference: await shell(script),
  }));
}
report('the host meanwhile', median(longestWaits), 50, 'ms until it answers, at worst');

const { clipId } = await takeIn('camcorder.mts');
const askAddress = () =>
  page.evaluate(async (id) => {
    const start = performance.now();
    await qelApi.reconClipPlaybackUrl(id);
    return performance.now() - start;
  }, clipId);
// Not counted: the nine requests after it meet a video that was just checked.
await askAddress();
const times: number[] = [];
while (times.length < 9) times.push(await askAddress());
report('the address of a video that was just checked', median(times), 20, 'ms');
for (const end of ends) await end();
