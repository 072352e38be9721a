import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { noFfmpeg } from '../lacking.ts';
import { hear, newFolder, settled } from '../open-app.ts';
import { openRecon } from './open-recon.ts';
import { makeRecording } from './recordings.ts';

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

/** What somebody does before they place a new recording, which is open by then. */
type Step =
  | 'press the event'
  | 'press its mark' // On the timeline, first of all: the view still shows the log from end to end.
  | 'play' // And pause, from where the playhead stands.
  | 'play past the end' // Of a new recording, which is shorter than the placed one.
  | 'play while a colleague moves the placed one there'
  | 'play on Align Logs' // Which shows no video, and pause by leaving it.
  | 'close'
  | 'place'
  | 'visit Playback' // Which goes to the first clip.
  | 'correct the clock'
  | `add ${1 | 2}`
  | `open ${'placed' | 'new' | 'second' | 'first'} ${'in the list' | 'by its bar'}`;

/** The time at which it is placed: that of the event, that of the last pause, or that of the one before. */
type Place = 'event' | 'pause' | 'pause before' | 'none';

const ORDERS: readonly (readonly [Place, ...Step[]])[] = [
  ['event', 'add 1', 'press the event', 'open new in the list'],
  ['event', 'add 1', 'press the event', 'open new by its bar'],
  ['event', 'add 1', 'press the event', 'open new in the list', 'play'],
  ['event', 'press its mark', 'add 1', 'play', 'play'],
  ['event', 'press the event', 'add 1', 'play past the end'],
  ['event', 'press the event', 'add 1', 'close', 'open new by its bar', 'play'],
  ['event', 'press the event', 'add 1', 'close', 'play', 'open new in the list'],
  ['event', 'press the event', 'add 2', 'play', 'open second in the list'],
  ['event', 'press the event', 'add 1', 'play', 'place', 'add 1', 'play'],
  [
    'event',
    'press the event',
    'add 1',
    'place',
    'open placed in the list',
    'open first in the list',
    'add 1',
    'play',
  ],
  [
    'event',
    'press the event',
    'add 2',
    'open new in the list',
    'play',
    'place',
    'open second in the list',
    'play',
  ],
  ['event', 'press the event', 'add 1', 'play while a colleague moves the placed one there'],
  ['event', 'press the event', 'add 2', 'open new in the list', 'play'],
  ['event', 'press the event', 'add 2', 'open second in the list', 'play'],
  ['event', 'press the event', 'add 2', 'open second by its bar', 'play'],
  ['pause', 'add 1', 'open placed in the list', 'play', 'open new in the list'],
  ['pause', 'add 1', 'open placed in the list', 'play', 'open new by its bar'],
  ['pause before', 'add 1', 'open placed in the list', 'play', 'open new in the list', 'play'],
  ['pause', 'open placed in the list', 'play past the end', 'add 1', 'play past the end'],
  ['pause', 'add 1', 'press the event', 'play', 'open new in the list'],
  ['pause', 'press the event', 'open placed in the list', 'add 1', 'play'],
  ['pause', 'press the event', 'visit Playback', 'open placed in the list', 'add 1', 'play'],
  ['pause', 'press the event', 'add 1', 'play on Align Logs', 'open new in the list'],
  ['pause', 'open placed in the list', 'add 1', 'play'],
  ['pause', 'press the event', 'open placed in the list', 'play', 'add 1', 'play'],
  ['pause', 'open placed in the list', 'play', 'add 2', 'open new by its bar', 'play'],
  ['pause', 'open placed in the list', 'play', 'add 2', 'open new in the list', 'play'],
  ['event', 'open placed in the list', 'add 1', 'press the event', 'open new in the list', 'play', 'play'],
  [
    'event',
    'open placed in the list',
    'add 1',
    'press the event',
    'open new in the list',
    'play past the end',
  ],
  ['none', 'add 1', 'play'],
  ['none', 'add 1', 'close', 'play', 'open new in the list', 'play'],
  [
    'none',
    'press the event',
    'open placed in the list',
    'play',
    'correct the clock',
    'add 1',
    'play past the end',
  ],
];

test('a new recording is placed at the same time in any order of work', { skip: noFfmpeg }, async (t) => {
  const film = readFileSync(makeRecording(newFolder('films'), 'plain.mp4'));
  const placed: number[] = [];
  const { page, db, choose } = await openRecon(t, {
    log: LOG,
    async prepare(given, { ask, choose }) {
      for (const [index] of ORDERS.entries()) {
        const { id: sessionId } = await ask('sessionCreate', { caseId: 1, payload: { title: `${index}` } });
        choose('doors.csv', LOG);
        const { sourceId } = await ask('sourceAdd', { sessionId, category: 'access' });
        await ask('parseSource', { sessionId, sourceId });
        choose('hall.mp4', film);
        const { ids } = await ask('clipAdd', { sessionId });
        given.updateReconClip(ids[0], { clipStartAt: isoAt(200), clipEndAt: isoAt(204) }, 'Ada');
        placed.push(ids[0]);
      }
    },
  });
  async function press(selector: string): Promise<void> {
    await page.click(selector);
    await settled(page);
  }
  const playheadMs = () =>
    page.$eval('#recon-playhead-time', ({ textContent }) => Date.parse(`2026-03-04T${textContent}Z`));
  const pressSpace = () => page.keyboard.press('Space');
  async function play(forMs: number, meanwhile = async () => {}, pause = pressSpace): Promise<void> {
    const end = (await playheadMs()) + forMs;
    const isPast = (ms: number) =>
      Date.parse(`2026-03-04T${document.getElementById('recon-playhead-time')?.textContent}Z`) > ms;
    await pressSpace();
    await meanwhile();
    await page.waitForFunction(isPast, { polling: 'raf' }, end);
    await pause();
  }
  for (const [index, [place, ...steps]] of ORDERS.entries()) {
    await t.test(`${place}: ${steps.join(', ')}`, async () => {
      await press('#recon-session-menu-btn');
      await press(`[data-qel-action="recon-open-session"][data-session-id="${index + 2}"]`);
      await press('#recon-tab-clips');
      const clips = { placed: placed[index] ?? 0, new: 0, second: 0, first: 0 };
      const pauses: number[] = [];
      let opened = 0;
      for (const step of steps) {
        const [, name, where] = /^open (\w+) (.*)/.exec(step) ?? [];
        if (name) {
          opened = clips[name as keyof typeof clips];
          const bar = `#recon-clip-track > [title^="${db.getReconClip(opened)?.label}"]`;
          await press(where === 'in the list' ? `.recon-clip-open[data-clip-id="${opened}"]` : bar);
        } else if (step.startsWith('add')) {
          // A file is taken in only once.
          const another = Buffer.concat([film, Buffer.alloc(clips.new && 8)]);
          for (const label of ['new', 'second'].slice(0, Number(step.slice(4))))
            choose(`${label}.mp4`, another);
          await press('[data-qel-action="recon-add-clip"]');
          const added = db.listReconClips(index + 2).filter(({ clipStartAt }) => !clipStartAt);
          [clips.new = 0, clips.second = 0] = added.map(({ id }) => id);
          opened = clips.new;
        } else if (step === 'close') await press('[data-qel-action="recon-drawer-close"]');
        else if (step === 'place') {
          clips.first = opened;
          await press('#recon-drawer [title^="Set start"]');
        } else if (step === 'visit Playback') {
          await press('#recon-tab-playback');
          await press('#recon-tab-clips');
        } else if (step === 'press its mark') {
          const lane = await (await page.$('#recon-lane'))?.boundingBox();
          assert.ok(lane);
          const x = lane.x + (0.05 / 1.1) * lane.width + 1;
          await page.mouse.move(x, lane.y + 10);
          await page.mouse.down();
          await page.mouse.move(x + 3, lane.y + 10); // A hand is never quite still.
          await page.mouse.up();
        } else if (step.startsWith('play while')) {
          await play(200, () => {
            db.updateReconClip(clips.placed, { clipStartAt: isoAt(0), clipEndAt: isoAt(60) }, 'Ben');
            return hear(page);
          });
        } else if (step === 'play on Align Logs') {
          await press('#recon-tab-align');
          await play(200, undefined, () => press('#recon-tab-clips'));
          pauses.unshift(await playheadMs());
        } else if (step.startsWith('play')) {
          await play(step === 'play' ? 200 : 2300);
          pauses.unshift(await playheadMs());
        } else {
          await press('#recon-tab-align');
          await press('.recon-feed-row');
          if (step === 'correct the clock') await page.type('.recon-offset-input', '5\n');
          await settled(page);
          await press('#recon-tab-clips');
        }
      }
      await press('#recon-drawer [title^="Set start"]');
      const times = {
        event: MIDNIGHT + 10_000,
        pause: pauses[0],
        'pause before': pauses[1],
        none: Number.NaN,
      };
      assert.equal(Date.parse(db.getReconClip(opened)?.clipStartAt ?? ''), times[place]);
    });
  }
});
