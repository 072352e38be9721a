/*
 * Checks that an FFmpeg process does not outlive its purpose: it has to end when the workstation
 * is locked, and also when the host is killed. Both halves use one clip of a long recording and
 * start preparing its playback afresh.
 */
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { noFfmpeg, onWindows } from '../lacking.ts';
import { lockableWorkstation } from '../lockable-workstation.ts';
import { newFolder, settled } from '../open-app.ts';
import { openSignedIn, signIn } from '../signed-in.ts';
import { waitFor } from '../wait-for.ts';
import { makeRecording } from './recordings.ts';

declare const qelApi: QelApi;

test('FFmpeg ends when the workstation is locked, and with a killed host', {
  skip: noFfmpeg || onWindows,
}, async (t) => {
  const workstation = lockableWorkstation();
  const app = await openSignedIn(t, {
    environment: workstation.environment,
    dialogs: [[makeRecording(newFolder('recordings'), 'ten-hours.avi')]],
  });
  const clipId = await app.page.evaluate(async () => {
    const { caseId } = await qelApi.caseCreate({ title: 'Night', autoCaseNumber: true });
    const { id } = await qelApi.reconSessionCreate(caseId, {});
    const added = await qelApi.reconClipAdd(id);
    return ('ids' in added && added.ids[0]) || 0;
  });
  // Finds FFmpeg by its input, a path in this workspace, so that other runs on the machine do not
  // count. `ww` keeps `ps` from cutting long command lines.
  const isRunning = () => execFileSync('ps', ['-ewwo', 'args']).includes(`-i ${app.workspace}`);
  async function prepare(page: Page): Promise<void> {
    // The call is not awaited, as FFmpeg must still be at work when the test goes on. Its failure
    // is expected and therefore ignored.
    await page.evaluate((id) => void qelApi.reconPreparePlayback(id).catch(() => {}), clipId);
    await waitFor('FFmpeg', isRunning);
  }

  await prepare(app.page);
  workstation.lock();
  await waitFor('the end of FFmpeg after the lock', () => !isRunning());
  await signIn(app.page, app.user);
  await settled(app.page);

  await prepare(app.page);
  // A process cannot catch SIGKILL, so the host gets no chance to stop FFmpeg itself.
  app.process.kill('SIGKILL');
  await waitFor('the end of FFmpeg after the kill', () => !isRunning());
});
