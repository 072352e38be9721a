import type { CaseBundle, CaseBundleCase } from '../../src/shared/cases/case-bundle.ts';
import type { UpdatedCase } from '../../src/shared/cases/case-changes.ts';
import type { MutationResult } from '../../src/shared/mutation-result.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { followCase, loadActiveCaseBundle, redrawCase, refreshCase, storeInCase } from '../page/open-case.ts';
import { isPageClosing, onSettleEdits } from '../page/pending-edits.ts';
import { statusOf } from './case-state.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
/** Each answers whether it was stored. */
const underWay = new Set<Promise<boolean>>();

export const qelCaseChanges = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onSettleEdits(async () => (await Promise.all(underWay)).every(Boolean));
  },
});

/** Why the open case may only be read; undefined while it can be edited. */
export function lockOfCase(): 'Archived' | 'In Review' | 'Legal Hold' | undefined {
  const { bundle } = context.state;
  const status = bundle && statusOf(bundle.case);
  return status === 'Archived' || status === 'In Review' || status === 'Legal Hold' ? status : undefined;
}

/** Answers whether the open case may be edited, and tells the user if it may not. */
export function assertCaseEditable({ allowInReview = false } = {}): boolean {
  const lock = lockOfCase();
  if (!lock || (allowInReview && lock === 'In Review')) return true;
  const message =
    lock === 'Archived'
      ? 'Case is archived. Restore the case before making changes.'
      : `Case is locked (${lock === 'In Review' ? 'Under Review' : lock}). Change the status before editing.`;
  context.showToast(message, 'warning', 3500);
  return false;
}

interface CaseChange<Answer> {
  /** What the user is told has failed: "Saving the title". */
  readonly action: string;
  readonly send: (caseId: number) => Promise<Answer>;
  /** Puts what is now stored into the case that the page has, without waiting for a load. */
  readonly adopt?: (bundle: CaseBundle, answer: Answer) => CaseBundle;
  /** Whether the case's state allows it, if that is another question than whether the case may be edited. */
  readonly isAllowed?: () => boolean;
}

/**
 * Changes the case that the page shows. Answers what the host has answered once the change is stored; undefined after
 * telling the user why it isn't, so that the caller can keep what they typed. In both cases everything that shows the
 * case is then drawn anew by itself.
 */
export async function saveToCase<Answer extends MutationResult>(
  change: CaseChange<Answer>,
): Promise<Answer | undefined> {
  const { action, send, adopt, isAllowed = assertCaseEditable } = change;
  const { bundle } = context.state;
  if (!bundle) return undefined;
  if (!isAllowed()) {
    redrawCase();
    return undefined;
  }
  const isCurrent = followCase();
  const storing = storeInCase(bundle.case.id, send(bundle.case.id), adopt);
  const isStored = storing.then(
    () => true,
    () => false,
  );
  underWay.add(isStored);
  try {
    const answer = await storing;
    if (isCurrent()) void reloadAfterChange();
    return answer;
  } catch (error) {
    console.error(`${action} failed.`, error);
    if (!isCurrent()) return undefined;
    context.showToast(formatActionError(action, error), 'error', 7000);
    redrawCase();
    refreshCase(); // Another user's change may be the reason for the refusal.
    return undefined;
  } finally {
    underWay.delete(isStored);
  }
}

/** Brings in what `adopt` can't know: audit rows, dates and counts that the host derives, other users' changes. */
async function reloadAfterChange(): Promise<void> {
  try {
    await loadActiveCaseBundle();
  } catch (error) {
    console.error('The case could not be loaded again.', error);
    context.showToast(
      'Saved, but the view could not refresh. Open the case again to see the change.',
      'warning',
    );
  }
}

/** The case's own record as it is now, with what others have changed since the page has loaded it. */
export async function storedCase(caseId: number): Promise<CaseBundleCase> {
  const { bundle: shown } = context.state;
  if (isPageClosing() && shown?.case.id === caseId) return shown.case;
  const bundle = await context.api.caseGetBundle(caseId);
  if (!bundle) throw new Error('The case no longer exists.');
  return bundle.case;
}

/** Changes members that hold more than one thing: what others have put into them stays. */
export function saveWithinCase(
  action: string,
  change: (stored: CaseBundleCase) => Partial<CaseBundleCase>,
): Promise<UpdatedCase | undefined> {
  let changed: Partial<CaseBundleCase> = {};
  return saveToCase({
    action,
    async send(caseId) {
      changed = change(await storedCase(caseId));
      return context.api.caseUpdate(caseId, changed);
    },
    adopt: (bundle) => withCase(changed)(bundle),
  });
}

/** What the user has changed. Only this is sent: the rest may be another user's by now. */
export const changedMembers = <Members extends object>(now: Members, before: Members): Partial<Members> =>
  Object.fromEntries(
    Object.entries(now).filter(([name, value]) => value !== before[name as keyof Members]),
  ) as Partial<Members>;

/** For `adopt`: these members of the case's own record are now stored. */
export const withCase =
  (stored: Partial<CaseBundleCase>) =>
  (bundle: CaseBundle): CaseBundle => ({ ...bundle, case: { ...bundle.case, ...stored } });
