/*
 * Saves the notes of a case and adds users' annotations to its audit log. An update merges each
 * sent note with the stored one, checks the resulting conclusion, and stores the notes only if a
 * text really differs. The merge step also collects what was merged, cleared or in conflict, so it
 * must have run for all three notes before the result and the log message are built.
 */
import type { CaseBundle } from '../../shared/cases/case-bundle.ts';
import { type MergeOutcome, reconcileNotes } from '../../shared/cases/note-merge.ts';
import { QelNoteTemplateScaffold } from '../../shared/note-templates.ts';
import { readRecord, readText, sentText } from '../../shared/values/read.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { statusKey } from './case-rules.ts';

export interface CaseNotes {
  /**
   * Updates any of the three notes, as HTML; they stay editable under review and on hold. `expected` holds the texts
   * being replaced, so that another user's changes are merged in. Returns the notes that a merge has changed.
   */
  updateNotes(
    caseId: number,
    patch: unknown,
  ): MergeOutcome & { readonly merged: Partial<CaseBundle['notes']> };
  /** Adds a user's annotation to the case's audit log. */
  addManualAnnotation(caseId: number, message: string, actor: string): void;
}

/** An emptied editor leaves an empty line. */
const HAS_TEXT = /(?:^|>)(?:\s|&nbsp;)*(?!&nbsp;)[^\s<]/;

export function createCaseNotes({
  statements,
  assertCaseMutable,
  runImmediateTransaction,
  changeCase,
  addLog,
}: CaseUnit): CaseNotes {
  /** No case is closed without a conclusion, so none may lose it later. */
  function refuseLostConclusion(caseId: number, conclusion: string): void {
    const isClosed = statusKey(statements.stmtGetCaseLifecycle.get(caseId)?.status) === 'closed';
    if (isClosed && !QelNoteTemplateScaffold.hasSubstantiveConclusion(conclusion)) {
      throw new Error('A closed case keeps its conclusion. Reopen the case first.');
    }
  }

  return {
    updateNotes(caseId, given) {
      // `actor` and `expected` are taken out because the keys left in `patch` are named in the log
      // message.
      const { actor, expected, ...patch } = readRecord(given);
      return changeCase(caseId, readText(actor), { category: 'Case' }, (now) => {
        const stored = readRecord(statements.stmtGetNotes.get(caseId));
        const merged: Record<string, string> = {};
        const cleared: string[] = [];
        let hasConflict = false;
        // Null means that the note was not sent, which differs from '', an emptied note. Without
        // an expected text there is nothing to merge against, so the sent text replaces the stored
        // one.
        const toStore = (note: keyof CaseBundle['notes']) => {
          const mine = sentText(patch[note]);
          if (mine === null) return null;
          const before = sentText(readRecord(expected)[note]);
          const theirs = sentText(stored[note]) ?? '';
          const both =
            before === null ? { text: mine, hasConflict: false } : reconcileNotes(before, theirs, mine);
          if (both.text !== mine) merged[note] = both.text;
          hasConflict ||= both.hasConflict;
          // Only a note that loses its text is cleared: '<p>Seen</p>' replaced by '<p><br></p>'
          // is, an already empty one is not.
          if (HAS_TEXT.test(theirs) && !HAS_TEXT.test(both.text)) cleared.push(note);
          return both.text;
        };
        const conclusion = toStore('conclusion');
        // The merged text is checked, not the sent one, and before anything is stored.
        if (conclusion !== null) refuseLostConclusion(caseId, conclusion);
        const notes = { intake: toStore('intake'), investigation: toStore('investigation'), conclusion };
        const isChanged = Object.entries(notes).some(
          ([note, text]) => text !== null && text !== (stored[note] ?? ''),
        );
        // The result still matters here: a merge can end in exactly the stored text while the
        // user's editor shows another.
        if (!isChanged) return { result: { merged, hasConflict } };
        statements.stmtUpsertNotes.run({ case_id: caseId, ...notes, updated_at: now });
        const fields = Object.keys(patch);
        const updated = fields.filter((note) => !cleared.includes(note));
        // An empty list leaves 0, which is filtered out below. Sending two notes and emptying the
        // intake gives 'updated (conclusion), cleared (intake)'.
        const events = [
          updated.length && `updated (${updated.join(', ')})`,
          cleared.length && `cleared (${cleared.join(', ')})`,
        ];
        return {
          result: { merged, hasConflict },
          message: `Case notes ${events.filter(Boolean).join(', ')}`,
          meta: fields,
        };
      });
    },

    addManualAnnotation: (caseId, message, actor) =>
      runImmediateTransaction(() => {
        // Checked inside the transaction that writes the entry, so the case cannot change in
        // between.
        assertCaseMutable(caseId);
        addLog({ category: 'Manual', caseId, actor: actor || 'User', message });
      }),
  };
}
