/*
 * Changes which files of the open case are ticked for export, one at a time or for the whole list,
 * and sends the ticked ones to `compressFiles`. Both ways of ticking go through `storeTicks`,
 * which has the host store the change before the page shows it. A single tick is then patched into
 * the open case, while the bulk change reloads the case once at the end. Since the user may switch
 * cases during a request, each way takes a `followCase` check before its first one and asks it
 * again afterwards.
 */
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { followCase, loadActiveCaseBundle, storeInCase } from '../page/open-case.ts';
import { perform } from '../page/operations.ts';
import { activeCaseFilesItem, getEvidenceSelectionIds, unseenTicksOf, withEvidence } from './case-files.ts';
import { compressFiles } from './compress-files.ts';
import { listedFiles } from './files-list.ts';
import { rememberTicks } from './own-ticks.ts';

const ACTION = 'Changing export selection';
/** One request for each file would take minutes in a large case, one for all would keep the host from answering. */
const TICKS_AT_ONCE = 50;

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'roles' | 'operations' | 'reveal'>;

/** The ticks of the Files tab. They are stored with the files, and show only once the host has stored them. */
export const qelExportSelectionUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-bridge-action', {
      'evidence-toggle-export': ({ dataset }) => toggleFile(Number(dataset.evidenceId)),
    });
    onMarkup('data-qel-action', {
      'toggle-evidence-select-all': toggleFilesSelectAll,
      'evidence-compress': compressSelection,
    });
  },
});

const mayChangeSelection = (): boolean => context.roles.require('officer', 'change export selection');

/**
 * Turns a refusal of the host into an exception, so that callers handle it like a failed request.
 * The ticks are remembered as the user's own only after success; `unseenTicksOf` relies on that to
 * tell them from a colleague's.
 */
async function storeTicks(caseId: number, ids: readonly number[], exportSelected: number) {
  const answer = await context.api.evidenceUpdate(caseId, ids, { export_selected: exportSelected });
  if (!answer.ok) throw new Error(answer.reason ?? 'The selection could not be changed.');
  rememberTicks(ids, exportSelected === 1);
  return answer;
}

async function toggleFile(id: number): Promise<void> {
  const { state, showToast } = context;
  // Looked up afresh, since the file may have gone since its row was drawn.
  const item = activeCaseFilesItem(state, id);
  if (!item || !state.bundle || !mayChangeSelection()) return;
  const caseId = state.bundle.case.id;
  const exportSelected = item.exportSelected === 1 ? 0 : 1;
  const isCurrent = followCase();
  try {
    await storeInCase(
      caseId,
      storeTicks(caseId, [id], exportSelected),
      withEvidence([id], { exportSelected }),
    );
    // The tick is stored by now, but selecting the file would disturb a different case that has
    // been opened meanwhile.
    if (!isCurrent()) return;
    state.caseWorkspace.selectedEvidenceId = id;
    state.intake.selectedEvidenceId = id;
    perform('renderEvidencePanel');
  } catch (error) {
    showToast(formatActionError(ACTION, error), 'error');
  }
}

/** Ticks every listed file, or unticks them when all are ticked. Stops at the first failure and when the case is left. */
async function toggleFilesSelectAll(): Promise<void> {
  const { state, showToast } = context;
  const button = el('ev-select-all');
  if (button.ariaBusy || !mayChangeSelection() || !state.bundle) return;
  const caseId = state.bundle.case.id;
  const listed = listedFiles();
  // With two of three files ticked, `wanted` is 1 and only the third is planned. An empty list
  // gives 0, but then nothing is planned and the method returns.
  const wanted = listed.every(({ exportSelected }) => exportSelected === 1) ? 0 : 1;
  // Any value other than 1 counts as not ticked.
  const planned = listed.filter(({ exportSelected }) => (exportSelected === 1 ? 1 : 0) !== wanted);
  if (!planned.length) return;

  const isCurrent = followCase();
  button.ariaBusy = 'true';
  let changed = 0;
  try {
    // Leaving the case stops the loop between two requests; what has been stored by then stays
    // stored.
    while (changed < planned.length && isCurrent()) {
      // Rounded down: 50 of 120 files show as 41%.
      button.dataset.progress = `${Math.floor((100 * changed) / planned.length)}%`;
      const next = planned.slice(changed, changed + TICKS_AT_ONCE).map(({ id }) => id);
      changed += (await storeTicks(caseId, next, wanted)).updated.length;
    }
  } catch (error) {
    const progress = `${changed} of ${planned.length} ${planned.length === 1 ? 'file' : 'files'} changed.`;
    if (isCurrent()) showToast(`${formatActionError(ACTION, error)} ${progress}`, 'error');
  }
  try {
    // The requests above do not touch the page's copy of the case, so the new ticks appear only
    // through this reload. It also runs after a failure, to show the part that was stored.
    if (isCurrent()) await loadActiveCaseBundle();
  } catch (error) {
    showToast(formatActionError('Refreshing the file list', error), 'warning');
  }
  button.ariaBusy = null;
}

async function compressSelection(button: HTMLElement): Promise<void> {
  const { state } = context;
  if (!state.bundle) return;
  // The ids cover every ticked file of the case, including those outside the current list, so
  // `unseen` has to be worked out from the same state.
  await compressFiles(context, button, {
    caseId: state.bundle.case.id,
    ids: getEvidenceSelectionIds(state),
    unseen: unseenTicksOf(state, listedFiles()),
    successMessage: () => 'ZIP exported.',
  });
}
