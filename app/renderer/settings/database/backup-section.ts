/*
 * Runs a database backup from its button and reports it in the operation centre, in toasts and, if
 * originals stop it, in a dialog. dbBackup begins the operation, notes its id in `runningId` and
 * waits for the host, while showStep turns the host's progress events for that id into steps. Each
 * outcome ends the operation as completed, failed or cancelled. Toasts, the dialog and the
 * button's "Done" appear only if the same user is still there.
 */
import { describeStoppingFile, type StoppedBackup } from '../../../src/shared/backup/readiness.ts';
import type { FileJobProgressEvent } from '../../../src/shared/channels/events.ts';
import { codeOf } from '../../../src/shared/errors.ts';
import { showHiddenControls } from '../../../src/shared/reports/html.ts';
import { countOf } from '../../../src/shared/text.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { ask } from '../../page/dialogs.ts';
import { icon, make } from '../../page/elements.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { onMarkup } from '../../page/markup.ts';
import { followUser } from '../../page/session.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { drawNotes } from './notes.ts';
import { backupResultMessage } from './readiness-texts.ts';
import { showLastBackup } from './workspace-activity.ts';

/**
 * STEP_OF_JOB and showStep refer to these by index, so the order matters.
 */
const STEPS = ['Preparing backup', 'Copying database files', 'Saving backup'];
/**
 * How long the button reads "Done" before its label returns.
 */
const DONE_MS = 1800;

let context: Pick<PageContext, 'api' | 'showToast' | 'operations'>;
/** The operation of the running backup, or of the last one. */
let runningId = '';

export const qelBackupUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    given.api.onFileJobProgress(showStep); // After the operation centre, which words the progress of any job.
    onMarkup('data-qel-action', { 'db-backup': (button) => runOnce(button, () => dbBackup(button)) });
  },
});

async function dbBackup(button: HTMLElement): Promise<void> {
  const { api, operations, showToast } = context;
  const isSameUser = followUser();
  // Hidden until the user has chosen where to save the backup.
  const operationId = operations.beginDeferred({
    kind: 'database-backup',
    title: 'Creating database backup',
    currentStep: 'Preparing backup',
    steps: STEPS,
    waitForResult: true,
  });
  // Set before the host is called, because showStep ignores events for any other id.
  runningId = operationId;
  try {
    const answer = await api.dbBackup(operationId);
    if (answer.ok) showLastBackup(answer.backupTime);
    // A cancellation can arrive as an answer, as here, or as an error with the code checked in
    // `catch`. Both end the operation in the same way and show no toast.
    if (!answer.ok && answer.reason === 'cancelled')
      return operations.cancel(operationId, 'Backup cancelled.');
    if (!answer.ok && answer.reason === 'stopped') {
      // Comes before the user check: the operation has to end even if someone else is signed in by
      // now.
      operations.fail(operationId, STOPPED_TEXT);
      if (isSameUser()) await showStoppingFiles(answer);
      return;
    }
    // Any reason not handled above is reported like a failed call.
    if (!answer.ok) throw new Error(answer.reason);

    const { qualifications, restoreRefusal } = answer;
    const { firstObservedBaselines } = qualifications;
    // The file exists even if it could not be restored, so the operation still completes. The
    // refusal then takes the place of the note about baselines and turns the toast into a warning.
    const message = restoreRefusal
      ? `Backup saved, but QEL could not restore it. Contact support before you rely on it. Reason: ${restoreRefusal}`
      : backupResultMessage(firstObservedBaselines);
    operations.complete(operationId, message);
    if (!isSameUser()) return;
    // Both kinds of reservation make a longer text, which stays for 12 seconds.
    const isQualified = restoreRefusal || firstObservedBaselines;
    showToast(message, restoreRefusal ? 'warning' : 'success', isQualified ? 12_000 : undefined);
    await showDone(button);
  } catch (error) {
    if (codeOf(error) === 'FILE_JOB_CANCELED') return operations.cancel(operationId, 'Backup cancelled.');
    operations.fail(operationId, hostMessageOf(error) || 'Backup failed');
    if (!isSameUser()) return;
    // The operation's title already says what failed; the toast stands alone and has to name the
    // action.
    const message = formatActionError('Creating the backup', error, { fallback: 'Backup failed' });
    showToast(message, 'error', 7000);
  }
}

const STOPPED_TEXT = 'Backup not created: originals are missing or changed.';

function showStoppingFiles({ files, isCancelled }: StoppedBackup): Promise<unknown> {
  // After a cancelled check the list may be incomplete, and the dialog must not pass it off as the
  // full count.
  const rest = isCancelled ? ' It was cancelled before all others were checked, so there may be more.' : '';
  const found = `The backup would lack ${countOf(files.length, 'file')}.${rest} Put lost and changed originals back where they belong, then start the backup again.`;
  return ask(
    {
      title: 'Backup not created',
      tone: 'danger',
      body: [
        make('p', {}, found),
        drawNotes(files.map((file) => showHiddenControls(describeStoppingFile(file)))),
      ],
      confirmLabel: 'OK',
      showCancel: false,
    },
    () => true,
  );
}

/** The step that each of the host's jobs belongs to; every other job copies. */
const STEP_OF_JOB: Readonly<Partial<Record<FileJobProgressEvent['type'], number>>> = {
  'database backup': 0,
  verifyZippedFiles: 2,
};

function showStep({ operationId, type, kind, failedCount }: FileJobProgressEvent): void {
  // Leaves out other jobs, which share this event, and events that are not about progress.
  if (!operationId || operationId !== runningId || kind !== 'progress') return;
  // From the first bad file on, no backup will result, so the usual steps are removed and the
  // count is shown instead.
  if (failedCount) {
    const currentStep = stoppedText(Number(failedCount));
    context.operations.step(operationId, { currentStep, steps: [] });
    return;
  }
  // 'verifyZippedFiles' gives 2, "Saving backup", and an unlisted type gives 1, "Copying database
  // files". 'database backup' gives 0, which `??` keeps; `||` would turn it into 1.
  context.operations.step(operationId, { currentStep: STEPS[STEP_OF_JOB[type] ?? 1] ?? '' });
}

/** The host reads all other originals before it refuses the backup, which takes as long as the backup would. */
const stoppedText = (count: number): string =>
  `No backup will be created: ${countOf(count, 'file')} ${count === 1 ? 'is' : 'are'} missing or changed. Checking the others, to name them all. You can cancel.`;

async function showDone(button: HTMLElement): Promise<void> {
  // Kept as plain text and put back as such once the time is up.
  const label = button.textContent;
  button.classList.remove('shows-busy'); // It is, until the label is back.
  button.replaceChildren(icon('check'), 'Done');
  await new Promise((resolve) => setTimeout(resolve, DONE_MS));
  button.replaceChildren(label);
  button.classList.add('shows-busy');
}
