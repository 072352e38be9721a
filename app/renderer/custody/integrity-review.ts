/*
 * Shows the results of a custody check in a modal and waits until the user gives a reason or gives
 * up. A review fills the list, opens the modal and returns a promise that the modal's close
 * callback resolves, so cancel, confirm and an abort by the caller share one way out. Only the
 * close reason 'confirmed' yields an acknowledgement. The init method has to run first, because it
 * stores the context that the other functions use and connects the buttons.
 */
import { MAX_EXCEPTION_REASON_LENGTH } from '../../src/shared/custody/custody-event.ts';
import type { CustodyCheckResult, CustodyPrepareResult } from '../../src/shared/custody/custody-recording.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import type { PageContext } from '../page/context.ts';
import { el, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { checkOutcomeText } from './check-outcome.ts';
import { fact } from './custody-display.ts';
import type { ExceptionAcknowledgement } from './save-flow.ts';

const ROLE_TITLES: Readonly<Record<string, string>> = {
  primary: 'Evidence file',
  attachment: 'Attachment',
  photo: 'Photo',
};
const TONES: Readonly<Record<string, string>> = {
  match: 'success',
  mismatch: 'danger',
  not_applicable: 'neutral',
};

let context: Pick<PageContext, 'roles' | 'modals'>;

const dialog = () => el('custody-integrity-modal');
const reasonField = () => el<HTMLTextAreaElement>('custody-integrity-reason');
const typedReason = () => reasonField().value.trim();
/**
 * Shared by the button's state and the confirm action, so both accept the same texts. Length
 * counts after trimming, and exactly the maximum is still accepted.
 */
const hasReason = () => typedReason() !== '' && typedReason().length <= MAX_EXCEPTION_REASON_LENGTH;
const close = (reason = 'close') => context.modals.close(dialog(), { reason });

/** The dialog that asks why an event is recorded although a check of its originals failed. */
export const qelCustodyIntegrity = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-input', { 'custody-integrity-reason': updateConfirmButton });
    // Confirming checks the role and the reason again, because the button's state is computed only
    // on opening and on input. If either check fails, the modal stays open.
    onMarkup('data-qel-action', {
      'custody-integrity-cancel': () => close(),
      'custody-integrity-confirm': () =>
        context.roles.require('officer', 'record custody') && hasReason() && close('confirmed'),
    });
  },
  review,
  /** The reason outlasts a check that has expired, but belongs to one event. */
  forgetReason(): void {
    reasonField().value = '';
  },
});

function review(
  { results }: CustodyPrepareResult,
  { signal, about }: { readonly signal: AbortSignal; readonly about: string },
): Promise<ExceptionAcknowledgement | null> {
  // A signal that has already aborted sends no further event, so a modal opened now would not be
  // closed by it.
  if (signal.aborted) return Promise.resolve(null);
  el('custody-integrity-results').replaceChildren(...results.map(resultEntry));
  // The field may still hold the reason from an earlier review, so the button has to be set
  // without waiting for input.
  updateConfirmButton();
  // The wrapper keeps the abort event from being passed to close as its argument.
  const onAbort = () => close();
  signal.addEventListener('abort', onAbort);
  return new Promise((resolve) => {
    context.modals.open(dialog(), {
      labelledBy: 'custody-integrity-title',
      initialFocus: '#custody-integrity-cancel',
      about,
      onClose(why) {
        // The signal can outlive this modal, and a later abort must not close the dialog again.
        signal.removeEventListener('abort', onAbort);
        // The reason is read from the field at this moment, so forgetReason may clear it only
        // after the modal has closed.
        resolve(why === 'confirmed' ? { exceptionReason: typedReason(), acknowledgeException: true } : null);
      },
    });
  });
}

function updateConfirmButton(): void {
  const button = el<HTMLButtonElement>('custody-integrity-confirm');
  button.disabled = !hasReason() || !context.roles.can('officer');
  button.title = button.disabled ? 'Enter a reason first.' : '';
}

/**
 * A role without a title is shown as 'Associated file', and a comparison without a tone gets
 * 'warning', so an unfamiliar result stands out instead of passing for a match.
 */
function resultEntry(result: CustodyCheckResult): HTMLElement {
  const time = (value: string | null) =>
    value ? QelTimeFormat.formatLocalDateTime(value, { includeSeconds: true }) : 'Unavailable';
  const hash = (value: string | null) => (value ? make('span', { class: 'hash' }, value) : 'Unavailable');
  return make(
    'li',
    {},
    make(
      'div',
      { class: 'line' },
      make('b', {}, ROLE_TITLES[result.role ?? ''] ?? 'Associated file'),
      make('span', { class: 'spacer' }),
      make('span', { class: `chip tone-${TONES[result.comparison] ?? 'warning'}` }, checkOutcomeText(result)),
    ),
    make(
      'details',
      {},
      make('summary', {}, 'Check details'),
      make(
        'dl',
        { class: 'facts' },
        ...fact('Started', time(result.startedAt)),
        ...fact('Finished', time(result.completedAt)),
        ...fact('Recorded SHA-256', hash(result.baselineHash)),
        ...fact('Observed SHA-256', hash(result.observedHash)),
      ),
    ),
  );
}
