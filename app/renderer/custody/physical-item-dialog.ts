/*
 * Runs the form that adds an evidence item described by text alone. Saving sends the texts to the
 * case that is open at the click, drops the draft, and then closes the form and shows the item if
 * that case is still open. A failure to add and a failure to show are reported separately, because
 * in the second case the item already exists.
 */
import { assertCaseEditable } from '../cases/case-changes.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { dropDraft } from '../page/dialog-drafts.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { holdDialog } from '../page/modal-accessibility.ts';
import { followCase, loadActiveCaseBundle, onCaseLeft } from '../page/open-case.ts';
import { perform } from '../page/operations.ts';
import { setBusy } from './custody-display.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'modals'>;

/** The dialog that adds an item without a file to the open case. */
export const qelPhysicalItemUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    // A form left open would otherwise be saved to the case opened next, since saveCocItem takes
    // the case from the state at the click.
    onCaseLeft(closeCocItemModal);
    onMarkup('data-qel-action', {
      'open-coc-item-modal': openCocItemModal,
      'coc-item-close': closeCocItemModal,
      'coc-item-save': (button: HTMLButtonElement) =>
        holdDialog(el('coc-item-modal'), () => saveCocItem(button)),
    });
  },
});

/**
 * Opening the modal and dropping its draft must name the same text, so both build it here; case 5
 * gives 'physical item of case 5'.
 */
const itemAbout = (caseId: number | null): string => `physical item of case ${caseId}`;

function openCocItemModal(): void {
  el<HTMLFormElement>('coc-item-form').reset();
  context.modals.open(el('coc-item-modal'), {
    labelledBy: 'coc-item-title',
    initialFocus: '#coc-item-description',
    returnFocus: el('coc-add-item-btn'),
    about: itemAbout(context.state.activeCaseId),
  });
}

function closeCocItemModal(): void {
  context.modals.close(el('coc-item-modal'));
}

const typed = (name: string): string => el<HTMLInputElement>(`coc-item-${name}`).value.trim();

async function saveCocItem(button: HTMLButtonElement): Promise<void> {
  const { api, state, showToast } = context;
  if (!state.bundle || !assertCaseEditable()) return;
  const description = typed('description');
  if (!description) return showToast('Description is required', 'warning');
  // The case is fixed before the first await, because the user may open another one while the
  // request runs.
  const isSameCase = followCase();
  const caseId = state.bundle.case.id;
  setBusy(button, true);
  try {
    const { evidenceId } = await api.evidenceAddPhysicalItem(caseId, {
      description,
      category: typed('category'),
      condition: typed('condition'),
      notes: typed('notes'),
    });
    // The item exists from here on, so its draft goes even if the case has been left or the view
    // fails to reload.
    dropDraft(itemAbout(caseId));
    await showNewItem(evidenceId, isSameCase);
  } catch (error) {
    showToast(formatActionError('Adding the evidence item', error), 'error', 7000);
  } finally {
    setBusy(button, false);
  }
}

/**
 * Catches its own errors. If they reached saveCocItem, it would report that adding failed, and a
 * second try would add the item twice.
 */
async function showNewItem(evidenceId: number, isSameCase: () => boolean): Promise<void> {
  try {
    if (isSameCase()) {
      closeCocItemModal();
      await loadActiveCaseBundle();
    }
    // Asked again because the case can also change during the reload.
    if (isSameCase()) await perform('showCustodyItem', evidenceId);
    context.showToast('Evidence item added', 'success');
  } catch (error) {
    console.error('The new evidence item could not be shown.', error);
    context.showToast('Evidence item added. Reopen the case to refresh the view.', 'warning', 7000);
  }
}
