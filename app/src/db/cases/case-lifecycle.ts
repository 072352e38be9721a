import { caseNotFound, messageOf } from '../../shared/errors.ts';
import { readRecord } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { HAS_FILE_ON_LEGAL_HOLD } from '../evidence/legal-hold.ts';
import type { Settings } from '../settings/settings.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { statusKey } from './case-rules.ts';
import type { CaseRow } from './case-statements.ts';

const log = logFor('db');

export interface CaseLifecycle {
  /** Recomputes when the retention sweep archives and purges a case. An unknown case is ignored. */
  updateRetentionDueDates(caseId: number): void;
  /** The same for every case, after the retention periods have changed. */
  recalculateAllRetentionDueDates(): void;
  /** The numbers of the archived cases that would be purged by this time if purging came so many days after archiving. */
  listCasesToPurge(days: number, by: Date): string[];
  /** A hold suspends both due dates, whatever state the case is in. */
  setRetentionHold(caseId: number, hold: boolean, reason: string, actor: string): void;
  /** Archives a closed case. One that is archived already stays as it is. */
  archiveCase(caseId: number, actor: string): void;
  /** Returns an archived case to Closed and restarts its archive period. */
  restoreCase(caseId: number, actor: string): void;
  countArchivedCases(): number;
}

interface Needs extends Pick<Settings, 'getSetting'> {
  /** An archived case is rarely played, so archiving removes its playable copies. */
  readonly purgeCasePlaybackCache: (caseId: number) => void;
}

interface StateChange {
  readonly id: number;
  readonly actor: string;
  readonly now: string;
}

type RetentionRow = Pick<
  CaseRow,
  'opened_at' | 'closed_at' | 'reopened_at' | 'archived_at' | 'retention_hold'
>;

export function createCaseLifecycle(
  { db, addLog, assertCaseArchiveStateConsistent, runImmediateTransaction, unaudited }: CaseUnit,
  { getSetting, purgeCasePlaybackCache }: Needs,
): CaseLifecycle {
  const caseIds = db.prepare<[], number>('SELECT id FROM cases').pluck();
  const archivedCount = db.prepare<[], number>('SELECT count(*) FROM cases WHERE archived = 1').pluck();
  const retentionRow = db.prepare<[id: number], RetentionRow>(
    'SELECT opened_at, closed_at, reopened_at, archived_at, retention_hold FROM cases WHERE id = ?',
  );
  const archivedRows = db.prepare<[], RetentionRow & { readonly case_no: string }>(`
    SELECT case_no, opened_at, closed_at, reopened_at, archived_at, retention_hold FROM cases
    WHERE archived = 1 AND NOT ${HAS_FILE_ON_LEGAL_HOLD} ORDER BY id`);
  const setDueDates = db.prepare<[archive: string | null, purge: string | null, id: number]>(
    'UPDATE cases SET archive_due_at = ?, purge_due_at = ? WHERE id = ?',
  );
  const setHold = db.prepare<[hold: number, reason: string | null, now: string, id: number]>(
    'UPDATE cases SET retention_hold = ?, retention_hold_reason = ?, updated_at = ? WHERE id = ?',
  );
  const setArchived = db.prepare<[StateChange]>(`
    UPDATE cases SET archived = 1, status = 'Archived', updated_at = :now, archived_at = :now, archived_by = :actor
    WHERE id = :id`);
  const setRestored = db.prepare<[StateChange]>(`
    UPDATE cases SET archived = 0, status = 'Closed', updated_at = :now, reopened_at = :now, reopened_by = :actor,
      archived_at = NULL, archived_by = NULL
    WHERE id = :id`);

  function updateRetentionDueDates(caseId: number): void {
    const row = retentionRow.get(caseId);
    if (!row) return;
    const periods = readRecord(getSetting('retention'));
    const closedAt = timeOf(row.closed_at);
    const closedSince = closedAt && Math.max(closedAt, timeOf(row.reopened_at));
    setDueDates.run(
      row.retention_hold ? null : daysAfter(closedSince, periods.closed_to_archive_days),
      purgeDueDate(row, periods.archived_to_purge_days),
      caseId,
    );
  }

  function record(caseId: number, actor: string, message: string): void {
    updateRetentionDueDates(caseId);
    addLog({ level: 'Audit', category: 'Case', caseId, actor, message });
  }

  return {
    updateRetentionDueDates,

    recalculateAllRetentionDueDates: () =>
      unaudited('Due dates are computed from dates that are stored already.', () =>
        caseIds.all().forEach(updateRetentionDueDates),
      ),

    listCasesToPurge: (days, by) =>
      archivedRows.all().flatMap((row) => {
        const due = purgeDueDate(row, days);
        return due && due <= by.toISOString() ? [row.case_no] : [];
      }),

    setRetentionHold: (caseId, hold, reason, actor) =>
      runImmediateTransaction(() => {
        const { changes } = setHold.run(hold ? 1 : 0, (hold && reason) || null, isoNow(), caseId);
        if (!changes) throw caseNotFound();
        const because = reason && `: ${reason}`;
        record(caseId, actor, hold ? `Retention hold applied${because}` : 'Retention hold removed');
      }),

    archiveCase(caseId, actor) {
      const hasArchived = runImmediateTransaction(() => {
        const { archived, status } = assertCaseArchiveStateConsistent(caseId);
        if (archived) return false;
        if (statusKey(status) !== 'closed') throw new Error('Only closed cases can be archived.');
        setArchived.run({ id: caseId, actor, now: isoNow() });
        record(caseId, actor, 'Case archived');
        return true;
      });
      if (!hasArchived) return;
      try {
        purgeCasePlaybackCache(caseId);
      } catch (error) {
        log.warn('Playable copies of an archived case were not removed.', {
          caseId,
          error: messageOf(error),
        });
      }
    },

    restoreCase: (caseId, actor) =>
      runImmediateTransaction(() => {
        if (!assertCaseArchiveStateConsistent(caseId).archived) {
          throw new Error('Only archived cases can be restored.');
        }
        setRestored.run({ id: caseId, actor, now: isoNow() });
        record(caseId, actor, 'Case restored from archive (status: Closed)');
      }),

    countArchivedCases: () => archivedCount.get() ?? 0,
  };
}

function purgeDueDate(row: RetentionRow, days: unknown): string | null {
  const archivedAt = timeOf(row.archived_at);
  if (!archivedAt || row.retention_hold) return null;
  // An archive time before the closing or opening time was taken from a wrong clock.
  return daysAfter(Math.max(archivedAt, timeOf(row.closed_at), timeOf(row.opened_at)), days);
}

/** In milliseconds; 0 for no time. */
const timeOf = (text: string | null): number => Date.parse(text ?? '') || 0;

/** Counts local calendar days, so that the time of day stays when the clocks change in between. */
function daysAfter(since: number, days: unknown): string | null {
  if (!since || !Number(days)) return null;
  const date = new Date(since);
  date.setDate(date.getDate() + Number(days));
  return date.toISOString();
}
