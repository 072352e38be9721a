import type { MutationResult } from '../mutation-result.ts';
import type { CaseUsageGroup } from '../settings/case-usage.ts';
import type { ResolvedSettings } from '../settings/resolved-settings.ts';
import type { InstallerDownload, InstallerLaunch, UpdateStatusAnswer } from '../settings/update-status.ts';
import type { UserPreferences } from '../settings/user-preferences.ts';
import { answers, asGiven, channel, nothing } from './define.ts';
import type { Refusal } from './outcome.ts';

export interface SettingChange extends MutationResult {
  readonly ok: true;
  readonly key: string;
  /** The value as stored, after normalisation. */
  readonly value: unknown;
  readonly userScoped?: true;
}

const answersChange = answers<SettingChange | Refusal>();

const keyed = (key: string, value: unknown) => ({ key, value });

export const settingsChannels = {
  settingsGet: channel('settings:get', 'viewer', nothing, answers<Readonly<Record<string, unknown>>>()),
  settingsGetResolved: channel('settings:getResolved', 'viewer', nothing, answers<ResolvedSettings>()),
  settingsCaseUsage: channel('settings:caseUsage', 'viewer', nothing, answers<readonly CaseUsageGroup[]>()),
  settingsSet: channel('settings:set', 'admin', keyed, answersChange),
  settingsUserPrefsGet: channel(
    'settings:userPrefsGet',
    'viewer',
    nothing,
    answers<{ readonly [Key in keyof UserPreferences]?: unknown }>(),
  ),
  settingsUserPrefsSet: channel('settings:userPrefsSet', 'viewer', keyed, answersChange),

  brandingGet: channel('branding:get', 'admin', nothing),
  brandingUpload: channel('branding:upload', 'admin', asGiven<{ readonly filePath: string }>),
  brandingRemove: channel('branding:remove', 'admin', nothing),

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

  legalOpenDocument: channel('legal:openDocument', 'viewer', (docId: string) => ({ docId })),
} as const;
