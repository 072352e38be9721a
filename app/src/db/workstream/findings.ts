/*
 * Adds, updates, lists and deletes the findings of a case. Changes run inside `changeCase` and
 * hand it a result, a message and the `meta` to log. Updates and deletions first compare the
 * stored finding with the one the user saw, through the helpers of `createChangedEntries`, so a
 * concurrent change is merged or refused before anything is written. What the log needs of the old
 * state has to be read before the statement that alters it.
 */
import type { MergedFields } from '../../shared/cases/note-merge.ts';
import { readRecord, readText, sentText } from '../../shared/values/read.ts';
import type { FindingRow } from '../../shared/workstream/case-work.ts';
import { describeEdits, describeFields } from '../concurrent-edits.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { withExcerpts } from './audit-log.ts';
import { createChangedEntries } from './changed-entry.ts';
import { findingRecord } from './entry-records.ts';

export interface Findings {
  addFinding(caseId: number, payload: unknown, actor: string): number;
  /**
   * Members that the patch lacks stay as they are. Its `expected` holds the finding as the page had shown it, so that
   * another user's changes are kept, and those of the description merged.
   */
  updateFinding(caseId: number, findingId: number, patch: unknown, actor: string): MergedFields;
  /** Newest first. */
  listFindings(caseId: number): FindingRow[];
  /** Throws if the finding isn't `expected` any more. */
  deleteFinding(caseId: number, findingId: number, actor: string, expected?: unknown): true;
}

const NOT_FOUND = 'Finding not found in the requested case';

export function createFindings(unit: CaseUnit): Findings {
  const { db, statements, changeCase } = unit;
  const { reconcile, titleWith, readEntry, refuseChanged } = createChangedEntries(
    unit,
    'findings',
    findingRecord,
  );
  // Returns the title of the deleted row, so one statement both deletes and tells whether the case
  // had such a finding.
  const remove = db.prepare<[id: number, caseId: number], Pick<FindingRow, 'title'>>(
    'DELETE FROM findings WHERE id = ? AND case_id = ? RETURNING title',
  );

  return {
    addFinding(caseId, payload, actor) {
      const given = readRecord(payload);
      const title = readText(given.title);
      const description = sentText(given.description) ?? '';
      const severity = sentText(given.severity) || 'Medium';
      const status = sentText(given.status) || 'Open';
      // A finding sent without a severity counts as "Medium" and is logged as "Warning";
      // "Critical" alone is logged as "Error".
      const level = severity === 'Critical' ? 'Error' : 'Warning';
      return changeCase(caseId, actor, { level, category: 'Workstream' }, (now) => {
        if (!title) throw new Error('Finding title required');
        const { lastInsertRowid } = statements.stmtInsertFinding.run({
          case_id: caseId,
          title,
          description,
          severity,
          status,
          created_at: now,
          updated_at: now,
        });
        return {
          result: Number(lastInsertRowid),
          message: `Finding added (${severity}): ${title}`,
          meta: withExcerpts({ title, severity, status, ...describeFields({ description }) }),
        };
      });
    },

    updateFinding: (caseId, findingId, given, actor) =>
      changeCase(caseId, actor, { category: 'Workstream' }, (now) => {
        // `expected` is split off, or it would be taken for one of the edits.
        const { expected, ...edits } = readRecord(given);
        const { edits: patch, ...result } = reconcile(caseId, findingId, edits, expected);
        // Has to come before the update, since `titleWith` reads the former title from the stored
        // row.
        const message = `Finding updated: ${titleWith(caseId, findingId, patch)}`;
        const before = readEntry(caseId, findingId);
        const { changes } = statements.stmtUpdateFinding.run({
          id: findingId,
          case_id: caseId,
          title: sentText(patch.title),
          description: sentText(patch.description),
          severity: sentText(patch.severity),
          status: sentText(patch.status),
          updated_at: now,
        });
        // For an unknown id, or one of another case, the helpers above don't throw: `reconcile`
        // passes the edits on and `readEntry` gives an empty record. The missing row shows up
        // here, as an update of 0 rows.
        if (!changes) throw new Error(NOT_FOUND);
        // The second `readEntry` runs after the update, so the log compares the row as it was with
        // the row as stored.
        const meta = { findingId, ...describeEdits(patch, before, readEntry(caseId, findingId)) };
        return { result, message, meta: withExcerpts(meta) };
      }),

    listFindings: (caseId) => statements.stmtListFindings.all(caseId),

    deleteFinding: (caseId, findingId, actor, expected) =>
      changeCase(caseId, actor, { level: 'Info', category: 'Finding' }, () => {
        refuseChanged(caseId, findingId, expected);
        // Read while the row still exists; after the deletion `readEntry` would return an empty
        // record.
        const meta = withExcerpts({ findingId, ...describeFields(readEntry(caseId, findingId)) });
        const removed = remove.get(findingId, caseId);
        // `refuseChanged` lets a missing finding pass, so this is where it is reported.
        if (!removed) throw new Error(NOT_FOUND);
        return { result: true, message: `Finding deleted: ${removed.title ?? ''}`, meta };
      }),
  };
}
