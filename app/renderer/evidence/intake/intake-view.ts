/*
 * Keeps the File Intake view in step with the open case. Typing in the form, searching, selecting
 * a file, and loading or leaving a case all lead to one full pass, renderIntakeView, which settles
 * the selection, loads the form, works out the names and then draws list, preview and detail. The
 * selected id lives in the shared page state, where other views can set it too. The init method
 * has to run first, since the other functions read the context and the list that it sets.
 */
import type { CaseBundle } from '../../../src/shared/cases/case-bundle.ts';
import type { EvidenceItem } from '../../../src/shared/cases/evidence-item.ts';
import { assertCaseEditable } from '../../cases/case-changes.ts';
import type { PageContext } from '../../page/context.ts';
import { refuseDrops } from '../../page/drop-zone.ts';
import { el, setSwitch } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { loadActiveCaseBundle, onCaseLeft, onCaseLoaded } from '../../page/open-case.ts';
import { perform } from '../../page/operations.ts';
import { createRowSearch } from '../../page/row-search.ts';
import { afterSwitchView, getCurrentView } from '../../page/switch-view.ts';
import { provideView } from '../../page/view-work.ts';
import { createWindowedList, type WindowedList } from '../../page/windowed-list.ts';
import { activeCaseFiles, fileToSelect } from '../case-files.ts';
import { itemRemovedWhileTyping } from '../evidence-notes.ts';
import { addEvidenceFromCaseWorkspace } from '../file-import.ts';
import { renderIntakeDetail } from './intake-detail.ts';
import { intakeRow } from './intake-row.ts';
import { currentNameProposals, persistSelectedIntakeDraft, showDraftOf } from './naming-drafts.ts';
import { setNamingFormLocked } from './naming-form.ts';

let context: Pick<PageContext, 'state' | 'showToast'>;
let list: WindowedList<EvidenceItem>;
/**
 * Replaced in each render before the list is shown, because drawRow calls it for every row that it
 * draws.
 */
let listedNameOf: (item: EvidenceItem) => string;
/** The selection that the list was last scrolled to. */
let revealedId: number | null = null;
let drawnFiles: readonly EvidenceItem[] = [];
/** What the view has shown at once. The load that follows draws it again only if the case has changed. */
let drawnOnEntry: CaseBundle | null = null;

/** File Intake: the naming form with its preview, beside the files of the open case. */
export const qelIntakeController = Object.freeze({
  init(given: typeof context): void {
    context = given;
    list = createWindowedList(el('intake-file-list'), {
      keyOf: ({ id }) => id,
      drawRow: (item) => intakeRow(item, listedNameOf(item), context.state),
    });
    provideView('intake', { needsCase: true });
    afterSwitchView((view) => {
      if (view !== 'intake' || !context.state.bundle) return;
      showIntake();
      drawnOnEntry = context.state.bundle;
    });
    // Compares by identity: the very bundle drawn on entry is not drawn twice. Clearing the mark
    // lets every later load draw again.
    onCaseLoaded((bundle) => {
      if (getCurrentView() === 'intake' && bundle !== drawnOnEntry) showIntake();
      drawnOnEntry = null;
    });
    // The search is emptied before the render, or the old text would go on filtering the next
    // case's files.
    onCaseLeft(() => {
      search().value = '';
      renderIntakeView();
    });
    refuseDrops(el('intake-drop-zone'));
    onMarkup('data-qel-input', {
      'intake-preview': intakeUpdatePreview,
      'intake-filter-files': renderIntakeView,
    });
    onMarkup('data-qel-action', {
      'intake-drop-zone-click': intakeDropZoneClick,
      'intake-select-file': ({ dataset }) => intakeSelectFile(Number(dataset.evidenceId)),
      'intake-switch'(toggle) {
        // ariaChecked is text, so only 'true' turns the switch off; any other value turns it on.
        // It must change before the preview update, which reads the form's switches.
        setSwitch(toggle, toggle.ariaChecked !== 'true');
        intakeUpdatePreview();
      },
    });
  },
});

const search = () => el<HTMLInputElement>('intake-search');

const searchNames = createRowSearch(
  ({ originalName, storedName }: EvidenceItem) => `${originalName} ${storedName}`,
);
const findFiles = (files: readonly EvidenceItem[]) => searchNames(files, search().value);

/** The files that the search leaves in the list. */
export const listedInIntake = (): readonly EvidenceItem[] => findFiles(activeCaseFiles(context.state));

/** Another view may have opened a file here that the last search would hide. */
function showIntake(): void {
  const { state } = context;
  const opened = activeCaseFiles(state).filter(({ id }) => id === state.intake.selectedEvidenceId);
  // Compares one file with itself after the search: 1 > 0 means that the search hides it, so the
  // text goes. With nothing selected, 0 > 0 is false and the search stays.
  if (opened.length > findFiles(opened).length) search().value = '';
  renderIntakeView();
}

function renderIntakeView(): void {
  const { state } = context;
  const files = activeCaseFiles(state);
  const listed = findFiles(files);
  // Never a file that the search hides: notes and names would go to it unseen.
  const { selectedEvidenceId } = state.intake;
  // Needs the list of the previous render as "before", so drawnFiles may be replaced only after
  // this.
  const selected =
    itemRemovedWhileTyping(el('intake-detail-note'), selectedEvidenceId) ??
    fileToSelect(state, selectedEvidenceId, { listed, before: drawnFiles });
  drawnFiles = listed;
  state.intake.selectedEvidenceId = selected?.id ?? null;
  // Has to come before the name proposals, which read the values of the selected file from the
  // form.
  if (state.bundle) showDraftOf(selected);
  // With no file selected, the form locks only if the case has files: three files all hidden by
  // the search lock it, an empty case leaves it usable.
  setNamingFormLocked(selected ? selected.lockedAt !== null : files.length > 0);

  const proposals = currentNameProposals();
  listedNameOf = proposals.namesIn(listed);
  el('intake-file-count').textContent = listed.length === 1 ? '1 File' : `${listed.length} Files`;
  el('intake-file-list').hidden = !listed.length;
  el('intake-list-empty').hidden = listed.length > 0;
  el('intake-list-empty').textContent = emptyText(files);
  list.show(listed);
  // Scrolls only when the selection has changed. Every keystroke in the form renders again and
  // would otherwise pull the list back to the selected row.
  if (selected && selected.id !== revealedId) list.reveal(selected.id);
  revealedId = state.intake.selectedEvidenceId;

  const name = selected ? proposals.nameOf(selected) : '';
  el('intake-preview-val').textContent = name;
  el('intake-preview-locked').hidden = !selected?.lockedAt;
  // Without a selected file this compares undefined with null, which is false, so the button is
  // highlighted only for an unlocked file.
  el('intake-lock-btn').classList.toggle('btn-primary', selected?.lockedAt === null);
  renderIntakeDetail(selected, name);
}

function emptyText(files: readonly EvidenceItem[]): string {
  if (!context.state.bundle) return 'Open a case to use File Intake.';
  return files.length ? 'No files match this search.' : 'No files in intake. Add them with the button above.';
}

function intakeUpdatePreview(): void {
  // The draft is saved first because the proposals treat a file with a draft as worked on, and
  // reserve its stored name instead of its original one.
  persistSelectedIntakeDraft();
  renderIntakeView();
}

async function intakeSelectFile(evidenceId: number): Promise<void> {
  // Draws from the data at hand, so the choice shows before the reload has finished.
  context.state.intake.selectedEvidenceId = evidenceId;
  renderIntakeView();
  await loadActiveCaseBundle(); // Another user may have locked or renamed it.
}

async function intakeDropZoneClick(): Promise<void> {
  if (!perform('ensureActiveCaseOrRedirect') || !assertCaseEditable()) return;
  await addEvidenceFromCaseWorkspace().catch(() =>
    context.showToast('File import failed. Please try again.', 'error', 7000),
  );
}
