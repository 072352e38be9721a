import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startBackgroundWork } from './background-work.ts';

test('what a crash left half done is looked at soon after a late sign-in, and not all the time', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  let isOpen = false;
  let looks = 0;
  const caseDb = {
    getDbRef: () => (isOpen ? {} : null),
    ensureDb() {
      looks += 1;
      throw new Error('Seen.');
    },
  };
  const retentionSweep = { run: async () => ({}) };
  const stop = startBackgroundWork({ dataDir: '/nowhere', caseDb, retentionSweep } as never);
  const pass = async (seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      t.mock.timers.tick(1000);
      await new Promise(setImmediate);
    }
  };
  await pass(60);
  isOpen = true;
  await pass(6);
  assert.equal(looks, 1);
  await pass(60);
  assert.equal(looks, 1);
  stop();
  await pass(16 * 60);
  assert.equal(looks, 1);
});
