/*
 * Builds the passphrase dialog for both uses, a new passphrase and the current one, and checks the
 * input before handing it on. On confirmation refusalOf looks at the fields; a refusal becomes a
 * notice, and otherwise the caller's `onSubmit` runs and is awaited. Whether the fields are still
 * in the document afterwards tells if the matter is settled or the user gets another try.
 */
import { countOf } from '../../../src/shared/text.ts';
import { confirmOnEnter } from '../../page/dialogs.ts';
import { make } from '../../page/elements.ts';
import { type DbModal, showDbModal } from '../../page/shared-dialog.ts';
import { showToast } from '../../page/toasts.ts';
import { DEVICE_UNLOCK_UNAVAILABLE } from './encryption-texts.ts';

const MIN_LENGTH = 8;

export interface PassphrasePrompt extends Pick<DbModal, 'title' | 'tone' | 'confirmLabel' | 'onHidden'> {
  readonly body: readonly HTMLElement[];
  readonly placeholder?: string;
  /** For a new passphrase: it is typed twice, and this device may remember it if it can keep a secret. */
  readonly isNew?: { readonly canRemember: boolean };
  /** Gets the passphrase as typed. It must hide the dialog; otherwise the user can correct the passphrase. */
  readonly onSubmit: (passphrase: string, options: { readonly rememberOnDevice: boolean }) => unknown;
}

/** Asks for the passphrase of a case database. */
export function showDbPassphrasePrompt(prompt: PassphrasePrompt): void {
  // What remains in `dialog` is passed to showDbModal as it is, while the names taken out here are
  // used by the prompt itself.
  const { body, isNew, placeholder = 'Enter passphrase', onSubmit, ...dialog } = prompt;
  const autocomplete = isNew ? 'new-password' : 'current-password';
  const field = passphraseField({ id: 'db-passphrase-input', placeholder, autocomplete });
  const confirmation = passphraseField({
    id: 'db-passphrase-confirm-input',
    placeholder: 'Confirm the database passphrase',
    autocomplete,
  });
  // Created for a current passphrase too, but then not put in the dialog. It stays unchecked, so
  // `rememberOnDevice` is false.
  const remember = make('input', {
    type: 'checkbox',
    id: 'db-passphrase-remember-input',
    disabled: !isNew?.canRemember,
    'aria-describedby': 'db-passphrase-remember-note',
  });

  async function submit(): Promise<void> {
    const refusal = refusalOf(field.value, isNew ? confirmation.value : null);
    if (refusal) showToast(refusal.message, 'warning', refusal.duration);
    else await onSubmit(field.value, { rememberOnDevice: remember.checked });
    // Without a refusal by the page this is the main field, which is the one to correct if the
    // host turned the passphrase down.
    const wrong = refusal?.isConfirmation ? confirmation : field;
    // The fields are gone once `onSubmit` has hidden the dialog, and there is nothing left to
    // focus.
    if (!wrong.isConnected) return;
    // What is typed next replaces the refused passphrase.
    wrong.focus();
    wrong.select();
  }

  const newFields = [
    labelled('Confirm Passphrase', confirmation),
    make(
      'div',
      {},
      make('label', { class: 'check-line' }, remember, 'Remember on this device'),
      make(
        'p',
        { class: 'field-hint', id: 'db-passphrase-remember-note' },
        isNew?.canRemember ? 'Saves an OS-protected unlock for this device only.' : DEVICE_UNLOCK_UNAVAILABLE,
      ),
    ),
  ];
  showDbModal({
    ...dialog,
    body: [...body, labelled('Database Passphrase', field), ...(isNew ? newFields : [])],
    onConfirm: submit,
  });
  // Has to follow showDbModal, since a field outside the document can't take the focus.
  field.focus();
}

interface Refusal {
  readonly message: string;
  readonly duration?: number;
  readonly isConfirmation?: boolean;
}

/** What the page itself finds wrong with a passphrase; null where none is confirmed. */
export function refusalOf(passphrase: string, confirmation: string | null): Refusal | null {
  // Trimming serves this test alone. Eight spaces are refused, but ' abcdefg' passes with its
  // leading space counted as one of 8 characters, and it is handed on untrimmed.
  if (!passphrase.trim()) return { message: 'Enter the database passphrase to continue.' };
  if (passphrase.length < MIN_LENGTH) return tooShort('database', passphrase);
  // A current passphrase has been held to the minimum length by now, but has nothing to be
  // compared with.
  if (confirmation === null) return null;
  // Tested before equality for a more exact message: 'abcdefgh' confirmed with 'abcd' is reported
  // as a confirmation of length 4, not as a mismatch.
  if (confirmation.length < MIN_LENGTH) {
    return { ...tooShort('confirmation', confirmation), isConfirmation: true };
  }
  return confirmation === passphrase
    ? null
    : { message: 'The database passphrases do not match.', isConfirmation: true };
}

const tooShort = (which: string, { length }: string): Refusal => ({
  message: `The ${which} passphrase is ${countOf(length, 'character')} long. It must be at least ${MIN_LENGTH} characters.`,
  duration: 7000,
});

function passphraseField(attributes: Readonly<Record<string, string>>): HTMLInputElement {
  const field = make('input', { type: 'password', spellcheck: 'false', ...attributes });
  confirmOnEnter(field);
  return field;
}

/**
 * The label is tied to the field by id, so a field passed in needs one.
 */
const labelled = (label: string, field: HTMLElement): HTMLElement =>
  make('div', { class: 'field' }, make('label', { for: field.id }, label), field);
