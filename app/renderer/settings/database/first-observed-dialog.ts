/*
 * Runs the dialog in which a user gives a reason for recording a first baseline, and sends that
 * reason with the identity of the original. Opening sets `active`, closing clears it, and
 * submitRecord compares it after the wait to learn whether its own dialog is still there. The
 * outcome then appears in the dialog or, once that is closed, as a notice. initFirstObservedDialog
 * has to run first, because it supplies the host calls and the callbacks of the surrounding pane.
 */
import type { BackupReadinessItem, FirstObservedRequest } from '../../../src/shared/backup/readiness.ts';
import { showHiddenControls } from '../../../src/shared/reports/html.ts';
import type { PageContext } from '../../page/context.ts';
import { dropDraft } from '../../page/dialog-drafts.ts';
import { el, make } from '../../page/elements.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { onMarkup } from '../../page/markup.ts';
import { qelModalAccessibility } from '../../page/modal-accessibility.ts';
import { followSession } from '../../page/session.ts';
import { itemText, placeText } from './readiness-texts.ts';

/**
 * Applies to the trimmed reason. The message in submitRecord spells the number out, so both have
 * to change together.
 */
const MAX_REASON_LENGTH = 2000;

interface Surroundings {
  /** Runs when a recording starts and when it has ended. */
  readonly onRecording: (isRunning: boolean) => void;
  /**
   * Runs after a successful recording if the session is still the same. The end of `onRecording`,
   * by contrast, is reported after a failure or a change of session as well.
   */
  readonly onRecorded: () => unknown;
  /** Takes the focus when the button that opened the dialog can't. */
  readonly fallbackFocus: () => HTMLElement;
}

let context: Pick<PageContext, 'api' | 'showToast'>;
let surroundings: Surroundings;
/** The original that the open dialog is about. */
let active: { readonly item: BackupReadinessItem } | null = null;
/**
 * Outlives the dialog: closing it doesn't reset this, so no second recording can start until the
 * first request has ended.
 */
let isSubmitting = false;

/**
 * The modal gets this text on opening and dropDraft gets it after a success. Both must be the
 * same, or the draft of the recorded original wouldn't be found.
 */
const baselineAbout = ({ itemId }: BackupReadinessItem): string => `baseline of ${itemId}`;

const reasonField = () => el<HTMLTextAreaElement>('first-observed-reason');

export function initFirstObservedDialog(given: typeof context, around: Surroundings): void {
  context = given;
  surroundings = around;
  onMarkup('data-qel-action', { 'first-observed-record': submitRecord });
}

/** Asks why the current hash of an original may count as its first baseline. */
export function openFirstObservedDialog(item: BackupReadinessItem, opener: HTMLElement): void {
  active = { item };
  el('first-observed-item').replaceChildren(
    showHiddenControls(`${itemText(item)}. `),
    make('span', {}, placeText(item)),
  );
  // The elements are reused for every original, so the reason, error and busy state of the
  // previous one are cleared before the dialog opens.
  reasonField().value = '';
  showError('');
  showSubmitting(false);
  qelModalAccessibility.open(el('first-observed-modal'), {
    labelledBy: 'first-observed-title',
    initialFocus: '#first-observed-reason',
    returnFocus: opener,
    about: baselineAbout(item),
    onClose() {
      active = null;
      if (isSubmitting) surroundings.fallbackFocus().focus({ preventScroll: true });
    },
  });
}

/** A request that was sent can't be withdrawn: the dialog only closes, and the outcome comes as a notice. */
function showSubmitting(isRunning: boolean): void {
  const confirm = el<HTMLButtonElement>('first-observed-confirm');
  confirm.ariaBusy = isRunning ? 'true' : null;
  reasonField().readOnly = isRunning;
  el('first-observed-cancel').textContent = isRunning ? 'Close' : 'Cancel';
}

function showError(message: string): void {
  el('first-observed-error').textContent = message;
  el('first-observed-error').hidden = !message;
}

async function submitRecord(): Promise<void> {
  if (!active || isSubmitting) return;
  // Kept for comparison by identity. Each opening makes a new object, so even a dialog reopened
  // for the same original isn't mistaken for the one that sent this request.
  const request = active;
  const { item } = request;
  const reason = reasonField().value.trim();
  if (!reason || reason.length > MAX_REASON_LENGTH) {
    showError('Enter a reason of up to 2,000 characters before recording.');
    return reasonField().focus();
  }

  const isSameSession = followSession();
  isSubmitting = true;
  showSubmitting(true);
  showError('');
  surroundings.onRecording(true);
  // `record` turns a failed call into a message instead of throwing, so the two lines that end the
  // busy state are reached after a failure too.
  const error = await record(payloadFor(item, reason));
  isSubmitting = false;
  surroundings.onRecording(false);
  // Comes before the session check, because the baseline is recorded whoever is signed in now, and
  // its draft has served its purpose.
  if (!error) dropDraft(baselineAbout(item));
  if (!isSameSession()) return;

  const isStillOpen = active === request;
  if (isStillOpen) showSubmitting(false);
  // With the dialog still open, the error appears beside the reason, which can be edited and sent
  // again. Otherwise a notice names the original, as nothing else on the page would.
  if (error && isStillOpen) return showError(error);
  if (error) {
    const what = `The first-observed baseline for ${item.label} was not recorded`;
    return context.showToast(`${what}: ${error}`, 'error', 8000);
  }
  if (isStillOpen) {
    // `isSubmitting` is already false here, so `onClose` leaves the focus alone and the next line
    // places it.
    qelModalAccessibility.close(el('first-observed-modal'), { restoreFocus: false });
    surroundings.fallbackFocus().focus({ preventScroll: true }); // The row of this original will be gone.
  }
  context.showToast('First-observed baseline recorded. Integrity before today is unknown.', 'success');
  surroundings.onRecorded();
}

/** Returns '' once the baseline is recorded, or why it wasn't. */
async function record(request: FirstObservedRequest): Promise<string> {
  try {
    const answer = await context.api.integrityRecordFirstObservedBaseline(request);
    // An empty error text is replaced, because '' would tell submitRecord that the baseline was
    // recorded.
    return answer.ok ? '' : answer.error || 'The baseline could not be recorded. Nothing was changed.';
  } catch (error) {
    return hostMessageOf(error) || 'The baseline could not be recorded.';
  }
}

/** Names the original by its record. The host finds the file itself. */
function payloadFor(item: BackupReadinessItem, reason: string): FirstObservedRequest {
  const { kind, caseId, evidenceId, mediaRole, retainedName, entityType, entityKey } = item;
  // A photo of an entity is identified by the entity, and the other kinds by evidence and media
  // role. `retainedName` is added for 'custody_retained' alone; for other kinds the spread of
  // `false` adds no key.
  const subject = kind === 'entity_photo' ? { entityType, entityKey } : { evidenceId, mediaRole };
  return {
    reason,
    kind,
    caseId,
    ...subject,
    ...(kind === 'custody_retained' && { retainedName }),
  };
}
