/*
 * Brings files into a case, either picked in a dialog or queued by the new-case wizard, and
 * follows each import as an operation with steps. Both ways call the host, refresh the view
 * through the same function if the user is still the same, and then end the operation according to
 * the outcome. The refresh reports files left out, reloads the case, selects the newest file and
 * starts hashing items that lack a baseline. Since the user may switch case or sign out during a
 * wait, case and user are noted before it and compared after it.
 */
import { codeOf } from '../../src/shared/errors.ts';
import type { EvidenceImportResult } from '../../src/shared/evidence/import-result.ts';
import { normalizeStorageRules } from '../../src/shared/settings/storage-settings.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { onMarkup } from '../page/markup.ts';
import { followCase, loadActiveCaseBundle } from '../page/open-case.ts';
import { perform, provide } from '../page/operations.ts';
import { followUser } from '../page/session.ts';
import { selectEverywhere } from './case-files.ts';
import { type ImportOutcome, importNoticesOf, importOutcomeOf, leftOutLines } from './import-outcome.ts';

type ImportRefusal =
  { readonly ok: false; readonly reason: 'role_denied' | 'in_progress' } | { readonly canceled: true };

/**
 * Adds these signatures to the shared interface by declaration merging, so perform and provide
 * know their types. The implementations are supplied in init.
 */
declare module '../page/operations.ts' {
  interface PageOperations {
    /** Lets the user pick files for the open case. Rejects if the import fails before its first file. */
    addEvidenceFromCaseWorkspace(options?: {
      asEvidence?: boolean;
    }): Promise<EvidenceImportResult | ImportRefusal>;
    /** The same for ordinary files, with a toast for a failure. */
    qelAddEvidenceClick(): Promise<unknown>;
    /** Imports the files that the new-case wizard has queued, and reports every outcome itself. */
    importNewCaseFiles(caseId: number, paths: readonly string[]): Promise<void>;
  }
}

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'roles' | 'operations'>;
/** The import whose files the user is choosing. From its first copy on, the next one may begin. */
let choosing: string | undefined;

/** Starts the host's imports, follows them in the operation centre and shows their files afterwards. */
export const qelFileImport = Object.freeze({
  init(given: typeof context): void {
    context = given;
    given.api.onFileJobProgress(({ operationId, fileIndex }) => {
      // Progress of another import must not release this dialog, hence the id. A missing or zero
      // fileIndex means that no file has been reported yet.
      if (fileIndex && operationId === choosing) choosing = undefined;
    });
    provide({ addEvidenceFromCaseWorkspace, qelAddEvidenceClick, importNewCaseFiles });
    onMarkup('data-qel-action', { 'case-add-files': qelAddEvidenceClick });
  },
});

/**
 * Turns a rejection into a toast and a plain result, so callers of this variant need no catch of
 * their own.
 */
const qelAddEvidenceClick = () =>
  addEvidenceFromCaseWorkspace().catch((error: unknown) => {
    context.showToast(formatActionError('Importing files', error), 'error', 7000);
    return { ok: false };
  });

export async function addEvidenceFromCaseWorkspace({
  asEvidence = false,
} = {}): Promise<EvidenceImportResult | ImportRefusal> {
  const { state, roles, showToast } = context;
  if (!roles.require('officer', 'add files')) return { ok: false, reason: 'role_denied' };
  if (!state.bundle) return { canceled: true };
  // No await lies between this test and the assignment in importPickedFiles, so two quick presses
  // cannot both get past it.
  if (choosing) {
    showToast('Choose the files in the dialog that is already open.', 'info');
    return { ok: false, reason: 'in_progress' };
  }
  return importPickedFiles(state.bundle.case.id, asEvidence);
}

/**
 * Runs one import from dialog to final status. A cancellation resolves with canceled, while other
 * failures mark the operation as failed and are thrown again for the caller.
 */
async function importPickedFiles(caseId: number, asEvidence: boolean) {
  const { api, operations, showToast } = context;
  const isSameUser = followUser();
  const operationId = operations.beginDeferred({
    kind: asEvidence ? 'evidence-coc-import' : 'file-import',
    title: asEvidence ? 'Importing digital evidence' : 'Importing files',
    currentStep: 'Selecting files',
    // The operation stays hidden until the copying begins.
    steps: [
      { label: 'Selecting files', state: 'done' },
      { label: 'Copying files', state: 'active' },
      'Refreshing evidence',
    ],
    waitForResult: true,
  });
  choosing = operationId;
  try {
    // No paths are passed, which leaves the choice to the dialog. The operation id lets the
    // progress listener recognise this import.
    const result = await api.evidenceAdd(caseId, undefined, { asEvidence, operationId });
    const latest = result.added.at(-1);
    // An import cancelled after two files still has to show those two; one cancelled with nothing
    // added has nothing to refresh. A finished import that added nothing goes on too, so that its
    // notices appear.
    if ((latest || !result.canceled) && isSameUser()) {
      operations.step(operationId, { currentStep: 'Refreshing evidence', percent: null });
      await refreshEvidenceIntakeAfterImport(caseId, result).catch((error: unknown) => {
        // Once files have been added, a failed refresh must not make the import look failed, so it
        // only warns. With nothing added, the error goes to the outer catch.
        if (!latest) throw error;
        showToast('Files were added. Reopen the case to refresh the view.', 'warning');
      });
    }
    const outcome = importOutcomeOf(result, 'File import cancelled.');
    // The link to the item is offered for a plain success with at least one file. Everything else
    // ends through endOperation.
    if (latest && outcome.status === 'success') {
      const action = {
        label: result.added.length > 1 ? 'View latest item' : 'View item',
        // The case id is passed along because the user may press this when another case is open.
        run: () => perform('viewImportedEvidenceItem', caseId, latest.id),
      };
      const text = `${outcome.text} Added to ${asEvidence ? 'Evidence' : 'Files'}.`;
      operations.complete(operationId, text, { action, details: leftOutLines(result) });
    } else {
      endOperation(operationId, outcome, result);
    }
    return result;
  } catch (error) {
    if (isCancel(error)) {
      operations.cancel(operationId, 'File import cancelled.');
      return { canceled: true } as const;
    }
    operations.fail(operationId, formatActionError('Importing files', error));
    throw error;
  } finally {
    // A second import may have opened its dialog while this one was copying. Clearing without the
    // comparison would drop the guard of that newer dialog.
    if (choosing === operationId) choosing = undefined;
  }
}

/**
 * The paths are already known, so no dialog opens and choosing is left alone. Errors from the host
 * end the operation and are not passed on to the wizard.
 */
async function importNewCaseFiles(caseId: number, paths: readonly string[]): Promise<void> {
  const { api, operations, showToast } = context;
  const isSameUser = followUser();
  const operationId = operations.begin({
    kind: 'new-case-file-import',
    title: 'Importing new case files',
    currentStep: `Copying ${paths.length} selected file${paths.length === 1 ? '' : 's'}`,
    steps: [
      { label: 'Creating case', state: 'done' },
      { label: 'Copying files', state: 'active' },
      'Refreshing workspace',
    ],
    waitForResult: true,
  });
  try {
    const result = await api.evidenceAddByPaths(caseId, paths, undefined, { asEvidence: false, operationId });
    if (isSameUser()) {
      operations.step(operationId, { currentStep: 'Refreshing workspace', percent: null });
      // A failed refresh only warns, so the operation still ends with the outcome of the import
      // itself.
      await refreshEvidenceIntakeAfterImport(caseId, result).catch(() =>
        showToast('Files were added, but the evidence view needed an extra refresh.', 'warning'),
      );
    }
    endOperation(operationId, importOutcomeOf(result, result.message || 'File import canceled.'), result);
  } catch (error) {
    if (isCancel(error)) return operations.cancel(operationId, 'File import canceled.');
    console.error('The files of the new case could not be imported.', error);
    operations.fail(operationId, error);
    showToast(`Some files could not be imported: ${hostMessageOf(error)}`, 'warning');
  }
}

/** The host rejects an import that is cancelled during its first file, though nothing has gone wrong. */
const isCancel = (error: unknown): boolean => codeOf(error) === 'FILE_JOB_CANCELED';

/**
 * Maps the outcome to one of three endings. A status other than cancelled or error counts as
 * complete, with the files left out listed in the details.
 */
function endOperation(
  operationId: string,
  { status, text }: ImportOutcome,
  result: EvidenceImportResult,
): void {
  const { cancel, fail, complete } = context.operations;
  const details = leftOutLines(result);
  if (status === 'cancelled') cancel(operationId, text);
  else if (status === 'error') fail(operationId, text, { details });
  else complete(operationId, text, { details });
}

/** Another selection would give the rest of the text to another file. */
const isEditingFile = (): boolean =>
  document.activeElement?.matches(
    ':is(#file-drawer, #view-intake) :is(input:not([type="search"]), select, textarea)',
  ) ?? false;

/** Tells which files were left out, reloads the case and selects its newest file, unless the user is writing about another. */
async function refreshEvidenceIntakeAfterImport(caseId: number, result: EvidenceImportResult): Promise<void> {
  const { state, showToast } = context;
  // The size limit is read from the current settings and used for the wording of the notices;
  // nothing is filtered here.
  const { maxFileSize } = normalizeStorageRules(state.settings.storage);
  for (const notice of importNoticesOf(result, maxFileSize)) showToast(...notice);

  const latest = result.added.at(-1);
  const elsewhere = 'Files were imported into the original case and remain available there.';
  // The import may outlast the user's stay in the case. Reloading now would refresh a different
  // case, so the user is just told where the files went.
  if (state.activeCaseId !== caseId) {
    if (latest) showToast(`${elsewhere} Reopen that case to review naming.`, 'info', 7000);
    return;
  }
  // The first check covers the time of the import, this one the time of the reload. It has to be
  // taken before the await.
  const isCurrent = followCase();
  await loadActiveCaseBundle();
  if (!isCurrent()) {
    if (latest) showToast(elsewhere, 'info', 7000);
    return;
  }
  if (latest && !isEditingFile()) selectEverywhere(state, latest.id);
  // Not awaited, so that hashing does not hold up the end of the import. It therefore needs its
  // own catch.
  autoHashNewEvidence(caseId).catch((error) => console.warn('New baselines could not be shown.', error));
}

/** Verified intake gives every file a baseline, so this finds only items that came in some other way. */
async function autoHashNewEvidence(caseId: number): Promise<void> {
  const { api, state } = context;
  // Physical items and items without a path have no file to hash.
  const lacking = (state.bundle?.evidence ?? []).filter(
    ({ sha256Hash, path, itemType }) => !sha256Hash && path && itemType !== 'physical',
  );
  // Hashes one file at a time, and a failure is logged without stopping the rest. Three files
  // lacking a baseline mean three requests and then a single reload.
  for (const { id } of lacking) {
    await api
      .evidenceHash(caseId, id)
      .catch((error) => console.warn('A baseline could not be stored.', error));
  }
  if (lacking.length) await loadActiveCaseBundle();
}
