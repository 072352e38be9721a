/*
 * Answers the page's request to restore a backup, and its confirmation of the notes that a restore
 * leaves. `restore` settles which archive to use and extracts it into a temporary folder before it
 * takes the maintenance lock. Under that lock, `replaceAndReopen` swaps the workspace, opens it
 * again and confirms the requester's authority. A failed swap is thrown to the caller, but once it
 * is committed, a failed reopening or a lost session becomes part of a successful answer.
 * `mustRestart` tells the `finally` of `restore` that the user database was closed by a restore
 * that then failed.
 */
import { tmpdir } from 'node:os';
import { basename } from 'node:path';
import {
  backupChannels,
  type DbRestoreRefusal,
  type DbRestoreResult,
  type PassphraseRefusal,
} from '../../../shared/channels/backup.ts';
import { codeOf, messageOf } from '../../../shared/errors.ts';
import { entityRef, mutationResult } from '../../../shared/mutation-result.ts';
import { REFRESH_HINTS } from '../../../shared/refresh-hints.ts';
import { readRecord, readText } from '../../../shared/values/read.ts';
import { type PickedPath, revalidateFileJobAuthority } from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import type { Call } from '../../access/call.ts';
import {
  consumeTrustedFileSelection,
  registerTrustedFileSelection,
} from '../../files/trusted-file-selection.ts';
import type { IpcHandlerContext } from '../../handler-context.ts';
import { resolveDialogOwnerWindow } from '../../outputs/dialog-owner.ts';
import { createWorkFolder } from '../../workspace/recovery/leftover-folders.ts';
import { confirmLostDatabase, confirmRestoreNotes } from '../../workspace/recovery/restore-notes.ts';
import { refuseDuringBackup } from '../../workspace/running-backup.ts';
import {
  assertAloneInWorkspace,
  withWorkspaceMaintenance,
} from '../../workspace/workspace-maintenance-coordinator.ts';
import { lockIfSignedOut } from '../lock-if-signed-out.ts';
import { type ChosenBackup, openBackup } from './open-backup.ts';
import { WORK_FOLDER_PREFIX } from './recovery.ts';
import { type Replacement, type ReplacementContext, replaceWorkspace } from './replace-workspace.ts';
import { removeLive, removeOldSnapshots } from './safety-snapshot.ts';

type Context = ReplacementContext &
  Pick<
    IpcHandlerContext,
    'attach' | 'damagedWorkspace' | 'shell' | 'quit' | 'refuseUntilRestart' | 'runBootstrapOnce'
  >;

/** Lets the answer reach the page before the application quits. */
const RESTART_DELAY_MS = 900;

const PICKER = {
  title: 'Restore from Backup',
  choose: 'file',
  filters: [{ name: 'ZIP Archive', extensions: ['zip'] }],
} as const;

/**
 * The `Record` type demands a text for each reason, so the lookup in `restore` can't come back
 * empty.
 */
const REFUSALS: Readonly<Record<PassphraseRefusal['reason'], string>> = {
  passphrase_required:
    'This backup contains an encrypted case database. Enter its database passphrase to continue.',
  invalid_passphrase: 'The backup passphrase is incorrect.',
};

const log = logFor('ipc');

export function registerDbRestoreHandler(context: Context): void {
  // Shared by all calls of this registration. It is tested and set with no `await` in between, so
  // two requests can't both get past the test.
  let isRunning = false;
  context.attach(backupChannels, {
    'db:restore': async (payload, call) => {
      if (isRunning) return { ok: false, reason: 'busy' };
      isRunning = true;
      const run = () => restore(context, payload, call);
      try {
        // The `await` matters: without it, the `finally` would clear `isRunning` while the restore
        // is still at work, and a second one could start.
        return await (call.session ? context.authDb.keepSessionAwake(call.session, run) : run());
      } finally {
        isRunning = false;
      }
    },
    'db:confirmRestoreNotes': () => {
      confirmRestoreNotes(context.dataDir);
      const db = context.caseDb.getDbRef();
      if (db) confirmLostDatabase(db);
      return { ok: true };
    },
  });
}

async function restore(
  context: Context,
  payload: { readonly [Field in 'zipPath' | 'passphrase' | 'restoreAuthDb' | 'operationId']?: unknown },
  call: Call,
): Promise<DbRestoreResult | DbRestoreRefusal> {
  const selection = await chooseArchive(context, readText(payload.zipPath), call);
  if (typeof selection !== 'string') return selection;
  // Both checks throw before the work folder exists, so a refusal here leaves nothing to remove
  // and isn't logged as a failed restore.
  await refuseDuringBackup(context.dataDir, 'Restore');
  assertAloneInWorkspace(context.dataDir); // The restore demands it, too, but only once the archive is extracted.
  // The payload's fields are of unknown type, so each is narrowed here. Only the boolean `true`
  // restores the accounts, not the text "true", and an operation ID of 200 characters keeps its
  // first 160.
  const chosen: ChosenBackup = {
    zipPath: selection,
    // Not `readText`: spaces at either end belong to a passphrase.
    passphrase: typeof payload.passphrase === 'string' ? payload.passphrase : '',
    restoreAuthDb: payload.restoreAuthDb === true,
    operationId: readText(payload.operationId).slice(0, 160),
  };
  const { zipPath } = chosen;
  const actor = call.actor || 'System';
  const tempDir = createWorkFolder(tmpdir(), WORK_FOLDER_PREFIX);
  let mustRestart = false;
  log.info('restore:start', { actor, zipPath });
  try {
    const backup = await openBackup(chosen, tempDir);
    if ('reason' in backup) {
      registerTrustedFileSelection([zipPath], 'db_restore'); // For the attempt with the passphrase.
      const error = REFUSALS[backup.reason];
      // A missing or wrong passphrase is an answer, not an error. It carries `zipPath`, so the
      // next request can name the archive and skip the dialog.
      return { ok: false, ...backup, error, zipPath, fileName: basename(zipPath) };
    }
    // Extraction is over by now, so the lock is held only while the workspace is replaced and
    // reopened.
    const answer = await withWorkspaceMaintenance(context.dataDir, 'database restore', () =>
      replaceAndReopen(context, chosen, {
        backup,
        requester: actor,
        // From this moment until the answer is there, any error has to end in a restart, since the
        // process has lost its user database.
        onAuthDbClosed: () => {
          mustRestart = true;
        },
      }),
    );
    mustRestart = false; // The page asks for the restart, when its user has read the notes.
    return answer;
  } catch (error) {
    const { details, cause } = readRecord(error);
    // The log gets the code of the underlying error: that of `cause` if it has one, else the
    // `originalCode` in the details.
    const { originalCode, failedPath } = readRecord(details);
    log.error('restore:failed', {
      actor,
      zipPath,
      error: messageOf(error),
      errorCode: codeOf(error) || null,
      causeCode: codeOf(cause) || originalCode || null,
      failedPath: failedPath ?? null,
    });
    throw error;
  } finally {
    // It holds a readable copy of the database. If it can't be removed now, the next start does it.
    await removeLive([{ path: tempDir, label: 'The temporary folder' }]).catch((error) =>
      log.warn('The temporary folder of a restore could not be removed.', { error: messageOf(error) }),
    );
    // Comes after the attempt to remove the folder, so that the removal doesn't use up the delay
    // before quitting.
    if (mustRestart) restart(context);
  }
}

async function chooseArchive(
  { shell }: Context,
  given: string,
  call: Call,
): Promise<PickedPath | DbRestoreRefusal> {
  if (given) {
    // A path from the payload counts only if it was registered for `db_restore`. One that wasn't
    // is refused, and no dialog opens in its place.
    const trusted = consumeTrustedFileSelection([given], 'db_restore');
    const error = 'Choose the backup through the QEL restore dialog before restoring it.';
    return (trusted.ok && trusted.filePaths[0]) || { ok: false, reason: 'untrusted_path', error };
  }
  const owner = resolveDialogOwnerWindow(shell, call.request);
  const [zipPath] = (await shell.dialogs.showOpenDialog(PICKER, owner)).filePaths;
  return zipPath || { ok: false, reason: 'cancelled' };
}

async function replaceAndReopen(
  context: Context,
  { zipPath, restoreAuthDb }: ChosenBackup,
  replacement: Omit<Replacement, 'restoreAuthDb'>,
): Promise<DbRestoreResult> {
  const { requester, backup } = replacement;
  // If this throws, nothing below runs. Once it returns, the new workspace is in place, so
  // `reopen` and `confirmAuthority` report trouble as null instead of throwing.
  const notes = await replaceWorkspace(context, { ...replacement, restoreAuthDb });
  const restoredCaseCount = await reopen(context);
  // Restored accounts replace the ones that the session was opened with, so it can't be checked
  // again and the requester's name is taken as it was.
  const confirmed = restoreAuthDb ? { actor: requester } : await confirmAuthority();
  context.refuseUntilRestart(); // Before the maintenance lock is released, which has refused all others so far.
  // Without confirmation, the older snapshots stay as well, and the answer says so with
  // `cleanupIncomplete`.
  if (!confirmed) lockIfSignedOut(context.caseDb);
  else {
    log.info('restore:complete', { actor: confirmed.actor, zipPath });
    await removeOldSnapshots(context.dataDir).catch((error) =>
      log.warn('Older safety snapshots could not be removed.', { error: messageOf(error) }),
    );
  }
  const { hasAuthDb, sourceCounts } = backup;
  // A relaunch is required if the workspace didn't reopen or the authority wasn't confirmed. The
  // case count then may have to come from the backup: with null from `reopen` and 12 cases in the
  // archive, the answer says 12.
  return {
    ...mutationResult({
      updated: [entityRef('database', 'primary')],
      refreshHints: REFRESH_HINTS.systemRestore,
    }),
    ok: true,
    authDbInBackup: hasAuthDb,
    authDbRestored: restoreAuthDb,
    restartRecommended: true,
    ...((restoredCaseCount === null || !confirmed) && { requiresRelaunch: true }),
    ...(!confirmed && { committed: true, cleanupIncomplete: true }),
    restoredCaseCount: restoredCaseCount || sourceCounts.cases,
    warnings: [
      ...(confirmed ? [] : [UNCONFIRMED]),
      `Restore checks passed: ${sourceCounts.cases} cases, ${sourceCounts.evidence} evidence records.`,
      ...notes,
    ],
  };
}

const UNCONFIRMED =
  'The restore was committed. Its safety snapshot was retained because final authorization could not be confirmed. Reopen QEL before continuing.';

/** Opens the restored workspace and counts its cases. Returns null if only the next start can open it. */
async function reopen({ caseDb, damagedWorkspace, runBootstrapOnce }: Context): Promise<number | null> {
  try {
    const { cases } = await runBootstrapOnce();
    damagedWorkspace.endAfterRestore();
    return cases.length;
  } catch (error) {
    log.warn(
      `[restore] DB swap succeeded but in-process reopen failed: ${messageOf(error)}. App relaunch will complete the restore.`,
    );
    // A start that failed midway may have left the database open.
    try {
      caseDb.closeAndResetDbRef();
    } catch (closeError) {
      log.warn('The restored database could not be closed.', { error: messageOf(closeError) });
    }
    return null;
  }
}

/** The restore is committed by now, so a lost session is no failure. Returns null for one. */
async function confirmAuthority(): Promise<{ readonly actor: string } | null> {
  try {
    // Without `await`, a rejection would leave this function past the `catch` and make a committed
    // restore look failed.
    return await revalidateFileJobAuthority();
  } catch (error) {
    log.warn('restore:committed-cleanup-retained', { actor: 'System', errorCode: codeOf(error) || null });
    return null;
  }
}

/** After a restore that was undone: its user database is closed, and nobody could sign in to this process. */
function restart({ shell, quit }: Context): void {
  try {
    shell.relaunchAtExit();
  } catch (error) {
    log.error('restore:relaunch-failed', { error: messageOf(error) });
  }
  // Quitting goes ahead even if the relaunch couldn't be arranged. `unref` keeps the timer from
  // holding up a process that is ending anyway.
  setTimeout(quit, RESTART_DELAY_MS).unref();
}
