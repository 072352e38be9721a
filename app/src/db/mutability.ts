import type { Database } from 'better-sqlite3-multiple-ciphers';
import { caseNotFound, QelError } from '../shared/errors.ts';
import { statusKey } from './cases/case-rules.ts';
import type { CaseLifecycleRow } from './cases/case-statements.ts';
import type { Statements } from './prepared-statements.ts';

export interface CaseMutability {
  /**
   * Refuse a case that is under review or on hold, too, not only an archived one. A text says what is refused, such as
   * "removing files".
   */
  readonly requireEditable?: boolean | string | undefined;
}

/** The case of a record. */
export interface OwnerRow {
  readonly case_id: number;
}

/** Which records may change. Each check returns what it has read, and throws for a record that doesn't exist. */
export interface MutabilityRules {
  /** Checks only that the case exists and that its archive flag and status agree. */
  assertCaseArchiveStateConsistent(caseId: number): CaseLifecycleRow;
  assertCaseMutable(caseId: number, options?: CaseMutability): CaseLifecycleRow;
  assertEvidenceMutable(evidenceId: number): OwnerRow;
  assertSessionMutable(sessionId: number): OwnerRow;
  assertSourceMutable(sourceId: number): OwnerRow;
  assertEventMutable(eventId: number): OwnerRow;
  assertClipMutable(clipId: number): OwnerRow;
  assertMapClipMutable(mapClipId: number): OwnerRow;
}

const VIEW_ONLY_STATUSES = new Set(['review', 'in review', 'under review', 'hold', 'on hold', 'legal hold']);

export function createMutabilityRules(db: Database, statements: Statements): MutabilityRules {
  function assertCaseArchiveStateConsistent(caseId: number): CaseLifecycleRow {
    const found = statements.stmtGetCaseLifecycle.get(caseId);
    if (!found) throw caseNotFound();
    if ((found.archived === 1) !== (statusKey(found.status) === 'archived')) {
      throw new QelError(
        'QEL_CASE_ARCHIVE_STATE_INCONSISTENT',
        'Case archive state is inconsistent and requires support repair.',
      );
    }
    return found;
  }

  function assertCaseMutable(caseId: number, { requireEditable }: CaseMutability = {}): CaseLifecycleRow {
    const found = assertCaseArchiveStateConsistent(caseId);
    if (found.archived) {
      throw new Error('Archived cases are read-only. Restore the case before making changes.');
    }
    if (requireEditable && VIEW_ONLY_STATUSES.has(statusKey(found.status))) {
      throw new Error(
        typeof requireEditable === 'string'
          ? `The case has the status "${found.status}". Change the status before ${requireEditable}.`
          : 'Case is view-only. Change the status before editing People & Assets or Loss & Impact.',
      );
    }
    return found;
  }

  /** Builds the check for a kind of record that belongs to a case. */
  function ownedBy(tables: string, name: string) {
    const owner = db.prepare<[id: number], OwnerRow>(`SELECT case_id FROM ${tables}`);
    return (id: number): OwnerRow => {
      const found = owner.get(id);
      if (!found) throw new Error(`${name} not found`);
      assertCaseMutable(found.case_id);
      return found;
    };
  }
  const inSession = (table: string) =>
    `${table} record JOIN recon_sessions session ON session.id = record.session_id WHERE record.id = ?`;

  return {
    assertCaseArchiveStateConsistent,
    assertCaseMutable,
    assertEvidenceMutable: ownedBy('evidence WHERE id = ?', 'Evidence'),
    assertSessionMutable: ownedBy('recon_sessions WHERE id = ?', 'Reconstruction session'),
    assertSourceMutable: ownedBy(inSession('recon_sources'), 'Reconstruction source'),
    assertEventMutable: ownedBy(inSession('recon_events'), 'Reconstruction event'),
    assertClipMutable: ownedBy(inSession('recon_clips'), 'Reconstruction clip'),
    assertMapClipMutable: ownedBy(inSession('recon_map_clips'), 'Reconstruction map clip'),
  };
}
