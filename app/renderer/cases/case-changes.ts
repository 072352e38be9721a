import type { CaseBundle, CaseBundleCase } from '../../src/shared/cases/case-bundle.ts';
import type { CaseTexts, UpdatedCase } from '../../src/shared/cases/case-changes.ts';
import { MERGED_FIELDS } from '../../src/shared/cases/note-merge.ts';
import type { MutationResult } from '../../src/shared/mutation-result.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { followCase, loadActiveCaseBundle, redrawCase, refreshCase, storeInCase } from '../page/open-case.ts';
import { onSettleEdits } from '../page/pending-edits.ts';
import { statusOf } from './case-state.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
/** The running saves; each resolves to whether it was stored. */
const runningSaves = new Set<Promise<boolean>>();

export const qelCaseChanges = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onSettleEdits(async () => (await Promise.all(runningSaves)).every(Boolean));
  },
});

/** The status that makes the open case read-only; undefined while the case can be edited. */
export function lockOfCase(): 'Archived' | 'In Review' | 'Legal Hold' | undefined {
  const { bundle } = context.state;
  const status = bundle && statusOf(bundle.case);
  return status === 'Archived' || status === 'In Review' || status === 'Legal Hold' ? status : undefined;
}

/** Returns whether the open case may be edited, and shows a warning if not. */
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

/**
 * Reads the open case before a question that can't be taken back, so that it names what is so now. Returns what `find`
 * then finds in it; undefined, with a message, if another user has removed it.
 */
export async function findAfresh<Found>(find: () => Found | undefined): Promise<Found | undefined> {
  const isCurrent = followCase();
  const mayBeOwnRemoval = runningSaves.size > 0; // Its button was pressed once more.
  try {
    await Promise.all(runningSaves);
    await loadActiveCaseBundle();
  } catch (error) {
    context.showToast(formatActionError('Reading the case', error), 'error', 7000);
    return undefined;
  }
  if (!isCurrent()) return undefined;
  const found = find();
  if (!found && !mayBeOwnRemoval) context.showToast('Another user has already removed this.', 'info');
  return found;
}

interface CaseChange<Answer> {
  /** The subject of the error message: "Saving the title". */
  readonly action: string;
  /** Replaces the standard wording: the host's message is shown behind this text. */
  readonly failurePrefix?: string;
  /** Names what was saved in the warning about a failed reload: "Comment". */
  readonly subject?: string;
  readonly send: (caseId: number) => Promise<Answer>;
  /** Applies the stored change to the page's bundle, so that it shows without waiting for a reload. */
  readonly adopt?: (bundle: CaseBundle, answer: Answer) => CaseBundle;
  /** Replaces the default check, `assertCaseEditable`. */
  readonly isAllowed?: () => boolean;
}

/**
 * Saves a change of the open case and returns the host's answer. On failure it shows the reason and returns undefined,
 * so that the caller can keep the user's input. Either way the case is redrawn, and then reloaded in the
 * background.
 */
export async function saveToCase<Answer extends MutationResult>(
  change: CaseChange<Answer>,
): Promise<Answer | undefined> {
  const { action, failurePrefix, subject, send, adopt, isAllowed = assertCaseEditable } = change;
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
  runningSaves.add(isStored);
  try {
    const answer = await storing;
    for (const { message } of answer.warnings) context.showToast(message, 'warning', 12_000);
    if (isCurrent()) void reloadAfterChange(subject);
    return answer;
  } catch (error) {
    console.error(`${action} failed.`, error);
    if (!isCurrent()) return undefined;
    const message = failurePrefix ? failurePrefix + hostMessageOf(error) : formatActionError(action, error);
    context.showToast(message, 'error', 7000);
    redrawCase();
    refreshCase(); // Another user's change may be the reason for the refusal.
    return undefined;
  } finally {
    runningSaves.delete(isStored);
  }
}

/** The texts that were sent and not yet answered, by case and field. The host handles requests in order. */
const sentTexts = new Map<string, string>();

/**
 * Saves texts of the open case's own record. `shown` is what the page showed when the user began to change them: the
 * host refuses to replace what a colleague has written since.
 */
export async function saveCaseTexts(
  action: string,
  changed: CaseTexts,
  shown: CaseTexts,
): Promise<UpdatedCase | undefined> {
  const caseId = context.state.bundle?.case.id;
  const texts = Object.entries(changed).map(([name, text]) => [`${caseId} ${name}`, name, text] as const);
  const expected = Object.fromEntries(
    texts.map(([key, name]) => [name, sentTexts.get(key) ?? shown[name as keyof CaseTexts]]),
  );
  return saveToCase({
    action,
    send(id) {
      for (const [key, , text] of texts) sentTexts.set(key, text);
      return context.api.caseUpdate(id, { ...changed, expected }).finally(() => {
        for (const [key, , text] of texts) if (sentTexts.get(key) === text) sentTexts.delete(key);
      });
    },
    adopt: (bundle) => withCase(withDescription(changed, bundle.case))(bundle),
  });
}

/** Most cases have one text as their title and their description. The host then changes both. */
const withDescription = (changed: CaseTexts, { title, description }: CaseTexts): CaseTexts =>
  changed.title !== undefined && title === description ? { description: changed.title, ...changed } : changed;

/** Brings in what `adopt` can't know: audit rows, dates and counts that the host derives, other users' changes. */
async function reloadAfterChange(subject?: string): Promise<void> {
  try {
    await loadActiveCaseBundle();
  } catch (error) {
    console.error('The case could not be loaded again.', error);
    context.showToast(
      subject
        ? `${subject} saved, but the view could not refresh. Reload the view to see it.`
        : 'Saved, but the view could not refresh. Open the case again to see the change.',
      'warning',
    );
  }
}

/**
 * The record to send as `expected` when the user saves again after a refusal. The refusal has named what another user has
 * changed, so it is the present record, but for texts of several lines, which are still merged. Under another name, the
 * record may be about somebody else, and the host must refuse again.
 */
export function seenAfterRefusal<Shown extends object>(
  before: Shown,
  now: Shown,
  nameOf: (record: Shown) => string,
): Shown {
  if (nameOf(now) !== nameOf(before)) return before;
  const merged = [...MERGED_FIELDS].map((name) => [name, before[name as keyof Shown]]);
  return { ...now, ...Object.fromEntries(merged) };
}

/** For `adopt`: sets members of the bundle's case record. */
export const withCase =
  (stored: Partial<CaseBundleCase>) =>
  (bundle: CaseBundle): CaseBundle => ({ ...bundle, case: { ...bundle.case, ...stored } });
