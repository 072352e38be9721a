import { asGiven, channel, nothing } from './define.ts';

const keyed = (key: string, value: unknown) => ({ key, value });

export const settingsChannels = {
  settingsGet: channel('settings:get', 'viewer', nothing),
  settingsGetResolved: channel('settings:getResolved', 'viewer', nothing),
  settingsSet: channel('settings:set', 'admin', keyed),
  settingsUserPrefsGet: channel('settings:userPrefsGet', 'viewer', nothing),
  settingsUserPrefsSet: channel('settings:userPrefsSet', 'viewer', keyed),

  brandingGet: channel('branding:get', 'admin', nothing),
  brandingUpload: channel('branding:upload', 'admin', asGiven<{ readonly filePath: string }>),
  brandingRemove: channel('branding:remove', 'admin', nothing),

  updatesGetStatus: channel('updates:getStatus', 'viewer', nothing),
  updatesCheckNow: channel('updates:checkNow', 'viewer', nothing),
  updatesDownloadInstaller: channel('updates:downloadInstaller', 'admin', nothing),
  updatesLaunchInstaller: channel('updates:launchInstaller', 'admin', (filePath: string) => ({ filePath })),

  legalOpenDocument: channel('legal:openDocument', 'viewer', (docId: string) => ({ docId })),
} as const;
