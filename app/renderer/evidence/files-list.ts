/*
 * Draws the list of ordinary files in the open case and keeps its selection, filter, counts and
 * scroll position in step. Changes of the case, filter clicks and opened rows all end in
 * `renderEvidencePanel`, which settles the selection, updates the counters, draws the rows and
 * hands the selected file to the drawer. The selection lives in the shared page state, while the
 * filter, the list and the last revealed row are held in this module. `init` must run first, since
 * the functions read the context that it stores.
 */
import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { el, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLeft, onCaseSections, setActiveCase } from '../page/open-case.ts';
import { perform, provide } from '../page/operations.ts';
import { getCurrentUser, onOtherUser } from '../page/session.ts';
import { createWindowedList, type WindowedList } from '../page/windowed-list.ts';
import { activeCaseFiles, activeCaseFilesItem, fileToSelect, getEvidenceSelectionIds } from './case-files.ts';
import { openEvDetailPopup } from './detail-popup.ts';
import { itemRemovedWhileTyping } from './evidence-notes.ts';
import { openEvidenceDrawer } from './file-drawer.ts';
import { buildEvidenceRow } from './file-row.ts';

declare module '../page/operations.ts' {
  interface PageOperations {
    /** Redraws the Files tab after a change of its selection. A change of the case redraws it without being asked. */
    renderEvidencePanel(): void;
    /** Opens the item's case and shows the item in its tab. */
    viewImportedEvidenceItem(caseId: number, evidenceId: number): Promise<void>;
  }
}

/**
 * Seven days in milliseconds: 7 × 86,400,000 = 604,800,000.
 */
const NEW_FOR_MS = 7 * 24 * 60 * 60 * 1000;

/**
 * The keys are also the values of `data-evidence-filter` in the markup, so a key and its button
 * must be renamed together.
 */
const FILTERS = {
  all: {
    keeps: () => true,
    whenEmpty: () => ['No evidence yet. Click ', make('b', {}, 'Add'), ' to import files.'],
  },
  flagged: {
    keeps: ({ flags }: EvidenceItem) => flags.length > 0,
    whenEmpty: () => ['No flagged files.'],
  },
  new: {
    // A file without a date is not new: `Date.parse('')` gives NaN, and a comparison with NaN is
    // false. A file made six days ago passes; one made exactly seven days ago does not.
    keeps: ({ createdAt }: EvidenceItem) => Date.now() - Date.parse(createdAt ?? '') < NEW_FOR_MS,
    whenEmpty: () => ['No new files in the last 7 days.'],
  },
} as const;

type FileFilter = keyof typeof FILTERS;

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'switchView'>;
/** Outlasts a switch of case. */
let filter: FileFilter = 'all';
/** Made anew for each case, as the workspace's markup is. */
let list: WindowedList<EvidenceItem> | undefined;
/**
 * The file that was selected at the last draw. Setting it to undefined makes the next draw scroll
 * to the selected row, even if the selection is the same.
 */
let revealedId: number | undefined;
let drawnFiles: readonly EvidenceItem[] = [];

/** The Files tab: the ordinary files of the open case, with the selected one in the drawer. */
export const qelFilesListUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provide({ renderEvidencePanel, viewImportedEvidenceItem });
    onCaseSections(({ evidence, case: record }) => [evidence, record], renderEvidencePanel);
    // The windowed list is bound to an element of the workspace that is going away, so it is
    // dropped here and `drawRows` makes another.
    onCaseLeft(() => {
      list = undefined;
      revealedId = undefined;
    });
    onOtherUser(() => {
      filter = 'all';
    });
    onMarkup('data-qel-action', {
      'evidence-filter'({ dataset }) {
        filter = dataset.evidenceFilter as FileFilter;
        // Another filter moves the rows, so the selected one must be scrolled into view again.
        revealedId = undefined;
        renderEvidencePanel();
      },
      'evidence-open': ({ dataset }) => openFile(Number(dataset.evidenceId)),
    });
    onMarkup('data-bridge-action', {
      'evidence-view-note': ({ dataset }) => viewNote(Number(dataset.evidenceId)),
    });
  },
});

/** The files that pass the filter, whether their rows are drawn or not. */
export const listedFiles = (): EvidenceItem[] => activeCaseFiles(context.state).filter(FILTERS[filter].keeps);

function renderEvidencePanel(): void {
  const { state } = context;
  if (!state.bundle) return;
  const files = activeCaseFiles(state);
  const listed = listedFiles();
  const { selectedEvidenceId } = state.caseWorkspace;
  // A file removed while its note is being typed takes precedence over the usual choice.
  // `fileToSelect` also gets the files of the previous draw, so `drawnFiles` may be replaced only
  // after this call.
  const selected =
    itemRemovedWhileTyping(el('drawer-note'), selectedEvidenceId) ??
    fileToSelect(state, selectedEvidenceId, { listed, before: drawnFiles });
  drawnFiles = listed;
  state.caseWorkspace.selectedEvidenceId = selected?.id ?? null;
  // This depends on the case having no files at all; a filter that hides them all leaves the
  // selection of File Intake alone.
  if (!files.length) state.intake.selectedEvidenceId = null;

  el('ctab-evidence-count').textContent = String(files.length);
  // Whatever is in the bundle but not among the ordinary files is counted on the other tab: 10
  // items with 7 files give 3.
  el('ctab-coc-count').textContent = String(state.bundle.evidence.length - files.length);
  el('pkg-count').textContent = String(getEvidenceSelectionIds(state).length);
  el('ev-count').textContent = files.length === 1 ? '1 item' : `${files.length} items`;
  // `every` is true for an empty array, so without the length check the button would look pressed
  // when no file is listed. Files hidden by the filter don't count.
  const areAllTicked = listed.length > 0 && listed.every(({ exportSelected }) => exportSelected === 1);
  el('ev-select-all').ariaPressed = String(areAllTicked);
  for (const button of document.querySelectorAll<HTMLElement>('.ev-filter')) {
    button.ariaPressed = String(button.dataset.evidenceFilter === filter);
  }
  drawRows(listed, selected);
  openEvidenceDrawer(selected);
}

/**
 * Whether the list or the empty message shows depends on the selection, not on the number of
 * listed files. The message is worded by the current filter.
 */
function drawRows(listed: readonly EvidenceItem[], selected: EvidenceItem | undefined): void {
  el('ev-list').hidden = !selected;
  el('ev-empty').hidden = Boolean(selected);
  if (!selected) el('ev-empty').lastElementChild?.replaceChildren(...FILTERS[filter].whenEmpty());
  // Made on the first draw of a case and reused after that. `drawRow` reads the state when it is
  // called, so rows drawn later show the selection of that moment.
  list ??= createWindowedList(el('ev-list'), {
    keyOf: ({ id }) => id,
    drawRow: (item) => buildEvidenceRow(item, context.state),
  });
  list.show(listed);
  // Only a new selection scrolls the list; a redraw leaves the user where they are.
  if (selected && selected.id !== revealedId) list.reveal(selected.id);
  // Recorded even when nothing is selected, so that the next file to be selected is scrolled to.
  revealedId = selected?.id;
}

/** Only a file that the user opens is logged as viewed, not one that a redraw selects. */
async function openFile(id: number): Promise<void> {
  const { api, state, showToast } = context;
  const item = activeCaseFilesItem(state, id);
  if (!item || !state.bundle) return;
  state.caseWorkspace.selectedEvidenceId = id;
  renderEvidencePanel();
  // An item without a path is selected but not logged. The panel is drawn before the request, so a
  // failed log brings a toast and leaves the file open.
  if (!item.path) return;
  try {
    await api.evidenceLogAccess(id, state.bundle.case.id, getCurrentUser(), 'view');
  } catch (error) {
    showToast(formatActionError('Logging file access', error), 'error');
  }
}

function viewNote(id: number): void {
  const { state } = context;
  const item = activeCaseFilesItem(state, id);
  if (item && state.bundle) openEvDetailPopup({ ...item, caseNo: state.bundle.case.caseNo });
}

/**
 * Handles three ends: the item is gone from its case, it is a custody item, or it is an ordinary
 * file that this tab can show.
 */
async function viewImportedEvidenceItem(caseId: number, evidenceId: number): Promise<void> {
  const { state, showToast, switchView } = context;
  try {
    // Switches only if another case is open, and stops quietly if the switch does not go through.
    // `state.bundle` is read afresh below because the switch replaces the open case.
    if (state.bundle?.case.id !== caseId && !(await setActiveCase(caseId))) return;
    if (!state.bundle?.evidence.some(({ id }) => id === evidenceId)) {
      return showToast('Reopen the original case to view the imported item.', 'info');
    }
    switchView('case');
    // The item is in the case but not among its ordinary files. `return await` keeps a rejection
    // inside this `try`, so it still ends in the toast.
    if (!activeCaseFilesItem(state, evidenceId)) return await perform('showCustodyItem', evidenceId);
    // The filter could hide the item, and an item that was selected before would not be scrolled
    // to. Both are reset before the redraw.
    filter = 'all';
    revealedId = undefined;
    state.caseWorkspace.selectedEvidenceId = evidenceId;
    state.intake.selectedEvidenceId = evidenceId;
    perform('centerTab', 'evidence');
    renderEvidencePanel();
  } catch (error) {
    showToast(formatActionError('Opening imported item', error), 'error');
  }
}
