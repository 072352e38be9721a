/** One Save As, from the host's check over the reason dialog to the review copy. The user may cancel at every step. */
import type { QelApi } from '../../../src/shared/channels/bridge.ts';
import {
  type CanceledReviewCopy,
  isReviewReason,
  type ReviewNeed,
  type SavedCopy,
  type UnsavedCopy,
} from '../../../src/shared/evidence/save-as-result.ts';
import {
  isSavedOutput,
  type OutputFeedback,
  savedOutputFeedback,
} from '../../outputs/saved-output-feedback.ts';
import { hostMessageOf } from '../../page/host-message.ts';

type Canceled = Pick<CanceledReviewCopy, 'canceled' | 'cleanupIncomplete'>;

/** A failure is thrown. */
export type SaveOutcome = SavedCopy | Canceled | { readonly denied: true };

/** The dialog stays open while the copy is saved, until `close` is called. */
export interface Acknowledgement {
  readonly reason: string;
  close(): void;
}

export type AskReason = (
  need: ReviewNeed,
  /** Called if the user cancels after confirming, while the copy is being saved. */
  onCancel: () => void,
) => Promise<Acknowledgement | null>;

interface Needs {
  readonly api: Pick<QelApi, 'evidenceSaveAs' | 'evidenceCopyForReview' | 'evidenceCancelReviewCopy'>;
  readonly review: AskReason;
  /** Tells the user itself if the role doesn't suffice. */
  readonly requireRole: () => boolean;
}

interface SaveRequest {
  readonly sourcePath: string;
  readonly defaultName: string;
  readonly options: { readonly evidenceId: number; readonly caseId: number };
  /** Whether the page still shows the session and case in which the save began. */
  readonly isCurrent: () => boolean;
}

/** Gives the review's token up. Returns the saved copy if the host finished it first. */
type Release = () => Promise<CanceledReviewCopy | SavedCopy>;

export function createSaveFlow({ api, review, requireRole }: Needs) {
  let isBusy = false;

  async function start(request: SaveRequest): Promise<SaveOutcome> {
    if (!requireRole()) return { denied: true };
    if (isBusy) throw new Error('A file save is already in progress. Wait for it to finish.');
    isBusy = true;
    try {
      const answer = await api.evidenceSaveAs(request.sourcePath, request.defaultName, request.options);
      return 'requiresReview' in answer ? await saveForReview(answer, request) : outcomeOf(answer);
    } finally {
      isBusy = false;
    }
  }

  async function saveForReview(need: ReviewNeed, { isCurrent }: SaveRequest): Promise<SaveOutcome> {
    const { operationToken } = need;
    const cancel = new AbortController();
    let releasing: ReturnType<Release> | undefined;
    const release: Release = () => {
      releasing ??= api.evidenceCancelReviewCopy({ operationToken });
      return releasing;
    };
    function onCancel(): void {
      cancel.abort();
      release().catch(() => {}); // The copy's own answer tells the user what became of it.
    }

    const acknowledgement = isCurrent() ? await review(need, onCancel) : null;
    try {
      // The host drops the token by itself when the session ends, so a refused release isn't reported then.
      if (!isCurrent()) return await giveUp(() => release().catch(() => NOTHING_HELD), { canceled: true });
      if (!acknowledgement) return await giveUp(release, { canceled: true });
      if (!requireRole()) return await giveUp(release, { denied: true });
      if (isReviewReason(acknowledgement.reason)) {
        return await copyForReview(operationToken, acknowledgement.reason, release, cancel.signal);
      }
      await giveUp(release, { canceled: true });
      throw new Error('Enter a reason and acknowledge the check result before saving a review copy.');
    } finally {
      acknowledgement?.close();
    }
  }

  async function copyForReview(
    operationToken: string,
    reason: string,
    release: Release,
    cancel: AbortSignal,
  ): Promise<SaveOutcome> {
    let failure: unknown;
    try {
      return outcomeOf(await api.evidenceCopyForReview({ operationToken, reason, acknowledge: true }));
    } catch (error) {
      failure = error;
    }
    // The answer may have been lost after the copy was saved; the release then finds the copy.
    const released = await release().catch(() => NOTHING_HELD);
    if (isSavedOutput(released)) {
      const interrupted =
        'The copy was saved, but its response was interrupted. Check the selected destination.';
      return { ...released, partial: true, warning: released.warning || interrupted };
    }
    if (cancel.aborted && released.canceled) return released;
    const said = hostMessageOf(failure) || 'The save response was interrupted.';
    throw new Error(`${said} Check the selected destination before trying again.`);
  }

  return Object.freeze({ start });
}

const NOTHING_HELD: CanceledReviewCopy = { ok: true, canceled: false };

async function giveUp(release: Release, outcome: SaveOutcome): Promise<SaveOutcome> {
  if (!(await release()).cleanupIncomplete) return outcome;
  throw new Error('The copy stopped. QEL will remove its temporary files later; you can try again now.');
}

function outcomeOf(answer: SavedCopy | UnsavedCopy): SaveOutcome {
  if (isSavedOutput(answer)) return answer;
  if (answer.canceled) return { ...answer, canceled: true };
  throw new Error(answer.error || 'The copy could not be saved.');
}

/** Returns null if there is nothing to tell. */
export function feedback(outcome: SaveOutcome): OutputFeedback | null {
  if (isSavedOutput(outcome)) {
    const name = outcome.path.split(/[\\/]/).at(-1);
    return savedOutputFeedback(outcome, {
      saved: outcome.reviewCopy ? `Saved review copy: ${name}` : `Saved: ${name}`,
      unverified:
        'The copy was saved, but it could not be verified after saving. Do not rely on it. Save the file again.',
      incomplete:
        'Copy saved, but audit recording or cleanup is incomplete. Check the saved copy before using it.',
    });
  }
  if ('denied' in outcome || !outcome.cleanupIncomplete) return null;
  const message = 'The copy was canceled. QEL will remove its temporary files later; you can try again now.';
  return { tone: 'warning', message };
}
