/*
 * Shows dialogs on Windows by running PowerShell scripts that build the windows. The question
 * travels as JSON in an environment variable and a long text through the standard input, so
 * neither becomes part of the script. The script prints an array, from which the methods for a
 * single answer take the first element; an empty array means that the user chose nothing. If the
 * script can't run, a message with at most one button is opened in Notepad instead.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { QelError } from '../../shared/errors.ts';
import { removeTreeSync } from '../../utils/files/rename-remove.ts';
import { getWindowsSystemBinary } from '../../utils/windows-system.ts';
import { type RunProgram, runPowerShell, runProgram } from '../run-program.ts';
import type { FileFilter, SaveDialog } from '../shell.ts';
import type { DialogBackend } from './dialog-backend.ts';
import { FILES_SCRIPT, MESSAGE_SCRIPT, TEXT_SCRIPT } from './forms-scripts.ts';
import { FOLDER_SCRIPT, TARGET_SCRIPT } from './path-scripts.ts';

const ICONS = { info: 'Information', warning: 'Warning', error: 'Error', question: 'Question' };

export function formsDialogs(run: RunProgram = runProgram): DialogBackend {
  // Notepad may hand over to another process, which reads the file later. So the next start removes it.
  const messageFolder = join(tmpdir(), 'kestrune-message');
  try {
    removeTreeSync(messageFolder);
  } catch {
    // Still open, or another user's: the start doesn't need it.
  }

  // Rejects unless PowerShell exits with 0, so a failure is never taken for a cancelled dialog,
  // which resolves to an empty array.
  async function ask<Answer>(
    script: string,
    given: object,
    signal: AbortSignal,
    text = '',
  ): Promise<readonly Answer[]> {
    const environment = { KESTRUNE_DIALOG: JSON.stringify(given) };
    const input = Buffer.from(text).toString('base64'); // The environment holds no more than 32 KB.
    const { code, output, complaint } = await runPowerShell(run, script, { environment, signal, input });
    if (code !== 0) {
      const cause = new Error(complaint.trim() || `PowerShell: ${code}`);
      throw new QelError('DIALOG_UNAVAILABLE', 'Windows could not show a dialog.', { cause });
    }
    return JSON.parse(Buffer.from(output, 'base64').toString());
  }

  /** Where PowerShell is blocked, a fatal error must still reach the user. */
  async function showInNotepad(text: string): Promise<void> {
    mkdirSync(messageFolder, { recursive: true });
    const file = join(messageFolder, 'Kestrune.txt');
    // The byte order mark tells Notepad that the file is UTF-8.
    writeFileSync(file, `\ufeff${text}`);
    await run(getWindowsSystemBinary('notepad'), [file], { isWindowed: true });
  }

  return {
    async pressButton({ type, title, message, detail, buttons, defaultId, cancelId }, signal) {
      const text = detail ? `${message}\n\n${detail}` : message;
      const given = { icon: ICONS[type], title, text, buttons, defaultId, cancelId };
      try {
        return (await ask<number>(MESSAGE_SCRIPT, given, signal))[0];
      } catch (error) {
        // Notepad can't return a choice, so a question with several buttons fails. After an abort
        // the error goes on too, or a withdrawn message would still open.
        if (signal.aborted || buttons.length > 1) throw error;
        await showInNotepad(`${title}\r\n\r\n${text.replaceAll('\n', '\r\n')}\r\n`);
        return cancelId;
      }
    },
    // A Windows text box breaks lines only at CRLF. The optional `\r` in the pattern keeps an
    // existing CRLF from being doubled.
    showText: ({ title, text }, signal) =>
      ask(TEXT_SCRIPT, { title }, signal, text.replace(/\r?\n/g, '\r\n')),
    choosePaths: (dialog, signal) =>
      ask(
        dialog.choose === 'folder' ? FOLDER_SCRIPT : FILES_SCRIPT,
        { choose: dialog.choose, ...describe(dialog) },
        signal,
      ),
    async chooseTarget(dialog, signal) {
      const extension = dialog.filters?.[0]?.extensions[0];
      // The default extension is the first one of the first filter: `jpg` for `['jpg', 'png']`. A
      // `*` is no extension to append, so it becomes empty.
      const given = { choose: 'target', ...describe(dialog), extension: extension === '*' ? '' : extension };
      return (await ask<string>(TARGET_SCRIPT, given, signal))[0];
    },
  };
}

const describe = ({ title = '', defaultPath = '', filters = [] }: SaveDialog) => ({
  title,
  defaultPath,
  filter: filters.map(filterText).join('|'),
});

/**
 * The bar separates names from patterns in the joined filter, so a bar within a name becomes a
 * space. Pictures with `jpg` and `png` give `Pictures|*.jpg;*.png`.
 */
const filterText = ({ name, extensions }: FileFilter): string =>
  `${name.replaceAll('|', ' ')}|${extensions.map((extension) => `*.${extension}`).join(';')}`;
