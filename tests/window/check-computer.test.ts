/*
 * Runs the built check of a computer as a process of its own and reads the report that it leaves
 * in the home folder. Each expected step must have a line that begins with `ok`, and no line may
 * begin with `FAILED`.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { builtFile } from '../../app/src/utils/build-folder.ts';

test('the check of a computer goes through every step and names nobody', { timeout: 300_000 }, async () => {
  // A fresh home with a unique path shows where the report is written, and gives the last
  // assertion a string that must not occur in it.
  const home = mkdtempSync(join(tmpdir(), 'home-'));
  const env = { ...process.env, HOME: home };
  // The promise rejects if the process ends with an exit code other than 0, so the report is read
  // only after success.
  await promisify(execFile)(process.execPath, [builtFile('check-computer.js'), '--headless'], { env });
  const report = readFileSync(join(home, 'kestrune-check.txt'), 'utf8');
  assert.deepEqual(report.match(/^FAILED.*/gm), null);
  assert.match(
    report,
    /^ok .*An encrypted database: opens with its key; with a wrong one: SQLITE_NOTADB\r$/m,
  );
  assert.match(report, /^ok .*Its window: painted/m);
  assert.match(report, /^ok .*the profile is known to be held/m);
  assert.match(report, /^ok .*A worker: starts\r$/m);
  assert.match(report, /^ok .*A picture of a map: \d+ bytes; maps with /m);
  assert.match(report, /^ok .*A PDF: \d+ bytes that begin with %PDF-\r$/m);
  assert.match(report, /^ok .*Tidying up: done\r$/m);
  assert.ok(!report.includes(home));
});
