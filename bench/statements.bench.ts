/*
 * Measures how long finalizing a five-page statement takes, driven through `qelApi` in the page of
 * a signed-in application. One case serves all rounds. Each round creates its own draft first,
 * outside the timed part, and the median of five rounds is reported.
 */
import { COMPLETE_DRAFT } from '../app/src/ipc/statements/test-workspace.ts';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { FIVE_PAGES } from '../tests/statements/long-statement.ts';
import { median, report, timed } from './measure.ts';

declare const qelApi: QelApi;

const ends: (() => unknown)[] = [];
const { page } = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });
const { caseId } = await page.evaluate(() => qelApi.caseCreate({ autoCaseNumber: true, title: 'Burglary' }));

async function timeFinalization(): Promise<number> {
  const content = { ...COMPLETE_DRAFT, bodyHtml: FIVE_PAGES };
  const { id } = await page.evaluate(
    (one, given) => qelApi.statementCreateDraft(one, given),
    caseId,
    content,
  );
  return timed(() => page.evaluate((one) => qelApi.statementFinalize(one, 1), id));
}

// Its time is dropped, so the start of that browser doesn't count in `times`.
await timeFinalization(); // Starts the print browser.
const times: number[] = [];
while (times.length < 5) times.push(await timeFinalization());
report('finalize a statement', median(times), 1000, 'ms for five pages, once the print browser runs');
for (const end of ends) await end();
