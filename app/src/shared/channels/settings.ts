/*
 * Describes the calls for settings, a user's preferences, the logo, updates and legal documents.
 * Reading settings mostly asks for `viewer`, while changes that reach beyond one user ask for
 * `admin`. Both setters share a payload and an answer, so the page can handle their results alike.
 */
import type { MutationResult } from '../mutation-result.ts';
import type { BrandingState } from '../settings/branding.ts';
import type { CaseUsageGroup, CodeUse } from '../settings/case-usage.ts';
import type { ResolvedSettings } from '../settings/resolved-settings.ts';
import type { InstallerDownload, InstallerLaunch, UpdateStatusAnswer } from '../settings/update-status.ts';
import type { UserPreferences } from '../settings/user-preferences.ts';
import { answers, asGiven, channel, nothing } from './define.ts';
import type { Outcome, Refusal } from './outcome.ts';

export interface SettingChange extends MutationResult {
  /**
   * Narrowed to true, so that checking `ok` separates this from a `Refusal`.
   */
  readonly ok: true;
  readonly key: string;
  /** The value as stored, after normalisation. */
  readonly value: unknown;
  /**
   * Either true or absent, so test whether it is set and don't compare it with false.
   */
  readonly userScoped?: true;
}

/** The answer to an upload or removal of the logo; `Done` names the flag that tells whether it happened. */
export type BrandingChange<Done extends 'uploaded' | 'removed'> =
  | (BrandingState & Readonly<Record<Done, true>>)
  | (Refusal & Readonly<Record<Done, false>> & { readonly code: string | null });

/**
 * Shared by `settingsSet` and `settingsUserPrefsSet`.
 */
const answersChange = answers<SettingChange | Refusal>();

/**
 * `value` is unknown, so the compiler accepts a value of the wrong kind for a key; a mistake shows
 * up only when the call runs.
 */
const keyed = (key: string, value: unknown) => ({ key, value });

/**
 * `settingsSet` and `settingsUserPrefsSet` send the same payload, so only the channel tells whose
 * setting is meant, and with it the role: `admin` for the first, `viewer` for the second.
 * `settingsUserPrefsGet` types each preference as optional and unknown, so a reader has to check a
 * value before using it.
 */
export const settingsChannels = {
  settingsGet: channel('settings:get', 'viewer', nothing, answers<Readonly<Record<string, unknown>>>()),
  settingsGetResolved: channel('settings:getResolved', 'viewer', nothing, answers<ResolvedSettings>()),
  settingsCaseUsage: channel('settings:caseUsage', 'viewer', nothing, answers<readonly CaseUsageGroup[]>()),
  settingsCodesInUse: channel('settings:codesInUse', 'admin', nothing, answers<readonly CodeUse[]>()),
  settingsSet: channel('settings:set', 'admin', keyed, answersChange),
  settingsUserPrefsGet: channel(
    'settings:userPrefsGet',
    'viewer',
    nothing,
    answers<{ readonly [Key in keyof UserPreferences]?: unknown }>(),
  ),
  settingsUserPrefsSet: channel('settings:userPrefsSet', 'viewer', keyed, answersChange),

  brandingGet: channel('branding:get', 'admin', nothing, answers<BrandingState>()),
  brandingUpload: channel(
    'branding:upload',
    'admin',
    asGiven<{ readonly filePath: string }>,
    answers<BrandingChange<'uploaded'>>(),
  ),
  brandingRemove: channel('branding:remove', 'admin', nothing, answers<BrandingChange<'removed'>>()),

  updatesGetStatus: channel('updates:getStatus', 'viewer', nothing, answers<UpdateStatusAnswer>()),
  updatesCheckNow: channel('updates:checkNow', 'viewer', nothing, answers<UpdateStatusAnswer>()),
  updatesDownloadInstaller: channel(
    'updates:downloadInstaller',
    'admin',
    nothing,
    answers<InstallerDownload>(),
  ),
  updatesLaunchInstaller: channel(
    'updates:launchInstaller',
    'admin',
    (filePath: string) => ({ filePath }),
    answers<InstallerLaunch>(),
  ),

  legalOpenDocument: channel(
    'legal:openDocument',
    'viewer',
    (docId: string) => ({ docId }),
    answers<Outcome<{ readonly filePath: string }>>(),
  ),
} as const;
