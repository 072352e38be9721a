/*
 * Checks three rules of file jobs as plain functions, without a worker or files: how long a job
 * may take, when progress is reported, and what a failure tells its caller.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { QelError } from '../../../shared/errors.ts';
import { createProgressTracker } from './progress-tracker.ts';
import { toSafeFailure } from './safe-failure.ts';
import { timeLimitOf } from './time-limit.ts';
import type { ProgressReport } from './worker-messages.ts';

test('each type of work has its time limit', () => {
  // A limit of 500 ms is raised to 1000, and a negative one gives way to the default. A limit set
  // by the caller renews only if asked to, and null means no limit.
  const rows: [...Parameters<typeof timeLimitOf>, expected: ReturnType<typeof timeLimitOf>][] = [
    ['hashFile', {}, { ms: 1_200_000, renews: true }],
    ['captureReceivedBytes', {}, { ms: 300_000, renews: false }],
    ['copyFileAndHash', { timeoutMs: 60_000 }, { ms: 60_000, renews: false }],
    ['copyFileAndHash', { timeoutMs: 60_000, resetTimeoutOnProgress: true }, { ms: 60_000, renews: true }],
    ['copyFileAndHash', { timeoutMs: 500 }, { ms: 1000, renews: false }],
    ['copyFileAndHash', { timeoutMs: -1, resetTimeoutOnProgress: false }, { ms: 1_800_000, renews: false }],
    ['fullCaseExport', { noOverallDeadline: true }, null],
  ];
  for (const [type, options, expected] of rows) assert.deepEqual(timeLimitOf(type, options), expected);
});

test('progress is told by whole percent, and a readback as a sign of life', () => {
  const reports: ProgressReport[] = [];
  const tracker = createProgressTracker(1000, (report) => reports.push(report));
  // The sums are 1, 2, 502 and 1000 of 1000 bytes. The first already counts as 1 percent, the
  // second tells nothing new, and the others give 50 and 100.
  for (const bytes of [1, 1, 500, 498]) tracker.add(bytes);
  // Two readback calls in a row lead to a single report, which stays at 100 and differs by its
  // phase.
  tracker.verify(10);
  tracker.verify(20);
  tracker.finish();
  const told = reports.map(({ progress, phase = '' }) => `${progress}${phase}`);
  assert.deepEqual(told, ['1', '50', '100', '100verifying', '100']);
});

test('a failure names no private path and keeps what its caller needs', () => {
  // The platform is passed in, so the Windows messages are tested on any system.
  const failed = (code: string, flags = {}) =>
    toSafeFailure(new QelError(code, 'open /home/ann/x', flags), 'win32');
  const toDestination = { side: 'destination', path: 'C:\\Users\\ann\\Documents\\x' };
  // Without a side, `ENOENT` is put down to the source. A recorded `destPathLength` of 301 counts
  // before the length of the short path beside it.
  const rows: [failure: Error, message: RegExp][] = [
    [failed('ENOENT'), /^The source file was not found\.$/],
    [failed('ENOENT', toDestination), /^Windows refused to create the file there.*ransomware/],
    [failed('ENOENT', { ...toDestination, path: 'x'.repeat(300) }), /It is 300 characters long/],
    [failed('ENOENT', { ...toDestination, destPathLength: 301 }), /It is 301 characters long/],
    [failed('EBUSY', toDestination), /^The file is in use\.$/],
    [failed('UNKNOWN'), /^Windows could not open the file; a virus scanner.*OneDrive/],
    [failed('FILE_READ_LEASE_LOST'), /^open/],
  ];
  for (const [failure, message] of rows) assert.match(failure.message, message);
  const { side, cleanupIncomplete, cause } = failed('EIO', {
    side: 'source',
    cleanupIncomplete: true,
  }) as QelError & Record<string, unknown>;
  assert.deepEqual([side, cleanupIncomplete, cause instanceof Error], ['source', true, true]);
});
