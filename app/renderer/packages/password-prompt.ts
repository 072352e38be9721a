/*
 * Asks for a package password in one dialog, for a new package or an existing one, and returns the
 * answer as a promise. `promptForPackagePassword` sets the texts for the mode and opens the
 * dialog; a submit goes through `findRefusal`, which either names the field to correct and keeps
 * the dialog open, or lets the password through. Closing and submitting settle the same promise,
 * so their order matters.
 */
import {
  MAX_EXPORT_PACKAGE_PASSWORD_LENGTH,
  MIN_EXPORT_PACKAGE_PASSWORD_LENGTH,
} from '../../src/shared/packages/export-password.ts';
import { el, icon } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { qelModalAccessibility } from '../page/modal-accessibility.ts';

const CREATE_MODE = {
  title: 'Protect Export Package',
  description:
    'QEL will create an AES-256 encrypted ZIP. The recipient needs 7-Zip or another AES-compatible archive tool; Windows File Explorer cannot extract it.',
  submit: 'Continue to Export',
  symbol: 'lock',
};
const ENTER_MODE = {
  title: 'Enter Package Password',
  description: 'Enter the password supplied with this AES-256 encrypted QEL export package.',
  submit: 'Verify Package',
  symbol: 'shield-halved',
};

type Refusal = readonly [field: HTMLInputElement, message: string];

/** The fields have no `maxlength`: it would silently cut a pasted password, and the ZIP would get another one. */
const passwordField = () => el<HTMLInputElement>('package-password');
const confirmationField = () => el<HTMLInputElement>('package-password-confirm');
const form = () => el<HTMLFormElement>('package-password-form');

export const qelPackagePasswordUi = Object.freeze({
  init(): void {
    onMarkup('data-qel-change', {
      'package-password-show': (box: HTMLInputElement) => showPasswords(box.checked),
    });
  },
});

/** Asks for a new password (`confirmPassword`), or for an existing package's. Resolves to null if dismissed. */
export function promptForPackagePassword({
  confirmPassword = false,
  errorMessage = '',
} = {}): Promise<string | null> {
  const modal = el('package-password-modal');
  qelModalAccessibility.close(modal);
  const { title, description, submit, symbol } = confirmPassword ? CREATE_MODE : ENTER_MODE;
  el('package-password-title').textContent = title;
  el('package-password-description').textContent = description;
  el('package-password-submit').replaceChildren(icon(symbol), submit);
  el('package-password-confirmation').hidden = !confirmPassword;
  el('package-password-error').textContent = errorMessage;

  return new Promise((resolve) => {
    const close = qelModalAccessibility.open(modal, {
      labelledBy: 'package-password-title',
      initialFocus: '#package-password',
      onClose() {
        // A reset empties the fields but doesn't change their `type`, so a password that was shown
        // has to be masked separately.
        form().reset();
        showPasswords(false);
        resolve(null);
      },
    });
    // Assigned as a property, so that a new prompt replaces the handler of the last one; added
    // listeners would pile up on the shared form.
    form().onsubmit = (event) => {
      event.preventDefault();
      const [field, message = ''] = findRefusal(confirmPassword) ?? [];
      el('package-password-error').textContent = message;
      if (field) return field.focus();
      // The password has to be resolved before `close` leads to `onClose`, which resets the form
      // and resolves to null. The first call settles the promise, and that null is then ignored.
      resolve(passwordField().value);
      close();
    };
  });
}

function findRefusal(isNew: boolean): Refusal | null {
  const field = passwordField();
  // Counts code points: a character stored as a surrogate pair is 1 here, where `value.length`
  // gives 2.
  const { length } = [...field.value];
  if (!length) return [field, 'Enter the package password.'];
  // An existing password need only be non-empty; the rules below are for new ones.
  if (!isNew) return null;
  if (length < MIN_EXPORT_PACKAGE_PASSWORD_LENGTH || length > MAX_EXPORT_PACKAGE_PASSWORD_LENGTH) {
    return [field, 'Use a package password containing 12-128 printable ASCII characters.'];
  }
  // Space to tilde is the printable ASCII range, so `é` or a tab is refused.
  if (/[^ -~]/.test(field.value)) {
    return [
      field,
      'Use only printable ASCII characters for compatibility with 7-Zip and other archive tools.',
    ];
  }
  const isConfirmed = confirmationField().value === field.value;
  return isConfirmed ? null : [confirmationField(), 'The package passwords do not match.'];
}

function showPasswords(isShown: boolean): void {
  for (const field of [passwordField(), confirmationField()]) field.type = isShown ? 'text' : 'password';
}
