export const MIN_PASSWORD_CHARACTERS = 8;
/** bcrypt silently ignores anything longer. */
export const MAX_PASSWORD_UTF8_BYTES = 72;

/** Why a password can't be stored, or null for one that can. Blanks are a part of it. */
export function getPasswordWriteError(password: string): string | null {
  if (!fitsPasswordHash(password)) return 'Password must be 72 UTF-8 bytes or fewer.';
  if ([...password].length < MIN_PASSWORD_CHARACTERS) return 'Password must be at least 8 characters.';
  return null;
}

export const fitsPasswordHash = (text: string): boolean =>
  text.length <= MAX_PASSWORD_UTF8_BYTES && new TextEncoder().encode(text).length <= MAX_PASSWORD_UTF8_BYTES;
