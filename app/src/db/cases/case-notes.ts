import { readRecord, readText, sentText } from '../../shared/values/read.ts';
import type { CaseUnit } from '../unit-of-work.ts';

export interface CaseNotes {
  /**
   * Takes any of the three notes as HTML; they stay editable under review and on hold. `expected` names the texts that
   * the new ones replace: if another user has changed them meanwhile, nothing is stored.
   */
  updateNotes(caseId: number, patch: unknown): void;
  /** Puts a remark of the user's own among the case's audit rows. */
  addManualAnnotation(caseId: number, message: string, actor: string): void;
}

export function createCaseNotes({
  statements,
  assertCaseMutable,
  runImmediateTransaction,
  changeCase,
  addLog,
}: CaseUnit): CaseNotes {
  return {
    updateNotes(caseId, given) {
      const { actor, expected, ...patch } = readRecord(given);
      changeCase(caseId, readText(actor), { category: 'Case' }, (now) => {
        const stored = readRecord(statements.stmtGetNotes.get(caseId));
        for (const [note, text] of Object.entries(readRecord(expected))) {
          if ((stored[note] ?? '') !== text)
            throw new Error('Case notes changed. Reload the case before saving.');
        }
        statements.stmtUpsertNotes.run({
          case_id: caseId,
          intake: sentText(patch.intake),
          investigation: sentText(patch.investigation),
          conclusion: sentText(patch.conclusion),
          updated_at: now,
        });
        return { result: undefined, message: 'Case notes updated', meta: Object.keys(patch) };
      });
    },

    addManualAnnotation: (caseId, message, actor) =>
      runImmediateTransaction(() => {
        assertCaseMutable(caseId);
        addLog({ category: 'Manual', caseId, actor: actor || 'User', message });
      }),
  };
}
