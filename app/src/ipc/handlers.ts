/*
 * Builds the services of the host, joins them in one context and hands that context to each area,
 * which attaches its own channels. Construction runs from the case database and its recovery over
 * sign-in and access checks to the context, because the later parts take functions of the earlier
 * ones. Two pieces of state live in the closure: the flag that demands a restart and the list of
 * work to stop. What the process needs afterwards, to start and stop it all, is returned as a
 * small set of functions.
 */
import { join } from 'node:path';
import { channelSet } from '../shared/channels/index.ts';
import { QelError } from '../shared/errors.ts';
import { allEnded } from '../utils/flow.ts';
import { logFor } from '../utils/rolling-log.ts';
import { createAuthAudit } from './access/auth-audit.ts';
import { createAuthDb } from './access/auth-db.ts';
import { registerAuthHandlers } from './access/auth-handlers.ts';
import type { IpcAuthContext } from './access/call.ts';
import { createIpcAuth } from './access/ipc-auth.ts';
import { createAuthenticatedIpcRegistrar } from './access/ipc-handler-registration.ts';
import { createSessionHooks } from './access/session-hooks.ts';
import { registerBackupArea } from './backup/register.ts';
import { ownsFileJobRestoreRecovery } from './backup/restore-authority.ts';
import { registerCaseArea } from './cases/register.ts';
import { migrateCustodyMedia } from './custody/custody-media-migration.ts';
import { registerCustodyArea } from './custody/register.ts';
import { reconcileEvidenceJournals } from './evidence/reconcile-journals.ts';
import { registerEvidenceArea } from './evidence/register.ts';
import { registerFileHandlers } from './files/file-handlers.ts';
import { registerShellDocumentHandlers } from './files/shell-document-handlers.ts';
import { registerGraphArea } from './graph/register.ts';
import type { IpcHandlerContext } from './handler-context.ts';
import { createIpcMutationService } from './ipc-mutation-service.ts';
import { registerMapArea } from './maps/register.ts';
import { registerZipHandlers } from './outputs/zips/zip-handlers.ts';
import { createExportPlanningService } from './packages/export-planning-service.ts';
import { provePackages } from './packages/prove-packages.ts';
import { registerPackageArea } from './packages/register.ts';
import { reconcileReconRemovals } from './recon/originals-removal.ts';
import { registerReconArea } from './recon/register.ts';
import { createPdfPrinter } from './reports/pdf-printer.ts';
import { registerReportArea } from './reports/register.ts';
import { prepareSearch, registerSearchArea } from './search/register.ts';
import { registerSettingsArea } from './settings/register.ts';
import { registerStatementArea } from './statements/register.ts';
import { askAboutEvidenceRoot } from './workspace/ask-about-evidence-root.ts';
import { startBackgroundWork } from './workspace/background-work.ts';
import { createCaseDatabase } from './workspace/case-database.ts';
import { registerCoreHandlers } from './workspace/core-handlers.ts';
import { closeAndLockCaseDb } from './workspace/live-case-db.ts';
import { createLongWrites } from './workspace/long-writes.ts';
import { mainDocument } from './workspace/main-window.ts';
import { createCorruptDbRecovery } from './workspace/recovery/corrupt-db-recovery.ts';
import { createCorruptDbRecoveryHold } from './workspace/recovery/corrupt-db-recovery-hold.ts';
import { createDamagedWorkspace } from './workspace/recovery/damaged-workspace.ts';
import { assertRestoreChannelAccess } from './workspace/recovery/restore-recovery.ts';
import { createRetentionSweepService } from './workspace/retention-sweep-service.ts';
import { createSettingsResolver } from './workspace/settings-resolver.ts';
import { createWorkspaceBootstrap } from './workspace/workspace-bootstrap.ts';
import { registerSystemLogHandlers } from './workstream/system-log-handlers.ts';
import { registerWorkstreamHandlers } from './workstream/workstream-handlers.ts';

const log = logFor('ipc');

/** After a restore. Its user may have left meanwhile, and is then signed out. */
const ADMITTED_BEFORE_RESTART = channelSet('app:relaunch', 'auth:logout', 'db:confirmRestoreNotes');

/**
 * What only the process can supply. The rest of the context is built below.
 */
type Needs = Pick<IpcHandlerContext, 'shell' | 'dataDir' | 'localStateDir' | 'maps' | 'quit'>;

/** What the process needs to start and stop the host's services. */
export interface HostServices {
  /** Returns a function that stops it. */
  startBackgroundWork(): () => void;
  /** Stops what the areas have registered with `beforeQuit`. */
  stopPendingWork(): Promise<unknown>;
  /** Closes the case database for good: no request is answered any more. */
  closeDb(): void;
  closeSystemLogDb(): void;
  closeAuthDb(): void;
}

/** Registers a handler for every request channel. Only the user database is opened here. */
export function registerIpcHandlers({ shell, dataDir, localStateDir, maps, quit }: Needs): HostServices {
  log.info('Registering IPC handlers.');
  const recovery = createCorruptDbRecovery(dataDir);
  const recoveryHold = createCorruptDbRecoveryHold(recovery);
  // The audit and the case database need each other: the database takes this function, and the
  // audit takes `openSystemLogDb` from the database. `authAudit` is declared further down, so it
  // may be read only when the function is called. Passing `authAudit.closeSystemLogDb` itself
  // would throw at this point.
  const closeSystemLogDb = () => authAudit.closeSystemLogDb();
  const caseDb = createCaseDatabase({
    dataDir,
    recoveryHold,
    closeSystemLogDb,
    // One hook serves two reconciliations with the same arguments. The recon removals come first,
    // and if they throw, the evidence journals are not reached.
    reconcileEvidenceJournals(...opened) {
      reconcileReconRemovals(...opened);
      reconcileEvidenceJournals(...opened);
    },
  });
  const longWrites = createLongWrites();
  const authAudit = createAuthAudit({
    openSystemLogDb: caseDb.openSystemLogDb,
    isDatabaseBusy: longWrites.isRunning,
    isCorruptDbRecoveryPending: recoveryHold.isPending,
  });
  const authDb = createAuthDb();
  const sessionHooks = createSessionHooks();
  const { requireTrustedSender, resolveAuthContext } = createIpcAuth({
    documentPath: mainDocument,
    getSession: authDb.getSession,
  });

  // Set by `refuseUntilRestart` and not reset anywhere, so it holds until the process ends.
  let needsRestart = false;
  /** Blocks a channel while the workspace is unusable. Sign-in channels pass no `auth`. */
  function assertChannelAccess(channel: string, auth?: IpcAuthContext): void {
    // The first check that throws decides which error the caller gets, so a host that is ending
    // says so before it speaks of a restart or a recovery.
    caseDb.assertNotEnding();
    if (needsRestart && !ADMITTED_BEFORE_RESTART.has(channel)) {
      throw new QelError('QEL_RESTART_REQUIRED', 'A backup was restored. Restart QEL to continue.');
    }
    assertRestoreChannelAccess(dataDir, channel, ownsFileJobRestoreRecovery);
    // A channel without `auth` is judged as one without a session, hence the null.
    recoveryHold.assertChannelAccess(channel, auth?.session ?? null);
  }

  // These channels get `assertChannelAccess` directly and do not go through the registrar below,
  // which resolves a session for its requests.
  registerAuthHandlers({
    channelHost: shell.channels,
    requireTrustedSender,
    assertCorruptDbRecoveryIpcAccess: assertChannelAccess,
    isCorruptDbRecoveryPending: recoveryHold.isPending,
    dataDir,
    authDb,
    authAudit,
    pendingChecks: sessionHooks.pendingChecks,
    signedOutHooks: sessionHooks.signedOutHooks,
    // The case database is asked for when there is ended work to keep, not while the handlers are
    // being registered.
    keepEndedWork: (...ended) => caseDb.ensureDb().keepEndedWork(...ended),
    // A sign-out uses `closeLiveCaseDb` and not `closeDb`, which closes the database for good and
    // would leave nothing for the next user to open.
    lockCaseDatabaseForLogout: () => closeAndLockCaseDb(caseDb.closeLiveCaseDb, 'sign-out'),
  });

  const { attach } = createAuthenticatedIpcRegistrar({
    channelHost: shell.channels,
    resolveAuthContext,
    // Access is checked before the wait and again after it, because the state can change in
    // between. A request that arrives during a restore passes the first check, waits, and may then
    // find `needsRestart` set. When there is nothing to wait for, the optional chain yields
    // undefined and the request goes on at once.
    beforeInvoke(channel, auth) {
      assertChannelAccess(channel, auth);
      return longWrites.wait(channel)?.then(() => assertChannelAccess(channel, auth));
    },
    assertBeforeInvoke: assertChannelAccess,
  });
  const settings = createSettingsResolver({
    ensureDb: caseDb.ensureDb,
    getDefaultEvidenceRoot: () => join(dataDir, 'evidence'),
  });
  // Filled through `beforeQuit`. `stopPendingWork` calls those that are in the list at that
  // moment.
  const stops: (() => Promise<unknown>)[] = [];
  const bootstrap = createWorkspaceBootstrap({
    dataDir,
    caseDb,
    settings,
    migrateCustodyMedia,
    mayCopyRoot: (root) => askAboutEvidenceRoot(shell, root),
  });
  // Every area gets this same object, so they share one case database, one set of long writes and
  // one settings resolver.
  const context: IpcHandlerContext = {
    attach,
    shell,
    dataDir,
    localStateDir,
    maps,
    quit,
    // Only sets the flag, which the next access check reads. A handler that is already running is
    // not interrupted.
    refuseUntilRestart: () => {
      needsRestart = true;
    },
    // `void` drops the new length that `push` returns, as the context promises no result.
    beforeQuit: (stop) => void stops.push(stop),
    sessionHooks,
    caseDb,
    longWrites,
    authDb,
    settings,
    exportPlanning: createExportPlanningService({ ensureDb: caseDb.ensureDb, settings }),
    // Search is prepared after each call that succeeds, and not when the bootstrap throws. The
    // wrapper has to pass on what the bootstrap returned, since the context types this member as
    // the bootstrap itself.
    runBootstrapOnce: async () => {
      const opened = await bootstrap();
      prepareSearch(caseDb);
      return opened;
    },
    damagedWorkspace: createDamagedWorkspace({ dataDir, caseDb, recovery }),
    results: createIpcMutationService({ ensureDb: caseDb.ensureDb, logger: log }),
    printer: createPdfPrinter(shell, localStateDir),
    retentionSweep: createRetentionSweepService({
      dataDir,
      caseDb,
      recoveryHold,
      provePackages,
      listAdministrators: authDb.listAdministrators,
    }),
    provePackages,
  };
  // One line for each area, which builds its private services itself.
  registerCoreHandlers(context);
  registerFileHandlers(context);
  registerShellDocumentHandlers(context);
  registerCaseArea(context);
  registerMapArea(context);
  registerEvidenceArea(context);
  registerCustodyArea(context);
  registerStatementArea(context);
  registerZipHandlers(context);
  registerPackageArea(context);
  registerWorkstreamHandlers(context);
  registerSystemLogHandlers(context);
  registerReportArea(context);
  registerReconArea(context);
  registerGraphArea(context);
  registerSearchArea(context);
  registerSettingsArea(context);
  registerBackupArea(context);

  // The caller decides the order. `stopPendingWork` belongs before the closing functions, because
  // the work being stopped may still need the databases.
  return {
    startBackgroundWork: () => startBackgroundWork(context),
    // Maintenance may end in a relaunch, before the timer has written the sign-ins that waited for it.
    stopPendingWork: () => allEnded(stops.map((stop) => stop())).finally(authAudit.writeWaiting),
    closeDb: caseDb.closeDb,
    closeSystemLogDb,
    closeAuthDb: authDb.closeAuthDb,
  };
}
