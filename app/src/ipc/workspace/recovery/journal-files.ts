import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { QelDb } from '../../../db/qel-db.ts';
import type { AuditLogEntry } from '../../../db/workstream/audit-log.ts';
import { codeOf, messageOf, QelError } from '../../../shared/errors.ts';
import { readRecord } from '../../../shared/values/read.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { removeAbandonedRecords, removeFileSync, writeJsonAtomically } from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { evaluateWorkspaceProcessRecord, thisProcess } from '../process-record.ts';
import { type JournalKind, journalFolder } from '../workspace-folders.ts';

const log = logFor('ipc');

const OPERATIONS: Readonly<Record<JournalKind, string>> = {
  'evidence-import': 'Evidence import',
  'evidence-remove': 'Evidence removal',
  'evidence-rename': 'Evidence rename',
  'recon-remove': 'Reconstruction removal',
};

export interface FoundJournal {
  readonly journalPath: string;
  /** As read from disk; nothing in it has been checked. */
  readonly record: Readonly<Record<string, unknown>>;
  readonly isWriterGone: boolean;
}

export interface UnresolvedJournal {
  readonly journalPath: string;
  readonly error: string;
}

/** Returns the journal's path. The journal names this process, so that other processes leave its work alone. */
export function writeJournal(dataDir: string, kind: JournalKind, fields: object): string {
  const { pid, processStartedAt } = thisProcess;
  const operationId = `${kind}-${Date.now()}-${pid}-${randomBytes(6).toString('hex')}`;
  const journalPath = join(journalFolder(dataDir, kind), `${operationId}.json`);
  const record = { version: 1, kind, operationId, ...fields, pid, processStartedAt, createdAt: isoNow() };
  try {
    writeJsonAtomically(journalPath, record);
  } catch (cause) {
    throw new QelError(codeOf(cause), `${OPERATIONS[kind]} journal directory is unavailable.`, {
      cause,
    });
  }
  return journalPath;
}

/** Returns whether the journal is gone. One that stays is deleted by a later reconciliation. */
export function discardJournal(journalPath: string): boolean {
  try {
    removeFileSync(journalPath);
    return true;
  } catch (error) {
    log.warn('A journal could not be deleted.', { journalPath, error: messageOf(error) });
    return false;
  }
}

/** Calls `settle` for each journal of the kind. A journal for which it throws stays, and is reported for review. */
export function settleJournals(
  db: QelDb,
  dataDir: string,
  kind: JournalKind,
  reviewMessage: string,
  settle: (journal: FoundJournal) => void,
): UnresolvedJournal[] {
  const folder = journalFolder(dataDir, kind);
  if (!existsSync(folder)) return [];
  removeAbandonedRecords(folder);
  const unresolved: UnresolvedJournal[] = [];
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (!entry.isFile() || !/\.json$/i.test(entry.name)) continue;
    const journalPath = join(folder, entry.name);
    try {
      const record = readRecord(JSON.parse(readFileSync(journalPath, 'utf8')));
      // Judged before `settle` reads the item's row: a writer could still commit, and then die, between the two.
      const isWriterGone = evaluateWorkspaceProcessRecord(journalPath, record).stale;
      settle({ journalPath, record, isWriterGone });
    } catch (error) {
      if (!existsSync(journalPath)) continue; // Its writer, or another process, has finished it meanwhile.
      const meta = { journalPath, error: messageOf(error) };
      unresolved.push(meta);
      auditWarning(db, { actor: 'System', message: reviewMessage, meta });
    }
  }
  return unresolved;
}

/** Reports leftovers of a change that is already committed. A failure to report them must not fail that change. */
export function auditWarning(db: QelDb, entry: AuditLogEntry): void {
  try {
    db.addLog({ level: 'Warning', category: 'File', ...entry });
  } catch (error) {
    log.warn('A warning could not be audited.', { ...entry, error: messageOf(error) });
  }
}
