import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** What users type here is evidence: the browser offers to keep none of it. */
const FIRST_PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  browser: { enable_spellchecking: true },
  spellcheck: { dictionaries: ['en-US'], use_spelling_service: false },
};

/** Gives a new profile its preferences; the browser keeps them from its first start on. */
export function prepareProfile(profileFolder: string): void {
  const folder = join(profileFolder, 'Default');
  const preferences = join(folder, 'Preferences');
  if (existsSync(preferences)) return;
  mkdirSync(folder, { recursive: true });
  writeFileSync(preferences, JSON.stringify(FIRST_PREFERENCES));
}
