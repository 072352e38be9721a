/*
 * Feeds sample monitor lines straight to the line filter, so that no login service is needed, and
 * checks that a failed start of the watcher stays harmless.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { loginWatcher, onWorkstationLocked } from './workstation-notices.ts';

test('a locked screen or a suspend counts, another session or an unlock does not', () => {
  // Session id 12 as an object path: the leading 1 has the character code 0x31 and becomes `_31`,
  // and the 2 stays.
  const own = '/org/freedesktop/login1/session/_312:';
  const hint = (value: boolean) =>
    `org.freedesktop.DBus.Properties.PropertiesChanged ('org.freedesktop.login1.Session', {'LockedHint': <${value}>}, @as [])`;
  const cases: [boolean, string][] = [
    [true, `${own} org.freedesktop.login1.Session.Lock ()`],
    [true, `${own} ${hint(true)}`],
    [true, '/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (true,)'],
    [false, '/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (false,)'],
    [false, `${own} ${hint(false)}`],
    [false, `${own} org.freedesktop.login1.Session.Unlock ()`],
    [false, '/org/freedesktop/login1/session/c2: org.freedesktop.login1.Session.Lock ()'],
  ];
  const { isLockEvent } = loginWatcher('12');
  for (const [isLocked, line] of cases) assert.equal(isLockEvent(line), isLocked, line);
  // Without a session id, a lock hint from whichever session counts.
  assert.ok(loginWatcher(undefined).isLockEvent(`${own} ${hint(true)}`));
});

test('a watcher that the system refuses to start does not stop the application', () => {
  const args = ['x'.repeat(10_000_000)]; // Refused at once, as a blocked program is on Windows.
  // The call at the end checks that unsubscribing works even though no process was started.
  onWorkstationLocked(() => {}, { program: process.execPath, args, isLockEvent: () => false })();
});
