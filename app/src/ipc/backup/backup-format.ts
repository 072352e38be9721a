import { APP_VERSION } from '../../shared/app-meta.ts';
import { readText } from '../../shared/values/read.ts';
import { compareReleaseVersions, parseReleaseVersion } from '../../updates/update-version.ts';
import type { BackupDescription } from './restore/restore-file-jobs.ts';

/** The archive's format. A reader asks of an archive what every version up to its own has added. */
export const FORMAT_VERSION = 7;

/** Returns the version that an archive needs if a newer one than this has made it, otherwise null. */
export function newerVersionOf({
  formatVersion,
  meta,
}: Pick<BackupDescription, 'formatVersion' | 'meta'>): string | null {
  const version = readText(meta.appVersion);
  const isNewer = parseReleaseVersion(version) && compareReleaseVersions(version, APP_VERSION) > 0;
  if (isNewer) return version;
  return formatVersion > FORMAT_VERSION ? `with backup format ${formatVersion}` : null;
}
