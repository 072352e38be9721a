/** Gives files their templated names and locks them, and unlocks them again. The host has no undo for a half-done lock. */
import type { EvidenceItem } from '../../../src/shared/cases/evidence-item.ts';
import { enteredEventTime, type IntakeConfig } from '../../../src/shared/evidence/proposed-name.ts';
import type { MutationResult } from '../../../src/shared/mutation-result.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { confirmAsync } from '../../page/dialogs.ts';
import { onMarkup } from '../../page/markup.ts';
import { loadActiveCaseBundle } from '../../page/open-case.ts';
import { perform, provide } from '../../page/operations.ts';
import {
  changeDraft,
  changesOf,
  currentNameProposals,
  keepsName,
  settleDraft,
  showDraftOf,
} from './naming-drafts.ts';
import { defaultDocumentType, getIntakeConfigFromForm, validateIntake24HourTime } from './naming-form.ts';

declare module '../../page/operations.ts' {
  interface PageOperations {
    /** Shows a file in File Intake. */
    evidenceOpenInIntake(evidenceId: number): void;
    /** Unlocks a locked file; locks an unlocked one under its templated name. */
    evidenceToggleFilenameLock(evidenceId: number): Promise<void>;
    intakeLockAll(): Promise<void>;
    intakeUnlockAll(): Promise<void>;
  }
}

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'roles' | 'switchView'>;
/** A second lock of a file whose first is still under way would rename it again, to "…_1". */
const beingLocked = new Set<number>();

export const qelFilenameLock = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provide({ evidenceOpenInIntake, evidenceToggleFilenameLock, intakeLockAll, intakeUnlockAll });
    onMarkup('data-qel-action', {
      'intake-lock-selected': intakeLockSelected,
      'intake-unlock-selected': intakeUnlockSelected,
    });
  },
});

/** Returns the open case's id, or 0 after telling the user why they can't lock or unlock. */
function caseForLocking(): number {
  const { state, roles } = context;
  const isAllowed =
    roles.require('officer', 'lock or unlock filenames') && perform('ensureActiveCaseOrRedirect');
  return (isAllowed && state.bundle?.case.id) || 0;
}

const itemOf = (evidenceId: number | null) =>
  context.state.bundle?.evidence.find(({ id }) => id === evidenceId);

/** Makes the item the one that File Intake and its form are about. */
function primeIntakeSelectionForEvidence(evidenceId: number | null): EvidenceItem | undefined {
  const item = itemOf(evidenceId);
  if (item) {
    context.state.intake.selectedEvidenceId = item.id;
    showDraftOf(item);
  } else {
    context.showToast('Select a file first.', 'warning');
  }
  return item;
}

function evidenceOpenInIntake(evidenceId: number): void {
  if (perform('ensureActiveCaseOrRedirect') && primeIntakeSelectionForEvidence(evidenceId)) {
    context.switchView('intake');
  }
}

async function evidenceToggleFilenameLock(evidenceId: number): Promise<void> {
  const item = caseForLocking() && primeIntakeSelectionForEvidence(evidenceId);
  if (item) await (item.lockedAt ? intakeUnlockSelected() : intakeLockSelected());
}

async function intakeLockSelected(): Promise<void> {
  const { state, showToast } = context;
  const caseId = caseForLocking();
  const item = caseId && primeIntakeSelectionForEvidence(state.intake.selectedEvidenceId);
  if (!item || beingLocked.has(item.id) || !validateIntake24HourTime()) return;
  beingLocked.add(item.id);
  try {
    const storedName = await lockEvidenceWithCurrentNaming(caseId, item);
    const isShown = await refresh(
      'Filename locked, but the view could not refresh. Reload the view to see it.',
    );
    // A colleague may have renamed the file before this user locked it unchanged.
    if (isShown) showToast(`File locked: ${itemOf(item.id)?.storedName ?? storedName}`, 'success');
  } catch (error) {
    showToast(formatActionError('Locking the filename', error), 'error');
    await refresh(); // The steps before the failed one are stored.
  } finally {
    beingLocked.delete(item.id);
  }
}

/** The rename comes first: it is refused if a colleague has locked the file, and then nothing else may change. */
async function lockEvidenceWithCurrentNaming(caseId: number, item: EvidenceItem): Promise<string> {
  const { api, state } = context;
  if (keepsName(item)) {
    await lock(caseId, item);
    return item.storedName;
  }
  const { date, time, priority, classification } = changesOf(item);
  const form = getIntakeConfigFromForm();
  const cfg = { ...form, docType: form.docType || defaultDocumentType(state.settings) };
  changeDraft(item, cfg);
  const storedName = await rename(caseId, item, currentNameProposals().build(item, cfg, true), cfg);
  const metadata = {
    ...(cfg.docType !== item.docType && { doc_type: cfg.docType }),
    ...((date || time) && { event_at: enteredEventTime(item, cfg) }),
    ...(priority !== undefined && { priority_tag: priority }),
    ...(classification !== undefined && { classification_code: classification }),
  };
  if (Object.keys(metadata).length) {
    await confirmed(api.evidenceUpdate(caseId, item.id, metadata), 'The file metadata could not be saved.');
  }
  await lock(caseId, item);
  settleDraft(item, storedName);
  return storedName;
}

/** Returns the name that the host has stored, which may differ from the proposed one. */
async function rename(
  caseId: number,
  { id, storedName: expectedName }: EvidenceItem,
  name: string,
  { location: namingLocationCode }: IntakeConfig,
) {
  const options = { namingLocationCode, expectedName };
  const renaming = context.api.evidenceRename(caseId, id, name, undefined, options);
  return (await confirmed(renaming, 'The filename could not be saved.')).storedName;
}

const lock = (caseId: number, { id }: EvidenceItem) =>
  confirmed(context.api.evidenceLock(caseId, id), 'The filename could not be locked.');

const unlock = (caseId: number, { id }: EvidenceItem) =>
  confirmed(context.api.evidenceUnlock(caseId, id), 'The filename could not be unlocked.');

async function intakeUnlockSelected(): Promise<void> {
  const { state, showToast } = context;
  const caseId = caseForLocking();
  const item = caseId && itemOf(state.intake.selectedEvidenceId);
  if (!item) return;
  try {
    await unlock(caseId, item);
  } catch (error) {
    showToast(formatActionError('Unlocking the filename', error), 'error');
    await refresh(); // Another user may have removed the file.
    return;
  }
  const isShown = await refresh(
    'Filename unlocked, but the view could not refresh. Reload the view to see it.',
  );
  if (isShown) showToast('File unlocked for renaming.', 'info');
}

/** What the form gives all files when they are locked together. */
const SHARED = ['location', 'caseFolder', 'initials', 'includeTime', 'autoSequence'] as const;

/** Names each unlocked file from its own record and the form. One that was locked before keeps its name if it can. */
async function intakeLockAll(): Promise<void> {
  const caseId = caseForLocking();
  if (!caseId) return;
  showDraftOf(itemOf(context.state.intake.selectedEvidenceId));
  if (!validateIntake24HourTime()) return;
  const cfg = getIntakeConfigFromForm();
  const { build } = currentNameProposals();
  const shown = itemOf(context.state.intake.selectedEvidenceId);
  const hasNewForm = shown !== undefined && SHARED.some((member) => member in changesOf(shown));
  async function lockOne(item: EvidenceItem): Promise<void> {
    if (item.lockedAt || !item.path || beingLocked.has(item.id)) return;
    if (hasNewForm || !keepsName(item)) await rename(caseId, item, build(item, cfg, false), cfg);
    await lock(caseId, item);
  }
  if (await forEachItem('Locking filenames', lockOne)) context.showToast('All files locked.', 'success');
}

async function intakeUnlockAll(): Promise<void> {
  const { state, roles, showToast } = context;
  const caseId = caseForLocking();
  if (!caseId || !(await confirmAsync('Unlock ALL files for renaming?'))) return;
  if (state.activeCaseId !== caseId || !roles.require('officer', 'unlock filenames')) return;
  if (await forEachItem('Unlocking filenames', (item) => unlock(caseId, item))) {
    showToast('All files unlocked for renaming.', 'info');
  }
}

/** Goes on after a failure, with one toast for each. Returns whether every item succeeded. */
async function forEachItem(action: string, work: (item: EvidenceItem) => Promise<unknown>): Promise<boolean> {
  let hasFailed = false;
  for (const item of context.state.bundle?.evidence ?? []) {
    await work(item).catch((error: unknown) => {
      hasFailed = true;
      context.showToast(formatActionError(action, error), 'error');
    });
  }
  await refresh();
  return !hasFailed;
}

async function confirmed<Answer extends MutationResult>(request: Promise<Answer>, refusal: string) {
  const answer = await request;
  if (!answer.ok) throw new Error(answer.reason ?? refusal);
  return answer;
}

/** Reloads the case, which redraws every view of it. Returns whether that worked. */
async function refresh(warning?: string): Promise<boolean> {
  try {
    await loadActiveCaseBundle();
    return true;
  } catch (error) {
    console.error('The case could not be reloaded.', error);
    if (warning) context.showToast(warning, 'warning');
    return false;
  }
}
