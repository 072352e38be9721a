import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { appendFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { measure, median, report, timed } from './measure.ts';

declare const qelApi: QelApi;

const folder = newFolder('custody');
const ends: (() => unknown)[] = [];
const app = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });

/** Takes one file into a new case. */
async function addItem(blockBytes: number, blocks: number) {
  const source = join(folder, 'original.bin');
  const block = randomBytes(blockBytes);
  for (let count = 0; count < blocks; count++) appendFileSync(source, block);
  app.answerDialogs([source]);
  const item = await app.page.evaluate(async () => {
    const { caseId } = await qelApi.caseCreate({ title: 'Custody', autoCaseNumber: true });
    await qelApi.evidenceAdd(caseId, undefined, { operationId: 'bench' });
    const [added] = await qelApi.evidenceList(caseId);
    return { caseId, evidenceId: added?.id ?? 0, path: added?.path ?? '' };
  });
  rmSync(source);
  return item;
}

/** The times of the check alone, and of check and commit. */
async function record({ caseId, evidenceId }: Awaited<ReturnType<typeof addItem>>) {
  const { comparison, ...times } = await app.page.evaluate(
    async (item) => {
      const start = performance.now();
      const request = { ...item, requestId: 'bench', facts: { eventType: 'received' } };
      const { operationToken, results } = await qelApi.evidenceCustodyPrepare(request);
      const check = performance.now() - start;
      await qelApi.evidenceCustodyCommit({ operationToken });
      return { check, whole: performance.now() - start, comparison: results[0]?.comparison };
    },
    { caseId, evidenceId },
  );
  assert.equal(comparison, 'match');
  return times;
}

const small = await addItem(16 * 1024, 1);
const times: number[] = [];
while (times.length < 21) times.push((await record(small)).whole);
report('check and commit of a small item', median(times), 100, 'ms');

const large = await addItem(16 * 1024 ** 2, 128);
await measure(
  'check of a 2 GiB item',
  { reference: 'times openssl dgst -sha256', limit: 1.15, rounds: 3 },
  async () => ({
    ours: (await record(large)).check,
    reference: await timed(() => promisify(execFile)('openssl', ['dgst', '-sha256', large.path])),
  }),
);
rmSync(large.path);
for (const end of ends) await end();
