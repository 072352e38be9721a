/*
 * Carries a database restore from the user's confirmation to the restart of the app, and shows the
 * notes that a restore leaves behind. After the question of what to restore, a loop sends the
 * request to the host and repeats it with a passphrase while the host asks for one. A success
 * drops the drafts, waits for the notes to be read and relaunches; a cancel or a failure frees the
 * button for another try. The in-flight flag, the operation id and the flag for shown notes are
 * shared across the module, and `init` must have stored the page context before anything else
 * runs.
 */
import { isRestoreNote } from '../../../src/shared/backup/restore-notes.ts';
import type { DbRestoreResult } from '../../../src/shared/channels/backup.ts';
import { formatActionError } from '../../page/action-error.ts';
import { dropAllDrafts } from '../../page/autosave.ts';
import type { PageContext } from '../../page/context.ts';
import { ask } from '../../page/dialogs.ts';
import { el, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { provide } from '../../page/operations.ts';
import { allowUnload } from '../../page/refused-edits.ts';
import { currentRole, followSession, onSessionEnd } from '../../page/session.ts';
import { hideDbModal } from '../../page/shared-dialog.ts';
import { drawNotes } from './notes.ts';
import { showDbPassphrasePrompt } from './passphrase-prompt.ts';

declare module '../../page/operations.ts' {
  interface PageOperations {
    /** Shows what a restore has to tell, once in each session, and waits until the user has read it. */
    showRestoreNotes(notes: readonly string[]): Promise<void>;
  }
}

const IN_PROGRESS = 'A restore is already in progress.';
/** Lets the notice of success show before the page goes away. */
const RELAUNCH_DELAY_MS = 900;

type Outcome = 'relaunching' | 'cancelled' | 'failed';

let context: Pick<PageContext, 'api' | 'showToast' | 'operations'>;
/**
 * Stays true after a successful restore, so that no second one starts while the page waits to go
 * away. It is cleared on a cancel, a failure, or a relaunch that did not work.
 */
let restoreUiInFlight = false;
/** The operation of the running restore, or of the last one. */
let runningId = '';
/** Whether this session has shown what an earlier restore tells. */
let areNotesShown = false;

export const qelRestoreUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    // After the operation centre, which would go on showing the extraction as the current step.
    given.api.onFileJobProgress(({ operationId, kind }) => {
      // Other file jobs can report here too, so only the end of the job with the running restore's
      // id moves the step.
      if (kind !== 'done' || !operationId || operationId !== runningId) return;
      given.operations.step(operationId, { currentStep: 'Checking and replacing the workspace' });
    });
    onMarkup('data-qel-action', { 'db-restore': dbRestore });
    provide({ showRestoreNotes });
    // The next session may belong to someone who has not seen the notes, so they count as unshown
    // again.
    onSessionEnd(() => {
      areNotesShown = false;
    });
  },
});

/** The busy button keeps the focus, and answers a second press with a warning. */
function setRestoreUiInFlight(isInFlight: boolean): void {
  restoreUiInFlight = isInFlight;
  const button = el('db-restore-btn');
  // Null removes the attribute. Only the ARIA state changes, not `disabled`, because a disabled
  // button fires no click and `dbRestore` could not answer it.
  button.ariaBusy = isInFlight ? 'true' : null;
  button.ariaDisabled = button.ariaBusy;
}

async function dbRestore(): Promise<void> {
  if (restoreUiInFlight) return context.showToast(IN_PROGRESS, 'warning');
  const restoreAuthDb = await askWhatToRestore();
  // `false` is a real answer, for case data only, so the check must be for null and not for a
  // falsy value.
  if (restoreAuthDb === null) return;
  setRestoreUiInFlight(true);
  // Starts as 'failed', so that an unexpected throw also frees the button in `finally`.
  let outcome: Outcome = 'failed';
  try {
    outcome = await runRestoreFlow(restoreAuthDb);
  } finally {
    // During a relaunch the button stays busy; `relaunch` frees it by itself if the restart fails.
    if (outcome !== 'relaunching') setRestoreUiInFlight(false);
  }
}

/** Resolves to whether the user accounts are restored too; null if the user dismisses the question. */
function askWhatToRestore(): Promise<boolean | null> {
  // Starts unchecked, so the accounts are replaced only if the user asks for it.
  const accounts = make('input', {
    type: 'checkbox',
    id: 'db-restore-auth-input',
    'aria-describedby': 'db-restore-auth-note',
  });
  const important = 'This will replace all current case data on this machine and restart QEL.';
  const note =
    "Leave this off for a case-data-only restore. With it on, the accounts on this machine are replaced: only user names and passwords from the backup can sign in afterwards. If nobody knows an administrator's password from that time, everyone is locked out.";
  return ask(
    {
      title: 'Restore from Backup',
      tone: 'warning',
      confirmLabel: 'Restore Backup',
      body: [
        make('p', {}, make('b', {}, important)),
        make(
          'label',
          { class: 'check-line' },
          accounts,
          'Also restore user accounts and roles from this backup',
        ),
        make('p', { class: 'field-hint', id: 'db-restore-auth-note' }, note),
      ],
    },
    () => accounts.checked,
  );
}

/**
 * Repeats the request until the host reports success, a refusal, or an error without a backup
 * path. For an encrypted backup, the first request carries no path and comes back with `zipPath`
 * and the reason `passphrase_required`. The second carries that path and the typed passphrase; if
 * this is wrong, the reason `invalid_passphrase` leads to a third round with the same path.
 */
async function runRestoreFlow(restoreAuthDb: boolean): Promise<Outcome> {
  const { api, operations, showToast } = context;
  // Taken before the first wait, so that `finishRestore` can tell whether the session that began
  // the restore still holds.
  const isSameSession = followSession();
  const operationId = operations.begin({
    kind: 'database-restore',
    title: 'Restoring database backup',
    currentStep: 'Opening backup',
    steps: [{ label: 'Opening backup', state: 'done' }, 'Restoring database files', 'Restarting QEL'],
    waitForResult: true,
  });
  // Has to be set before the request goes out, because the progress listener in `init` compares
  // against it.
  runningId = operationId;
  showToast('Restoring backup...', 'info', 8000);
  function cancelled(): Outcome {
    operations.cancel(operationId, 'Restore cancelled.');
    return 'cancelled';
  }

  try {
    // The host hands the chosen backup back, so that only the first request opens a dialog.
    let chosen: { readonly zipPath: string; readonly passphrase: string } | undefined;
    while (true) {
      operations.step(operationId, { currentStep: 'Restoring database files', percent: null });
      // Spreading `undefined` adds no members, so the first request has neither path nor
      // passphrase.
      const answer = await api.dbRestore({ restoreAuthDb, operationId, ...chosen });
      if (answer.ok) {
        await finishRestore(answer, operationId, isSameSession);
        return 'relaunching';
      }
      // An answer without `error` is a refusal: either the choice was cancelled, or another
      // restore is already running.
      if (!('error' in answer)) {
        if (answer.reason === 'cancelled') return cancelled();
        operations.fail(operationId, IN_PROGRESS);
        showToast(IN_PROGRESS, 'warning');
        return 'failed';
      }
      // Without a path there is nothing to ask a passphrase for, so the error goes to the `catch`
      // below, which formats and shows it.
      if (!('zipPath' in answer)) throw new Error(answer.error);

      operations.step(operationId, { currentStep: 'Waiting for backup passphrase' });
      const passphrase = await requestRestorePassphrase(answer.reason, restoreAuthDb);
      if (passphrase === null) return cancelled();
      chosen = { zipPath: answer.zipPath, passphrase };
    }
  } catch (error) {
    const message = formatActionError('Restoring the backup', error, { fallback: 'Restore failed' });
    operations.fail(operationId, message);
    showToast(message, 'error', 7000);
    return 'failed';
  }
}

/**
 * Keyed by the reason in the host's answer. The keys also type the parameter of
 * `requestRestorePassphrase`, so a further reason does not compile until it has its texts here.
 */
const PASSPHRASE_TEXTS = {
  passphrase_required: {
    important: 'This backup contains an encrypted case database.',
    rest: 'Enter the backup passphrase to restore it.',
    confirmLabel: 'Restore Encrypted Backup',
  },
  invalid_passphrase: {
    important: 'The backup passphrase was incorrect.',
    rest: 'Enter the correct backup passphrase to continue restoring.',
    confirmLabel: 'Retry Restore',
  },
} as const;

/** Resolves to null if the user dismisses the prompt. */
function requestRestorePassphrase(
  reason: keyof typeof PASSPHRASE_TEXTS,
  restoreAuthDb: boolean,
): Promise<string | null> {
  const { important, rest, confirmLabel } = PASSPHRASE_TEXTS[reason];
  const accounts = 'User accounts will also be restored if the backup contains qel-auth.sqlite.';
  return new Promise((resolve) => {
    showDbPassphrasePrompt({
      title: 'Encrypted Backup',
      body: [
        make('p', {}, make('b', {}, important)),
        make('p', {}, rest),
        ...(restoreAuthDb ? [make('p', {}, accounts)] : []),
      ],
      tone: 'warning',
      confirmLabel,
      onSubmit(passphrase) {
        // Must come before the modal is hidden. Hiding can run `onHidden`, and a promise keeps its
        // first result, so the null from there no longer counts.
        resolve(passphrase);
        hideDbModal('confirmed');
      },
      onHidden: () => resolve(null),
    });
  });
}

/**
 * The restart waits until the notes are closed. The host hears of a confirmation only if the
 * session that began the restore is still there and its user confirmed; if that message fails, it
 * is logged and the restart goes on.
 */
async function finishRestore(
  answer: DbRestoreResult,
  operationId: string,
  isSameSession: () => boolean,
): Promise<void> {
  const { api, operations, showToast } = context;
  dropAllDrafts(); // Their ids belong to the restored records now.
  operations.complete(operationId, 'Restore complete. Restarting QEL.');
  // If the workstation is locked meanwhile, the notes come after the next sign-in of an administrator.
  if (isSameSession() && (await showNotes(answer))) await api.dbConfirmRestoreNotes().catch(console.error);
  const done = answer.authDbRestored
    ? 'Restore complete - case data and user accounts restored. Restarting app...'
    : 'Restore complete - restarting app...';
  showToast(done, 'success');
  await relaunch();
}

/** Shows what someone has to read before the restart. Resolves to null if nobody has confirmed it. */
function showNotes({ warnings, cleanupIncomplete }: DbRestoreResult): Promise<true | null> {
  // Keeps the warnings that are restore notes and, after an incomplete cleanup, also the first one
  // whatever it says. Of three warnings with only the last a restore note, two remain if
  // `cleanupIncomplete` is set, otherwise one.
  const notes = warnings.filter(
    (warning, place) => isRestoreNote(warning) || (cleanupIncomplete && place === 0),
  );
  const tone = toneOf(notes);
  return ask(
    {
      title: tone === 'success' ? 'Restore complete' : 'Restore completed with warnings',
      tone,
      body: [drawNotes(notes)],
      confirmLabel: 'Restart QEL',
      dismissible: false,
    },
    () => true as const,
  );
}

/**
 * An empty list counts as success, since `every` holds for no elements. A single note with another
 * prefix, such as 'Database note: ', turns the whole dialog into a warning.
 */
const toneOf = (notes: readonly string[]): 'success' | 'warning' =>
  notes.every((note) => /^(Account|Safety) note: /.test(note)) ? 'success' : 'warning';

const SEEN_BY_ALL = 'Every administrator sees this after signing in, until one has confirmed it.';

async function showRestoreNotes(notes: readonly string[]): Promise<void> {
  if (areNotesShown) return;
  // Set before the dialog is awaited, so that a second call returns at once while the first is
  // still open.
  areNotesShown = true;
  // Read once before the dialog opens, so that the text, the buttons and the confirmation below
  // follow the same role.
  const isAdministrator = currentRole() === 'admin';
  const isConfirmed = await ask(
    {
      title: notes.some((note) => note.startsWith('Database note: '))
        ? 'The case database was missing'
        : 'A backup was restored',
      tone: toneOf(notes),
      body: [...(isAdministrator ? [make('p', {}, SEEN_BY_ALL)] : []), drawNotes(notes)],
      cancelLabel: 'Later',
      confirmLabel: isAdministrator ? 'Confirm' : 'OK',
      showCancel: isAdministrator,
      restoreFocus: false,
    },
    () => true,
  );
  // Other roles can read and close the notes, but their OK does not reach the host, so an
  // administrator still gets to see them.
  if (isConfirmed && isAdministrator) await context.api.dbConfirmRestoreNotes().catch(console.error);
}

/**
 * Handles its own failure and does not throw. An error from here would reach the `catch` in
 * `runRestoreFlow` and mark a completed restore as failed.
 */
async function relaunch(): Promise<void> {
  await new Promise((resolve) => setTimeout(resolve, RELAUNCH_DELAY_MS));
  try {
    allowUnload(); // The edits that it protects belong to the data that was replaced.
    await context.api.appRelaunch();
  } catch (error) {
    console.error('The restart after a restore failed.', error);
    // The page stays after all, and `dbRestore` has left the button busy in the expectation of a
    // restart.
    setRestoreUiInFlight(false);
    const advice = 'Close and reopen QEL manually.';
    context.showToast(
      `Restore is complete, but QEL could not restart automatically. ${advice}`,
      'warning',
      10_000,
    );
  }
}
