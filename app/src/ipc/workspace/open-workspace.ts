/*
 * Turns a request to open the workspace into a result that tells the user where they stand. A
 * pending recovery of a damaged database goes first; otherwise the bootstrap runs and the caller's
 * own state is added to its result. A locked database becomes a result, a corrupt one is set aside
 * and described, and other errors are thrown on. Notes on lost or restored data are attached last,
 * whichever result came out.
 */
import { existsSync } from 'node:fs';
import type {
  BootstrapResult,
  CorruptDbRecoveryState,
  RecoveredWorkspace,
} from '../../shared/channels/workspace.ts';
import { codeOf } from '../../shared/errors.ts';
import { readRole, type SessionRecord } from '../../shared/session.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { getCaseDbEncryptionStatus } from './encryption/case-db-security.ts';
import { isSqliteCorruptError } from './recovery/corrupt-db-quarantine.ts';
import type { Provenance } from './recovery/corrupt-db-recovery.ts';
import { readLostDatabaseNote, readRestoreNotes } from './recovery/restore-notes.ts';

export type OpeningContext = Pick<
  IpcHandlerContext,
  'dataDir' | 'caseDb' | 'damagedWorkspace' | 'runBootstrapOnce' | 'settings'
>;

/** Who asks, as the request was checked. */
interface Caller {
  readonly actor: string;
  readonly session: SessionRecord | null;
}

/** Opens the workspace for the signed-in user, or returns why it stays closed. */
export async function openWorkspace(context: OpeningContext, caller: Caller): Promise<BootstrapResult> {
  const opened = await open(context, caller);
  const isAdministrator = provenanceOf(caller).role === 'admin';
  // Read after open(), which can change what is open. Without a connection the note on a lost
  // database is skipped.
  const db = context.caseDb.getDbRef();
  const restoreNotes = [
    ...(db ? readLostDatabaseNote(db, isAdministrator) : []),
    ...(isAdministrator ? readRestoreNotes(context.dataDir) : []),
  ];
  return restoreNotes.length ? { ...opened, restoreNotes } : opened;
}

async function open(context: OpeningContext, caller: Caller): Promise<BootstrapResult> {
  const { dataDir, caseDb, damagedWorkspace, runBootstrapOnce, settings } = context;
  const by = provenanceOf(caller);
  try {
    // Opens the database that has taken a damaged one's place, and may be damaged itself.
    const pending = await damagedWorkspace.resumePendingCorruptDbRecovery(by);
    // Ends the request here, so the bootstrap doesn't run in this call.
    if (pending) return describeRecovery(context, pending, by);
    const opened = await runBootstrapOnce();
    const db = caseDb.ensureDb();
    return {
      ...opened,
      activeCaseId: db.getActiveCaseId(caller.actor),
      endedWork: db.takeEndedWork(caller.actor),
      settings: settings.getMergedSettingsForUsername(caller.session?.username ?? '', opened.settings),
      dbEncryption: getCaseDbEncryptionStatus(dataDir),
      recovery: null,
    };
  } catch (error) {
    // Tested before corruption, so that a database that is merely locked isn't set aside.
    if (codeOf(error) === 'QEL_DB_LOCKED') {
      return { dbLocked: true, dbEncryption: getCaseDbEncryptionStatus(dataDir) };
    }
    if (!isSqliteCorruptError(error, dataDir)) throw error;
    return describeRecovery(context, await damagedWorkspace.setAside(error, by), by);
  }
}

/**
 * Without a session, or with a role that isn't recognized, the role is empty and fails both admin
 * checks here.
 */
export const provenanceOf = ({ actor, session }: Caller): Provenance => ({
  actor,
  role: readRole(session?.role ?? '') ?? '',
});

function describeRecovery(
  { dataDir, caseDb }: OpeningContext,
  state: CorruptDbRecoveryState,
  { role }: Provenance,
): RecoveredWorkspace {
  const dbEncryption = getCaseDbEncryptionStatus(dataDir);
  // Matters only with encryption on: an existing file is to be unlocked, a missing one created.
  // Otherwise the mode below is 'none'.
  const mode = existsSync(caseDb.dbPath) ? 'unlock' : 'create';
  // Only an administrator is told that the database is locked; for other roles dbLocked is false
  // even if it isn't unlocked.
  return {
    dbLocked: role === 'admin' && !dbEncryption.unlocked,
    dbEncryption,
    recovery: { ...state, passphraseMode: dbEncryption.enabled ? mode : 'none' },
  };
}
