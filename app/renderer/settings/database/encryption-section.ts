/*
 * Draws the encryption pane and carries out the five changes that its buttons offer. A status
 * comes either from loading or from the answer to a change, and both ways end in drawEncryption,
 * which also stores it in the shared page state. Enabling and disabling first ask for a
 * passphrase, while the device actions send their request directly. All of them go through
 * `change`, which ties the request to the current session and reports the outcome as a notice.
 * `init` has to run before anything else here, because it sets the context that the other
 * functions read.
 */
import type { CaseDbEncryptionStatus, EncryptionChange } from '../../../src/shared/backup/encryption.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { el, icon, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { createNewestAnswer } from '../../page/newest-answer.ts';
import { followSession } from '../../page/session.ts';
import { hideDbModal, runOnce } from '../../page/shared-dialog.ts';
import { drawEncryptionControls } from './encryption-controls.ts';
import { encryptionTexts } from './encryption-texts.ts';
import { showDbPassphrasePrompt } from './passphrase-prompt.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
const newestStatus = createNewestAnswer(followSession);

/** Whether the case database is encrypted, and whether this device remembers its passphrase. */
export const qelDbEncryptionUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'db-encryption-enable': dbEncryptionEnable,
      'db-encryption-disable': dbEncryptionDisable,
      'db-encryption-remember-device': (button) => runOnce(button, dbRememberUnlockOnDevice),
      'db-encryption-forget-device': (button) => runOnce(button, dbForgetUnlockOnDevice),
      'db-encryption-require-passphrase': (button) => runOnce(button, dbRequirePassphraseEveryLaunch),
    });
  },
});

/**
 * Draws twice if a status is already known: at once from the page state, then again from the
 * host's answer. A failed request is logged and shows no notice, so the earlier drawing stays.
 */
export async function loadDatabaseSecurityStatus(): Promise<void> {
  const { dbEncryption } = context.state;
  if (dbEncryption) drawEncryption(dbEncryption); // Holds until the host answers, and if it can't.
  await newestStatus.draw(context.api.dbEncryptionStatus(), drawEncryption, (error) =>
    console.error('dbEncryptionStatus error', error),
  );
}

function applyChangedStatus(status: CaseDbEncryptionStatus): void {
  newestStatus.drop(); // It was asked for before the change.
  drawEncryption(status);
}

/**
 * The keys are the values that `word` can take in encryptionTexts. A new word needs a tone here,
 * or the lookup in drawEncryption has no class to give.
 */
const TONES = { On: 'tone-success', Off: 'tone-neutral', Unavailable: 'tone-warning' } as const;

function drawEncryption(status: CaseDbEncryptionStatus): void {
  // Stored before drawing, because loadDatabaseSecurityStatus draws from it on the next visit and
  // dbEncryptionEnable reads from it whether this device can remember a passphrase.
  context.state.dbEncryption = status;
  const { word, detail, note, device } = encryptionTexts(status);
  Object.assign(el('db-encryption-status-text'), { textContent: word, className: `chip ${TONES[word]}` });
  el('db-encryption-status-detail').textContent = detail;
  // The same trimmed test decides in encryptionTexts whether the note is the warning or the
  // ordinary hint. Both have to agree, or a hint would look like a warning. A warning of spaces
  // alone counts as none in both places.
  const isWarning = Boolean(status.recoveryWarning?.trim());
  el('db-encryption-status-note').className = isWarning ? 'banner tone-warning' : 'field-hint';
  el('db-encryption-status-note').replaceChildren(...(isWarning ? [icon('triangle-exclamation')] : []), note);
  el('db-encryption-device-state').textContent = device;
  // The device text is empty while encryption is supported but off, and the whole element is then
  // hidden instead of leaving a gap.
  el('db-encryption-device').hidden = !device;
  drawEncryptionControls(status);
}

const paragraphs = (important: string, rest: string): readonly HTMLElement[] => [
  make('p', {}, make('b', {}, important)),
  make('p', {}, rest),
];

function dbEncryptionEnable(): void {
  showDbPassphrasePrompt({
    title: 'Enable Case Database Encryption',
    body: paragraphs(
      'This will encrypt the main case metadata database.',
      'Evidence files and exports will remain unencrypted. Keep this passphrase safe - QEL cannot recover it for you.',
    ),
    confirmLabel: 'Enable Encryption',
    placeholder: 'Create a database passphrase',
    isNew: { canRemember: context.state.dbEncryption?.deviceRemember.available === true },
    // The promise of `change` is returned so that the prompt can wait for the host's answer before
    // it decides whether the passphrase needs correcting.
    onSubmit: (passphrase, { rememberOnDevice }) =>
      change({
        request: () => context.api.dbEnableEncryption(passphrase, rememberOnDevice),
        action: 'Enabling database encryption',
        fallback: 'Could not enable encryption',
        success: () =>
          rememberOnDevice
            ? 'Case database encryption enabled and remembered on this device.'
            : 'Case database encryption enabled.',
        isPrompted: true,
      }),
  });
}

/**
 * Without `isNew` the prompt shows a single field and no checkbox, so the option to remember the
 * device is of no interest to this `onSubmit`.
 */
function dbEncryptionDisable(): void {
  showDbPassphrasePrompt({
    title: 'Disable Case Database Encryption',
    body: paragraphs(
      'This will decrypt the main case metadata database.',
      'Use the current database passphrase to confirm.',
    ),
    tone: 'danger',
    confirmLabel: 'Disable Encryption',
    placeholder: 'Enter the current database passphrase',
    onSubmit: (passphrase) =>
      change({
        request: () => context.api.dbDisableEncryption(passphrase),
        action: 'Disabling database encryption',
        fallback: 'Could not disable encryption',
        success: () => 'Case database encryption disabled.',
        isPrompted: true,
      }),
  });
}

const dbRememberUnlockOnDevice = (): Promise<void> =>
  change({
    request: () => context.api.dbRememberUnlock(),
    action: 'Saving the database unlock on this device',
    fallback: 'Could not save the device unlock',
    success: () =>
      'Database unlock saved for this device. QEL will try to auto-unlock after the next sign-in.',
    duration: 7000,
  });

const dbForgetUnlockOnDevice = (): Promise<void> =>
  change({
    request: () => context.api.dbForgetRememberedUnlock(),
    action: 'Forgetting the saved database unlock',
    fallback: 'Could not forget the device unlock',
    success: () =>
      'Saved database unlock removed from this device. QEL will require the passphrase after the next sign-in. The current session stays unlocked until you sign out or lock the database.',
    duration: 9000,
  });

/**
 * Sends the same request as dbForgetUnlockOnDevice, since a device without a saved unlock is one
 * that needs the passphrase. The two differ in the wording of their notices, so a change to the
 * request belongs in both.
 */
const dbRequirePassphraseEveryLaunch = (): Promise<void> =>
  change({
    request: () => context.api.dbForgetRememberedUnlock(),
    action: 'Requiring the passphrase every launch',
    fallback: 'Could not update the device unlock setting',
    success: () =>
      'This device is now set to require the database passphrase after every sign-in. The current session stays unlocked until you sign out or lock the database.',
    duration: 9000,
  });

/**
 * The calls answer in different shapes, but each has `ok`, with a `status` on success and an
 * `error` on refusal. A `warning` isn't part of every shape, which is why `change` looks for the
 * key before reading it.
 */
type Answer =
  | EncryptionChange
  | { readonly ok: true; readonly status: CaseDbEncryptionStatus }
  | { readonly ok: false; readonly error: string };

interface Change {
  /**
   * A function rather than a running promise, so that `change` can note the session before
   * anything is sent and can catch an error thrown while the request is being made.
   */
  readonly request: () => Promise<Answer>;
  readonly action: string;
  /** For a refusal without a message. */
  readonly fallback: string;
  readonly success: (status: CaseDbEncryptionStatus) => string;
  /** How long the success is shown. */
  readonly duration?: number;
  /** The prompt closes on success. After a refusal it stays open, so that the passphrase can be corrected. */
  readonly isPrompted?: true;
}

/**
 * Takes one change from request to notice. A refusal and a thrown error both end in showFailure,
 * so a caller needn't handle a failed request itself. On success the prompt is hidden first, then
 * the pane is redrawn from the status in the answer, without asking the host again.
 */
async function change({ request, action, fallback, success, duration, isPrompted }: Change): Promise<void> {
  const { showToast } = context;
  // Noted before the wait, because afterwards it would be the new session that is being followed.
  const isSameSession = followSession();
  const showFailure = (error: unknown) =>
    showToast(formatActionError(action, error, { fallback }), 'error', 8000);
  try {
    const answer = await request();
    // An answer that arrives in another session is dropped whole: no redraw, no notice and no
    // closing of a dialog, which may by now belong to something else.
    if (!isSameSession()) return;
    if (answer.ok) {
      if (isPrompted) hideDbModal('confirmed');
      applyChangedStatus(answer.status);
      showToast(success(answer.status), 'success', duration);
    } else {
      showFailure(answer.error);
    }
    // Stands outside the branches because a warning can come with a success or with a refusal. It
    // is a second notice and stays for 12 seconds, longer than the 8 of a failure.
    if ('warning' in answer && answer.warning) showToast(answer.warning, 'warning', 12_000);
  } catch (error) {
    // Logged even if the session has changed, whereas the notice is limited to the session that
    // asked.
    console.error(`${action} failed.`, error);
    if (isSameSession()) showFailure(error);
  }
}
