/*
 * Asks about real processes where the system can answer, and passes in a substitute for PowerShell
 * where it can't, so that the Windows path is tested everywhere.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { test } from 'node:test';
import { probeProcess, processStartedAt } from './process-identity.ts';

test('a process is dead only when the system says so', () => {
  assert.equal(probeProcess(process.pid), 'alive');
  // `spawnSync` returns after the child has ended, so its id no longer belongs to it.
  assert.equal(probeProcess(spawnSync(process.execPath, ['--version']).pid), 'dead');
  for (const pid of [0, -1, 1.5, Number.NaN]) assert.equal(probeProcess(pid), 'indeterminate');
});

test('this process started when it did, whatever its name', { skip: process.platform !== 'linux' }, () => {
  const { title } = process;
  // A reader that stopped at the first closing bracket would take the numbers in this name for
  // fields.
  process.title = 'a) 1 2 (b';
  const startedAt = processStartedAt(process.pid);
  process.title = title;
  const error = Date.parse(startedAt ?? '') - (Date.now() - process.uptime() * 1000);
  assert.ok(Math.abs(error) < 5000, `${startedAt} is ${error} ms off`);
});

test('Windows is asked with a number, and its answer must be a time', () => {
  const ask = (answer: string) =>
    processStartedAt(42, 'win32', (command) => (command.includes('ProcessId=42') ? answer : ''));
  assert.equal(ask('2026-01-05T13:03:09.1234567Z\r\n'), '2026-01-05T13:03:09.123Z');
  // An empty answer makes an invalid date, whose `toISOString` throws, and that becomes null.
  assert.equal(ask(''), null);
  assert.equal(
    processStartedAt(-1, 'win32', () => '2026-01-05T13:03:09Z'),
    null,
  );
});
