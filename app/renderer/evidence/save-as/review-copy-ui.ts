/*
 * Answers the download button of File Intake and runs the dialog that asks for a reason before a
 * review copy is saved. init hands reviewCopy to the save flow; it fills and opens the dialog and
 * returns a promise. Confirming resolves that with the reason and a function to close the dialog;
 * closing it earlier resolves it with null. The shared variable `confirm` is set only while the
 * decision is open, which tells the close handler whether saving has begun.
 */
import { MAX_REVIEW_REASON_LENGTH, type ReviewNeed } from '../../../src/shared/evidence/save-as-result.ts';
import { showHiddenControls } from '../../../src/shared/reports/html.ts';
import { QelTimeFormat } from '../../../src/shared/time-format.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { dropDraft } from '../../page/dialog-drafts.ts';
import { el } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { sessionToken } from '../../page/session.ts';
import { type Acknowledgement, createSaveFlow, feedback } from './save-flow.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'roles' | 'modals'>;
let flow: ReturnType<typeof createSaveFlow>;
/** Set while the dialog waits for the user's decision. */
let confirm: ((reason: string) => void) | null = null;

const dialog = () => el('evidence-review-copy-modal');
const reasonField = () => el<HTMLTextAreaElement>('review-copy-reason');
const requireRole = () => context.roles.require('investigator', 'save evidence files');
/**
 * Spaces alone are no reason. The length limit applies to the text as typed, before it is trimmed.
 */
const hasReason = ({ value }: HTMLTextAreaElement) =>
  !!value.trim() && value.length <= MAX_REVIEW_REASON_LENGTH;

/** The download button of File Intake, and the dialog that asks why a file that failed its check is saved. */
export const qelEvidenceReviewCopy = Object.freeze({
  init(given: typeof context): void {
    context = given;
    flow = createSaveFlow({ api: given.api, review: reviewCopy, requireRole });
    onMarkup('data-bridge-action', {
      'intake-download-file': ({ dataset: { filePath = '', fileName = '', evidenceId, caseId } }) =>
        intakeDownloadFile(filePath, fileName, Number(evidenceId), Number(caseId)),
    });
    onMarkup('data-qel-input', { 'review-copy-reason': () => showButton('asking') });
    // Role and reason are checked again at the press, as the button shows only what held when it
    // was last drawn. Once a decision is made `confirm` is null, and a further press does nothing.
    onMarkup('data-qel-action', {
      'review-copy-cancel': () => context.modals.close(dialog()),
      'review-copy-confirm': () =>
        requireRole() && hasReason(reasonField()) && confirm?.(reasonField().value.trim()),
    });
  },
});

async function intakeDownloadFile(
  sourcePath: string,
  defaultName: string,
  evidenceId: number,
  caseId: number,
): Promise<void> {
  const { state, showToast } = context;
  // Noted before the first wait, so that isCurrent turns false as soon as the session or the open
  // case is another.
  const [token, activeCaseId] = [sessionToken(), state.activeCaseId];
  const isCurrent = () => sessionToken() === token && state.activeCaseId === activeCaseId;
  try {
    const told = feedback(
      await flow.start({ sourcePath, defaultName, options: { evidenceId, caseId }, isCurrent }),
    );
    if (told) showToast(told.message, told.tone, told.tone === 'warning' ? 10_000 : 5000);
  } catch (error) {
    showToast(formatActionError('Saving evidence files', error), 'error', 8000);
  }
}

function reviewCopy({ result }: ReviewNeed, onCancel: () => void): Promise<Acknowledgement | null> {
  const about = `review copy of ${result.artifactId}`;
  showCheck(result);
  reasonField().value = '';
  // Comes after the field is emptied, because showButton reads it: the confirm button starts out
  // disabled.
  showPhase('asking');
  return new Promise((resolve) => {
    context.modals.open(dialog(), {
      labelledBy: 'review-copy-title',
      initialFocus: '#review-copy-cancel',
      about,
      onClose(why) {
        // While `confirm` is set nothing was decided, so the answer is null. Later the promise is
        // already resolved, and closing the dialog cancels the running save, unless the flow
        // itself closed it as 'finished'.
        if (confirm) resolve(null);
        else if (why !== 'finished') onCancel();
        confirm = null;
      },
    });
    confirm = (reason) => {
      // Cleared first, so that closing the dialog from here on counts as cancelling the save and
      // not as declining.
      confirm = null;
      showPhase('saving');
      // The reason field and the confirm button have just been disabled, which leaves Cancel as
      // the control to use.
      el('review-copy-cancel').focus();
      const close = () => {
        // The draft is dropped only when the flow calls this, so cancelling a save doesn't discard
        // it here.
        dropDraft(about);
        context.modals.close(dialog(), { reason: 'finished' });
      };
      resolve({ reason, close });
    };
  });
}

function showCheck(check: ReviewNeed['result']): void {
  const isMismatch = check.comparison === 'mismatch';
  const time = (value: string | null) =>
    QelTimeFormat.formatLocalDateTime(value, { includeSeconds: true, fallback: 'Unavailable' });
  const texts = {
    file: showHiddenControls(check.displayName || 'Selected file'),
    status: isMismatch ? 'Does not match recorded hash' : 'No recorded hash',
    started: time(check.startedAt),
    finished: time(check.completedAt),
    recorded: check.baselineHash ?? 'Not recorded',
    observed: check.observedHash ?? 'Unavailable',
  };
  // Each key is the end of an element's id, so a renamed key needs the same change in the markup.
  for (const [name, text] of Object.entries(texts)) el(`review-copy-${name}`).textContent = text;
  el('review-copy-status').className = `chip ${isMismatch ? 'tone-danger' : 'tone-warning'}`;
  el('review-copy-recorded').className = check.baselineHash ? 'hash' : 'muted';
  // The dialog element is used again for each file, and the details may still be open from the
  // last one.
  el<HTMLDetailsElement>('review-copy-details').open = false;
}

type Phase = 'asking' | 'saving';

function showPhase(phase: Phase): void {
  reasonField().disabled = phase === 'saving';
  el('review-copy-description').textContent =
    phase === 'saving'
      ? 'Saving your review copy… You can cancel while QEL checks and saves it.'
      : 'Save the checked bytes for review.';
  showButton(phase);
}

function showButton(phase: Phase): void {
  const button = el<HTMLButtonElement>('review-copy-confirm');
  const isSaving = phase === 'saving';
  button.textContent = isSaving ? 'Saving…' : 'Save review copy';
  // An empty or overlong reason, a missing role or a save under way each disable the button.
  button.disabled = isSaving || !hasReason(reasonField()) || !context.roles.can('investigator');
  button.title = button.disabled && !isSaving ? 'Enter a reason first.' : '';
}
