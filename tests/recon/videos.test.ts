import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { noFfmpeg } from '../lacking.ts';
import { newFolder } from '../open-app.ts';
import { openSignedIn } from '../signed-in.ts';
import { makeRecording, type Recording } from './recordings.ts';

declare const qelApi: QelApi;

/** Runs in the page: plays a clip as the reconstruction does, and jumps near its end. */
async function playClip(clipId: number, fileName: string) {
  const video = document.createElement('video');
  document.body.append(video);
  const until = (event: string) =>
    new Promise((resolve, reject) => {
      video.addEventListener(event, resolve, { once: true });
      video.addEventListener('error', () => reject(new Error(video.error?.message)), { once: true });
    });
  const original = await qelApi.reconClipPlaybackUrl(clipId);
  const playsDirectly = /\.(mp4|m4v|webm|og[gv])$/.test(fileName) && !original.needsPreparation;
  const playable = playsDirectly
    ? { ...original, strategy: 'original' }
    : await qelApi.reconPreparePlayback(clipId);
  if (!playable.ok) return playable.reason;
  video.src = playable.playbackUrl;
  await until('loadeddata');
  video.currentTime = 1.5;
  await until('seeked');
  const { videoWidth, videoHeight, duration } = video;
  const { webkitAudioDecodedByteCount: sound } = video as unknown as Record<string, number>;
  video.remove();
  return [playable.strategy, `${videoWidth}×${videoHeight}`, Math.round(duration), Boolean(sound)];
}

test('recordings of real devices play with picture and sound, and jump', { skip: noFfmpeg }, async (t) => {
  const folder = newFolder('recordings');
  const played: Partial<Record<Recording, unknown>> = {
    'plain.mp4': ['original', '320×180', 2, true],
    'phone-upright.mov': ['remux', '180×320', 2, true],
    'camcorder.mts': ['remux', '320×180', 2, true],
    'recorder.avi': ['remux', '320×180', 2, true],
    'phone-hevc.mp4': ['transcode', '320×180', 2, true],
    'doorbell.mkv': ['transcode', '320×180', 2, false],
    'odd-sides.avi': ['transcode', '332×250', 2, true],
  };
  const names = Object.keys(played) as Recording[];
  const app = await openSignedIn(t, { dialogs: [names.map((name) => makeRecording(folder, name))] });
  const ids = await app.page.evaluate(async () => {
    const { caseId } = await qelApi.caseCreate({ title: 'Night', autoCaseNumber: true });
    const { id } = await qelApi.reconSessionCreate(caseId, {});
    const added = await qelApi.reconClipAdd(id);
    return 'ids' in added ? added.ids : [];
  });
  const results: typeof played = {};
  for (const [index, name] of names.entries()) {
    results[name] = await app.page.evaluate(playClip, ids[index] ?? 0, name);
  }
  assert.deepEqual(results, played);
});
