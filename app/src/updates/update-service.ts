/**
 * An update takes three steps, and each needs the one before it:
 *
 * 1. Check: the newest release is judged by channel, version and address. The result becomes the last check.
 * 2. Download: the last check's installer is fetched and verified. It becomes the held record.
 * 3. Launch: the record's file is verified again and opened, and the application quits.
 *
 * Each step waits, and meanwhile the last check may be replaced or invalidated, so each looks again before it
 * commits. The state lives in memory only; the update handlers save it to the settings.
 */
import { resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { APP_VERSION } from '../shared/app-meta.ts';
import {
  type DownloadedInstallerRecord,
  type InstallerDownload,
  type InstallerLaunch,
  idleCheck,
  type UpdateChannel,
  type UpdateCheckResult,
} from '../shared/settings/update-status.ts';
import { isoNow } from '../shared/values/time.ts';
import { removeFileIfExists } from '../utils/files/index.ts';
import { logFor } from '../utils/rolling-log.ts';
import { normalizeRequiredChecksum } from './checksum.ts';
import { APPROVED_DOWNLOAD_DOMAIN, RELEASES_URL } from './distribution.ts';
import { downloadToFile, nameInstallerFile } from './installer-download.ts';
import {
  isDownloadedInstallerAuthorized,
  isSafeUpdateFilePath,
  releaseMatchesDownloadedInstaller,
} from './installer-record.ts';
import { updateRefused } from './refusal.ts';
import { createReleaseService } from './release-service.ts';
import { type CheckNeeds, type CompletedCheck, failedCheck, runUpdateCheck } from './update-check.ts';
import {
  type ExpectedInstaller,
  type InstallerIntegrity,
  verifyDownloadedInstallerIntegrity,
} from './update-integrity.ts';

const log = logFor('updates');

const QUIT_DELAY_MS = 250;
const NOT_PERMITTED_ANYMORE = 'This update is not permitted anymore. Check for updates again.';
const SYSTEM_NAMES: Partial<Record<NodeJS.Platform, string>> = { win32: 'windows', darwin: 'macos' };

export interface UpdateService {
  readonly currentVersion: string;
  /** For example `windows-x64`. */
  readonly platform: string;
  /** Forgets the last check and the record, voids a running check and stops running downloads. */
  invalidate(reason: string): void;
  /** Stops running downloads and waits until their partial files are gone. */
  stop(): Promise<unknown>;
  getLastCheck(): UpdateCheckResult | null;
  getLastDownloadedInstaller(): DownloadedInstallerRecord | null;
  /** Holds the record that the settings have kept, or none. */
  restoreDownloadedInstaller(stored: DownloadedInstallerRecord | null): void;
  /** A call during a running check shares that check's result. Never rejects. */
  checkForUpdates(channel: UpdateChannel): Promise<UpdateCheckResult>;
  downloadInstaller(): Promise<InstallerDownload>;
  /**
   * Launches the held record's file; `filePath` serves only to refuse another one. `assertAllowed` runs right before
   * the launch.
   */
  launchInstaller(filePath: string, assertAllowed: () => unknown): Promise<InstallerLaunch>;
}

export interface UpdateServiceNeeds extends CheckNeeds {
  readonly currentVersion: string;
  verifyInstallerIntegrity(expected: ExpectedInstaller): Promise<InstallerIntegrity>;
  openPath(path: string): Promise<void>;
  quit(): void;
}

/** The service with this build's version, addresses and publisher. */
export const createApplicationUpdateService = (
  host: Pick<UpdateServiceNeeds, 'openPath' | 'quit'>,
): UpdateService =>
  createUpdateService({
    ...host,
    currentVersion: APP_VERSION || '0.0.0',
    system: process,
    releases: createReleaseService(RELEASES_URL),
    approvedDomain: APPROVED_DOWNLOAD_DOMAIN,
    verifyInstallerIntegrity: verifyDownloadedInstallerIntegrity,
  });

export function createUpdateService(needs: UpdateServiceNeeds): UpdateService {
  const { currentVersion, system, approvedDomain } = needs;
  const platform = `${SYSTEM_NAMES[system.platform] ?? system.platform}-${system.arch}`;
  const downloads = new Set<Promise<void>>();
  let lastCheck: CompletedCheck | null = null;
  let held: DownloadedInstallerRecord | null = null;
  let checkInFlight: Promise<UpdateCheckResult> | undefined;
  /** Aborted and replaced at each invalidation. */
  let generation = new AbortController();

  const getLastCheck = () => lastCheck?.result ?? null;
  const isOffered = (record: DownloadedInstallerRecord) =>
    isDownloadedInstallerAuthorized(record, getLastCheck());
  const verify = (expected: Omit<ExpectedInstaller, 'currentVersion' | 'platform'>) =>
    needs.verifyInstallerIntegrity({ ...expected, currentVersion, platform: system.platform });

  function invalidate(reason: string): void {
    generation.abort(updateRefused(NOT_PERMITTED_ANYMORE));
    generation = new AbortController();
    lastCheck = null;
    held = null;
    log.info('update_state_invalidated', { reason });
  }

  function checkForUpdates(channel: UpdateChannel): Promise<UpdateCheckResult> {
    if (checkInFlight) log.info('check_update_joined', { reason: 'check_already_in_progress' });
    checkInFlight ??= check(channel).finally(() => {
      checkInFlight = undefined;
    });
    return checkInFlight;
  }

  async function check(channel: UpdateChannel): Promise<UpdateCheckResult> {
    const { signal } = generation;
    const completed = await runUpdateCheck(needs, { currentVersion, platform, channel });
    const { result } = completed;
    if (signal.aborted) {
      const base = { ...idleCheck(currentVersion, platform, channel), checkedAt: result.checkedAt };
      return failedCheck(base, 'unavailable', 'Update check was invalidated. Check for updates again.');
    }
    lastCheck = completed;
    forgetInstallerUnlessOffered(result);
    return result;
  }

  /** A check that got no answer says nothing about the downloaded installer, so the record stays. */
  function forgetInstallerUnlessOffered(result: UpdateCheckResult): void {
    const isAnswered = result.ok || result.rawStatus !== null;
    if (!held || !isAnswered || (result.updateAllowed && releaseMatchesDownloadedInstaller(held, result)))
      return;
    if (result.updateAllowed) {
      log.info('cleared_stale_downloaded_installer', {
        previousReleaseId: held.releaseId,
        previousVersion: held.releaseVersion,
        nextReleaseId: result.release?.id,
        nextVersion: result.latestVersion,
      });
    }
    held = null;
  }

  async function downloadInstaller(): Promise<InstallerDownload> {
    if (!lastCheck?.offer) {
      held = null;
      throw updateRefused(
        'This update is not permitted by the current update check. Check for updates again.',
      );
    }
    const { url, name, size: expectedSize, checksum: rawChecksum } = lastCheck.offer;
    const { latestVersion: releaseVersion, release } = lastCheck.result;
    if (!name) throw updateRefused('No update download is ready yet. Check for updates first.');
    normalizeRequiredChecksum(rawChecksum); // Refuses before the download what could never be verified.

    const { fileName, filePath } = nameInstallerFile(name);
    const download = downloadToFile(
      { url, expectedSize, approvedDomain, signal: generation.signal },
      filePath,
    );
    downloads.add(download);
    await download.finally(() => downloads.delete(download));
    try {
      const integrity = await verify({
        filePath,
        rawChecksum,
        expectedSize,
        expectedVersion: releaseVersion,
      });
      const record: DownloadedInstallerRecord = {
        ...integrity,
        filePath,
        fileName,
        downloadedAt: isoNow(),
        releaseVersion,
        releaseId: release?.id ?? null,
        updateAllowed: true,
      };
      if (!isOffered(record)) throw updateRefused(NOT_PERMITTED_ANYMORE);
      if (held && isSafeUpdateFilePath(held.filePath)) removeFileIfExists(held.filePath);
      held = record;
      log.info('update_installer_verified', { releaseVersion, ...integrity });
      return { ...record, ok: true };
    } catch (error) {
      removeFileIfExists(filePath);
      throw error;
    }
  }

  async function launchInstaller(requested: string, assertAllowed: () => unknown): Promise<InstallerLaunch> {
    const record = held;
    /** A newer download's record stays. */
    function forget(): void {
      if (held === record) held = null;
    }
    function forgetAndRefuse(message: string): never {
      forget();
      throw updateRefused(message);
    }

    if (!record?.updateAllowed) forgetAndRefuse('No permitted downloaded installer is available.');
    if (!isOffered(record)) forgetAndRefuse(NOT_PERMITTED_ANYMORE);
    const { filePath } = record;
    if (requested && resolve(requested) !== resolve(filePath)) {
      throw updateRefused(
        'Installer launch was rejected because the file did not match the downloaded update.',
      );
    }
    if (!isSafeUpdateFilePath(filePath)) {
      forgetAndRefuse('Downloaded installer path is not valid anymore. Download the update again.');
    }
    try {
      await verifyAgain(record);
    } catch (error) {
      removeFileIfExists(filePath);
      forget();
      throw error;
    }
    if (held !== record || !isOffered(record)) forgetAndRefuse(NOT_PERMITTED_ANYMORE);
    assertAllowed();

    await needs.openPath(filePath);
    held = null;
    setTimeout(needs.quit, QUIT_DELAY_MS); // The page gets its answer first.
    return { ok: true, launched: true, filePath };
  }

  async function verifyAgain(record: DownloadedInstallerRecord): Promise<void> {
    const { filePath, checksum, size, releaseVersion, signerThumbprint } = record;
    const now = await verify({
      filePath,
      rawChecksum: checksum,
      expectedSize: size,
      expectedVersion: releaseVersion,
    });
    if (signerThumbprint && signerThumbprint !== now.signerThumbprint) {
      throw updateRefused('Downloaded installer publisher changed after verification.');
    }
  }

  return Object.freeze({
    currentVersion,
    platform,
    invalidate,
    stop() {
      invalidate('quit');
      return Promise.allSettled(downloads);
    },
    getLastCheck,
    getLastDownloadedInstaller: () => held,
    restoreDownloadedInstaller(stored: DownloadedInstallerRecord | null) {
      // An equal record keeps its identity, which a running launch compares.
      if (!isDeepStrictEqual(stored, held)) held = stored;
    },
    checkForUpdates,
    downloadInstaller,
    launchInstaller,
  });
}
