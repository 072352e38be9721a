import { codeOf, QelError } from '../../src/shared/errors.ts';
import type { StatementRecord } from '../../src/shared/statements/statement-record.ts';
import { formatActionError } from '../page/action-error.ts';
import { createAutosave, UNFINISHED } from '../page/autosave.ts';
import type { PageContext } from '../page/context.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { refreshCase } from '../page/open-case.ts';
import { saveOrOfferToDiscard } from '../page/refused-edits.ts';
import { collectPatch, partOf, readTakenAt, type Sheet, showText } from './statement-sheet.ts';
import { displayStatus } from './statement-words.ts';

const TIME_NOT_SAVED = 'Date and time are not saved. Enter date and 24-hour time (HH:mm).';

interface Draft {
  readonly sheet: Sheet;
  /** True once all but an incomplete date and time is stored. */
  isTextStored?: boolean;
}

interface Options extends Pick<PageContext, 'api' | 'showToast'> {
  readonly onSaved: (record: StatementRecord) => void;
  /** The sheet's controls now hold edits that will never be stored. */
  readonly onDiscarded: () => void;
}

/** Saves the edits of statement drafts, and keeps each sheet's save status true. */
export function createStatementDrafts({ api, showToast, onSaved, onDiscarded }: Options) {
  /** Each edit queues a new object; the controls are read when the draft is sent. */
  const autosave = createAutosave<Draft>({
    what: (drafts) =>
      drafts.every(({ isTextStored }) => isTextStored)
        ? 'Statement date and time'
        : 'Statement text and details',
    pauseMs: 500,
    async save(id, draft) {
      const { sheet } = draft;
      try {
        if (draft.isTextStored) throw new QelError(UNFINISHED, TIME_NOT_SAVED);
        const patch = collectPatch(sheet);
        const expectedEditVersion = sheet.record.editVersion;
        // If the window closes before the previous save has answered, the edit version here is out of date.
        const chain = { saveId: crypto.randomUUID(), followsSaveId: sheet.lastSaveId };
        sheet.lastSaveId = chain.saveId;
        sheet.record = await api.statementUpdateDraft(id, { ...patch, ...chain, expectedEditVersion });
        partOf(sheet, 'not-saved').hidden = true;
        onSaved(sheet.record);
        draft.isTextStored = patch.takenAt === undefined;
        if (draft.isTextStored) throw new QelError(UNFINISHED, TIME_NOT_SAVED);
      } catch (error) {
        showRefusal(sheet, error);
        throw error;
      }
      if (autosave.draftOf(id) === draft) showStatus(sheet, 'Saved');
    },
    onFailed(error) {
      if (codeOf(error) !== UNFINISHED) showToast(formatActionError('Statement save', error), 'error', 7000);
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
        showToast(TIME_NOT_SAVED, 'warning');
        return autosave.flush();
      }
      return saveOrOfferToDiscard(autosave, onDiscarded);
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
  showText(sheet, 'save-status', text);
  if (isError) status.dataset.state = 'error';
  else delete status.dataset.state;
}

function showRefusal(sheet: Sheet, error: unknown): void {
  const isTimeInvalid = codeOf(error) === UNFINISHED;
  showStatus(sheet, isTimeInvalid ? TIME_NOT_SAVED : 'Save failed', true);
  if (isTimeInvalid) return;
  partOf(sheet, 'not-saved-reason').textContent = hostMessageOf(error);
  partOf(sheet, 'not-saved').hidden = false;
}
