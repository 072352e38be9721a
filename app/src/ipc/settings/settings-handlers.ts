/*
 * Attaches the `settings:` channels. Reads go to the settings resolver or the case database, and
 * writes are checked before a row is stored. A personal preference lands in a row keyed by user
 * and preference name, while a shared setting is prepared according to its key and may change a
 * second, dependent row. Both write paths log the mutation result they return. Bad input comes
 * back as a refusal value instead of an exception.
 */
import type { StoredSetting } from '../../db/settings/shared-settings.ts';
import type { Outcome, Refusal } from '../../shared/channels/outcome.ts';
import { type SettingChange, settingsChannels } from '../../shared/channels/settings.ts';
import { entityRef, mutationResult } from '../../shared/mutation-result.ts';
import { REFRESH_HINTS } from '../../shared/refresh-hints.ts';
import { normalizeUpdateSettings } from '../../shared/settings/update-settings.ts';
import { buildUserPrefStorageKey, normalizeUserPrefValue } from '../../shared/settings/user-preferences.ts';
import { readList, readRecord, readText } from '../../shared/values/read.ts';
import { normalizeDownloadedInstallerMeta } from '../../updates/installer-record.ts';
import type { UpdateService } from '../../updates/update-service.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { prepareEvidenceRoot } from './evidence-root.ts';

type Needs = Pick<IpcHandlerContext, 'attach' | 'caseDb' | 'settings' | 'results'>;

/** Shared settings, which only an administrator changes, and each user's own preferences. */
export function registerSettingsHandlers(
  { attach, caseDb, settings, results }: Needs,
  updates: Pick<UpdateService, 'invalidate'>,
): void {
  attach(settingsChannels, {
    'settings:get': (_payload, call) => settings.getMergedSettingsForUsername(usernameOf(call)),
    'settings:getResolved': () => settings.getResolvedSettingsSnapshot(),
    'settings:caseUsage': () => caseDb.ensureDb().getCaseUsageCounts(),
    'settings:codesInUse': () => caseDb.ensureDb().getCodesInUse(),
    'settings:userPrefsGet': (_payload, call) => {
      // Picked by name, so other fields of the merged settings stay out of the answer.
      const { theme, current_user, compact_cases } = settings.getMergedSettingsForUsername(usernameOf(call));
      return { theme, current_user, compact_cases };
    },
    'settings:userPrefsSet': ({ key, value }, call) => setPreference(readText(key), value, call),
    'settings:set': ({ key, value }, call) => setSharedSetting(readText(key), value, call),
  });

  // The normaliser separates two failures: `undefined` means the key is not a preference that can
  // be set here, `null` means the key is known but the value is not acceptable.
  function setPreference(key: string, given: unknown, call: Call): SettingChange | Refusal {
    const username = usernameOf(call);
    const value = normalizeUserPrefValue(key, given);
    if (!username) return refuse('Authenticated user context is required for personal preferences.');
    if (value === undefined) return refuse('That personal preference cannot be changed here.');
    if (value === null) return refuse('Invalid personal preference value.');

    // The row key includes the user name, which is why a session without one is refused above.
    const rowKey = buildUserPrefStorageKey(username, key);
    caseDb.ensureDb().setSetting(rowKey, value);
    const result = mutationResult({
      updated: [entityRef('setting', rowKey, { userScoped: true, prefKey: key, username })],
      refreshHints: REFRESH_HINTS.settings,
      key,
      value,
      userScoped: true as const,
    });
    // The throttle key holds user and preference, so a change by one user does not share an entry
    // with the same change by another.
    results.logSettingsMutationResult(key, result, {
      actor: call.actor,
      value,
      meta: { userScoped: true, username },
      throttleKey: `settings-user-pref-${username}-${key}`,
    });
    return { ...result, ok: true };
  }

  function setSharedSetting(key: string, given: unknown, { actor }: Call): SettingChange | Refusal {
    // Only `undefined` counts as a missing value; `null`, `false` and 0 go on to be prepared and
    // stored.
    if (!key || given === undefined) return refuse('A setting needs a name and a value.');
    const db = caseDb.ensureDb();
    const prepared = prepareValue(key, given);
    if (!prepared.ok) return prepared;

    // This comes after the refusal, so a rejected value disturbs nothing, and before the store, so
    // a check still running under the old preferences cannot save its result over the new ones.
    if (key === 'updates') updates.invalidate('settings_changed');
    const stored = db.storeSharedSetting(key, prepared.value);
    // One write can touch two rows. Both are reported as updated, so that a view showing the
    // dependent row learns of the change too.
    const written = stored.dependentKey ? [key, stored.dependentKey] : [key];
    const result = mutationResult({
      updated: written.map((one) => entityRef('setting', one)),
      refreshHints: key === 'storage' ? REFRESH_HINTS.storageSettings : REFRESH_HINTS.settings,
      key,
      value: stored.value,
    });
    results.logSettingsMutationResult(key, result, { actor, ...describeForLog(key, stored) });
    return { ...result, ok: true };
  }

  /** Applies the rules that need more than the database. */
  function prepareValue(key: string, value: unknown): Outcome<{ readonly value: unknown }> {
    // The one key that can be refused at this point; the others pass through.
    if (key === 'storage') return prepareEvidenceRoot(settings.getConfiguredEvidenceRootInfo(value));
    if (key === 'updates') return { ok: true, value: withoutLastCheck(value) };
    return { ok: true, value };
  }
}

const usernameOf = ({ session }: Call): string => readText(session?.username);
const refuse = (error: string): Refusal => ({ ok: false, error });

/** The result of the last update check may belong to another channel, so it is dropped. */
function withoutLastCheck(value: unknown): unknown {
  // Only these three fields are taken from the sender, so a result state or message sent along
  // with them is lost. The installer record must also survive its own normaliser.
  const { autoCheck, channel, lastDownloadedInstaller } = readRecord(value);
  return normalizeUpdateSettings(
    { autoCheck, channel, lastDownloadedInstaller },
    normalizeDownloadedInstallerMeta,
  );
}

/**
 * Teams and investigator links are logged as counts instead of contents: three teams without a
 * dependent change give `{ teams: 3, clearedAssociations: false }`. A dependent key is the sign
 * that the database adjusted a second row.
 */
function describeForLog(key: string, { value, dependentKey }: StoredSetting) {
  switch (key) {
    case 'teams':
      return { value: { teams: readList(value).length, clearedAssociations: Boolean(dependentKey) } };
    case 'user_investigator_links':
      return { value: { linkedUsers: Object.keys(readRecord(value)).length } };
    case 'investigators':
      return { value, meta: { currentUserFallbackApplied: Boolean(dependentKey) } };
    default:
      return { value };
  }
}
