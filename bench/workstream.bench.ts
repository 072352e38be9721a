/*
 * Times two presses in a case with some 2,000 workstream entries: the one that opens the case, and
 * the one that opens a workstream tab. The second needs the case that the first has opened. Each
 * of the three tabs has two turns, so both medians come from six times.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { addSampleCases, openCase } from '../tests/cases/sample-cases.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { storeManyEntries } from '../tests/workstream/many-entries.ts';
import { median, report } from './measure.ts';
import { timePress } from './time-press.ts';

const ENTRIES = 2000;
const FIRST_ROWS = { findings: '.wkst-finding', tasks: '.wkst-task', comments: '.wkst-comment' };

const ends: (() => unknown)[] = [];
const { page, workspace } = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });
const { fraud } = await addSampleCases(page);
// 2,000 / 3 rounds up to 667.
storeManyEntries(workspace, fraud, Math.ceil(ENTRIES / 3));

const cases: number[] = [];
const openings: number[] = [];
for (const [tab, row] of [...Object.entries(FIRST_ROWS), ...Object.entries(FIRST_ROWS)]) {
  // Visits another case first, so that the press below has to open the large one anew.
  await openCase(page, 'Forklift');
  await page.click('#nav-cases');
  await wait(500);
  cases.push(await timePress(page, `#allcases-tbody [data-case-id="${fraud}"]`, '#view-case.active'));
  openings.push(await timePress(page, `#nav-${tab}`, `#wkst-pane-${tab}.active ${row}`));
}
report('the case and its panel on screen', median(cases), 200, `ms with ${ENTRIES} entries`);
report('the workstream on screen', median(openings), 200, `ms at its first opening, with ${ENTRIES} entries`);
for (const end of ends) await end();
