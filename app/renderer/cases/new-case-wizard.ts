import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { holdDialog } from '../page/modal-accessibility.ts';
import { createNewestAnswer } from '../page/newest-answer.ts';
import { setActiveCase } from '../page/open-case.ts';
import { perform, provide } from '../page/operations.ts';
import { onFindKept, settleEdits } from '../page/pending-edits.ts';
import { followSession, onOtherUser } from '../page/session.ts';
import { hideDbModal, runOnce, showDbModal } from '../page/shared-dialog.ts';
import { redrawView } from '../page/switch-view.ts';
import { readLists } from '../page/workspace.ts';
import { asChoice, getAssignableUserOptions, setSelectWithBlank } from '../settings/settings-options.ts';
import { fillCaseChoices, textsIn } from './case-form.ts';
import { readIncidentTimes } from './incident-times.ts';
import { getNcwFilePaths, setNcwFilePaths } from './new-case-files.ts';

const DEFAULT_CHOICES = { locationCode: '', type: '', priority: 'MED', classificationCode: 'PUB' };
const LAST_STEP = 4;

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'switchView' | 'roles' | 'modals'>;
let step = 1;
const newestCaseNumber = createNewestAnswer(followSession);
/** Whether the form's input has become a case. It is then no draft, even if the workstation was locked meanwhile. */
let isUsed = false;

/** The New Case wizard. Nothing is written, and no case number is used, before the last of its four steps. */
export const qelCaseWizardUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provide({ openNewCaseWizard });
    onOtherUser(() => form().reset());
    onFindKept(() => !isUsed && isBegun());
    onMarkup('data-qel-action', {
      'open-new-case-wizard': openNewCaseWizard,
      'ncw-close': closeNewCaseWizard,
      'ncw-back': () => ncwSetStep(step - 1),
      'ncw-next': ncwNext,
      // Create appears where Next was: ignore the rest of a double click.
      'ncw-create'(button, { detail }) {
        if (detail < 2) return runOnce(button, createNewCaseFromWizard);
      },
    });
  },
});

const wizard = (): HTMLElement => el('new-case-modal');
const form = (): HTMLFormElement => el<HTMLFormElement>('new-case-form');
const createButton = (): HTMLElement => el('ncw-create-btn');
const caseNumber = (): HTMLInputElement => el<HTMLInputElement>('ncw-casenum');

function openNewCaseWizard(): void {
  const { state, roles, modals } = context;
  if (!roles.require('officer', 'create cases')) return;
  if (isUsed) form().reset();
  isUsed = false;
  const people = getAssignableUserOptions(state.settings).map(asChoice);
  const { investigator = '', ...entered } = textsIn(form()); // A draft, if the workstation was locked.
  setSelectWithBlank(el<HTMLSelectElement>('ncw-investigator'), people, investigator, '');
  fillCaseChoices(form(), state.settings, { ...DEFAULT_CHOICES, ...entered }, '');
  readTimes(); // Clears the validation marks of the last use.
  ncwSetStep(1);
  modals.open(wizard(), {
    labelledBy: 'new-case-modal-title',
    initialFocus: '#ncw-desc',
    staysOpen: isCreating,
    isEdited: isBegun,
    onClose(reason) {
      newestCaseNumber.drop();
      setNcwFilePaths([]);
      if (reason !== 'session-end') form().reset();
    },
  });
  void showNextCaseNumber();
}

/** Nothing can be entered without a description. */
const isBegun = (): boolean => el<HTMLInputElement>('ncw-desc').value.trim() !== '';

/** While the case is being created, the wizard stays open, so that the user sees the outcome. */
const isCreating = (): boolean => createButton().ariaBusy !== null;

function closeNewCaseWizard(): void {
  if (!isCreating()) context.modals.close(wizard());
}

const showNextCaseNumber = (): Promise<boolean> =>
  newestCaseNumber.draw(
    context.api.caseGenerateNumber(),
    ({ caseNo }) => {
      caseNumber().value = caseNo;
    },
    (error) =>
      console.warn(
        'Case number preview is unavailable; the number is assigned when the case is created.',
        error,
      ),
  );

function ncwSetStep(next: number): void {
  step = next;
  for (const [index, item] of [...el('ncw-steps').children].entries()) {
    const number = index + 1;
    item.classList.toggle('active', number === step);
    item.classList.toggle('done', number < step);
    item.ariaCurrent = number === step ? 'step' : null;
    el(`ncw-panel-${number}`).hidden = number !== step;
  }
  el('ncw-back-btn').hidden = step === 1;
  el('ncw-next-btn').hidden = step === LAST_STEP;
  createButton().hidden = step !== LAST_STEP;
  const first = el(`ncw-panel-${step}`).querySelector<HTMLElement>(
    'input:not([readonly], [type="radio"]:not(:checked))',
  );
  (first ?? createButton()).focus();
}

function ncwNext(): void {
  if (step === 1 && !hasDescription()) return;
  if (step === 2 && !readTimes().areAllValid) {
    wizard().querySelector<HTMLElement>('[aria-invalid="true"]')?.focus();
    return;
  }
  ncwSetStep(step + 1);
}

function hasDescription(): boolean {
  const field = el<HTMLInputElement>('ncw-desc');
  if (field.value.trim()) return true;
  field.focus();
  context.showToast('Enter a case description to continue.', 'warning');
  return false;
}

const readTimes = () =>
  readIncidentTimes(
    {
      incidentStartAt: fieldsOf('incident-start'),
      incidentEndAt: fieldsOf('incident-end'),
      reportedAt: fieldsOf('reported'),
    },
    el('ncw-timing-message'),
  );
const fieldsOf = (pair: string) =>
  [el<HTMLInputElement>(`ncw-${pair}-date`), el<HTMLInputElement>(`ncw-${pair}-time`)] as const;

async function createNewCaseFromWizard(): Promise<void> {
  const { api, state, showToast, switchView, modals } = context;
  const isSameSession = followSession();
  const areStored = await settleEdits();
  createButton().focus(); // `settleEdits` has blurred the button.
  if (!areStored) {
    showToast(
      'Changes to the open case could not be saved. Resolve the save error before creating another case.',
      'warning',
    );
    return;
  }
  const files = getNcwFilePaths();
  const expected = caseNumber().value;
  const { title = '', ...details } = textsIn(form());
  const request = api.caseCreate({
    ...DEFAULT_CHOICES,
    ...details,
    ...readTimes().times,
    title,
    description: title,
    status: 'Intake',
    autoCaseNumber: true,
  });
  const created = await holdDialog(wizard(), () => request).catch((error) =>
    showCreateFailure(error, isSameSession),
  );
  if (!created) return;
  isUsed = true;
  if (!isSameSession()) return;

  const { caseId, caseNo } = created;
  if (expected && expected !== caseNo) {
    showToast(`Created ${caseNo}. The previewed case number changed.`, 'info', 6000);
  }
  Object.assign(state, await readLists());
  const isOpen = await setActiveCase(caseId);
  if (files.length) await importQueuedFiles(caseId, files);
  if (!isSameSession()) return;
  modals.close(wizard());
  if (isOpen) switchView('case');
  else await redrawView(); // The case could not be opened: at least list it.
}

/** The wizard stays open with the user's input. */
function showCreateFailure(error: unknown, isSameSession: () => boolean): undefined {
  console.error('Create case failed.', error);
  if (!isSameSession()) return;
  showDbModal({
    title: 'Create case failed',
    body: formatActionError('Creating the case', error),
    tone: 'danger',
    confirmLabel: 'OK',
    showCancel: false,
    onConfirm: () => hideDbModal('confirmed'),
  });
}

/** The wizard stays open meanwhile. Its own controls can't change anything now, but the import's Cancel can. */
async function importQueuedFiles(caseId: number, files: readonly string[]): Promise<void> {
  const controls = [...form().querySelectorAll<HTMLButtonElement>('button:not(#ncw-create-btn)')];
  for (const control of controls) control.disabled = true;
  el('operation-drawer').inert = false;
  try {
    await perform('importNewCaseFiles', caseId, files);
  } finally {
    for (const control of controls) control.disabled = false;
  }
}
