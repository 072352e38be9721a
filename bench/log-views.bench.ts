/*
 * Times how soon the log views repaint with 100,000 stored rows for one case and 11,000 that
 * belong to none. The rows go straight into the workspace of a signed-in application, and the case
 * is opened after that. The timeline is then entered repeatedly from the dashboard for two date
 * ranges, and the system logs are searched for five words. `timeRedraw` takes each time inside the
 * page, and the medians are reported against their limits.
 */
import { addSampleCases, openCase } from '../tests/cases/sample-cases.ts';
import { settled } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { storeLogs } from '../tests/workstream/stored-logs.ts';
import { median, report } from './measure.ts';

const CASE_ROWS = 100_000;
const SYSTEM_ROWS = 11_000;
const ROUNDS = 5;
/**
 * Taken off each search time, so that the figure starts at the end of the pause after typing.
 */
const FILTER_DELAY_MS = 225;

const ends: (() => unknown)[] = [];
const { page, workspace } = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });
const { accident } = await addSampleCases(page);
/**
 * Spreads the rows evenly from `days` ago until now, oldest first: of 100,000 rows over 365 days,
 * row 50,000 is 182.5 days old.
 */
const rowsOver = (length: number, days: number, case_id: number | null) =>
  Array.from({ length }, (_, number) => ({
    ts: new Date(Date.now() - (1 - number / length) * days * 86_400_000).toISOString(),
    category: number % 3 ? 'Workstream' : 'Evidence',
    case_id,
    message: `Task added: Ask neighbour ${number}`,
    meta_json: JSON.stringify({ title: 'Ask the neighbours', priority: 'High', number }),
  }));
storeLogs(workspace, [...rowsOver(CASE_ROWS, 365, accident), ...rowsOver(SYSTEM_ROWS, 29, null)]);
await openCase(page, 'Forklift');

for (const [name, range, limit] of [
  ['the past 30 days', '30d', 300],
  ['all dates', 'all', 1000],
] as const) {
  await open('#nav-timeline');
  await page.select('#tl-range-select', range);
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await open('#nav-dashboard');
    times.push(await timeRedraw('#nav-timeline', null, '#tl-feed > .tl-event'));
  }
  report(`the timeline and its chart, ${name}`, median(times), limit, `ms in a case of ${CASE_ROWS} rows`);
}

await open('#nav-syslogs');
const searches: number[] = [];
// Each word occurs in every generated row, four of them in the message and `high` in the metadata
// alone, so no search gets a shorter list.
for (const query of ['task', 'added', 'ask', 'neighbour', 'high']) {
  searches.push((await timeRedraw('#syslogs-search', query, '.sl-row')) - FILTER_DELAY_MS);
}
report(
  'a search of the system logs',
  median(searches),
  100,
  `ms after the pause, all ${SYSTEM_ROWS} rows match`,
);
for (const end of ends) await end();

async function open(navItem: string): Promise<void> {
  await settled(page);
  await page.click(navItem);
  await settled(page);
}

/** Milliseconds from a click on the control, or a text typed into it, until the redrawn rows are painted. */
function timeRedraw(control: string, text: string | null, row: string): Promise<number> {
  return page.evaluate(
    async (used, typed, redrawn) => {
      const field = document.querySelector(used) as HTMLInputElement;
      // Kept to recognise the redraw: the view counts as redrawn when the first match is another
      // element than this one.
      const oldRow = document.querySelector(redrawn);
      const start = performance.now();
      // Setting a value from a script fires no event, so the typed text needs an `input` event of
      // its own.
      if (typed === null) field.click();
      else Object.assign(field, { value: typed }).dispatchEvent(new Event('input', { bubbles: true }));
      do await new Promise(requestAnimationFrame);
      while ([oldRow, null].includes(document.querySelector(redrawn)));
      // A frame callback runs before its frame is painted, and the timeout's task lets that
      // painting happen first.
      await new Promise((resolve) => setTimeout(resolve));
      return performance.now() - start;
    },
    control,
    text,
    row,
  );
}
