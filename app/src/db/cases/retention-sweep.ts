/*
 * Finds the cases whose archive or purge date has passed, and archives or purges them one by one
 * through the two functions it is given. A run archives first, then asks for the cases to purge,
 * and returns counts of successes, failures and leftovers. The sweep clock can pause purging but
 * not archiving. A run does not record its own time: the caller does that through
 * `recordRetentionSweepTime`, and before the run, because a long gap since the last sweep starts
 * the pause.
 */
import type { LeftFile } from '../../shared/cases/left-file.ts';
import type { RetentionSweepCounts } from '../../shared/cases/retention-sweep.ts';
import { codeOf, messageOf } from '../../shared/errors.ts';
import { readRecord } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { ProvenPackages } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { HAS_FILE_ON_LEGAL_HOLD } from '../evidence/legal-hold.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import type { CaseLifecycle } from './case-lifecycle.ts';
import type { PurgeOptions } from './purge/case-purge.ts';
import { createSweepClock, type SweepClock } from './sweep-clock.ts';

const log = logFor('db');

export interface RetentionSweep extends Pick<SweepClock, 'recordRetentionSweepTime'> {
  /** Whether a run would find a case to archive or to purge. */
  isRetentionSweepDue(): boolean;
  /**
   * Empty while automatic purging is paused, even if purge dates have passed.
   */
  listCasesDueForPurge(): readonly number[];
  /**
   * Archives and purges every case that is due. A failure doesn't stop the others. With `packages`, purges only the cases
   * that it names, each with its proven packages. At their next sign-in, the administrators hear what the purges have left.
   */
  runRetentionSweep(
    packages?: ReadonlyMap<number, ProvenPackages>,
    administrators?: readonly string[],
  ): RetentionSweepCounts;
  /**
   * Pauses automatic purging in a restored database, and logs who restored it. Returns the numbers of the cases that are
   * due.
   */
  pausePurgingAfterRestore(actor: string): readonly string[];
}

/**
 * A refused purge comes back as a value with `ok: false`, so a caller has to check it; a purge may
 * also throw. Success can still leave things behind, which the two lists report.
 */
export type CasePurgeResult =
  | {
      readonly ok: true;
      /** What the purge could not finish deleting. */
      readonly cleanupWarnings: readonly object[];
      /** Files that the case named and the purge left in place. */
      readonly preservedArtifacts: readonly LeftFile[];
    }
  | { readonly ok: false; readonly error: string };

interface Needs extends Pick<CaseLifecycle, 'archiveCase'> {
  readonly purgeCase: (caseId: number, actor: string, options: PurgeOptions) => CasePurgeResult;
}

const ACTOR = 'System';

export function createRetentionSweep(unit: CaseUnit, { archiveCase, purgeCase }: Needs): RetentionSweep {
  const { db, addLog } = unit;
  const { recordRetentionSweepTime, isAutomaticPurgePaused, pausePurging } = createSweepClock(unit);
  // The condition has to end with the bare name of a date column, because `<= ?` is appended to
  // it. A case without that date is never due, since a comparison with NULL is not true. A
  // retention hold excludes a case from archiving and purging alike.
  const dueCases = (condition: string) =>
    db
      .prepare<[now: string], number>(`SELECT id FROM cases WHERE retention_hold = 0 AND ${condition} <= ?`)
      .pluck();
  const dueForArchive = dueCases("archived = 0 AND lower(trim(status)) = 'closed' AND archive_due_at");
  const dueForPurge = dueCases(
    `archived = 1 AND lower(trim(status)) = 'archived' AND NOT ${HAS_FILE_ON_LEGAL_HOLD} AND purge_due_at`,
  );
  const caseNumber = db.prepare<[id: number], string>('SELECT case_no FROM cases WHERE id = ?').pluck();
  // The pause is checked on every call, so a pause that starts between two calls takes effect at
  // once.
  const casesToPurge = (now: string) => (isAutomaticPurgePaused() ? [] : dueForPurge.all(now));

  /** Returns how many of the cases succeeded. */
  function handleEach(
    caseIds: readonly number[],
    handle: (caseId: number) => void,
    failure: string,
    describe: (error: unknown) => object,
  ): number {
    let done = 0;
    for (const caseId of caseIds) {
      try {
        handle(caseId);
        done++;
      } catch (error) {
        // The case is not counted as done, and the loop goes on with the next one.
        recordFailure(caseId, failure, describe(error));
      }
    }
    return done;
  }

  // Writes to the log file before the audit log, so that a failure is noted even if the database
  // refuses the entry. That second error is caught here; otherwise it would end the loop in
  // `handleEach` and skip the remaining cases.
  function recordFailure(caseId: number, message: string, meta: object): void {
    log.warn(message, { caseId, ...meta });
    try {
      addLog({ level: 'Warn', caseId, actor: ACTOR, message, meta });
    } catch (error) {
      log.error('The audit log could not take this failure.', { caseId, error: messageOf(error) });
    }
  }

  return {
    recordRetentionSweepTime,

    pausePurgingAfterRestore(actor) {
      // Asks the query directly instead of `casesToPurge`, which would return nothing if a pause
      // were already running.
      const due = dueForPurge.all(isoNow()).map((caseId) => caseNumber.get(caseId) ?? '');
      pausePurging('a backup was restored', { actor, details: { dueCases: due } });
      return due;
    },

    isRetentionSweepDue() {
      const now = isoNow();
      // One row is enough to know that there is something to archive. While purging is paused,
      // only archiving can make a sweep due.
      return dueForArchive.get(now) !== undefined || casesToPurge(now).length > 0;
    },

    listCasesDueForPurge: () => casesToPurge(isoNow()),

    runRetentionSweep(packages, administrators) {
      // One instant serves both queries, so a case that falls due during the run waits for the
      // next one.
      const now = isoNow();
      const toArchive = dueForArchive.all(now);
      const archived = handleEach(
        toArchive,
        (caseId) => archiveCase(caseId, ACTOR),
        'Auto-archive failed',
        (error) => ({ error: messageOf(error) }),
      );

      const warnings: { caseId: number; warningCount: number }[] = [];
      const preserved: { caseId: number; preservedCount: number }[] = [];
      // Runs after the archiving, so it sees what that has changed. Without a map every due case
      // is purged; with an empty map none is. A case that the map names but that is no longer due
      // is left out.
      const toPurge = casesToPurge(now).filter((caseId) => packages?.has(caseId) ?? true);
      const purgeOne = (caseId: number) => {
        const provenPackages = packages?.get(caseId);
        const result = purgeCase(caseId, ACTOR, { automatic: true, provenPackages, administrators });
        // Turns a refusal into an exception, so that `handleEach` counts and records it like any
        // other failure.
        if (!result.ok) throw new Error(result.error);
        const { length: warningCount } = result.cleanupWarnings;
        const { length: preservedCount } = result.preservedArtifacts;
        // Only cases with something to report are listed. Two cases with 2 and 3 warnings give two
        // entries here and a total of 5 in the result.
        if (warningCount) warnings.push({ caseId, warningCount });
        if (preservedCount) preserved.push({ caseId, preservedCount });
      };
      const purged = handleEach(toPurge, purgeOne, 'Auto-purge failed', describePurgeFailure);

      // Failures are the cases attempted minus those that succeeded: 5 due and 4 archived make
      // `archiveFailed` 1.
      return {
        archived,
        purged,
        archiveFailed: toArchive.length - archived,
        purgeFailed: toPurge.length - purged,
        purgeCleanupWarningCount: warnings.reduce((sum, { warningCount }) => sum + warningCount, 0),
        purgeCleanupWarnings: warnings,
        purgePreservedArtifactCount: preserved.reduce((sum, { preservedCount }) => sum + preservedCount, 0),
        purgePreservedArtifacts: preserved,
      };
    },
  };
}

/** Support reads from the audit row which file stopped a purge, and why. */
export function describePurgeFailure(error: unknown): object {
  // The defaults apply to missing values only: `reason` and `failedPath` become null, while the
  // other three members stay undefined.
  const { reason = null, failedPath = null, ...details } = readRecord(readRecord(error).details);
  const { failedLabel, referencePath, originalError } = details;
  // An empty code is stored as null too.
  const code = codeOf(error) || null;
  return { error: messageOf(error), code, reason, failedPath, failedLabel, referencePath, originalError };
}
