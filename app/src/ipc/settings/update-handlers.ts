/*
 * Connects the update service, which holds the live check and the installer record in memory, with
 * the `updates` row that survives a restart. A request first waits for the service, which is
 * loaded once on demand, and confirms its session. Status and check read the row, hand its
 * installer record to the service and build an answer; download and launch act first and then save
 * the record the service holds. A check rebuilt from the row can be shown, but only a live one
 * vouches for an installer. The returned `invalidate` lets other handlers void a running check.
 */
import type { QelDb } from '../../db/qel-db.ts';
import { settingsChannels } from '../../shared/channels/settings.ts';
import { normalizeUpdateSettings } from '../../shared/settings/update-settings.ts';
import {
  INVITATION_TO_CHECK,
  idleCheck,
  type UpdateCheckResult,
  type UpdateStatusAnswer,
  versionIsAvailable,
} from '../../shared/settings/update-status.ts';
import { readText } from '../../shared/values/read.ts';
import {
  isDownloadedInstallerAuthorized,
  normalizeDownloadedInstallerMeta,
} from '../../updates/installer-record.ts';
import type { UpdateService } from '../../updates/update-service.ts';
import { resourceChanged } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';

const log = logFor('updates');

type Needs = Pick<IpcHandlerContext, 'attach' | 'caseDb' | 'sessionHooks' | 'beforeQuit'>;
type Saved = UpdateStatusAnswer['settings'];

/**
 * `idle` is left out on purpose of the lookup in `rebuildCheck`: a saved `idle` or an unknown text
 * finds no match and gives the idle check.
 */
const CHECK_STATES = ['up_to_date', 'update_available', 'unavailable', 'error'] as const;

/** The update channels. They save each check and the downloaded installer in the `updates` setting. */
export function registerUpdateHandlers(
  { attach, caseDb, sessionHooks, beforeQuit }: Needs,
  loadService: () => Promise<UpdateService>,
): Pick<UpdateService, 'invalidate'> {
  // Requests that arrive together share the one promise. The resolved service is kept separately,
  // so that `invalidate` and the quit hook can act at once and do nothing if it was never loaded.
  let loading: Promise<UpdateService> | undefined;
  let loaded: UpdateService | undefined;
  const invalidate = (reason: string) => loaded?.invalidate(reason);
  sessionHooks.onSignedOut(() => invalidate('logout'));
  beforeQuit(async () => loaded?.stop());

  attach(settingsChannels, {
    'updates:getStatus': async (_payload, call) => getStatus(await serviceFor(call), call),
    'updates:checkNow': async (_payload, call) => checkNow(await serviceFor(call), call),
    async 'updates:downloadInstaller'(_payload, call) {
      const service = await serviceFor(call);
      const download = await service.downloadInstaller();
      // Reached only if the download succeeded; a rejected one leaves the row as it was.
      saveInstallerRecord(service, call);
      return download;
    },
    async 'updates:launchInstaller'({ filePath }, call) {
      const service = await serviceFor(call);
      try {
        return await service.launchInstaller(readText(filePath), call.assertCurrent);
      } finally {
        // Runs after a refusal too, because a failed launch can also cost the service its record,
        // for example when the file no longer matches its checksum.
        saveInstallerRecord(service, call);
      }
    },
  });

  async function serviceFor(call: Call): Promise<UpdateService> {
    loading ??= loadService();
    loaded = await loading;
    call.assertCurrent(); // After a sign-out during the load, the request must not reopen the database.
    return loaded;
  }

  function getStatus(service: UpdateService, call: Call): UpdateStatusAnswer {
    const saved = readSaved(caseDb.ensureDb());
    const live = service.getLastCheck();
    // A live check for another channel than the saved one is passed over, and the row is consulted
    // instead.
    const check = live?.channel === saved.channel ? live : rebuildCheck(service, saved);
    const stored = saved.lastDownloadedInstaller;
    // The comparison with `live` keeps a rebuilt check from authorising an installer, even when
    // its saved state is an offer.
    const reported =
      stored && check === live && isDownloadedInstallerAuthorized(stored, check) ? stored : null;
    // Must come before the save below, which writes whatever record the service holds; here that
    // clears the rejected one from the row.
    service.restoreDownloadedInstaller(reported);
    if (stored && !reported) saveInstallerRecord(service, call);
    return statusAnswer(call, { ...saved, lastDownloadedInstaller: reported }, check, reported);
  }

  async function checkNow(service: UpdateService, call: Call): Promise<UpdateStatusAnswer> {
    const db = caseDb.ensureDb();
    const before = readSaved(db);
    // Handed over without the authorisation test of `getStatus`, since the coming check decides
    // whether the record still belongs to the published release.
    service.restoreDownloadedInstaller(before.lastDownloadedInstaller);
    const check = await service.checkForUpdates(before.channel);
    // Comparing the handle also notices a database that was closed and opened again during the
    // wait; `db` would then be stale.
    if (caseDb.getDbRef() !== db)
      throw resourceChanged('The workspace changed during the update check. Try again.');
    call.assertCurrent();

    // Read again, because the preferences may have changed during the wait and `before` would
    // overwrite them.
    const saved = readSaved(db);
    // An invalidated or replaced check is no longer the service's last one. The caller still
    // receives it, but nothing is stored and no installer is reported.
    const isAccepted = service.getLastCheck() === check && check.channel === saved.channel;
    if (!isAccepted) return statusAnswer(call, saved, check, null);
    const record = service.getLastDownloadedInstaller();
    // Order matters: `saved` contributes `autoCheck` and `channel`, then the check and the record
    // replace the rest.
    const settings = { ...saved, ...savedFormOf(check), lastDownloadedInstaller: record };
    db.setSetting('updates', settings);
    return statusAnswer(call, settings, check, record);
  }

  /** A failure is only logged: it must not hide the outcome of the download or the launch. */
  function saveInstallerRecord(service: UpdateService, call: Call): void {
    // The session check stands inside the `try`, so an expired session ends in the log as well,
    // before the database is touched.
    try {
      call.assertCurrent();
      const db = caseDb.ensureDb();
      db.setSetting('updates', {
        ...readSaved(db),
        lastDownloadedInstaller: service.getLastDownloadedInstaller(),
      });
    } catch (error) {
      log.warn('The record of the downloaded installer could not be saved.', error);
    }
  }

  return { invalidate };
}

const readSaved = (db: QelDb): Saved =>
  normalizeUpdateSettings(db.getSetting('updates'), normalizeDownloadedInstallerMeta);

function statusAnswer(
  { session }: Call,
  settings: Saved,
  check: UpdateCheckResult,
  lastDownloaded: Saved['lastDownloadedInstaller'],
): UpdateStatusAnswer {
  const isAdmin = session?.role === 'admin';
  const { currentVersion, platform } = check;
  const rights = { canEditPreferences: isAdmin, canInstallUpdate: isAdmin };
  return { ok: true, settings, currentVersion, platform, check, lastDownloaded, ...rights };
}

/**
 * The return type names the saved fields that come from a check, so a new required one fails to
 * compile until it is filled here. Of the release itself, only the publication date is kept.
 */
const savedFormOf = (
  check: UpdateCheckResult,
): Omit<Saved, 'autoCheck' | 'channel' | 'lastDownloadedInstaller'> => ({
  lastCheckedAt: check.checkedAt,
  lastResultState: check.state,
  lastResultMessage: check.message,
  latestVersion: check.latestVersion,
  latestPublishedAt: check.release?.publishedAt ?? null,
  checkedVersion: check.checkedVersion,
  checkedPlatform: check.checkedPlatform,
  checkedChannel: check.checkedChannel,
  lastStartCode: check.startCode,
  lastStartCodeName: check.startCodeName,
  lastRawStatus: check.rawStatus,
  lastRawStatusName: check.rawStatusName,
});

/** A saved result counts only for the version, platform and channel that it was made for. */
function rebuildCheck({ currentVersion, platform }: UpdateService, saved: Saved): UpdateCheckResult {
  const idle = idleCheck(currentVersion, platform, saved.channel);
  const state = CHECK_STATES.find((known) => known === saved.lastResultState);
  // A result saved by 1.0.0 does not fit once 2.0.0 runs. A row without a checked channel counts
  // as stable, so it fits the stable channel and no other.
  const fits =
    saved.checkedVersion === currentVersion &&
    saved.checkedPlatform === platform &&
    (saved.checkedChannel ?? 'stable') === saved.channel;
  if (!state || !saved.lastCheckedAt || !fits) return idle;
  const isOffer = state === 'update_available';
  // Fields not listed keep their idle values; that is why `downloadReady` stays false even for a
  // saved offer.
  return {
    ...idle,
    state,
    latestVersion: saved.latestVersion,
    checkedAt: saved.lastCheckedAt,
    updateAvailable: isOffer,
    updateAllowed: isOffer,
    message:
      saved.lastResultMessage ?? (isOffer ? versionIsAvailable(saved.latestVersion) : INVITATION_TO_CHECK),
    startCode: saved.lastStartCode,
    startCodeName: saved.lastStartCodeName,
    rawStatus: saved.lastRawStatus,
    rawStatusName: saved.lastRawStatusName,
  };
}
