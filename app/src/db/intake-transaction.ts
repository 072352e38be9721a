import { QelError } from '../shared/errors.ts';
import { readRecord } from '../shared/values/read.ts';
import type { IntakeDatabase } from '../utils/files/index.ts';
import { namesPath, PATH_COLUMNS, pathParameters } from './path-columns.ts';
import type { CaseUnit } from './unit-of-work.ts';

/** The SQL condition for the audit rows in which staging recovery looks for an intake. */
export const INTAKE_AUDIT_ROWS = "category IN ('Intake', 'Custody', 'Case')";

/** Whether an audit row's metadata records the intake of this staging operation. */
export function recordsIntake(meta: unknown, operationId: string): boolean {
  const change = readRecord(meta);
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
  const pathIsRecorded = PATH_COLUMNS.map(
    (one) => `EXISTS (SELECT 1 FROM ${one.table} WHERE ${namesPath(one)})`,
  );
  const findPath = db.prepare<object, 0 | 1>(`SELECT ${pathIsRecorded.join(' OR ')}`).pluck();

  return Object.freeze({
    runIntakeTransaction: ({ foundBy, operationId, dataDir, finalPath }, work) =>
      runDurableTransaction(() => {
        const before = lastAuditRow.get() ?? 0;
        const result = work();
        const isFindable =
          foundBy === 'audit row'
            ? auditRowsAfter.all(before).some((meta) => recordsIntake(JSON.parse(meta || '{}'), operationId))
            : findPath.get(pathParameters(dataDir, [finalPath])) === 1;
        if (isFindable) return result;
        throw new QelError(
          'QEL_INTAKE_UNRECORDED',
          `The original was not registered: its ${foundBy} is missing.`,
        );
      }),
  } satisfies IntakeDatabase);
}
