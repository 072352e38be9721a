/*
 * Runs a failing and a working step against a real file and compares the whole text, after evening
 * out times and padding. The computer's name sits in the error's `cause`, which proves both that
 * causes are told and that the name is replaced.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openReport } from './report.ts';

test('a step that fails is told with its reason, and the next one runs', async () => {
  const file = join(mkdtempSync(join(tmpdir(), 'report-')), 'report.txt');
  const report = openReport(file);
  await report.step('Loading', () => {
    throw Object.assign(new Error('Blocked.', { cause: new Error(`on ${hostname()}`) }), { code: 'ERR_X' });
  });
  await report.step('Writing', () => 'works');
  const lines = readFileSync(file, 'utf8')
    .replace(/\d+ ms/g, 'ms')
    .replace(/ +/g, ' ');
  assert.equal(lines, '\ufeffFAILED ms Loading: ERR_X | Blocked. | on (name)\r\nok ms Writing: works\r\n');
});
