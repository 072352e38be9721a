import { el } from '../page/elements.ts';
import { showError } from './auth-view.ts';

export const typedIn = (id: string): string => el<HTMLInputElement>(id).value;

/** Clears passwords and codes from fields that are no longer shown. */
export function emptyFields(...ids: readonly string[]): void {
  for (const id of ids) {
    const field = el<HTMLInputElement>(id);
    field.value = '';
    field.dispatchEvent(new Event('input', { bubbles: true })); // Updates the strength meter.
  }
}

/** For a lock: nobody shall go on with what another has typed. */
export function emptySecrets(): void {
  const fields = el('auth-overlay').querySelectorAll('[type="password"], #auth-rec-code');
  emptyFields(...[...fields].map(({ id }) => id));
}

/** Returns the new password, or shows what is wrong with it and returns undefined. */
export function readNewPassword(fieldId: string, confirmationId: string): string | undefined {
  const password = typedIn(fieldId);
  if (password.length < 8) showError('Password must be at least 8 characters.', fieldId);
  else if (typedIn(confirmationId) !== password) showError('Passwords do not match.', confirmationId);
  else return password;
  return undefined;
}
