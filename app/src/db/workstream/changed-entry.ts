import { withFormerName } from '../../shared/text.ts';
import { readRecord, readText } from '../../shared/values/read.ts';
import { asSent, reconcileEdits } from '../concurrent-edits.ts';
import type { CaseUnit } from '../unit-of-work.ts';

type Fields = Readonly<Record<string, unknown>>;

/** What another user may have changed of a task or finding since the page showed it. `expected` is the entry as shown. */
export interface ChangedEntries {
  /** Returns the edits to store; see `reconcileEdits`. Without `expected`, the edits as they are. */
  reconcile(caseId: number, id: number, edits: Fields, expected: unknown): ReturnType<typeof reconcileEdits>;
  /** What the log calls an entry to which these edits are about to be stored. */
  titleWith(caseId: number, id: number, edits: Fields): string;
  /** The entry as the page gets it; without members if the case has no such entry. */
  readEntry(caseId: number, id: number): Fields;
  /** Throws unless the entry is as it was shown. */
  refuseChanged(caseId: number, id: number, expected: unknown): void;
}

export function createChangedEntries<Row extends { readonly title: string | null }>(
  { db, changedMeanwhile }: CaseUnit,
  table: 'tasks' | 'findings',
  toRecord: (row: Row) => { readonly updatedAt: string | null },
): ChangedEntries {
  const find = db.prepare<[id: number, caseId: number], Row>(
    `SELECT * FROM ${table} WHERE id = ? AND case_id = ?`,
  );
  const idKey = table === 'tasks' ? 'taskId' : 'findingId';

  return {
    reconcile(caseId, id, edits, expected) {
      const row = find.get(id, caseId);
      if (!row || !expected) return asSent(edits);
      return reconcileEdits({
        stored: { ...toRecord(row) },
        shown: readRecord(expected),
        edits,
        nameOf: ({ title }) => readText(title),
        refusal: (conflicts) =>
          changedMeanwhile(
            caseId,
            conflicts,
            ({ meta }, field = 'title') => meta[idKey] === id && field in readRecord(meta.patch),
          ),
      });
    },

    titleWith(caseId, id, edits) {
      const title = readText(find.get(id, caseId)?.title);
      return withFormerName(readText(edits.title) || title, title);
    },

    readEntry(caseId, id) {
      const row = find.get(id, caseId);
      return row ? { ...toRecord(row) } : {};
    },

    refuseChanged(caseId, id, expected) {
      const row = find.get(id, caseId);
      if (!row || !expected || toRecord(row).updatedAt === readRecord(expected).updatedAt) return;
      throw changedMeanwhile(caseId, `“${row.title}” has changed`, ({ meta }) => meta[idKey] === id);
    },
  };
}
