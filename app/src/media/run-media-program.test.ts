/*
 * Runs the real ffprobe and FFmpeg to see how their failures are told: first with a text file
 * named like a video, then with a start that the system refuses.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { noFfmpeg, underWine } from '../../../tests/lacking.ts';
import { MEDIA_PROGRAM_FAILED, runMediaProgram } from './run-media-program.ts';

test('a failure doesn’t name the file', { skip: noFfmpeg }, async () => {
  const path = join(mkdtempSync(join(tmpdir(), 'media-')), `Ada Fisk${'.'.repeat(200)}.mp4`);
  writeFileSync(path, 'text');
  for (const [program, args] of [
    ['ffprobe', ['-v', 'error', path]],
    ['FFmpeg', ['-loglevel', 'error', '-i', path, '-f', 'null', '-']],
  ] as const) {
    await assert.rejects(runMediaProgram(program, args, { timeoutMs: 60_000 }), ({ message }) => {
      assert.match(message, /exited \d+: .*the file.*Invalid data/s);
      // The message keeps only the end of a long complaint. If the path were cut before it is
      // replaced, "Fisk" could be gone while the last dots and ".mp4" remained, which the second
      // alternative catches.
      return !/Fisk|\.\.mp4/.test(message);
    });
  }
});

test('a program that the system refuses to start is told, and not as a fault of the file', {
  skip: noFfmpeg || (underWine && 'Wine starts it all the same'),
}, async () => {
  const args = ['x'.repeat(10_000_000)]; // Refused at once, as a blocked program is on Windows.
  // Both programs share this text, so it names FFmpeg although ffprobe is started.
  const expected = { code: MEDIA_PROGRAM_FAILED, message: /refused to start FFmpeg/ };
  await assert.rejects(runMediaProgram('ffprobe', args, { timeoutMs: 60_000 }), expected);
});
