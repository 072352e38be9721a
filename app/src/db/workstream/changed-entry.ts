import { readRecord } from '../../shared/values/read.ts';
import type { CaseUnit } from '../unit-of-work.ts';

/**
 * Returns the check before a task or finding is deleted: it throws if another user has changed the entry since the page
 * showed it. `expected` has the entry's `updatedAt` as the page knows it.
 */
export function refuseChangedEntry(
  { db, changedMeanwhile }: Pick<CaseUnit, 'db' | 'changedMeanwhile'>,
  table: 'tasks' | 'findings',
  idKey: 'taskId' | 'findingId',
) {
  const find = db.prepare<
    [id: number, caseId: number],
    { readonly title: string | null; readonly updated_at: string | null }
  >(`SELECT title, updated_at FROM ${table} WHERE id = ? AND case_id = ?`);
  return (caseId: number, id: number, expected: unknown): void => {
    const { updatedAt } = readRecord(expected);
    const entry = find.get(id, caseId);
    if (updatedAt === undefined || !entry || entry.updated_at === updatedAt) return;
    throw changedMeanwhile(caseId, `“${entry.title}” has changed`, ({ meta }) => meta[idKey] === id);
  };
}
