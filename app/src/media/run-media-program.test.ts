import assert from 'node:assert/strict';
import { test } from 'node:test';
import { noFfmpeg, underWine } from '../../../tests/lacking.ts';
import { MEDIA_PROGRAM_FAILED, runMediaProgram } from './run-media-program.ts';

test('a program that the system refuses to start is told, and not as a fault of the file', {
  skip: noFfmpeg || (underWine && 'Wine starts it all the same'),
}, async () => {
  const args = ['x'.repeat(10_000_000)]; // Refused at once, as a blocked program is on Windows.
  const expected = { code: MEDIA_PROGRAM_FAILED, message: /refused to start FFmpeg/ };
  await assert.rejects(runMediaProgram('ffprobe', args, { timeoutMs: 60_000 }), expected);
});
