import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { inDatabase } from '../tests/evidence/stored-items.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { fillWorkspace, readEverything } from './graph-data.ts';
import { requestWhileAsking } from './longest-wait.ts';
import { median, report, timed } from './measure.ts';

declare const qelApi: QelApi;

const ROUNDS = 7;
const FIVE_CASES = { caseIds: [10, 20, 30, 40, 50], expandedCaseIds: [10, 20, 30, 40, 50] };

const ends: (() => unknown)[] = [];
const { page, workspace } = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });
inDatabase(workspace, fillWorkspace);

const references: number[] = [];
const first: number[] = [];
const later: number[] = [];
const waits: number[] = [];
const ask = () =>
  page.evaluate(async (scope) => {
    const start = performance.now();
    await qelApi.graphGetAllData(scope);
    return performance.now() - start;
  }, FIVE_CASES);
for (let round = 0; round < ROUNDS; round++) {
  references.push(await timed(() => inDatabase(workspace, readEverything)));
  inDatabase(workspace, (db) => db.prepare("UPDATE cases SET title = title || '.' WHERE id = 1").run());
  first.push(await ask());
  later.push(await ask());
  inDatabase(workspace, (db) => db.prepare("UPDATE cases SET title = title || '.' WHERE id = 1").run());
  waits.push((await requestWhileAsking(page, 'graphGetAllData', FIVE_CASES)).longestWait);
}
console.error({ references, first, later, waits });
const reference = median(references);
report(
  'the graph of five cases, at first',
  median(first) / reference,
  1.2,
  `reading all tables (${reference.toFixed(0)} ms)`,
);
report('the same again', median(later) / reference, 0.33, 'reading all tables');
report('the same, for others', median(waits), 50, 'ms until the host answers, at worst');
for (const end of ends) await end();
