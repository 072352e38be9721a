import type { Role } from '../../shared/channels/define.ts';
import { getPasswordWriteError } from '../../shared/password-rules.ts';
import { readRole } from '../../shared/session.ts';
import { readText } from '../../shared/values/read.ts';
import { refusal } from './refusal.ts';

/** Readers for account fields from the page. Each returns the value to store, or throws a refusal. */

export const normalizeUsername = (given: unknown): string => readText(given).toLowerCase();

const MAX_NAME_LENGTH = 1000;

/** Throws for a name that the audit log would show as another one's. */
function refuseMisleadingName(name: string, what: string): void {
  if (name.toLowerCase() === 'system') throw refusal(`${what} "System" is reserved for QEL itself.`);
  if (/[\p{C}\p{Default_Ignorable_Code_Point}\p{Zl}\p{Zp}]/u.test(name)) {
    throw refusal(`${what} must not contain invisible characters.`);
  }
}

/** A name typed before sign-in. It is cut short because it goes into the permanent audit log. */
export const readTypedName = (given: unknown): string => readText(given).slice(0, MAX_NAME_LENGTH);

export function readUsername(given: unknown): string {
  const username = normalizeUsername(given);
  if (username.length < 3) throw refusal('Username must be at least 3 characters.');
  if (username.length > MAX_NAME_LENGTH) {
    throw refusal(`Username must be at most ${MAX_NAME_LENGTH} characters.`);
  }
  refuseMisleadingName(username, 'Username');
  return username;
}

export function readDisplayName(given: unknown): string {
  const displayName = readText(given);
  if (!displayName) throw refusal('Display name is required.');
  if (displayName.length > MAX_NAME_LENGTH) {
    throw refusal(`Display name must be at most ${MAX_NAME_LENGTH} characters.`);
  }
  refuseMisleadingName(displayName, 'Display name');
  return displayName;
}

export function readAccountRole(given: unknown): Role {
  const named = readText(given).toLowerCase();
  const role = readRole(named);
  if (!role) throw refusal(`Invalid role: ${named}`);
  return role;
}

/** A password exactly as typed: blanks belong to it. */
export const readPassword = (given: unknown): string => (typeof given === 'string' ? given : '');

export function readNewPassword(given: unknown): string {
  const password = readPassword(given);
  const error = getPasswordWriteError(password);
  if (error) throw refusal(error);
  return password;
}
