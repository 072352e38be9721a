/*
 * Connects the statement channels for listing, reading, drafting, voiding and amending to the case
 * database. Ids go through `readId`, and the actor comes from the call, not from the page's data.
 * Each request asks `ensureDb` anew, so no handler holds on to a database from the time of
 * registration.
 */
import { statementChannels } from '../../shared/channels/statements.ts';
import { statementDraftContent } from '../../shared/statements/statement-record.ts';
import { readId, readRecord } from '../../shared/values/read.ts';
import type { IpcHandlerContext } from '../handler-context.ts';

/** The statement channels that touch no file. */
export function registerStatementDraftHandlers({
  attach,
  caseDb: { ensureDb },
}: Pick<IpcHandlerContext, 'attach' | 'caseDb'>): void {
  attach(statementChannels, {
    'statement:list': ({ caseId }) => ensureDb().listStatements(readId(caseId)),

    'statement:get': ({ statementId }) => ensureDb().getStatement(readId(statementId)),

    'statement:createDraft': ({ caseId, payload }, { actor }) =>
      ensureDb().createStatementDraft(readId(caseId), { ...statementDraftContent(payload), actor }),

    'statement:updateDraft': ({ statementId, patch }, { actor }) => {
      // The patch mixes the statement's content with the fields that order its saves. They are
      // read apart and set after the spread, so a key of the same name in the content can't
      // override them.
      const { expectedEditVersion, saveId, followsSaveId } = readRecord(patch);
      const content = statementDraftContent(patch);
      return ensureDb().updateStatementDraft(readId(statementId), {
        ...content,
        expectedEditVersion,
        saveId,
        followsSaveId,
        actor,
      });
    },

    'statement:void': ({ statementId, payload }, { actor }) => {
      const { expectedEditVersion, reason } = readRecord(payload);
      return ensureDb().voidStatementDraft(readId(statementId), { expectedEditVersion, reason, actor });
    },

    'statement:createAmendment': ({ statementId }, { actor }) =>
      ensureDb().createStatementAmendment(readId(statementId), { actor }),
  });
}
