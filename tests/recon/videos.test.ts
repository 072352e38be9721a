/*
 * Plays generated recordings in the page and checks which way of playback is used, the picture
 * size, the length, the sound and the picture shown after a jump. addVideos stores the files as
 * clips of a new case, and playClip then runs inside the page for one clip at a time. The second
 * test uses films whose pictures carry readable numbers, so that a jump to a second can be
 * compared with the exact picture expected there.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { noFfmpeg } from '../lacking.ts';
import { newFolder } from '../open-app.ts';
import { shareApp } from '../signed-in.ts';
import type * as NumberedFilm from './numbered-film.ts';
import { damageMiddle, RATE, recordNumbers, teachNumbers } from './numbered-film.ts';
import { makeRecording, type Recording } from './recordings.ts';

declare const qelApi: QelApi;
/**
 * playClip runs in the page, where imports of this module don't exist, so it needs this function
 * as a global there. addVideos therefore calls teachNumbers before it hands the page out.
 */
declare const readPictureNumber: typeof NumberedFilm.readPictureNumber;

const openApp = shareApp();

/** Makes a case with these videos, and returns their clips. */
async function addVideos(paths: readonly string[]) {
  const app = await openApp();
  // Set before reconClipAdd is called, because that call takes its files from the answered dialog.
  app.answerDialogs(paths);
  const clips = await app.page.evaluate(async () => {
    const { caseId } = await qelApi.caseCreate({ title: 'Night', autoCaseNumber: true });
    const { id } = await qelApi.reconSessionCreate(caseId, {});
    const added = await qelApi.reconClipAdd(id);
    return 'clips' in added ? (added.clips ?? []) : [];
  });
  await teachNumbers(app.page);
  return { page: app.page, clips };
}

/** Runs in the page: plays a clip as the reconstruction does, and jumps to each of these seconds. */
async function playClip(clipId: number, fileName: string, seconds: readonly number[]) {
  // evaluate sends this function to the page as source text, so it may use only its arguments and
  // the page's globals, not constants such as RATE.
  const video = document.createElement('video');
  document.body.append(video);
  // Has to be called before the event can fire, or the wait never ends. A playback error rejects
  // the promise with the video's own message.
  const until = (event: string) =>
    new Promise((resolve, reject) => {
      video.addEventListener(event, resolve, { once: true });
      video.addEventListener('error', () => reject(new Error(video.error?.message)), { once: true });
    });
  const original = await qelApi.reconClipPlaybackUrl(clipId);
  // The extension alone doesn't decide: phone-hevc.mp4 passes the pattern, yet it is expected to
  // be transcoded, which needsPreparation has to bring about.
  const playsDirectly = /\.(mp4|m4v|webm|og[gv])$/.test(fileName) && !original.needsPreparation;
  const playable = playsDirectly
    ? { ...original, strategy: 'original' }
    : await qelApi.reconPreparePlayback(clipId);
  if (!playable.ok) throw new Error(playable.reason);
  const nextPicture = () => new Promise((resolve) => video.requestVideoFrameCallback(resolve));
  video.src = playable.playbackUrl;
  await Promise.all([until('loadeddata'), nextPicture()]);
  const pictures: number[] = [];
  for (const second of seconds) {
    // Requested before the jump, so that its picture can't be missed. "seeked" alone may come
    // before the new picture is presented, and the number read would then be that of the previous
    // one.
    const isShown = nextPicture();
    video.currentTime = second;
    await Promise.all([until('seeked'), isShown]);
    pictures.push(readPictureNumber(video));
  }
  const { videoWidth, videoHeight, duration } = video;
  // A Chromium property that the DOM types lack, hence the cast. It counts decoded audio bytes, so
  // it is zero for a recording without sound.
  const { webkitAudioDecodedByteCount: sound } = video as unknown as Record<string, number>;
  video.remove();
  const played = [playable.strategy, `${videoWidth}×${videoHeight}`, Math.round(duration), Boolean(sound)];
  return { played, pictures };
}

test('recordings of real devices play with picture and sound, and jump', { skip: noFfmpeg }, async () => {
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
  const { page, clips } = await addVideos(names.map((name) => makeRecording(folder, name)));
  const results: typeof played = {};
  for (const name of names) {
    // A clip that was not added gets id 0.
    const { id = 0 } = clips.find(({ originalName }) => originalName === name) ?? {};
    results[name] = (await page.evaluate(playClip, id, name, [1.5])).played;
  }
  assert.deepEqual(results, played);
});

test('each picture stands at its time, whatever the recording’s clock', { skip: noFfmpeg }, async () => {
  const folder = newFolder('films');
  // Sets a keyframe at least every RATE pictures, which is once per second.
  const H264 = ['-c:v', 'libx264', '-pix_fmt', 'yuv420p', '-g', String(RATE)];
  const aMinuteLate = ['-output_ts_offset', '60'];
  const fragments = ['-movflags', 'frag_keyframe+empty_moov+delay_moov+frag_discont'];
  // Delays the pictures from second 2 on by 12 seconds, so the film stands still in between. The
  // comma is escaped because a bare one would separate two filters.
  const pause = `setpts=PTS+gte(T\\,2)*12/TB`;
  const films = {
    'motion.mts': ['-vf', pause, '-fps_mode', 'passthrough', ...H264, '-bf', '0'],
    'piece.mp4': [...H264, ...aMinuteLate, ...fragments],
    'piece.mkv': [...H264, ...aMinuteLate],
    'damaged.avi': ['-c:v', 'mpeg4', '-q:v', '2', '-g', String(RATE)],
  };
  const paths = Object.entries(films).map(([name, args]) => recordNumbers(folder, name, args));
  // Must come after the films are made and before addVideos stores them.
  damageMiddle(join(folder, 'damaged.avi'));
  const { page, clips } = await addVideos(paths);
  const shown: Record<string, unknown> = {};
  for (const { id, originalName, durationMs } of clips) {
    const name = originalName ?? '';
    // In the middle of a picture, so that rounding doesn't count.
    const seconds = (name === 'motion.mts' ? [1, 8, 15, 21] : [1, 3, 8]).map((second) => second + 0.5 / RATE);
    const { pictures } = await page.evaluate(playClip, id, name, seconds);
    shown[name] = [Math.round(durationMs / 1000), ...pictures];
  }
  assert.deepEqual(shown, {
    'motion.mts': [22, 25, 49, 75, 225],
    'piece.mp4': [10, 25, 75, 200],
    'piece.mkv': [10, 25, 75, 200],
    'damaged.avi': [10, 25, 75, 200],
  });
});
