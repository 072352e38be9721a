import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { logFor } from '../utils/rolling-log.ts';
import { getWindowsSystemBinary } from '../utils/windows-system.ts';
import { POWERSHELL_ARGS } from './run-program.ts';
import type { Unsubscribe } from './shell.ts';

/** A program that prints what the workstation does, and ends with the process that started it. */
export interface Watcher {
  readonly program: string;
  readonly args: readonly string[];
  readonly tellsLocked: (line: string) => boolean;
}

const log = logFor('shell');

/** Tells when the workstation locks its screen or goes to sleep. Without the system's tools it never does. */
export function onWorkstationLocked(
  listener: () => void,
  { program, args, tellsLocked }: Watcher = watcherOf(process.platform),
): Unsubscribe {
  const watcher = spawn(program, args, {
    env: { ...process.env, KESTRUNE_HOST: String(process.pid) },
    stdio: ['ignore', 'pipe', 'ignore'],
    windowsHide: true,
  });
  let isWanted = true;
  const tellMissing = (reason: unknown) => {
    if (isWanted) log.debug('Nobody tells when the workstation locks.', reason);
    isWanted = false;
  };
  watcher.once('error', tellMissing);
  watcher.once('exit', (code) => tellMissing({ program, code }));
  createInterface(watcher.stdout).on('line', (line) => {
    if (isWanted && tellsLocked(line)) listener();
  });
  return () => {
    isWanted = false;
    watcher.kill();
  };
}

const watcherOf = (platform: NodeJS.Platform): Watcher =>
  platform === 'win32' ? windowsWatcher() : loginWatcher(process.env.XDG_SESSION_ID);

/** Watches the login service; other users' sessions don't count, where ours is known. */
export function loginWatcher(sessionId: string | undefined): Watcher {
  const session = sessionId && `/org/freedesktop/login1/session/${objectName(sessionId)}:`;
  const locked = /^\S+ org\.freedesktop\.(login1\.Session\.Lock |DBus\.Properties\..*'LockedHint': <true>)/;
  return {
    program: 'setpriv',
    args: ['--pdeathsig=TERM', 'gdbus', 'monitor', '--system', '--dest=org.freedesktop.login1'],
    tellsLocked: (line) =>
      line.includes('.PrepareForSleep (true') || (locked.test(line) && line.startsWith(session ?? '/')),
  };
}

/** A session's id as the bus writes it: other characters than letters and digits, and a first digit, in hex. */
const objectName = (id: string): string =>
  id.replace(/^\d|[^a-z\d]/gi, (character) => `_${character.charCodeAt(0).toString(16).padStart(2, '0')}`);

/** System events arrive by themselves only in a process whose first thread has no windows (-Mta). */
const windowsWatcher = (): Watcher => ({
  program: getWindowsSystemBinary('powershell'),
  args: ['-Mta', ...POWERSHELL_ARGS, WINDOWS_SCRIPT],
  tellsLocked: (line) => line === 'locked',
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
