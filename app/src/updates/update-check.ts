/*
 * Carries out one update check and turns whatever happens into a result to show. A base result
 * with the query's details is built first, and each later stage spreads its findings over it:
 * whether updates are set up, what the service answered, and whether the offered release and its
 * file are acceptable. Refusals are thrown as errors inside and caught here, so the caller sees
 * them as a state and a message. The installer's address leaves separately from the result.
 */
import { messageOf } from '../shared/errors.ts';
import {
  CHECK_FAILED,
  idleCheck,
  type UpdateCheckResult,
  versionIsAvailable,
} from '../shared/settings/update-status.ts';
import { isoNow } from '../shared/values/time.ts';
import { logFor } from '../utils/rolling-log.ts';
import { isApprovedDownloadUrl } from './https-get.ts';
import { isAllowedInstallerName } from './installer-record.ts';
import { updateRefused } from './refusal.ts';
import {
  RELEASE_CODES,
  type ReleaseAnswer,
  type ReleaseFile,
  type ReleaseQuery,
  type ReleaseRecord,
  type ReleaseService,
  releaseCodeName,
} from './release-service.ts';
import { assertForwardReleaseVersion, assertReleaseChannel } from './update-version.ts';

const log = logFor('updates');

/**
 * Covers the whole exchange, from connecting to the last byte of the description.
 */
const CHECK_TIMEOUT_MS = 7000;
const NOT_SET_UP =
  "Updates aren't set up in this build. Ask whoever supplies the application for new versions.";

export interface CheckNeeds {
  readonly releases: ReleaseService;
  readonly approvedDomain: string;
  readonly system: { readonly platform: NodeJS.Platform; readonly arch: string };
  readonly checkTimeoutMs?: number;
}

export interface CompletedCheck {
  /** Safe for the page. */
  readonly result: UpdateCheckResult;
  /** The offered installer with its address, which stays in the host. */
  readonly offer?: ReleaseFile;
}

/** Asks the release service once and judges its answer. Never throws: every failure is a result. */
export async function runUpdateCheck(needs: CheckNeeds, query: ReleaseQuery): Promise<CompletedCheck> {
  const { releases, approvedDomain, checkTimeoutMs = CHECK_TIMEOUT_MS } = needs;
  const { currentVersion, platform, channel } = query;
  // Without an approved domain every installer address would be refused, so the service isn't even
  // asked.
  const isSetUp = releases.isSetUp && approvedDomain !== '';
  const startCode = isSetUp ? RELEASE_CODES.STARTED : RELEASE_CODES.NOT_SET_UP;
  const base: UpdateCheckResult = {
    ...idleCheck(currentVersion, platform, channel),
    checkedAt: isoNow(),
    startCode,
    startCodeName: releaseCodeName(startCode),
    checkedVersion: currentVersion,
    checkedPlatform: platform,
    checkedChannel: channel,
  };
  if (!isSetUp) return { result: failedCheck(base, 'unavailable', NOT_SET_UP) };

  log.info('check_update_started', query);
  const signal = AbortSignal.timeout(checkTimeoutMs);
  try {
    const answer = await releases.findNewestRelease(query, signal);
    const check = judgeAnswer(needs, answer, base);
    const { state, latestVersion, rawStatus, rawStatusName, message } = check.result;
    log.info('check_update_result', { ...query, state, latestVersion, rawStatus, rawStatusName, message });
    return check;
  } catch (error) {
    const seconds = Math.round(checkTimeoutMs / 1000);
    // The signal is tested rather than the error, because a timeout can surface as different
    // errors depending on whether the request or its body was under way. With the default of 7000
    // ms the message says 7s.
    const message = signal.aborted
      ? `The update service did not respond within ${seconds}s. QEL remains available; try again when network access is stable.`
      : messageOf(error) || CHECK_FAILED;
    log.warn('check_update_failed', { ...query, message });
    return { result: failedCheck(base, signal.aborted ? 'unavailable' : 'error', message) };
  }
}

/**
 * Details already in the base, such as the release found, stay in the failed result.
 */
export const failedCheck = (
  base: UpdateCheckResult,
  state: 'unavailable' | 'error',
  message: string,
): UpdateCheckResult => ({ ...base, ok: false, state, message });

function judgeAnswer(
  needs: CheckNeeds,
  { status, release }: ReleaseAnswer,
  base: UpdateCheckResult,
): CompletedCheck {
  // Only the service's own codes have a name. An HTTP status such as 404 gets null here and ends
  // in the error at the bottom.
  const answered = { ...base, rawStatus: status, rawStatusName: releaseCodeName(status) };
  const upToDate = (message: string): CompletedCheck => ({
    result: { ...answered, state: 'up_to_date', message },
  });
  const { channel, platform } = base;
  if (status === RELEASE_CODES.UPDATE_AVAILABLE && release) return judgeOffer(needs, release, answered);
  if (status === RELEASE_CODES.NO_UPDATE)
    return upToDate(`No newer ${channel} release is published for ${platform} yet.`);
  // This is the answer when no release fits the platform and channel. A null status that comes
  // with a release is contradictory and counts as an error.
  if (status === null && !release)
    return upToDate(`No published ${channel} release is available for ${platform} yet.`);
  return { result: failedCheck(answered, 'error', `Unexpected update status (${status ?? 'unknown'}).`) };
}

/**
 * The files are split off in the parameters, so the release that goes into the result carries no
 * download addresses.
 */
function judgeOffer(
  needs: CheckNeeds,
  { files, ...release }: ReleaseRecord,
  base: UpdateCheckResult,
): CompletedCheck {
  // Set before the checks, so that a refused release is still named in the failed result.
  const named = { ...base, release, latestVersion: release.version };
  try {
    assertReleaseChannel(release, base.channel);
    // The service has compared the versions already, but its answer isn't relied on for this.
    assertForwardReleaseVersion(release.version, base.currentVersion);
    const offer = pickInstallerFile(needs, files);
    // The page gets the file's details without its address. The checksum stays among them, because
    // a downloaded installer is later matched against it.
    const { url: _url, ...installerFile } = offer;
    const offered = { updateAvailable: true, updateAllowed: true, downloadReady: true, installerFile };
    const message = versionIsAvailable(release.version);
    return { result: { ...named, ...offered, state: 'update_available', message }, offer };
  } catch (error) {
    return { result: failedCheck(named, 'error', messageOf(error)) };
  }
}

/**
 * The first suitable file decides: if it isn't secured or its host isn't approved, the release is
 * refused and later files aren't tried.
 */
function pickInstallerFile(
  { system, approvedDomain }: CheckNeeds,
  files: readonly ReleaseFile[],
): ReleaseFile {
  // Outside Windows the first file is taken whatever its name. On Windows the extension is
  // consulted only when the name is null, and it has to include the dot, as in ".exe".
  const file = files.find(
    ({ name, extension }) => system.platform !== 'win32' || isAllowedInstallerName(name ?? extension ?? ''),
  );
  if (!file) throw updateRefused('This release does not contain a Windows installer.');
  if (!file.secured)
    throw updateRefused('The release installer is not marked as secured by the release service.');
  if (!isApprovedDownloadUrl(file.url, approvedDomain)) {
    throw updateRefused(
      'The release installer is not hosted on an approved download address of the release service.',
    );
  }
  return file;
}
