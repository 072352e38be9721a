import type { UpdateSettings } from './update-settings.ts';

export type UpdateChannel = UpdateSettings<unknown>['channel'];

export interface ReleaseSummary {
  readonly id: string | null;
  readonly name: string | null;
  readonly version: string | null;
  readonly notes: string;
  readonly publishedAt: string | null;
  readonly channel: string | null;
}

/** A file of a release, without its address: download addresses never leave the host. */
export interface ReleaseFileSummary {
  readonly id: string | null;
  readonly name: string | null;
  /** In bytes; 0 when the release gives none. */
  readonly size: number;
  readonly checksum: string | null;
  readonly secured: boolean;
  readonly extension: string | null;
  readonly releaseId: string | null;
}

/** One update check. A failed check is a result too. */
export interface UpdateCheckResult {
  readonly ok: boolean;
  /** `idle`: no check yet for this version, platform and channel. */
  readonly state: 'idle' | 'up_to_date' | 'update_available' | 'unavailable' | 'error';
  readonly currentVersion: string;
  readonly latestVersion: string | null;
  readonly channel: UpdateChannel;
  readonly platform: string;
  readonly checkedAt: string | null;
  readonly updateAvailable: boolean;
  readonly updateAllowed: boolean;
  /** False for a result saved by an earlier run: check again before downloading. */
  readonly downloadReady: boolean;
  readonly release: ReleaseSummary | null;
  readonly installerFile: ReleaseFileSummary | null;
  readonly downloadUrl: null;
  readonly message: string;
  readonly startCode: number | null;
  readonly startCodeName: string | null;
  readonly rawStatus: number | null;
  readonly rawStatusName: string | null;
  readonly checkedVersion: string | null;
  readonly checkedPlatform: string | null;
  readonly checkedChannel: string | null;
}

/** An installer that was downloaded and verified. It is verified again before it is launched. */
export interface DownloadedInstallerRecord {
  readonly filePath: string;
  readonly fileName: string;
  readonly downloadedAt: string | null;
  readonly size: number;
  readonly releaseVersion: string | null;
  readonly releaseId: string | null;
  readonly checksumAlgorithm: 'sha256' | 'sha512' | null;
  readonly checksum: string | null;
  readonly signerThumbprint: string | null;
  readonly signerSubject: string | null;
  readonly signingPolicyVersion: number | null;
  readonly productVersion: string | null;
  readonly updateAllowed: boolean;
}

export interface UpdateStatusAnswer {
  readonly ok: true;
  readonly settings: UpdateSettings<DownloadedInstallerRecord>;
  readonly currentVersion: string;
  readonly platform: string;
  readonly check: UpdateCheckResult;
  readonly lastDownloaded: DownloadedInstallerRecord | null;
  readonly canEditPreferences: boolean;
  readonly canInstallUpdate: boolean;
}

export interface InstallerDownload extends DownloadedInstallerRecord {
  readonly ok: true;
}

export interface InstallerLaunch {
  readonly ok: true;
  readonly launched: true;
  readonly filePath: string;
}

export const INVITATION_TO_CHECK = 'Check now to see whether a new release is available.';
export const CHECK_FAILED = 'Unable to check for updates right now.';

export const versionIsAvailable = (version: string | null): string =>
  `Version ${version ?? 'new'} is available.`;

/** The result before anything is known; every other result is built on it. */
export const idleCheck = (
  currentVersion: string,
  platform: string,
  channel: UpdateChannel,
): UpdateCheckResult => ({
  ok: true,
  state: 'idle',
  currentVersion,
  latestVersion: null,
  channel,
  platform,
  checkedAt: null,
  updateAvailable: false,
  updateAllowed: false,
  downloadReady: false,
  release: null,
  installerFile: null,
  downloadUrl: null,
  message: INVITATION_TO_CHECK,
  startCode: null,
  startCodeName: null,
  rawStatus: null,
  rawStatusName: null,
  checkedVersion: null,
  checkedPlatform: null,
  checkedChannel: null,
});
