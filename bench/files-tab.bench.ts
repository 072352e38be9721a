import { setTimeout as wait } from 'node:timers/promises';
import { addSampleCases, openCase } from '../tests/cases/sample-cases.ts';
import { numberedItems, storeItems } from '../tests/evidence/stored-items.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { median, report } from './measure.ts';
import { timePress } from './time-press.ts';

const FILES = 5000;
const ROUNDS = 5;

const ends: (() => unknown)[] = [];
const { page, workspace } = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });
const { fraud } = await addSampleCases(page);
const ids = storeItems(workspace, fraud, numberedItems(FILES));

const openings: number[] = [];
const ticks: number[] = [];
for (let round = 1; round <= ROUNDS; round += 1) {
  await openCase(page, 'Forklift');
  await page.click('#nav-cases');
  await wait(500);
  const row = `#ev-list > [data-evidence-id="${ids.at(-round)}"]`;
  const toCase = await timePress(page, `#allcases-tbody [data-case-id="${fraud}"]`, '#view-case.active');
  openings.push(toCase + (await timePress(page, '#ctab-evidence', `#center-evidence.active ${row}`)));
  await wait(500);
  ticks.push(await timePress(page, `${row} .checkbox`, `${row} [aria-checked="true"]`));
}
report('the Files list on screen', median(openings), 300, `ms from another case, with ${FILES} files`);
report('a tick in the Files list', median(ticks), 100, `ms with ${FILES} files`);
for (const end of ends) await end();
