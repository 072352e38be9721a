/*
 * Measures the reconstruction view with very large sessions. With 200,000 events it times the
 * opening of the view, a search typed letter by letter, and the frames while the timeline is
 * dragged, zoomed and played. With 1,000,000 events it measures the frames alone. The steps share
 * one page and build on each other, so each leaves the view as the next one needs it.
 */
import { openCase } from '../tests/cases/sample-cases.ts';
import { settled } from '../tests/open-app.ts';
import { addSampleSession } from '../tests/recon/sample-session.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { timeFrames } from './frame-times.ts';
import { median, report } from './measure.ts';
import { timePress } from './time-press.ts';

const ROUNDS = 5;
const MEASURED_MS = 2500;

const ends: (() => unknown)[] = [];
const app = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });
const { page } = app;
await page.setViewport({ width: 1360, height: 900 });

async function showSession(events: number): Promise<void> {
  const title = `Burglary of ${events}`;
  await addSampleSession(app, { title, events });
  await page.click('#nav-cases');
  await settled(page);
  await openCase(page, title);
  await page.click('#nav-recon');
  const figure = `${events.toLocaleString('en')} events`;
  // The text must match the page's own format, such as "200,000 events". It also tells this
  // session from the one shown before.
  await page.waitForFunction(
    (text) => document.getElementById('recon-stat-events')?.textContent === text,
    {},
    figure,
  );
}

/** Milliseconds from the press that opens the view until it shows the session's figures. */
async function timeOpening(): Promise<number> {
  await page.click('#nav-dashboard');
  await settled(page);
  // Empties the old figure, so that the selector below cannot match until the view has filled it
  // again.
  await page.$eval('#recon-stat-events', (figure) => figure.replaceChildren());
  return timePress(page, '#nav-recon', '#recon-stat-events:not(:empty)');
}

/** Milliseconds from each keystroke of a search until the list shows what it has found. */
const timeSearch = (text: string): Promise<number[]> =>
  page.$eval(
    '#recon-fsearch',
    async (field, typed) => {
      const times: number[] = [];
      // Starts with the empty text, so "dock door" gives ten times for nine letters.
      for (let length = 0; length <= typed.length; length++) {
        const start = performance.now();
        (field as HTMLInputElement).value = typed.slice(0, length);
        field.dispatchEvent(new Event('input', { bubbles: true }));
        // The callback runs before the frame is drawn, and the timer after it, so the time
        // includes the drawing.
        await new Promise(requestAnimationFrame);
        await new Promise((resolve) => setTimeout(resolve));
        times.push(performance.now() - start);
      }
      return times;
    },
    text,
  );

async function measureTimeline(name: string): Promise<void> {
  const show = (what: string, time: number) =>
    report(`${name}, ${what}`, time, 20, 'ms for 95 % of the frames');
  const lane = await (await page.waitForSelector('#recon-lane'))?.boundingBox();
  const { x = 0, y = 0, width = 0 } = lane ?? {};
  let turn = 0;
  await page.mouse.move(x + width / 2, y + 10);
  await page.mouse.down();
  // Swings between 20 % and 80 % of the lane's width and starts from the middle, where the button
  // went down, so the pointer never leaves the lane sideways.
  const drag = () => {
    turn += 0.1;
    return page.mouse.move(x + width * (0.5 + 0.3 * Math.sin(turn)), y + 10);
  };
  show('dragged', await timeFrames(page, MEASURED_MS, drag));
  await page.mouse.up();

  const zoom = async () => {
    // Turns the wheel twenty steps one way and twenty back, so the zoom does not simply run into
    // one end. The count goes on from the drag.
    turn += 1;
    await page.mouse.wheel({ deltaY: turn % 40 < 20 ? -100 : 100 });
    await new Promise((resolve) => setTimeout(resolve, 30));
  };
  show('zoomed', await timeFrames(page, MEASURED_MS, zoom));

  await page.click('[data-qel-action="recon-fit"]');
  await page.click('#recon-tab-playback');
  await page.click('#recon-play-btn');
  // Playback moves by itself, so the action does nothing but wait.
  const watch = () => new Promise((resolve) => setTimeout(resolve, 50));
  show('playing', await timeFrames(page, MEASURED_MS, watch));
  // Stops the playback, which would otherwise go on during the next steps.
  await page.click('#recon-play-btn');
}

await showSession(200_000);
const openings: number[] = [];
for (let round = 0; round < ROUNDS; round++) openings.push(await timeOpening());
report('a session of 200,000 events on screen', median(openings), 2000, 'ms after the press');
await page.click('#recon-tab-align');
const [, ...searches] = await timeSearch('dock door'); // The first one typed nothing.
report('a search in 200,000 events', Math.max(...searches), 50, 'ms after the slowest keystroke');
await timeSearch(''); // Shows all events again.
await measureTimeline('200,000 events');

await showSession(1_000_000);
await page.click('#recon-tab-align');
await measureTimeline('1,000,000 events');
for (const end of ends) await end();
