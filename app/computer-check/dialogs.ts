/*
 * Opens the dialogs of the system's backend one after another and closes them through an abort
 * signal, since nobody is there to answer. On Windows, the signal waits until another PowerShell
 * has the keyboard or the script gives up; elsewhere it waits two seconds. The finding tells
 * whether the dialog was still open by then.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { DialogBackend } from '../src/shell/dialogs/dialog-backend.ts';
import { formsDialogs } from '../src/shell/dialogs/forms-dialogs.ts';
import { zenityDialogs } from '../src/shell/dialogs/zenity-dialogs.ts';
import { FOREGROUND_TYPE } from '../src/shell/foreground.ts';
import { askPowerShell, onWindows } from './computer.ts';
import type { Report } from './report.ts';

/** Waits until another PowerShell, which shows the dialog, has the keyboard. */
const WAIT_FOR_DIALOG = `
$ErrorActionPreference = 'Stop'
${FOREGROUND_TYPE}
$watch = [Diagnostics.Stopwatch]::StartNew()
do {
  Start-Sleep -Milliseconds 50
  $owner = Get-Process -Id ([Kestrune.Foreground]::Owner())
} until (($owner.Name -eq 'powershell' -and $owner.Id -ne $PID) -or $watch.ElapsedMilliseconds -gt 15000)
[Console]::Out.Write($owner.Name)
`;

const NAMES = { title: 'Kestrune checks this computer', defaultPath: '' };
const MESSAGE = { type: 'info', message: 'This closes by itself.', buttons: ['OK', 'Cancel'] } as const;

const DIALOGS: readonly [
  name: string,
  show: (shown: DialogBackend, signal: AbortSignal) => Promise<unknown>,
][] = [
  [
    'A message',
    (shown, signal) => shown.pressButton({ ...NAMES, ...MESSAGE, defaultId: 0, cancelId: 1 }, signal),
  ],
  ['A text', (shown, signal) => shown.showText({ ...NAMES, text: 'This closes by itself.' }, signal)],
  ['Choosing files', (shown, signal) => shown.choosePaths({ ...NAMES, choose: 'files' }, signal)],
  ['Choosing a folder', (shown, signal) => shown.choosePaths({ ...NAMES, choose: 'folder' }, signal)],
  ['Saving a file', (shown, signal) => shown.chooseTarget(NAMES, signal)],
];

export async function checkDialogs({ heading, step }: Report, isHeadless: boolean): Promise<void> {
  heading('Dialogs, each closed by a timer');
  const backend = onWindows ? formsDialogs() : zenityDialogs();
  for (const [name, show] of DIALOGS) {
    await step(name, async () => {
      if (isHeadless) return { skipped: 'needs a screen' };
      const timer = new AbortController();
      const ended = show(backend, timer.signal).then(
        () => 'ended by itself',
        (error) => {
          // A rejection after the abort is the expected end of an open dialog. Before it, the
          // dialog itself has failed, and the step must fail too.
          if (!timer.signal.aborted) throw error;
          return 'open until the timer closed it';
        },
      );
      // Started after `show`, so that the dialog is already on its way while the script looks for
      // it.
      const seen = onWindows ? askPowerShell(WAIT_FOR_DIALOG) : sleep(2000, '');
      seen.catch(() => {}); // The race reports this failure, unless the dialog has failed before.
      try {
        const owner = await Promise.race([seen, ended]);
        // Has to come before `ended` is awaited: an open dialog would otherwise wait for an answer
        // until the step's time is up.
        timer.abort();
        const front = onWindows ? `; the keyboard was with ${owner}` : '';
        return (await ended) + front;
      } finally {
        // Closes the dialog when the race throws, for example because PowerShell failed. After the
        // abort above, it does nothing.
        timer.abort();
      }
    });
  }
}
