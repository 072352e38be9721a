import { join } from 'node:path';
import { readJson, writeJsonAtomically } from '../utils/files/durable-json.ts';

/** What users type here is evidence: the browser offers to keep none of it. */
const FIRST_PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  browser: { enable_spellchecking: true },
  spellcheck: { dictionaries: ['en-US'], use_spelling_service: false },
};

/**
 * Gives a new profile its preferences; the browser keeps them from its first start on. For a file that a power cut
 * has emptied it would take its own.
 */
export function prepareProfile(profileFolder: string): void {
  const preferences = join(profileFolder, 'Default', 'Preferences');
  if (!readJson(preferences)) writeJsonAtomically(preferences, FIRST_PREFERENCES);
}
