/*
 * Answers in place of real windows by writing plain messages to stderr and rejecting whatever
 * needs a decision.
 */
import { QelError } from '../../shared/errors.ts';
import type { DialogBackend } from './dialog-backend.ts';

const refuse = (title: string | undefined) => {
  const name = title ? `The dialog "${title}"` : 'A dialog';
  return new QelError(
    'DIALOG_UNANSWERED',
    `${name} can't be shown, since the application runs without a screen.`,
  );
};

/** Without a screen: messages go to stderr, and a dialog that needs an answer throws. */
export const headlessDialogs: DialogBackend = {
  async pressButton({ title, message, detail, buttons }) {
    // Choosing a button here would decide for the user, so only a message with at most one button
    // passes.
    if (buttons.length > 1) throw refuse(title);
    process.stderr.write(`${[title, message, detail].filter(Boolean).join('\n')}\n`);
    // The index of the only button, as if it had been pressed.
    return 0;
  },
  async showText({ title, text }) {
    process.stderr.write(`${title}\n${text}\n`);
  },
  async choosePaths({ title }) {
    throw refuse(title);
  },
  async chooseTarget({ title }) {
    throw refuse(title);
  },
};
