import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { logFor } from '../utils/rolling-log.ts';
import { getWindowsSystemBinary, POWERSHELL_ARGS, powerShellEnvironment } from '../utils/windows-system.ts';
import type { Unsubscribe } from './shell.ts';

/** A program that prints the workstation's lock and sleep events, and exits with its parent. */
export interface Watcher {
  readonly program: string;
  readonly args: readonly string[];
  readonly isLockEvent: (line: string) => boolean;
}

const log = logFor('shell');

/**
 * Calls the listener when the workstation locks or goes to sleep. Never does if the system's tools are missing or
 * blocked.
 */
export function onWorkstationLocked(
  listener: () => void,
  { program, args, isLockEvent }: Watcher = watcherOf(process.platform),
): Unsubscribe {
  let isWanted = true;
  const logUnavailable = (reason: unknown) => {
    if (isWanted) log.debug('Workstation lock events are unavailable.', reason);
    isWanted = false;
  };
  let watcher: ChildProcessByStdio<null, Readable, null>;
  try {
    watcher = spawn(program, args, {
      env: { ...process.env, ...powerShellEnvironment(), KESTRUNE_HOST: String(process.pid) },
      stdio: ['ignore', 'pipe', 'ignore'],
      windowsHide: true,
    });
  } catch (error) {
    logUnavailable(error); // Thrown, not emitted, for a program that a rule of the computer blocks.
    return () => {};
  }
  watcher.once('error', logUnavailable);
  watcher.once('exit', (code) => logUnavailable({ program, code }));
  createInterface(watcher.stdout).on('line', (line) => {
    if (isWanted && isLockEvent(line)) listener();
  });
  return () => {
    isWanted = false;
    watcher.kill();
  };
}

const watcherOf = (platform: NodeJS.Platform): Watcher =>
  platform === 'win32' ? windowsWatcher() : loginWatcher(process.env.XDG_SESSION_ID);

/** Watches systemd's login service. Other users' sessions are ignored if our session id is known. */
export function loginWatcher(sessionId: string | undefined): Watcher {
  const session = sessionId && `/org/freedesktop/login1/session/${objectName(sessionId)}:`;
  const locked = /^\S+ org\.freedesktop\.(login1\.Session\.Lock |DBus\.Properties\..*'LockedHint': <true>)/;
  return {
    program: 'setpriv',
    args: ['--pdeathsig=TERM', 'gdbus', 'monitor', '--system', '--dest=org.freedesktop.login1'],
    isLockEvent: (line) =>
      line.includes('.PrepareForSleep (true') || (locked.test(line) && line.startsWith(session ?? '/')),
  };
}

/** Escapes a session id for a D-Bus object path: a leading digit and all but letters and digits become hex. */
const objectName = (id: string): string =>
  id.replace(/^\d|[^a-z\d]/gi, (character) => `_${character.charCodeAt(0).toString(16).padStart(2, '0')}`);

/** Without a message loop, PowerShell receives system events only in a multithreaded apartment (-Mta). */
const windowsWatcher = (): Watcher => ({
  program: getWindowsSystemBinary('powershell'),
  args: ['-Mta', ...POWERSHELL_ARGS, WINDOWS_SCRIPT],
  isLockEvent: (line) => line === 'locked',
});

const WINDOWS_SCRIPT = `
$ErrorActionPreference = 'Stop'
$application = Get-Process -Id $env:KESTRUNE_HOST
$application.EnableRaisingEvents = $true
Register-ObjectEvent $application Exited
Register-ObjectEvent ([Microsoft.Win32.SystemEvents]) SessionSwitch
Register-ObjectEvent ([Microsoft.Win32.SystemEvents]) PowerModeChanged
while (-not $application.HasExited) {
  foreach ($notice in Wait-Event) {
    Remove-Event -EventIdentifier $notice.EventIdentifier
    $what = $notice.SourceEventArgs
    if ($what.Reason -eq 'SessionLock' -or $what.Mode -eq 'Suspend') { [Console]::Out.WriteLine('locked') }
  }
}
`;
