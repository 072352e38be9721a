/*
 * Wraps the registration of originals in a durable transaction that succeeds only if recovery
 * could find them afterwards. It notes the newest audit row, runs the work, and then looks for
 * each original either by its recorded path or by its operation id in the new audit rows.
 */
import { QelError } from '../shared/errors.ts';
import { readRecord } from '../shared/values/read.ts';
import type { IntakeDatabase, RegisteredIntake } from '../utils/files/index.ts';
import { PATH_COLUMNS, pathParameters, selectNamed } from './path-columns.ts';
import type { CaseUnit } from './unit-of-work.ts';

/** The SQL condition for the audit rows in which staging recovery looks for an intake. */
export const INTAKE_AUDIT_ROWS = "category IN ('Intake', 'Custody', 'Case')";

/** Whether an audit row's metadata records the intake of this staging operation. */
export function recordsIntake(meta: unknown, operationId: string): boolean {
  const change = readRecord(meta);
  // The record of the intake may sit at the top of the metadata or inside the current photo
  // revision. Missing levels are read as empty records, so other rows simply don't match.
  const photo = readRecord(readRecord(change.entityPhotoRevision).current);
  return [change, photo].some(({ verifiedIntake }) => readRecord(verifiedIntake).operationId === operationId);
}

/** Recovery deletes an original whose registration it can't find, so such a registration must never commit. */
export function createIntakeTransaction({ db, runDurableTransaction }: CaseUnit): IntakeDatabase {
  const lastAuditRow = db.prepare<[], number | null>('SELECT max(rowid) FROM logs').pluck();
  const auditRowsAfter = db
    .prepare<[rowid: number], string | null>(
      `SELECT meta_json FROM logs WHERE rowid > ? AND ${INTAKE_AUDIT_ROWS}`,
    )
    .pluck();
  // UNION drops equal rows, so a path that several columns return alike counts once and the total
  // can be compared with the number of paths.
  const countRecorded = db
    .prepare<object, number>(`SELECT count(*) FROM (${PATH_COLUMNS.flatMap(selectNamed).join(' UNION ')})`)
    .pluck();

  function isFindable({ foundBy, dataDir, originals }: RegisteredIntake, lastRowBefore: number): boolean {
    if (foundBy === 'path') {
      const paths = originals.map(({ finalPath }) => finalPath);
      return countRecorded.get(pathParameters(dataDir, paths)) === paths.length;
    }
    const changes: unknown[] = auditRowsAfter.all(lastRowBefore).map((meta) => JSON.parse(meta || '{}'));
    return originals.every(({ operationId }) => changes.some((meta) => recordsIntake(meta, operationId)));
  }

  return Object.freeze({
    runIntakeTransaction: (intake, work) =>
      runDurableTransaction(() => {
        // Must be read before the work runs, as only rows above it count as written by this
        // intake. An empty table gives null, hence 0.
        const lastRowBefore = lastAuditRow.get() ?? 0;
        const result = work();
        if (isFindable(intake, lastRowBefore)) return result;
        // Thrown inside the transaction's callback, so the caller gets no result for an intake
        // that recovery would miss.
        throw new QelError(
          'QEL_INTAKE_UNRECORDED',
          `The original was not registered: its ${intake.foundBy} is missing.`,
        );
      }),
  } satisfies IntakeDatabase);
}
