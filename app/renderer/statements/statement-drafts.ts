import { codeOf, QelError } from '../../src/shared/errors.ts';
import type { StatementRecord } from '../../src/shared/statements/statement-record.ts';
import { formatActionError } from '../page/action-error.ts';
import { createAutosave } from '../page/autosave.ts';
import type { PageContext } from '../page/context.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { refreshCase } from '../page/open-case.ts';
import { saveOrOfferToDiscard } from '../page/refused-edits.ts';
import { collectPatch, partOf, readTakenAt, type Sheet } from './statement-sheet.ts';
import { displayStatus } from './statement-words.ts';

const INVALID_TIME = 'QEL_STATEMENT_TIME_INVALID';
const ENTER_TIME = 'Enter date and 24-hour time (HH:mm).';

interface Options extends Pick<PageContext, 'api' | 'showToast'> {
  readonly onSaved: (record: StatementRecord) => void;
  /** The sheet's controls now hold edits that will never be stored. */
  readonly onDiscarded: () => void;
}

/** Saves the edits of statement drafts, and keeps each sheet's save status true. */
export function createStatementDrafts({ api, showToast, onSaved, onDiscarded }: Options) {
  /** Each edit queues a new object; the controls are read when the draft is sent. */
  const autosave = createAutosave<{ readonly sheet: Sheet }>({
    pauseMs: 500,
    async save(id, draft) {
      const { sheet } = draft;
      try {
        const patch = collectPatch(sheet);
        if (!patch) throw new QelError(INVALID_TIME, ENTER_TIME);
        const expectedEditVersion = sheet.record.editVersion;
        // If the window closes before the previous save has answered, the edit version here is out of date.
        const chain = { saveId: crypto.randomUUID(), followsSaveId: sheet.lastSaveId };
        sheet.lastSaveId = chain.saveId;
        sheet.record = await api.statementUpdateDraft(id, { ...patch, ...chain, expectedEditVersion });
      } catch (error) {
        showRefusal(sheet, error);
        throw error;
      }
      partOf(sheet, 'not-saved').hidden = true;
      if (autosave.draftOf(id) === draft) showStatus(sheet, 'Saved');
      onSaved(sheet.record);
    },
    onFailed(error) {
      if (codeOf(error) !== INVALID_TIME)
        showToast(formatActionError('Statement save', error), 'error', 7000);
      if (codeOf(error) === 'QEL_CASE_NOT_FOUND') refreshCase(); // Leaves the purged case.
    },
  });
  const unsavedSheets = (): Sheet[] => autosave.waiting().map(([, { sheet }]) => sheet);

  return {
    unsavedSheets,
    flush: autosave.flush,
    scheduleSave(sheet: Sheet): void {
      autosave.queue(sheet.record.id, { sheet });
      showStatus(sheet, 'Saving...');
    },
    /** Flushes before a step that would lose the edits. If they stay unsaved, the user is shown a way on. */
    async settle(): Promise<boolean> {
      if (unsavedSheets().some((sheet) => sheet.element.isConnected && readTakenAt(sheet) === null)) {
        showToast(`The Statement is not saved. ${ENTER_TIME}`, 'warning');
        return autosave.flush();
      }
      return saveOrOfferToDiscard(autosave, 'Statement text and details', onDiscarded);
    },
  };
}

/** The status of a sheet without edits. */
export function showStoredStatus(sheet: Sheet): void {
  const { status } = sheet.record;
  showStatus(sheet, status === 'draft' ? 'Saved' : displayStatus(status));
}

function showStatus(sheet: Sheet, text: string, isError = false): void {
  const status = partOf(sheet, 'save-status');
  if (status.textContent !== text) status.textContent = text;
  if (isError) status.dataset.state = 'error';
  else delete status.dataset.state;
}

function showRefusal(sheet: Sheet, error: unknown): void {
  const isTimeInvalid = codeOf(error) === INVALID_TIME;
  showStatus(sheet, isTimeInvalid ? ENTER_TIME : 'Save failed', true);
  if (isTimeInvalid) return;
  partOf(sheet, 'not-saved-reason').textContent = hostMessageOf(error);
  partOf(sheet, 'not-saved').hidden = false;
}
