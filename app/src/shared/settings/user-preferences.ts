import { readText } from '../values/read.ts';

/** What each user sets for themselves. */
export interface UserPreferences {
  readonly theme: 'light' | 'dark';
  readonly current_user: string;
  readonly compact_cases: boolean;
}

export const USER_PREF_ALLOWED_KEYS = ['theme', 'current_user', 'compact_cases'] as const;

/** The settings row of one user's preference, or '' when either name is blank. */
export function buildUserPrefStorageKey(username: string, prefKey: string): string {
  const [user, key] = [username.trim(), prefKey.trim()];
  return user && key ? `user_pref::${user}::${key}` : '';
}

/** Null for a value that the preference can't have, undefined for a key that is no preference. */
export function normalizeUserPrefValue(
  prefKey: string,
  value: unknown,
): UserPreferences[keyof UserPreferences] | null | undefined {
  switch (prefKey) {
    case 'theme': {
      const theme = readText(value).toLowerCase();
      return theme === 'light' || theme === 'dark' ? theme : null;
    }
    case 'current_user':
      return readText(value);
    case 'compact_cases':
      return Boolean(value);
    default:
      return undefined;
  }
}
