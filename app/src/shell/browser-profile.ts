import { join } from 'node:path';
import { APP_PRODUCT_NAME } from '../shared/app-meta.ts';
import { codeOf, QelError } from '../shared/errors.ts';
import { readJson, writeJsonAtomically } from '../utils/files/durable-json.ts';

/** What users type here is evidence: the browser must not offer to save any of it. */
const FIRST_PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  // On Linux, a title bar drawn by the browser would carry the browser's menu.
  browser: { enable_spellchecking: true, custom_chrome_frame: false },
  spellcheck: { dictionaries: ['en-US'], use_spelling_service: false },
};

/**
 * Writes the preferences of a new profile, and of one whose file a power cut has emptied: the browser would fall back
 * to its defaults.
 */
export function prepareProfile(profileFolder: string): void {
  const preferences = join(profileFolder, 'Default', 'Preferences');
  try {
    if (!readJson(preferences)) writeJsonAtomically(preferences, FIRST_PREFERENCES);
  } catch (cause) {
    throw new QelError(
      'QEL_LOCAL_APP_DATA_UNAVAILABLE',
      `${APP_PRODUCT_NAME} cannot write to ${profileFolder}. Verify that the drive has free space and that this Windows profile has access to the folder, then start the app again.`,
      { cause, causeCode: codeOf(cause) || null },
    );
  }
}
