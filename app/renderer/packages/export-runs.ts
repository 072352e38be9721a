/*
 * Starts the two exports, the whole case package and the ZIP of ticked files, and brings both to
 * the same end. Each opens an entry in the operation centre and sends its request under that
 * entry's id. `finishExport` then waits for the answer, has it worded by the matching outcome
 * function, closes the entry, and shows toasts only to the user who began the export. The package
 * export also follows progress events while it runs.
 */
import type { ExportPackageOptions } from '../../src/shared/packages/full-export.ts';
import { countOf } from '../../src/shared/text.ts';
import { getEvidenceSelectionIds, unseenTicksOf } from '../evidence/case-files.ts';
import { confirmUnseenFiles } from '../evidence/compress-files.ts';
import { listedInIntake } from '../evidence/intake/intake-view.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { onMarkup } from '../page/markup.ts';
import { loadActiveCaseBundle } from '../page/open-case.ts';
import { followUser, getCurrentUser } from '../page/session.ts';
import { runOnce } from '../page/shared-dialog.ts';
import {
  type ExportAnswer,
  type ExportOutcome,
  failureOutcome,
  PACKAGE_WORDING,
  packageOutcome,
  SELECTION_WORDING,
  selectionOutcome,
} from './export-outcomes.ts';

export type ExportContext = Pick<PageContext, 'api' | 'state' | 'showToast' | 'operations' | 'reveal'>;

/** File Intake's button for a ZIP of the files that are ticked for export. */
export const qelSelectedExportUi = Object.freeze({
  init(context: ExportContext): void {
    onMarkup('data-qel-action', {
      'intake-export-selected': (button) => runOnce(button, () => handleIntakeExportSelected(context)),
    });
  },
});

/** Exports the whole case, and shows its progress and its outcome. Never rejects. */
export function runExportPackage(
  context: ExportContext,
  caseId: number,
  signoff: object,
  options: ExportPackageOptions,
): Promise<void> {
  const { api, operations } = context;
  // The entry has to exist before the request, because its id marks both the request and the
  // progress events that belong to it.
  const operationId = operations.beginDeferred({
    kind: 'export-package',
    title: 'Exporting case package',
    currentStep: 'Choosing package destination',
    steps: [
      'Choosing package destination',
      { label: 'Copying files', begunBy: ['Destination selected. Preparing export workspace'] },
      'Building reports',
      'Creating manifest',
      { label: 'Creating ZIP or folder', begunBy: ['Creating ZIP archive', 'Finalizing export package'] },
    ],
    waitForResult: true,
  });
  // Subscribed before the request is sent, so that its first events aren't missed.
  const unsubscribe = api.onCaseExportFullProgress((event) => {
    // Events of another export carry another id and mustn't move this entry's steps.
    if (event.operationId !== operationId) return;
    operations.activate(operationId, {
      currentStep: event.currentStep || 'Building export package',
      percent: null,
    });
  });
  const request = api.caseExportFull(caseId, getCurrentUser(), signoff, options, operationId);
  const run = { caseId, operationId, wording: PACKAGE_WORDING, outcomeOf: packageOutcome };
  // `finally` ends the subscription whether the request succeeds or fails, and passes its result
  // on unchanged to `finishExport`.
  return finishExport(context, run, request.finally(unsubscribe));
}

async function handleIntakeExportSelected(context: ExportContext): Promise<void> {
  const { api, state, operations, showToast } = context;
  if (!state.bundle) return;
  const caseId = state.bundle.case.id;
  // The case and the ids are read before the question below, so ticks changed while it is open
  // don't alter what is sent.
  const ids = getEvidenceSelectionIds(state);
  if (!ids.length) return showToast('Select files to export.', 'warning');
  // Asked before the entry is begun, so a refusal leaves nothing in the operation centre.
  if (!(await confirmUnseenFiles(ids.length, unseenTicksOf(state, listedInIntake())))) return;
  const operationId = operations.begin({
    kind: 'selected-evidence-export',
    title: 'Exporting selected files',
    currentStep: `Preparing ${countOf(ids.length, 'selected file')}`,
    steps: [
      'Preparing selected files',
      { label: 'Copying files', begunBy: ['Copying selected originals'] },
      { label: 'Saving export', begunBy: ['Building selected ZIP'] },
    ],
    waitForResult: true,
  });
  showToast('Exporting selected files…', 'info', 5000);
  // The toggle keeps its state in `aria-checked`, whose value is text, hence the comparison with
  // 'true'.
  const useFolders = el('in-folder-toggle').ariaChecked === 'true';
  const request = api.evidenceExportSelected(caseId, ids, useFolders, getCurrentUser(), { operationId });
  // Keeps the number of files sent, which is the fallback when the answer has no count of its own.
  const outcomeOf = (answer: ExportAnswer) => selectionOutcome(answer, ids.length);
  await finishExport(context, { caseId, operationId, wording: SELECTION_WORDING, outcomeOf }, request);
}

/**
 * `wording` serves a request that throws and `outcomeOf` one that answers, so the two must belong
 * to the same kind of export.
 */
interface ExportRun {
  readonly caseId: number;
  readonly operationId: string;
  readonly wording: typeof PACKAGE_WORDING;
  readonly outcomeOf: (answer: ExportAnswer) => ExportOutcome;
}

async function finishExport(
  { state, operations, showToast, reveal }: ExportContext,
  { caseId, operationId, wording, outcomeOf }: ExportRun,
  request: Promise<ExportAnswer>,
): Promise<void> {
  // Must be taken before the wait, as it is the user who began the export that counts.
  const isSameUser = followUser();
  // `allSettled` turns a rejected request into a value, so a failure is worded like any other
  // outcome instead of being thrown to the caller.
  const [result] = await Promise.allSettled([request]);
  const answer = result.status === 'fulfilled' ? result.value : null;
  const { end, summary, toast, omission } =
    result.status === 'fulfilled'
      ? outcomeOf(result.value)
      : failureOutcome(hostMessageOf(result.reason), wording);

  const action = reveal.folderButtonFor(answer?.path ?? '');
  // `end` doubles as the name of the method to call. Cancelling stands apart because it is called
  // without the button for the folder.
  if (end === 'cancel') operations.cancel(operationId, summary);
  else operations[end](operationId, summary, { action });
  if (!isSameUser()) return; // The next user must not be offered this user's export.
  if (toast) showToast(...toast, action);
  if (omission) showToast(...omission);
  // Depends on the file and not on `end`: a package saved with a warning ends as `fail` but still
  // exists, so the case is loaded again. That is pointless once another case is open. The load
  // isn't awaited, and its failure is only logged because the export itself is over.
  if (answer?.artifactCreated && state.activeCaseId === caseId) {
    loadActiveCaseBundle().catch((error) =>
      console.error('Saved packages could not be refreshed after the export.', error),
    );
  }
}
