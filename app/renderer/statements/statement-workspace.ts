import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import type { CasePerson } from '../../src/shared/cases/parties.ts';
import type { StatementRecord } from '../../src/shared/statements/statement-record.ts';
import { renameWitness } from '../cases/note-scaffold.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { followCase, onCaseLeft, onCaseSections } from '../page/open-case.ts';
import { after, perform, provide } from '../page/operations.ts';
import { onSettleEdits } from '../page/pending-edits.ts';
import { afterSwitchView } from '../page/switch-view.ts';
import { createStatementDrafts, showStoredStatus } from './statement-drafts.ts';
import { renderList, showStatementCount } from './statement-list.ts';
import {
  chooseProviderPerson,
  createSheet,
  partOf,
  renderProviderPerson,
  type Sheet,
  showTypedState,
  syncEditability,
} from './statement-sheet.ts';

declare module '../page/operations.ts' {
  interface PageOperations {
    /** Shows one revision among the statements of the open case. */
    openStatement(id: number): Promise<void>;
  }
}

interface Pane {
  rows: readonly StatementRecord[];
  people: readonly CasePerson[];
  sheet?: Sheet | undefined;
  /** True while Finalize or Void runs: nothing can be edited, selected or loaded. */
  isLocked: boolean;
}

const emptyPane = (): Pane => ({ rows: [], people: [], isLocked: false });

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
let drafts: ReturnType<typeof createStatementDrafts>;
let pane = emptyPane();
/** Incremented by each load and each lock, so that older loads drop their answers. */
let loadRevision = 0;
let editCount = 0;

/** The statements of the open case: the list of revisions, and the selected one beside it. */
export const qelStatementWorkspaceUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    drafts = createStatementDrafts({ ...given, onSaved: keepRow, onDiscarded: reloadDiscarded });
    onCaseLeft(() => {
      pane = emptyPane();
    });
    onCaseSections(
      (bundle) => [bundle.case.statementCount],
      (bundle) => showStatementCount(bundle.case.statementCount),
    );
    onCaseSections(
      (bundle) => [bundle.case.people],
      (bundle) => showPeople(bundle.case.people),
    );
    onCaseSections(
      ({ logs }) => [logs.find(({ category }) => category === 'Statement')?.id],
      hearOfColleagues,
    );
    after('notesTab', openIfShown);
    provide({ openStatement });
    afterSwitchView((view) => view === 'case' && openIfShown());
    onSettleEdits(flushPendingSave);
    onMarkup('data-qel-action', {
      'select-statement': ({ dataset }) => selectStatement(Number(dataset.statementId)),
      'reload-statement': flushPendingSave,
      'retry-statements': open,
    });
    onMarkup('data-qel-input', { statement: recordEdit });
    onMarkup('data-qel-change', {
      statement: recordEdit,
      'statement-person'() {
        if (pane.sheet) chooseProviderPerson(pane.sheet, pane.people);
        recordEdit();
      },
    });
  },
});

export const selectedSheet = (): Sheet | undefined => pane.sheet;

/** Returns a check to call after each await: the same case, and no load or lock since. */
export function followSelection(): () => boolean {
  const [isSameCase, revision] = [followCase(), loadRevision];
  return () => isSameCase() && loadRevision === revision;
}

/** Returns false while edits remain unsaved, or while Finalize or Void runs. */
export async function flushPendingSave(): Promise<boolean> {
  if (!pane.isLocked) return drafts.settle();
  context.showToast('A Statement is being finalized or voided. Try again when that has finished.', 'info');
  return false;
}

/** Runs Finalize or Void with the pane locked, and shows the revision that the work returns. */
export async function whileLocked(
  work: (flush: () => Promise<boolean>) => Promise<StatementRecord | undefined>,
): Promise<void> {
  const isSameCase = followCase();
  loadRevision += 1;
  setLocked(true);
  let record: StatementRecord | undefined;
  try {
    record = await work(drafts.flush);
  } finally {
    if (isSameCase()) setLocked(false);
  }
  if (record && isSameCase()) await showStatement(record);
}

function setLocked(isLocked: boolean): void {
  pane.isLocked = isLocked;
  el<HTMLFieldSetElement>('statement-workspace').disabled = isLocked;
  if (pane.sheet) syncEditability(pane.sheet, isLocked);
}

/** Selects a revision that the host has just returned, then loads the list for other users' changes. */
export async function showStatement(record: StatementRecord): Promise<void> {
  showRecord(record);
  keepRow(record);
  await loadStatements();
}

async function openStatement(id: number): Promise<void> {
  const isSameCase = followCase();
  if (!(await flushPendingSave())) return;
  try {
    const record = await context.api.statementGet(id);
    if (!record || !isSameCase()) return;
    perform('notesTab', 'statements');
    await showStatement(record);
  } catch (error) {
    if (isSameCase()) context.showToast(formatActionError('Statement load', error), 'error');
  }
}

/** Puts a stored revision into the list, in the host's order. */
export function keepRow(record: StatementRecord): void {
  if (record.caseId !== context.state.activeCaseId) return;
  pane.rows = [record, ...pane.rows.filter(({ id }) => id !== record.id)].sort(
    (one, other) => other.statementNumber - one.statementNumber || other.revisionNumber - one.revisionNumber,
  );
  drawList();
}

const drawList = (): void => renderList(pane.rows, pane.sheet?.record.id);

function recordEdit(): void {
  const { sheet, isLocked } = pane;
  if (isLocked || sheet?.record.status !== 'draft') return;
  editCount += 1;
  showTypedState(sheet);
  renameWitness(partOf(sheet, 'editor'), partOf(sheet, 'provider').value.trim());
  drafts.scheduleSave(sheet);
  // An undo in a note can change the hidden statement: show it.
  if (el('npane-statements').hidden) perform('notesTab', 'statements');
}

function openIfShown(): void {
  if (!el('npane-statements').hidden) void open();
}

async function open(): Promise<void> {
  const caseId = context.state.activeCaseId;
  if (caseId === null || pane.isLocked) return;
  // Whoever selects a statement meanwhile gets that one.
  const isSameSelection = followSelection();
  // A draft that was unsaved when the last session ended comes back as it was left.
  const unsaved = drafts.unsavedSheets().find(({ record }) => record.caseId === caseId);
  if (unsaved && !pane.sheet) showSheet(unsaved);
  await drafts.flush();
  if (isSameSelection()) await loadStatements();
}

/** Another user has created, finalized or voided a statement. The user may select one meanwhile. */
async function hearOfColleagues({ case: { id: caseId } }: CaseBundle): Promise<void> {
  if (el('npane-statements').hidden || pane.isLocked) return;
  const [isSameCase, isSameSelection, mayReplaceSheet] = [followCase(), followSelection(), followEdits()];
  try {
    const rows = await context.api.statementList(caseId);
    if (!isSameCase()) return;
    pane.rows = rows;
    if (isSameSelection() && mayReplaceSheet()) showSelectedOf(rows);
    drawList();
  } catch (error) {
    console.error("Other users' changes of the statements could not be read.", error);
  }
}

/** Returns a check to call after each await: false once the user has typed, because the answer may be older than the edit. */
function followEdits(): () => boolean {
  const edits = editCount;
  const hadEdits = drafts.unsavedSheets().some((sheet) => sheet === pane.sheet);
  return () => !hadEdits && editCount === edits;
}

function beginLoad() {
  loadRevision += 1;
  return { isCurrent: followSelection(), mayReplaceSheet: followEdits() };
}

async function loadStatements(): Promise<void> {
  const { api, state, showToast } = context;
  const caseId = state.activeCaseId;
  if (caseId === null || pane.isLocked) return;
  const { isCurrent, mayReplaceSheet } = beginLoad();
  try {
    const [rows, people] = await Promise.all([api.statementList(caseId), loadPeople(caseId)]);
    if (!isCurrent()) return;
    el('statements-not-loaded').hidden = true;
    pane.rows = rows;
    showPeople(people);
    if (mayReplaceSheet()) showSelectedOf(rows);
    drawList();
  } catch (error) {
    if (!isCurrent()) return;
    el('statements-not-loaded').hidden = false;
    showToast(formatActionError('Statements load', error), 'error');
  }
}

const loadPeople = (caseId: number): Promise<readonly CasePerson[]> =>
  context.api.casePeopleList(caseId).catch((error) => {
    console.error('The people of the case could not be loaded.', error);
    return context.state.bundle?.case.people ?? [];
  });

function showPeople(people: readonly CasePerson[]): void {
  pane.people = people;
  if (pane.sheet) renderProviderPerson(pane.sheet, people);
}

/** How many selected statements the host has yet to send. */
let awaited = 0;

/** Until the statement is there, nothing can be typed into the one before, which is another person's. */
async function selectStatement(id: number): Promise<void> {
  if (id === pane.sheet?.record.id) return showSelected(id);
  holdSheet(1);
  await showSelected(id).finally(() => holdSheet(-1));
}

function holdSheet(change: 1 | -1): void {
  awaited += change;
  pane.sheet?.element.toggleAttribute('inert', awaited > 0);
}

async function showSelected(id: number): Promise<void> {
  loadRevision += 1;
  const isWanted = followSelection();
  if (!(await flushPendingSave()) || !isWanted()) return;
  const { isCurrent, mayReplaceSheet } = beginLoad();
  try {
    const record = await context.api.statementGet(id);
    if (!record || !isCurrent() || !mayReplaceSheet()) return;
    showRecord(record);
    keepRow(record);
  } catch (error) {
    if (isCurrent()) context.showToast(formatActionError('Statement load', error), 'error');
  }
}

function reloadDiscarded(): void {
  if (!pane.sheet) return;
  showSheet(sheetFor(pane.sheet.record));
  void loadStatements();
}

const showSelectedOf = (rows: Pane['rows']): void =>
  showRecord(rows.find(({ id }) => id === pane.sheet?.record.id));

/** An unchanged revision keeps its sheet, and with it the caret and the scroll position. */
function showRecord(record: StatementRecord | undefined): void {
  if (JSON.stringify(record) !== JSON.stringify(pane.sheet?.record)) showSheet(record && sheetFor(record));
}

function sheetFor(record: StatementRecord): Sheet {
  const sheet = createSheet(record);
  showStoredStatus(sheet);
  const details = sheet.element.querySelector('details');
  details?.toggleAttribute('open', pane.sheet?.element.querySelector('details')?.open ?? true);
  return sheet;
}

function showSheet(sheet: Sheet | undefined): void {
  const focusedId = pane.sheet?.element.contains(document.activeElement) && document.activeElement?.id;
  pane.sheet?.element.remove();
  pane.sheet = sheet;
  if (!sheet) return;
  renderProviderPerson(sheet, pane.people);
  syncEditability(sheet, pane.isLocked);
  el('statement-empty-state').after(sheet.element);
  if (focusedId) document.getElementById(focusedId)?.focus({ preventScroll: true });
}
