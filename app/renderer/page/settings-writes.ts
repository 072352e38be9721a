/*
 * Decides for each settings write whether it goes to the user's own preferences, to the shared
 * settings, or nowhere. The key is trimmed first, and every later step uses the trimmed one.
 */
import type { QelApi } from '../../src/shared/channels/bridge.ts';
import { USER_PREF_ALLOWED_KEYS } from '../../src/shared/settings/user-preferences.ts';
import { currentRole } from './session.ts';
import type { showToast } from './toasts.ts';

const ADMIN_MANAGED_SETTING_KEYS: ReadonlySet<string> = new Set([
  'case_numbering',
  'case_types',
  'file_naming',
  'locations',
  'doc_types',
  'priority_tags',
  'classifications',
  'storage',
  'export_folder_rules',
  'chain_events',
  'notif_rules',
  'investigators',
  'teams',
  'user_investigator_links',
  'users',
  'retention',
]);

export const ADMIN_REQUIRED_MESSAGE = 'Only administrators can change workstation settings.';

const ADMIN_REQUIRED = {
  ok: false,
  error: ADMIN_REQUIRED_MESSAGE,
  code: 'ADMIN_REQUIRED',
} as const;

/** Wraps the bridge so that a setting is written to the user's preferences or to the shared settings, by its key. */
export function withSettingsWrites(api: QelApi, tell: typeof showToast): QelApi {
  return {
    ...api,
    async settingsSet(givenKey, value) {
      const key = givenKey.trim();
      // Own preferences are matched first, so a key found in both lists would need no admin.
      if (USER_PREF_ALLOWED_KEYS.some((one) => one === key)) return api.settingsUserPrefsSet(key, value);
      // The role is read at each call, and it is undefined until the sign-in screens are done,
      // which refuses these keys too.
      if (ADMIN_MANAGED_SETTING_KEYS.has(key) && currentRole() !== 'admin') {
        tell(ADMIN_REQUIRED.error, 'warning');
        return ADMIN_REQUIRED;
      }
      return api.settingsSet(key, value);
    },
  };
}
