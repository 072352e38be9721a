import { mergeTexts } from '../../shared/cases/note-merge.ts';
import { readRecord, readText, sentText } from '../../shared/values/read.ts';
import type { FindingRow } from '../../shared/workstream/case-work.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { refuseChangedEntry } from './changed-entry.ts';

export interface Findings {
  addFinding(caseId: number, payload: unknown, actor: string): number;
  /**
   * Members that the patch lacks stay as they are. Its `expected` holds the description being replaced, so that
   * another user's changes are merged in.
   */
  updateFinding(caseId: number, findingId: number, patch: unknown, actor: string): true;
  /** Newest first. */
  listFindings(caseId: number): FindingRow[];
  /** Throws if the finding isn't `expected` any more. */
  deleteFinding(caseId: number, findingId: number, actor: string, expected?: unknown): true;
}

const NOT_FOUND = 'Finding not found in the requested case';

export function createFindings(unit: CaseUnit): Findings {
  const { db, statements, changeCase } = unit;
  const refuseChanged = refuseChangedEntry(unit, 'findings', 'findingId');
  const remove = db.prepare<[id: number, caseId: number], Pick<FindingRow, 'title'>>(
    'DELETE FROM findings WHERE id = ? AND case_id = ? RETURNING title',
  );

  const storedDescription = db
    .prepare<[id: number, caseId: number], string | null>(
      'SELECT description FROM findings WHERE id = ? AND case_id = ?',
    )
    .pluck();

  return {
    addFinding(caseId, payload, actor) {
      const given = readRecord(payload);
      const title = readText(given.title);
      const severity = sentText(given.severity) || 'Medium';
      const status = sentText(given.status) || 'Open';
      const level = severity === 'Critical' ? 'Error' : 'Warning';
      return changeCase(caseId, actor, { level, category: 'Workstream' }, (now) => {
        if (!title) throw new Error('Finding title required');
        const { lastInsertRowid } = statements.stmtInsertFinding.run({
          case_id: caseId,
          title,
          description: sentText(given.description) ?? '',
          severity,
          status,
          created_at: now,
          updated_at: now,
        });
        return {
          result: Number(lastInsertRowid),
          message: `Finding added (${severity}): ${title}`,
          meta: { title, severity, status },
        };
      });
    },

    updateFinding: (caseId, findingId, given, actor) =>
      changeCase(caseId, actor, { category: 'Workstream' }, (now) => {
        const { expected, ...patch } = readRecord(given);
        const mine = sentText(patch.description);
        const before = sentText(readRecord(expected).description);
        const description =
          mine === null || before === null
            ? mine
            : mergeTexts(before, storedDescription.get(findingId, caseId) ?? '', mine);
        const { changes } = statements.stmtUpdateFinding.run({
          id: findingId,
          case_id: caseId,
          title: sentText(patch.title),
          description,
          severity: sentText(patch.severity),
          status: sentText(patch.status),
          updated_at: now,
        });
        if (!changes) throw new Error(NOT_FOUND);
        return { result: true, message: 'Finding updated', meta: { findingId, patch } };
      }),

    listFindings: (caseId) => statements.stmtListFindings.all(caseId),

    deleteFinding: (caseId, findingId, actor, expected) =>
      changeCase(caseId, actor, { level: 'Info', category: 'Finding' }, () => {
        refuseChanged(caseId, findingId, expected);
        const removed = remove.get(findingId, caseId);
        if (!removed) throw new Error(NOT_FOUND);
        return { result: true, message: `Finding deleted: ${removed.title ?? ''}`, meta: { findingId } };
      }),
  };
}
