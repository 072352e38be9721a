/*
 * Runs the verification window, from opening it to showing a result and saving that result as a
 * PDF. There are two ways in: a recorded package given by its ids, and a ZIP picked by the user.
 * Both create an `Opening`, ask for a password as long as the answer demands one, and pass the
 * final answer to the drawing functions. `current` is the shared state: after a wait, code
 * compares its own opening with it, because the window may have been closed or reused meanwhile.
 * `init` must run first, as it supplies `context`.
 */
import type {
  ChosenZipVerification,
  RecordedPackageVerification,
  VerificationFailure,
} from '../../../src/shared/packages/verification.ts';
import { isSavedOutput, savedOutputFeedback } from '../../outputs/saved-output-feedback.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { el } from '../../page/elements.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { onMarkup } from '../../page/markup.ts';
import { provide } from '../../page/operations.ts';
import { promptForPackagePassword } from '../password-prompt.ts';
import {
  drawChosenZip,
  drawMissingManifest,
  drawProgress,
  drawRecordedPackage,
  drawRefusal,
  drawStatus,
} from './result-views.ts';

declare module '../../page/operations.ts' {
  interface PageOperations {
    /** Verifies a package that the case has recorded. Settles when the window shows its result or has closed. */
    openVerifyExportModal(caseId: number, packageId: number): Promise<void>;
  }
}

/** One opening of the window. It is dropped on closing, and its password with it. */
interface Opening {
  /**
   * Sent with the ZIP calls and compared with the id in progress events, so that an earlier check
   * cannot draw into a later window.
   */
  readonly requestId: string;
  readonly close: () => void;
  /**
   * Empty until the user enters one. It outlives the check because `saveReport` sends it again for
   * the PDF.
   */
  password: string;
  /**
   * Set after a recorded package got an `ok` answer. A picked ZIP leaves it unset, which keeps the
   * report button hidden.
   */
  recorded?: RecordedPackageVerification;
  reportPath?: string;
}

interface PasswordRefusal extends VerificationFailure {
  readonly code: 'password_required' | 'invalid_password';
  readonly selectedPath?: string;
}

let context: Pick<PageContext, 'api' | 'modals' | 'reveal' | 'showToast'>;
/**
 * The opening that owns the window, or null while it is closed. Being the same object is the test
 * for still being allowed to draw.
 */
let current: Opening | null = null;
let openingCount = 0;

/** The window that verifies a recorded package, or any ZIP that the user picks. */
export const qelExportVerificationUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provide({ openVerifyExportModal });
    onMarkup('data-qel-action', {
      'open-verify-zip-modal': openVerifyZipModal,
      'verification-report': saveReport,
      'verification-reveal': () => context.reveal.revealPathWithFeedback(current?.reportPath ?? ''),
    });
  },
});

function openWindow(title: string, status: string): Opening {
  // Must come before the new opening is stored: closing runs the old `onClose`, which sets
  // `current` to null and empties the body.
  current?.close();
  el('verification-title').textContent = title;
  el('verification-footer').hidden = true;
  el('verification-reveal').hidden = true;
  // A report still being saved for the previous opening will not reset this itself, since its
  // `finally` skips an opening that is no longer current.
  el('verification-report').ariaBusy = null;
  const close = context.modals.open(el('verification-modal'), {
    labelledBy: 'verification-title',
    initialFocus: '#verification-dismiss',
    onClose() {
      current = null;
      el('verification-body').replaceChildren();
    },
  });
  // The counter keeps two openings within the same millisecond apart.
  current = { requestId: `zip-${Date.now()}-${++openingCount}`, close, password: '' };
  show(current, drawStatus(status));
  return current;
}

/** Does nothing for an opening that was closed or replaced. */
function show(opening: Opening, ...content: HTMLElement[]): void {
  if (opening === current) el('verification-body').replaceChildren(...content);
}

function showResult(opening: Opening, content: HTMLElement[]): void {
  // `show` has this check too, but the footer lines below do not go through it and would alter
  // another opening's window.
  if (opening !== current) return;
  show(opening, ...content);
  el('verification-report').hidden = !opening.recorded;
  el('verification-footer').hidden = false;
}

/**
 * Tells a request for a password from every other answer, whatever its type, so both verification
 * loops can use it.
 */
const needsPassword = (answer: object): answer is PasswordRefusal =>
  'code' in answer && (answer.code === 'password_required' || answer.code === 'invalid_password');

/** Returns false if the window is closed afterwards. Dismissing the prompt closes it. */
async function askPassword(opening: Opening, { code, reason }: PasswordRefusal): Promise<boolean> {
  // The window may have closed while the check ran; without this the user would be prompted for a
  // package already dismissed.
  if (opening !== current) return false;
  show(opening, drawStatus('Waiting for package password...', { symbol: 'key' }));
  const password = await promptForPackagePassword({
    errorMessage: code === 'invalid_password' ? reason : '',
  });
  // Checked again because the prompt may have stayed open while this window was closed or
  // replaced.
  if (opening !== current) return false;
  if (password === null) {
    opening.close();
    return false;
  }
  opening.password = password;
  show(opening, drawStatus('Decrypting and verifying package...'));
  return true;
}

async function openVerifyExportModal(caseId: number, packageId: number): Promise<void> {
  if (!caseId || !packageId) return;
  const opening = openWindow('Export Verification', 'Verifying...');
  // Reads the password at the time of the call, so the same function first sends '' and later what
  // the user entered.
  const verify = () => context.api.caseVerifyExport(caseId, packageId, opening.password);
  const refuse = (error: unknown, undeclared?: readonly string[]) =>
    show(opening, ...drawRefusal(formatActionError('Verifying the export package', error), undeclared));
  try {
    let answer = await verify();
    // A wrong password comes back as 'invalid_password', and its reason is shown in the next
    // prompt. The loop ends with another kind of answer, an exception, or a closed window.
    while (needsPassword(answer)) {
      if (!(await askPassword(opening, answer))) return;
      answer = await verify();
    }
    if (!answer.ok) return refuse(answer.reason, answer.unexpectedEntries);
    // Has to precede `showResult`, which decides from this field whether the report button is
    // visible.
    opening.recorded = answer;
    showResult(opening, drawRecordedPackage(answer));
  } catch (error) {
    refuse(error);
  }
}

async function openVerifyZipModal(): Promise<void> {
  const { api } = context;
  const opening = openWindow('Verify Export Package', 'Opening file picker...');
  const { requestId } = opening;
  // Subscribed before the call that starts the work, so that no early progress event is missed.
  // The `finally` below removes the listener on every way out, including the return from a
  // dismissed prompt.
  const unsubscribe = api.onPackageVerifyZipProgress((event) => {
    if (event.requestId === requestId) show(opening, drawProgress(event));
  });
  try {
    let answer = await api.packageOpenAndVerifyZip('', requestId);
    // Retries use the path from the refusal, so the user does not have to pick the file again for
    // each password.
    while (needsPassword(answer)) {
      if (!(await askPassword(opening, answer))) return;
      answer = await api.packageVerifyZip(answer.selectedPath ?? '', opening.password, requestId);
    }
    if (opening === current) showZipAnswer(opening, answer);
  } catch (error) {
    show(opening, ...drawRefusal(`Error: ${hostMessageOf(error)}`));
  } finally {
    unsubscribe();
  }
}

/**
 * The answer's kinds are told apart by the properties they have, so `code` is read after the
 * cancelled and error kinds are ruled out. A cancelled file picker closes the window without a
 * message.
 */
function showZipAnswer(opening: Opening, answer: ChosenZipVerification): void {
  if (answer.ok) showResult(opening, drawChosenZip(answer));
  else if ('canceled' in answer) opening.close();
  else if ('error' in answer) show(opening, ...drawRefusal(`Verification failed: ${answer.error}`));
  else if (answer.code === 'manifest_required') show(opening, ...drawMissingManifest(answer.reason));
  else show(opening, ...drawRefusal(answer.reason, answer.unexpectedEntries));
}

async function saveReport(button: HTMLElement): Promise<void> {
  const { api, reveal, showToast } = context;
  const opening = current;
  // The busy mark also works as a lock: a second click during saving does nothing.
  if (!opening?.recorded || button.ariaBusy) return;
  const fail = (error: unknown) =>
    showToast(formatActionError('Saving the verification PDF', error), 'error', 7000);
  showToast('Generating verification report...', 'info', 5000);
  button.ariaBusy = 'true';
  try {
    const { caseId, packageId } = opening.recorded;
    const answer = await api.caseVerifyExportPdf(caseId, packageId, opening.password);
    if (!isSavedOutput(answer)) {
      // Cancelling is the user's own choice and stays silent. Other refusals are reported only
      // while the window they belong to is open.
      if (opening === current && !('canceled' in answer)) fail(answer.reason);
      return;
    }
    const incomplete = 'Verification report PDF saved; completion is incomplete.';
    const wording = { saved: 'Verification report PDF saved', unverified: incomplete, incomplete };
    const { tone, message } = savedOutputFeedback(answer, wording);
    // A file that must not be relied on is reported even after the window has closed.
    if (opening === current || tone !== 'success') showToast(message, tone, tone === 'success' ? 5000 : 9000);
    // The reveal button is shared by all openings, so a late answer must not show it in the window
    // of another package.
    if (opening !== current) return;
    opening.reportPath = answer.path;
    el('verification-reveal').hidden = !reveal.folderButtonFor(answer.path);
  } catch (error) {
    fail(error);
  } finally {
    if (opening === current) button.ariaBusy = null;
  }
}
