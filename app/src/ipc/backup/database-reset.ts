/*
 * Answers the `db:reset` channel by setting the workspace's files aside, opening an empty database
 * in their place and only then deleting what was set aside. The whole run happens under the
 * maintenance lock of the data folder. A failure on the way passes the quarantine, the old
 * passphrase and a description of the error to the undo step, which puts the files back and opens
 * the old workspace. That description is one shared object: what the undo adds to it also reaches
 * the log and the thrown error.
 */
import { join } from 'node:path';
import { IS_PACKAGED } from '../../shared/app-meta.ts';
import { backupChannels, type DbResetResult } from '../../shared/channels/backup.ts';
import { codeOf, messageOf, QelError } from '../../shared/errors.ts';
import { entityRef, mutationResult } from '../../shared/mutation-result.ts';
import { REFRESH_HINTS } from '../../shared/refresh-hints.ts';
import { countOf } from '../../shared/text.ts';
import { readList, readRecord } from '../../shared/values/read.ts';
import { appLocalPaths } from '../../utils/app-local-paths.ts';
import { isDiskFull, workspaceDiskFull } from '../../utils/disk-full.ts';
import {
  assertFileJobAuthority,
  removeFileSync,
  runWithFileJobMaintenanceRecovery,
} from '../../utils/files/index.ts';
import { createPlaybackCache } from '../../utils/playback-cache.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import {
  getRuntimeCaseDbPassphrase,
  setRuntimeCaseDbPassphrase,
} from '../workspace/encryption/case-db-security.ts';
import { closeAndLockCaseDb } from '../workspace/live-case-db.ts';
import { confirmLostDatabase } from '../workspace/recovery/restore-notes.ts';
import {
  cleanupQuarantinedWorkspaceResetEntries,
  type QuarantinedWorkspace,
  quarantineWorkspaceResetManifest,
  type ResetFailure,
  restoreQuarantinedWorkspaceResetEntries,
} from '../workspace/recovery/workspace-reset.ts';
import { buildWorkspaceResetManifest } from '../workspace/recovery/workspace-reset-manifest.ts';
import { refuseDuringBackup } from '../workspace/running-backup.ts';
import { REPLACEMENT } from '../workspace/workspace-folders.ts';
import { withWorkspaceMaintenance } from '../workspace/workspace-maintenance-coordinator.ts';
import { lockIfSignedOut } from './lock-if-signed-out.ts';
import { writeMaintenanceAudit } from './maintenance-audit.ts';

const log = logFor('ipc');

type Needs = Pick<IpcHandlerContext, 'dataDir' | 'caseDb' | 'settings' | 'runBootstrapOnce'>;

export function registerDatabaseResetHandler(context: Needs & Pick<IpcHandlerContext, 'attach'>): void {
  context.attach(backupChannels, {
    'db:reset': (_payload, { actor }) =>
      withWorkspaceMaintenance(context.dataDir, 'database reset', () => resetWorkspace(context, actor)),
  });
}

/** Replaces the workspace by an empty one, or leaves it as it was. The accounts stay. */
async function resetWorkspace(context: Needs, requestedBy: string): Promise<DbResetResult> {
  const { dataDir, caseDb, settings, runBootstrapOnce } = context;
  // Everything down to the passphrase stands outside the `try`, so a refusal or error up here
  // rejects the call with nothing closed and nothing to undo.
  await refuseDuringBackup(dataDir, 'Reset the database');
  // While the database can't be read, the settings name the default evidence root, and the real one would stay.
  caseDb.ensureDb();
  const manifest = buildWorkspaceResetManifest({
    dataDir,
    evidenceRoot: settings.getSafeDeleteEvidenceRoot(),
  });
  // Goes into the database as it is before the reset. The row about completion goes into the one
  // that the bootstrap opens.
  writeMaintenanceAudit(caseDb, {
    level: 'Warning',
    actor: requestedBy,
    message: 'Database reset initiated',
  });

  // Taken before closing, because that locks the session and drops the passphrase. `undoReset`
  // needs it to open an encrypted workspace again.
  const passphrase = getRuntimeCaseDbPassphrase();
  // Stays undefined until the files have been set aside, which tells `undoReset` that it has
  // nothing to put back.
  let quarantined: QuarantinedWorkspace | undefined;
  try {
    closeForReset(context);
    // A copy that can't be deleted doesn't stop the reset but is reported at the end. Copies
    // deleted here don't come back if the reset is undone.
    const copiesLeft = await removePlayableCopies();
    quarantined = quarantineWorkspaceResetManifest(manifest);
    await runBootstrapOnce();
    // It was missing on purpose.
    confirmLostDatabase(caseDb.ensureDb());
    removeFileSync(join(dataDir, REPLACEMENT));
    // Checked before the quarantine is deleted: if the authority has ended, the throw lands in the
    // `catch` while the old files can still be put back.
    const actor = assertFileJobAuthority()?.actor || requestedBy;
    const cleanupErrors = [...copiesLeft, ...(await cleanupQuarantinedWorkspaceResetEntries(quarantined))];
    // Is `false` when nothing stayed behind, and spreading `false` adds no members. So `meta`,
    // `cleanupIncomplete` and `cleanupErrors` appear only if there is something to report.
    const left = cleanupErrors.length > 0 && { cleanupErrors };
    writeMaintenanceAudit(caseDb, {
      actor,
      message: 'Database reset completed',
      ...(left && { meta: left }),
    });
    return {
      ...mutationResult({
        removed: [entityRef('database', 'primary')],
        refreshHints: REFRESH_HINTS.systemReset,
      }),
      ...(left && { cleanupIncomplete: true, ...left }),
    };
  } catch (error) {
    // Built before the undo, which pushes into its `rollbackErrors`, and logged after it, when
    // that list is complete.
    const failure = describeFailure(context, error, manifest.entries);
    await undoReset(context, { quarantined, passphrase, failure });
    log.error('Database reset failed.', failure);
    const message = isDiskFull(error)
      ? workspaceDiskFull(error).message
      : 'Reset failed. Another QEL instance or file lock may still be holding workspace data open. Close other QEL windows and try again.';
    // A code that the original error carries is kept; the general one is used only without it.
    throw new QelError(codeOf(error) || 'QEL_WORKSPACE_RESET_FAILED', message, {
      cause: error,
      details: failure,
    });
  }
}

/** Only this user's: those of the others go when they next start the application. */
async function removePlayableCopies(): Promise<ResetFailure[]> {
  const { errors } = await createPlaybackCache().removeAll();
  if (!errors) return [];
  // One entry stands for the whole folder, however many videos failed. Both paths are the same
  // because the copies are deleted where they are.
  const folder = appLocalPaths().reconPlaybackCache;
  const error = `${countOf(errors, 'playable video')} could not be deleted.`;
  return [{ targetPath: folder, quarantinePath: folder, error }];
}

const closeForReset = ({ caseDb }: Needs) =>
  closeAndLockCaseDb(() => caseDb.closeLiveCaseDb({ resourceReplacement: true }), 'the reset');

/** For the log, the audit row and the error. */
function describeFailure({ dataDir, caseDb }: Needs, error: unknown, manifestEntries: readonly object[]) {
  // The error's own details are spread first, so the members named below win over them. The list
  // of rollback errors is copied, which keeps later pushes out of the original error.
  const details = readRecord(readRecord(error).details);
  return {
    ...details,
    error: messageOf(error),
    originalError: details.originalError ?? messageOf(error),
    mode: IS_PACKAGED ? 'packaged' : 'unpacked',
    execPath: process.execPath,
    dataDir,
    dbPath: caseDb.dbPath,
    manifestEntries,
    /** What could not be put back. The next start tries again. */
    rollbackErrors: [...readList(details.rollbackErrors)],
  };
}

interface FailedReset {
  readonly quarantined: QuarantinedWorkspace | undefined;
  readonly passphrase: string | null;
  readonly failure: ReturnType<typeof describeFailure>;
}

/** Puts the old workspace back and opens it. The administrator's session may have ended meanwhile. */
async function undoReset(context: Needs, { quarantined, passphrase, failure }: FailedReset): Promise<void> {
  const { caseDb, runBootstrapOnce } = context;
  // The same array as in `failure`, not a copy.
  const { rollbackErrors } = failure;
  try {
    await runWithFileJobMaintenanceRecovery(async () => {
      closeForReset(context);
      if (quarantined) rollbackErrors.push(...restoreQuarantinedWorkspaceResetEntries(quarantined));
      // Has to come before the bootstrap, since closing locked the session and an encrypted
      // database would not open.
      setRuntimeCaseDbPassphrase(passphrase);
      // Failing to open is only logged, so that the audit row and the check of the session below
      // still get their turn.
      await runBootstrapOnce().catch((error) =>
        log.warn('The old workspace did not open after a reset.', error),
      );
      const { manifestEntries, ...meta } = failure;
      writeMaintenanceAudit(caseDb, {
        level: 'Warn',
        actor: 'System',
        message: 'Database reset failed',
        meta,
      });
      lockIfSignedOut(caseDb);
    });
  } catch (error) {
    // Recorded and not thrown, so that the caller still reports the error that made the reset
    // fail.
    rollbackErrors.push({ error: messageOf(error) });
  }
}
