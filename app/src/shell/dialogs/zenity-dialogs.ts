import { existsSync } from 'node:fs';
import { codeOf, QelError } from '../../shared/errors.ts';
import { type RunProgram, runProgram } from '../run-program.ts';
import type { FileFilter, SaveDialog } from '../shell.ts';
import type { DialogBackend } from './dialog-backend.ts';

/** Replaces zenity's exit code 1 for a closed dialog, which it also uses for most failures. */
const CLOSED = 10;
const ENVIRONMENT = {
  ZENITY_CANCEL: String(CLOSED),
  ZENITY_ESC: String(CLOSED),
  // Without this, non-ASCII file names are garbled where the user's locale isn't installed.
  CHARSET: 'UTF-8',
};

/** Separates chosen paths: a normalised path never contains two slashes in a row. */
const SEPARATOR = '//';

export function zenityDialogs(run: RunProgram = runProgram): DialogBackend {
  async function ask(args: readonly string[], signal: AbortSignal, input = '') {
    const options = { environment: ENVIRONMENT, signal, input };
    const { code, output, complaint } = await run('zenity', args, options).catch((error) => {
      if (codeOf(error) !== 'ENOENT') throw error;
      throw failure('Dialogs need the program zenity. Install it and try again.', error);
    });
    if (code !== 0 && code !== CLOSED) {
      throw failure('The system could not show a dialog.', new Error(complaint.trim() || `zenity: ${code}`));
    }
    return { isAccepted: code === 0, output: output.replace(/\n$/, '') };
  }

  async function choose(args: readonly string[], dialog: SaveDialog, signal: AbortSignal) {
    const answer = await ask(['--file-selection', ...args, ...fileArgs(dialog)], signal);
    return answer.isAccepted ? answer.output : undefined;
  }

  return {
    async pressButton({ type, title, message, detail, buttons, defaultId }, signal) {
      const others = buttons.filter((_, index) => index !== defaultId);
      const answer = await ask(
        [
          // Zenity's question always has two buttons.
          `--${type === 'question' ? 'info' : type}`,
          `--title=${title}`,
          '--no-markup',
          '--width=460',
          `--text=${detail ? `${message}\n\n${detail}` : message}`,
          `--ok-label=${buttons[defaultId]}`,
          ...others.map((label) => `--extra-button=${label}`),
        ],
        signal,
      );
      if (answer.isAccepted) return defaultId;
      return answer.output ? buttons.indexOf(answer.output) : undefined;
    },
    showText: ({ title, text }, signal) =>
      ask(
        ['--text-info', `--title=${title}`, '--width=640', '--height=480', '--ok-label=Close'],
        signal,
        text,
      ),
    async choosePaths(dialog, signal) {
      const kind = { file: [], files: ['--multiple', `--separator=${SEPARATOR}`], folder: ['--directory'] };
      return (await choose(kind[dialog.choose], dialog, signal))?.split(SEPARATOR);
    },
    chooseTarget: (dialog, signal) => choose(['--save', '--confirm-overwrite'], dialog, signal),
  };
}

/** Passes no `buttonLabel`: zenity refuses `--ok-label` for a file selection and shows no dialog at all. */
function fileArgs({ title, defaultPath, filters = [] }: SaveDialog): string[] {
  const args = filters.map((filter) => `--file-filter=${filterText(filter)}`);
  if (title) args.push(`--title=${title}`);
  // A trailing slash opens the folder; without one, the dialog opens its parent.
  if (defaultPath) args.push(`--filename=${defaultPath}${existsSync(`${defaultPath}/`) ? '/' : ''}`);
  return args;
}

/** Zenity's patterns are case-sensitive, so each letter is listed in both cases. */
function filterText({ name, extensions }: FileFilter): string {
  const patterns = extensions.map((extension) =>
    extension === '*'
      ? '*'
      : `*.${extension.replace(/[a-z]/gi, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)}`,
  );
  return `${name.replaceAll('|', ' ')} | ${patterns.join(' ')}`;
}

const failure = (message: string, cause: unknown) => new QelError('DIALOG_UNAVAILABLE', message, { cause });
