/*
 * Checks when a record's owner counts as gone, by giving a real file a chosen age and evaluating a
 * made-up record against it. The first table uses real process ids and start times; the later
 * tests imitate clock changes and restarts by mocking the system's clocks. Those mocks are shared
 * by the whole process, so each test takes them back before it asserts. The last test checks what
 * a record shows to others.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import fs, { mkdtempSync, utimesSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import os, { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import { noProcessTimes } from '../../../../tests/lacking.ts';
import {
  evaluateWorkspaceProcessRecord,
  LEASE_STALE_MS,
  sanitizeRecord,
  thisProcess,
} from './process-record.ts';

const MINUTE = 60_000;
const file = join(mkdtempSync(join(tmpdir(), 'records-')), 'record.json');

/**
 * The modification time is the heartbeat, so only that is set; the record is passed separately and
 * the file stays empty. A negative age puts the heartbeat in the future.
 */
function evaluate(record: unknown, heartbeatAgeMs: number) {
  writeFileSync(file, '');
  const heartbeat = new Date(Date.now() - heartbeatAgeMs);
  utimesSync(file, heartbeat, heartbeat);
  return evaluateWorkspaceProcessRecord(file, record);
}

/**
 * Counts back from this process's start: 5 s lies within the tolerance of 10 s and matches, 12 s
 * doesn't.
 */
const startedAgo = (seconds: number) =>
  new Date(Date.parse(thisProcess.processStartedAt) - seconds * 1000).toISOString();

describe('whether the owner of a record has gone', () => {
  const { pid } = process;
  // spawnSync returns once the child has exited, so this id belongs to an ended process.
  const { pid: endedPid } = spawnSync(process.execPath, ['--version']);
  // 10 + 1 = 11 minutes, just past the limit, so the heartbeat is overdue.
  const old = LEASE_STALE_MS + MINUTE;
  // The second and third rows are both mismatches with a heartbeat that isn't overdue. After 9
  // minutes of silence this process is younger than the heartbeat, so the id was reused; at age 0
  // it's older, and the owner counts as alive.
  const rows: [what: string, record: unknown, age: number, reason: string | null, identity: string][] = [
    [
      'a process that has ended, however fresh its heartbeat',
      { pid: endedPid },
      0,
      'process-dead',
      'not-checked',
    ],
    [
      'one whose id went to another process since its last heartbeat',
      { pid, processStartedAt: startedAgo(3600) },
      9 * MINUTE,
      'pid-reused',
      'mismatch',
    ],
    [
      'a live one with a heartbeat since then, whose start time a clock change has shifted',
      { pid, processStartedAt: startedAgo(7200) },
      0,
      null,
      'mismatch',
    ],
    [
      'a live one that slept for hours',
      { pid, processStartedAt: startedAgo(5) },
      600 * MINUTE,
      null,
      'match',
    ],
    [
      'another process with the same id',
      { pid, processStartedAt: startedAgo(12) },
      old,
      'pid-reused',
      'mismatch',
    ],
    ['a clock that was set back', { pid }, -600 * MINUTE, null, 'unavailable'],
    ['a file that names nobody', null, 9 * MINUTE, null, 'not-checked'],
    [
      'a file that has named nobody for long',
      { pid: '12' },
      old,
      'indeterminate-stale-heartbeat',
      'not-checked',
    ],
  ];
  for (const [what, record, age, staleReason, identity] of rows) {
    // The pattern fits 'mismatch' too: these rows need start times from the system, the others run
    // without them.
    test(what, { skip: /match/.test(identity) && noProcessTimes() }, () => {
      const evaluation = evaluate(record, age);
      assert.deepEqual([evaluation.staleReason, evaluation.processIdentityState], [staleReason, identity]);
      assert.equal(evaluation.stale, staleReason !== null);
      // Covers the clock that was set back: its heartbeat lies 600 minutes ahead, yet its age is
      // 0.
      assert.ok((evaluation.heartbeatAgeMs ?? -1) >= 0);
    });
  }
});

test('a clock that was set doesn’t make live processes others', {
  skip: process.platform !== 'linux',
}, (t) => {
  // Kept because the mock takes the function's place on fs; calling it there would recurse.
  const read = fs.readFileSync as (...given: unknown[]) => string;
  t.mock.method(fs, 'readFileSync', (...given: unknown[]) =>
    read(...given).replace(/^btime (\d+)/m, (_all, seconds) => `btime ${Number(seconds) + 5 * 3600}`),
  );
  const steady = performance.now();
  // Moves the steady clock back by the same 5 hours as btime, so the wall clock seems to have
  // gained them. The heartbeat's 5 hours less that gain leave about 0, which proves no restart.
  t.mock.method(performance, 'now', () => steady - 5 * 60 * MINUTE);
  // Named imports of built-in modules see a mock on the module object only after this call, and
  // the originals again only after the second one.
  syncBuiltinESMExports();
  const evaluation = evaluate({ pid: process.pid, processStartedAt: startedAgo(0) }, 5 * 60 * MINUTE);
  t.mock.restoreAll();
  syncBuiltinESMExports();
  assert.deepEqual([evaluation.stale, evaluation.processIdentityState], [false, 'unavailable']);
});

describe('an owner that can’t be identified, as another user’s service,', () => {
  // A heartbeat 61 minutes old predates a start 60 minutes ago. With the clock set forward, 300 -
  // 299 = 1 minute is left, which is less than 60. In the last row 300 exceeds 9, but an uptime of
  // 10 minutes or less decides nothing.
  const rows: [
    what: string,
    upMinutes: number,
    heartbeatMinutes: number,
    clockSetBy: number,
    isStale: boolean,
  ][] = [
    ['has gone if the computer was started since its heartbeat', 60, 61, 0, true],
    ['lives if its heartbeat is from this start', 60, 59, 0, false],
    ['lives after the clock was set forward', 60, 300, 299, false],
    ['may live while the clock may not have been set right yet', 9, 300, 0, false],
  ];
  for (const [what, upMinutes, heartbeatMinutes, clockSetBy, isStale] of rows) {
    test(what, (t) => {
      t.mock.method(os, 'uptime', () => upMinutes * 60);
      const steady = performance.now();
      t.mock.method(performance, 'now', () => steady - clockSetBy * MINUTE);
      syncBuiltinESMExports();
      // Without a recorded start time there is nothing to compare, so the identity is
      // 'unavailable' and uptime decides.
      const { stale, processIdentityState } = evaluate({ pid: process.pid }, heartbeatMinutes * MINUTE);
      t.mock.restoreAll();
      syncBuiltinESMExports();
      assert.deepEqual([stale, processIdentityState], [isStale, 'unavailable']);
    });
  }
});

test('a record shows neither its token nor when its process started', () => {
  const record = { ...thisProcess, token: 'secret', version: '1.2', startedAt: 'now' };
  const shown = sanitizeRecord(record, evaluate(record, 0));
  assert.deepEqual([shown.pid, shown.version, shown.operation], [process.pid, '1.2', null]);
  assert.doesNotMatch(JSON.stringify(shown), /secret|processStartedAt/);
});
