/*
 * Checks how quickly the application responds with an office's worth of stored data. The workspace
 * is filled and the user added before the application starts, and one session then runs through
 * the sign-in, the large case, the views and new comments. `timeClick` has `measureClick` run in
 * the page and reports three figures for each click: the time until the result shows, and the
 * longest silence of the page and of the host. At the end come long requests, with the host's
 * waits and its growth in memory.
 */
import assert from 'node:assert/strict';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { inDatabase } from '../tests/evidence/stored-items.ts';
import { newFolder, openApp } from '../tests/open-app.ts';
import { settled } from '../tests/settled.ts';
import { ADMIN, addUser, fillSignIn } from '../tests/signed-in.ts';
import { requestWhileAsking } from './longest-wait.ts';
import { report } from './measure.ts';
import { fillOffice, LARGE_CASE } from './office.ts';

declare const qelApi: QelApi;

/** What each view shows once it is drawn, by the name in its button's id. */
const VIEWS = {
  case: '#view-case.active #case-workspace:not([hidden])',
  intake: '#view-intake.active:not(.qel-view-is-loading)',
  timeline: '#tl-feed > .tl-event',
  'export-preview': '#exp-files tbody tr',
  findings: '#view-workstream.active',
  evidence: '#view-library.active',
  cases: '#allcases-tbody [data-case-id]',
  syslogs: '.sl-row',
  maps: '#view-maps.active:not(.qel-view-is-loading)',
  recon: '#view-recon.active:not(.qel-view-is-loading)',
  'global-heatmap': '#view-global-heatmap.active:not(.qel-view-is-loading)',
  'global-search': '#view-global-search.active:not(.qel-view-is-loading)',
  reports: '#view-reports.active:not(.qel-view-is-loading)',
  settings: '#view-settings.active:not(.qel-view-is-loading)',
  graph: '#view-graph.active:not(.qel-view-is-loading)',
} as const;

const ends: (() => unknown)[] = [];
const workspace = newFolder('workspace');
const caseId = fillOffice(workspace);
await addUser(workspace, ADMIN);
const app = await openApp({ after: (end) => ends.push(end as () => unknown) }, { workspace });
const { page } = app;
await fillSignIn(page, ADMIN);
await timeClick('the first sign-in after a start', {
  control: '#auth-login-btn',
  shown: '#view-dashboard.active',
  limit: 1000,
  hostLimit: 300, // It opens the database, for which an empty one needs a third of this.
});
await page.click('#nav-cases');
await page.type('#allcases-search', LARGE_CASE.title);
const row = `#allcases-tbody [data-case-id="${caseId}"]`;
await page.waitForSelector(row);
await settled(page);

await timeClick('opening the large case', {
  control: row,
  shown: '#case-workspace:not([hidden])',
  limit: 1000,
});
for (const [name, shown] of Object.entries(VIEWS)) {
  // Each view is entered from the dashboard, with the large case already open.
  await page.click('#nav-dashboard');
  await settled(page);
  await timeClick(`the view ${name}`, { control: `#nav-${name}`, shown, limit: 300 });
}

await page.click('#nav-comments');
for (let round = 1; round <= 3; round += 1) {
  await page.type('#comment-compose-body', `Disk ${round} is back.`);
  // Read before the click, to know which id the new comment will get: after 41 the page has to
  // show 42. In an empty table the maximum is null, which makes the first id 1. Nothing else may
  // add a comment meanwhile.
  const lastId = inDatabase(workspace, (db) => db.prepare('SELECT max(id) FROM comments').pluck().get());
  await timeClick('a saved comment', {
    control: '#comment-compose .btn-primary',
    shown: `#wkst-comments [data-comment-id="${Number(lastId) + 1}"]`,
    limit: 500,
  });
}

const csv = join(newFolder('export'), 'log.csv');
// The answers are used in order, so the timeline has to stay ahead of the CSV export in the list
// below: the first dialog is cancelled and the second gets the path.
app.answerDialogs(null, csv); // The timeline is only read: `long-documents` prints one.
const memory = startPeak();
for (const [name, ask] of Object.entries({
  'a search for a name': () => requestWhileAsking(page, 'globalSearch', 'Owner 1999'),
  'a search for a word': () => requestWhileAsking(page, 'globalSearch', 'bicycle'),
  'a search in the library': () => requestWhileAsking(page, 'evidenceLibrary', { search: 'camera-12' }),
  'the timeline for a PDF': () => requestWhileAsking(page, 'timelineExportPdf', caseId),
  'the whole system log as CSV': () => requestWhileAsking(page, 'logsExportSystemFiltered', {}),
})) {
  report(name, (await ask()).longestWait, 100, 'ms until the host answers, at worst');
}
// The peak since `startPeak` less the use at that moment: 410 MB after 250 MB gives 160.
report('all of these', readPeak() - memory, 300, 'MB more in the host, at most');
// Shows that the export did write its file, without which its wait would mean nothing.
assert.ok(statSync(csv).size > 0);
for (const end of ends) await end();

/** Forgets the host's largest use of memory so far, and returns the present one in megabytes. */
function startPeak(): number {
  // On Linux, writing 5 here resets the peak resident size, `VmHWM`, to the present size.
  writeFileSync(`/proc/${app.process.pid}/clear_refs`, '5');
  return readPeak();
}

function readPeak(): number {
  // Without a match the result is NaN, which `report` marks as over the limit.
  const [, kilobytes] = readFileSync(`/proc/${app.process.pid}/status`, 'utf8').match(/VmHWM:\s+(\d+)/) ?? [];
  return Number(kilobytes) / 1024;
}

/** Reports how long a click takes, and how long page and host don't respond in the second after it. */
async function timeClick(
  name: string,
  {
    control,
    shown,
    limit,
    hostLimit = 50,
  }: {
    readonly control: string;
    /**
     * Polled once per frame, so it must not match before the click.
     */
    readonly shown: string;
    readonly limit: number;
    readonly hostLimit?: number;
  },
): Promise<void> {
  // Lets earlier work finish, so that it isn't charged to this click.
  await settled(page);
  // The function is sent to the page as text. It can use its arguments and the page's globals but
  // nothing else from this module, which is why its helpers are declared inside it.
  const { time, pageStill, hostStill } = await page.evaluate(measureClick, control, shown);
  report(name, time, limit, 'ms from the click');
  report(`${name}, the page`, pageStill, 100, 'ms without an answer to the user, at worst');
  report(`${name}, the host`, hostStill, hostLimit, 'ms without an answer to the page, at worst');
}

/** Runs in the page. While the page itself is busy, it can't notice an answer: that time isn't the host's. */
async function measureClick(control: string, shown: string) {
  interface Period {
    readonly start: number;
    readonly end: number;
  }
  const lengthOf = ({ start, end }: Period) => Math.max(0, end - start);
  // The part that two periods share: 0-40 and 30-60 share 10 ms. Periods that don't meet would
  // give a negative length, which `lengthOf` turns into 0.
  const overlap = (one: Period, other: Period) =>
    lengthOf({ start: Math.max(one.start, other.start), end: Math.min(one.end, other.end) });
  const questions: Period[] = [];
  const busy: Period[] = [];
  let pageStill = 0;
  const observer = new PerformanceObserver((list) => {
    pageStill = Math.max(pageStill, ...list.getEntries().map(({ duration }) => duration));
  });
  // The browser reports only tasks of 50 ms or more, so `pageStill` remains 0 when all are
  // shorter.
  observer.observe({ type: 'longtask' });
  let lastTick = performance.now();
  const ticking = setInterval(() => {
    const now = performance.now();
    // Ticks are due every 4 ms. A gap of more than 10 ms means that the page was busy, and the
    // whole gap is noted.
    if (now - lastTick > 10) busy.push({ start: lastTick, end: now });
    lastTick = now;
  }, 4);
  let isOver = false;
  async function askHost(): Promise<void> {
    while (!isOver) {
      const start = performance.now();
      await qelApi.getPaths(); // Is answered before the sign-in, too.
      questions.push({ start, end: performance.now() });
      await new Promise((resolve) => setTimeout(resolve, 10));
    }
  }
  // Starts before the click and runs beside it. It is awaited only at the end.
  const asking = askHost();
  const start = performance.now();
  document.querySelector<HTMLElement>(control)?.click();
  do await new Promise(requestAnimationFrame);
  while (!document.querySelector(shown));
  await new Promise((resolve) => setTimeout(resolve));
  const time = performance.now() - start;
  // Watches for another second, as work may go on after the result is drawn. This affects the two
  // silences but not `time`.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  isOver = true;
  // Waits for the question still under way, so that a slow last answer counts too.
  await asking;
  observer.disconnect();
  clearInterval(ticking);
  // Takes the page's own busy time off each wait: a question of 120 ms with the page busy for 70
  // of them leaves 50 for the host. Busy periods run from tick to tick and never overlap, so
  // nothing is taken off twice.
  const waits = questions.map((question) =>
    busy.reduce((wait, period) => wait - overlap(question, period), lengthOf(question)),
  );
  return { time, pageStill, hostStill: Math.max(0, ...waits) };
}
