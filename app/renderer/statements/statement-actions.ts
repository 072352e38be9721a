import { QelNoteTemplateScaffold } from '../../src/shared/note-templates.ts';
import {
  revisionName,
  type StatementFile,
  type StatementRecord,
  type StoredStatement,
} from '../../src/shared/statements/statement-record.ts';
import { formatLocalDateTimeInput } from '../../src/shared/values/local-date.ts';
import { assertCaseEditable } from '../cases/case-changes.ts';
import { isSavedOutput, savedOutputFeedback } from '../outputs/saved-output-feedback.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { confirmAsync } from '../page/dialogs.ts';
import { onMarkup } from '../page/markup.ts';
import { followCase, onCaseLeft, refreshCase } from '../page/open-case.ts';
import { currentSession } from '../page/session.ts';
import { readTakenAt, type Sheet } from './statement-sheet.ts';
import {
  flushPendingSave,
  followSelection,
  keepRow,
  selectedSheet,
  showStatement,
  whileLocked,
} from './statement-workspace.ts';
import { toOffsetIso } from './taken-at.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'reveal'>;
/** One action at a time, so that a double click makes one draft. */
let isRunning = false;

/** By `data-statement-action`: the subject of the error message, and the work. */
const ACTIONS: Readonly<Record<string, readonly [name: string, run: () => Promise<unknown>]>> = {
  create: ['Create Statement', createDraft],
  attach: [
    'Attach Statement',
    () => addRevision((caseId) => context.api.statementAttachOriginal(caseId, {})),
  ],
  finalize: ['Finalize Statement', onSelected(finalizeStatement)],
  void: ['Void Statement', onSelected(voidStatement)],
  amend: ['Create Statement amendment', onSelected(createAmendment)],
  'attach-wet': ['Attach signed Statement', onSelected(attachWetCopy)],
  export: ['Export Statement PDF', onSelected(exportPdf)],
  'open-original': ['Open original', openFile('original')],
  'open-signed-copy': ['Open signed copy', openFile('signedCopy')],
};
/** These also work in a case that can't be changed. */
const READING_ACTIONS = ['export', 'open-original', 'open-signed-copy'];

/** The buttons of the Statements pane. */
export const qelStatementActions = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', { 'statement-action': handleAction });
    onCaseLeft(() => {
      isRunning = false;
    });
  },
});

async function handleAction(button: HTMLElement, { detail: clickCount }: MouseEvent): Promise<void> {
  // An action can finish between the clicks of a double click. The second would then repeat New, or hit the
  // Finalize button that has replaced Amend.
  if (clickCount > 1) return;
  const kind = button.dataset.statementAction ?? '';
  const action = ACTIONS[kind];
  if (!action || isRunning || (!READING_ACTIONS.includes(kind) && !assertCaseEditable())) return;
  const [name, run] = action;
  const isSameCase = followCase();
  isRunning = true;
  button.ariaBusy = 'true';
  try {
    await run();
  } catch (error) {
    console.error(`${name} failed.`, error);
    if (currentSession()) context.showToast(formatActionError(name, error), 'error', 7000);
  }
  button.ariaBusy = null;
  if (!isSameCase()) return;
  isRunning = false;
  refreshCase(); // Brings in the new audit rows, or the status that caused a refusal.
  if (document.activeElement !== document.body) return;
  // The button has lost the focus by being disabled or replaced.
  (button.isConnected ? button : document.querySelector<HTMLElement>('#statement-list .active'))?.focus();
}

function onSelected(run: (sheet: Sheet) => Promise<unknown>): () => Promise<unknown> {
  return async () => {
    const sheet = selectedSheet();
    if (sheet) await run(sheet);
  };
}

function openFile(file: StatementFile): () => Promise<unknown> {
  return onSelected(({ record }) => context.api.statementOpenFile(record.id, file));
}

/** Warns if temporary files remain, and returns the revision without that flag. */
function showPendingCleanup({ cleanupIncomplete, ...record }: StoredStatement): StatementRecord {
  const warning = 'Statement saved. Cleanup is pending; the saved file is retained.';
  if (cleanupIncomplete) context.showToast(warning, 'warning', 10_000);
  return record;
}

/** Asks the host for a new or changed revision and selects it. Returns whether it is selected. */
async function addRevision(
  request: (caseId: number) => Promise<StoredStatement | { readonly canceled: true }>,
): Promise<boolean> {
  const caseId = context.state.activeCaseId;
  const isCurrent = followSelection();
  if (caseId === null || !(await flushPendingSave()) || !isCurrent() || !assertCaseEditable()) return false;
  const answer = await request(caseId);
  if ('canceled' in answer) return false;
  const record = showPendingCleanup(answer);
  keepRow(record);
  // The editor stays usable while the host works, so there may be new edits.
  if (!isCurrent() || !(await flushPendingSave()) || !isCurrent()) return false;
  await showStatement(record);
  return selectedSheet()?.record.id === record.id;
}

async function createDraft(): Promise<void> {
  if (await addRevision((caseId) => context.api.statementCreateDraft(caseId, { language: 'English' }))) {
    document.getElementById('statement-provider')?.focus();
  }
}

async function createAmendment({ record }: Sheet): Promise<void> {
  if (await addRevision(() => context.api.statementCreateAmendment(record.id, {}))) {
    context.showToast('Amendment draft created from the retained revision.', 'success');
  }
}

function attachWetCopy({ record }: Sheet): Promise<boolean> {
  const now = new Date();
  const signedAt = toOffsetIso(formatLocalDateTimeInput(now), now);
  return addRevision(() => context.api.statementAttachWetSignedCopy(record.id, signedAt));
}

function missingItems({ record }: Sheet): string[] {
  const { providerName, statementForm, takenAt, signatureMethod, signerName, sourceKind, bodyHtml } = record;
  const isPresent = {
    provider: providerName,
    'Statement type': statementForm,
    'date and time': takenAt,
    'signature disposition': signatureMethod,
    'signer name': signatureMethod !== 'typed_acknowledgment' || signerName,
    'Statement text': sourceKind !== 'authored' || QelNoteTemplateScaffold.hasSubstantiveConclusion(bodyHtml),
  };
  return Object.entries(isPresent).flatMap(([words, value]) => (value ? [] : [words]));
}

/** Asks the question. True if the user confirms, and the draft is still shown in an editable case. */
const isConfirmed = async ({ element }: Sheet, question: string): Promise<boolean> =>
  element.isConnected && (await confirmAsync(question)) && element.isConnected && assertCaseEditable();

function finalizeStatement(sheet: Sheet): Promise<void> {
  const { api, showToast } = context;
  const warn = (message: string) => void showToast(message, 'warning', 7000);
  return whileLocked(async (flush) => {
    if (!(await flush())) {
      if (readTakenAt(sheet) !== null) return undefined; // The refused save has reported its own reason.
      return warn('Enter a valid Statement date and 24-hour time before finalizing.');
    }
    const missing = missingItems(sheet);
    if (missing.length) return warn(`Complete the ${missing.join(', ')} before finalizing.`);
    const question = 'Finalize this Statement? Its content and retained PDF will become immutable.';
    if (!(await isConfirmed(sheet, question))) return undefined;
    const answer = await api.statementFinalize(sheet.record.id, sheet.record.editVersion);
    if (!answer.cleanupIncomplete)
      showToast('Statement finalized and retained with its SHA-256 hash.', 'success');
    return showPendingCleanup(answer);
  });
}

function voidStatement(sheet: Sheet): Promise<void> {
  return whileLocked(async (flush) => {
    const question = `Void the draft ${revisionName(sheet.record)}? Its number will remain in the case record.`;
    if (!(await flush()) || !(await isConfirmed(sheet, question))) return undefined;
    return context.api.statementVoid(sheet.record.id, { expectedEditVersion: sheet.record.editVersion });
  });
}

async function exportPdf({ record }: Sheet): Promise<void> {
  const answer = await context.api.statementExportPdf(record.id);
  if (!isSavedOutput(answer)) return; // The dialog was cancelled; a failure is thrown.
  const incomplete = 'Statement PDF saved; completion is incomplete.';
  const wording = { saved: 'Statement PDF exported and verified.', unverified: incomplete, incomplete };
  const { tone, message } = savedOutputFeedback(answer, wording);
  const action = context.reveal.folderButtonFor(answer.savedTo);
  context.showToast(message, tone, tone === 'success' ? 7000 : 10_000, action);
}
