import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { QelError } from '../../shared/errors.ts';
import type { MessageBox, OpenDialog, SaveDialog, TextBox } from '../shell.ts';
import type { DialogBackend } from './dialog-backend.ts';

/** What a test can read in `<answers file>.shown`, one line for each dialog. */
export interface ShownDialog {
  readonly kind: 'message' | 'text' | 'open' | 'save';
  readonly dialog: MessageBox | TextBox | OpenDialog | SaveDialog;
  /** Absent if no answer was left, and for a text or a message with only one button. */
  readonly answer?: unknown;
}

/**
 * Answers dialogs from a JSON list in a file, in order; null closes a dialog. A test may extend the list at any time.
 * The application writes only the record of shown dialogs and counts the used answers there, so the two never write
 * the same file and a restarted application continues where it was.
 */
export function answersFromFile(file: string): DialogBackend {
  const record = `${file}.shown`;

  function show(shown: ShownDialog): unknown {
    appendFileSync(record, `${JSON.stringify(shown)}\n`);
    return shown.answer;
  }

  function takeAnswer(kind: ShownDialog['kind'], dialog: ShownDialog['dialog']): unknown {
    const answers: unknown[] = JSON.parse(readFileSync(file, 'utf8'));
    const answer = show({ kind, dialog, answer: answers[readShownDialogs(file).filter(isAnswered).length] });
    if (answer === undefined) throw refuse(dialog, `has no answer left in ${file}`);
    return answer;
  }

  function takePaths(kind: 'open' | 'save', dialog: OpenDialog | SaveDialog): string[] | undefined {
    const answer = takeAnswer(kind, dialog);
    if (answer === null) return undefined;
    const paths = [answer].flat();
    if (paths.every((path) => typeof path === 'string')) return paths;
    throw refuse(dialog, `can't be answered with ${JSON.stringify(answer)}, which is no path`);
  }

  return {
    async pressButton(box) {
      if (box.buttons.length === 1) {
        show({ kind: 'message', dialog: box });
        return 0;
      }
      const answer = takeAnswer('message', box);
      if (answer === null) return undefined;
      const index = typeof answer === 'number' ? answer : box.buttons.indexOf(String(answer));
      if (box.buttons[index] !== undefined) return index;
      throw refuse(box, `has no button ${JSON.stringify(answer)}, only ${box.buttons.join(', ')}`);
    },
    showText: async (box) => void show({ kind: 'text', dialog: box }),
    choosePaths: async (dialog) => takePaths('open', dialog),
    chooseTarget: async (dialog) => takePaths('save', dialog)?.[0],
  };
}

/** The dialogs that were shown so far, for an application started with this file of answers. */
export const readShownDialogs = (file: string): ShownDialog[] =>
  existsSync(`${file}.shown`)
    ? readFileSync(`${file}.shown`, 'utf8')
        .split('\n')
        .filter(Boolean)
        .map((line) => JSON.parse(line))
    : [];

const isAnswered = (shown: ShownDialog): boolean => 'answer' in shown;

const refuse = ({ title }: ShownDialog['dialog'], reason: string) =>
  new QelError('DIALOG_UNANSWERED', `The dialog "${title ?? ''}" ${reason}.`);
