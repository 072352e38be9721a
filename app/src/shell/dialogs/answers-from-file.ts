import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { QelError } from '../../shared/errors.ts';
import type { MessageBox, OpenDialog, SaveDialog } from '../shell.ts';
import type { DialogWay } from './dialog-way.ts';

/** What a test can read in `<answers file>.shown`, one line for each dialog. */
export interface ShownDialog {
  readonly kind: 'message' | 'open' | 'save';
  readonly dialog: MessageBox | OpenDialog | SaveDialog;
  /** Missing where none was left, and for a message that leaves no choice. */
  readonly answer?: unknown;
}

/**
 * Takes the answers from a JSON list in a file, in order; null closes a dialog. Tests write the list and may make
 * it longer at any time. Only the application writes the record of shown dialogs, which tells how many answers
 * are used up, so neither disturbs the other, and an application that starts again goes on where it was.
 */
export function answersFromFile(file: string): DialogWay {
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
