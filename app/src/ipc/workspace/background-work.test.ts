/*
 * Checks the timed and the immediate work of `startBackgroundWork` against stub databases. The
 * first test drives a mocked clock and counts attempts, while the others put real folders and
 * files on disk and wait until the unneeded ones are gone. Each test ends the work with the
 * function it got back.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { waitFor } from '../../../../tests/wait-for.ts';
import { createPlaybackCache } from '../../utils/playback-cache.ts';
import { getQelTempRoot } from '../../utils/qel-temp-root.ts';
import { startBackgroundWork } from './background-work.ts';
import { createWorkFolder } from './recovery/leftover-folders.ts';

test('what a crash left half done is looked at soon after a late sign-in, and not all the time', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  let isOpen = false;
  let looks = 0;
  const caseDb = {
    getDbRef: () => (isOpen ? { listCopiedVideos: () => [] } : null),
    // Reached only once `getDbRef` returns a database, so `looks` counts the recoveries that found
    // the workspace open.
    ensureDb() {
      looks += 1;
      throw new Error('Seen.');
    },
  };
  const retentionSweep = { run: async () => ({}) };
  const stop = startBackgroundWork({ dataDir: '/nowhere', caseDb, retentionSweep } as never);
  const pass = async (seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      // Goes second by second because `recover` sets its next timer only after an await.
      // `setImmediate` isn't mocked, so it lets that await finish before the clock moves on.
      t.mock.timers.tick(1000);
      await new Promise(setImmediate);
    }
  };
  await pass(60);
  isOpen = true;
  // The checks fall on multiples of five seconds, so the one at second 65 is the first to find the
  // database.
  await pass(6);
  assert.equal(looks, 1);
  await pass(60);
  assert.equal(looks, 1);
  stop();
  // Longer than the 15 minutes between recoveries, so a timer that `stop` had missed would fire.
  await pass(16 * 60);
  assert.equal(looks, 1);
});

test('readable copies that a crash has left go at the next start', async () => {
  const { pid } = spawnSync(process.execPath, ['--version']); // It has ended.
  const prefixes = ['statement-view-', 'qel-log-', 'qel-readiness-', 'qel-pdf-image-'];
  const left = prefixes.map((prefix) => join(getQelTempRoot(), `${prefix}${pid}-${randomUUID()}`));
  for (const folder of left) mkdirSync(folder);
  // Carries the id of this running process, so it must survive the removal.
  const own = createWorkFolder(getQelTempRoot(), 'statement-view-');
  const caseDb = { getDbRef: () => null };
  const stop = startBackgroundWork({ dataDir: '/nowhere', caseDb, retentionSweep: {} } as never);
  await waitFor('the removal', () => !left.some(existsSync));
  assert.ok(existsSync(own));
  stop();
});

test('copies of videos that another user has removed go once the workspace is open', async (t) => {
  const cache = createPlaybackCache();
  const [kept = '', removed = ''] = await Promise.all(
    ['aa', 'bb'].map((content) => {
      const path = `${cache.workPath(1, content)}.mp4`;
      writeFileSync(path, '.');
      return cache.store(path, { caseId: 1, content }, 'remux');
    }),
  );
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const db = { listCopiedVideos: () => [{ caseId: 1, content: 'aa' }] };
  // The staging recovery does call this, as the database is open. Its failure must not keep the
  // copies from being compared.
  const caseDb = { getDbRef: () => db, ensureDb: () => assert.fail('No staging.') };
  const retentionSweep = { run: async () => ({}) };
  const stop = startBackgroundWork({ dataDir: '/nowhere', caseDb, retentionSweep } as never);
  t.mock.timers.tick(5000);
  // The comparison has been set off by now, and the wait below needs real time again.
  t.mock.timers.reset();
  await waitFor('the sweep', () => !existsSync(removed));
  assert.ok(existsSync(kept));
  stop();
});
