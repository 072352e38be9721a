/*
 * Removes a file from the open case after checking the user's role, the file's lock and legal
 * hold, and the user's consent. Unsaved notes are stored and the case is reloaded before the
 * question is asked, so the dialog describes the current file. The conditions are tested again
 * after each wait, because the case can change meanwhile. Both Remove buttons share this path and
 * differ in how a refusal is shown: one opens a dialog, the other a toast.
 */
import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { HELD, LEGAL_HOLD, lockedBefore } from '../../src/shared/evidence/flags.ts';
import { assertCaseEditable } from '../cases/case-changes.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { confirmAsync } from '../page/dialogs.ts';
import { onMarkup } from '../page/markup.ts';
import { loadActiveCaseBundle, refreshCase, storeInCase } from '../page/open-case.ts';
import { getCurrentUser } from '../page/session.ts';
import { hideDbModal, showDbModal } from '../page/shared-dialog.ts';
import { activeCaseFilesItem } from './case-files.ts';
import { saveNotes } from './evidence-notes.ts';

type TellRefusal = (message: string) => void;

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'roles'>;

/** The Remove buttons of the Files tab and of File Intake. */
export const qelFileRemovalUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-bridge-action', {
      'evidence-remove': ({ dataset }) => confirmRemoval(Number(dataset.evidenceId), showRefusal),
      'intake-remove-file': ({ dataset }) =>
        confirmRemoval(Number(dataset.evidenceId), (message) => context.showToast(message, 'error')),
    });
  },
});

async function confirmRemoval(id: number, tellRefusal: TellRefusal): Promise<void> {
  const { state, roles } = context;
  // Gives the file as the case holds it now, or null if the role is insufficient or the file is
  // gone. It is a function because each await can change the answer.
  const removable = () =>
    (roles.require('investigator', 'remove files') && activeCaseFilesItem(state, id)) || null;
  if (!removable() || !assertCaseEditable()) return;
  try {
    // Saving comes before the reload, so that the item read back carries the note just written.
    await saveNotes();
    await loadActiveCaseBundle(); // The user agrees to the removal of what the file is now.
  } catch (error) {
    return tellRefusal(formatActionError('Reading the file', error));
  }
  const item = removable();
  if (!item) return;
  // The lock and the hold are tested on the reloaded item, since another user may have set them
  // after the drawer was drawn.
  if (item.lockedAt) return tellRefusal(lockedBefore('removing'));
  if (item.flags.includes(LEGAL_HOLD)) return tellRefusal(HELD);
  const { originalName, storedName } = item; // Another file may have the same original name.
  const losses = 'Its notes and links are removed with it. The stored original is deleted, too.';
  const body = `${originalName}\nStored as ${storedName}\n\n${losses}`;
  if (!(await confirmAsync('Remove file?', body))) return;
  // The item from before the dialog is passed on, not a fresh one, because that is the version the
  // user agreed to remove.
  if (removable() && state.bundle) await removeFile(state.bundle.case.id, item, tellRefusal);
}

async function removeFile(caseId: number, item: EvidenceItem, tellRefusal: TellRefusal): Promise<void> {
  const { api, state, showToast } = context;
  const { id, updatedAt, note } = item;
  try {
    // The time of the last update and the note tell the host which version of the file the user
    // saw.
    const removal = api.evidenceRemove(caseId, id, getCurrentUser(), { updatedAt, note });
    const { cleanupWarning } = await storeInCase(caseId, removal, (bundle) => ({
      ...bundle,
      evidence: bundle.evidence.filter((one) => one.id !== id),
    }));
    if (cleanupWarning) showToast(cleanupWarning, 'warning', 8000);
  } catch (error) {
    refreshCase(); // Another user may have removed the file first.
    return tellRefusal(
      formatActionError('Removing the file', error, { fallback: 'The file could not be removed.' }),
    );
  }
  // A selection in File Intake that points to another file is left as it is.
  if (state.intake.selectedEvidenceId === id) state.intake.selectedEvidenceId = null;
  // The case lists count the files too.
  await loadActiveCaseBundle().catch((error) =>
    showToast(formatActionError('Refreshing the file list', error), 'warning'),
  );
}

function showRefusal(message: string): void {
  showDbModal({
    title: /file is locked/i.test(message) ? 'File is Locked' : 'Cannot Remove File',
    body: message,
    tone: 'warning',
    confirmLabel: 'OK',
    showCancel: false,
    onConfirm: () => hideDbModal('confirmed'),
  });
}
