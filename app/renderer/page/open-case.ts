import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import { caseNotFound, codeOf } from '../../src/shared/errors.ts';
import type { MutationResult } from '../../src/shared/mutation-result.ts';
import type { PageContext } from './context.ts';
import { createEvent } from './event.ts';
import { keepFocusWhile } from './keep-focus.ts';
import { keepSelection } from './keep-selection.ts';
import { keepUnchanged } from './keep-unchanged.ts';
import { provide } from './operations.ts';
import { mayLeaveCase } from './pending-edits.ts';
import { currentSession, followSession, onSessionEnd } from './session.ts';
import { readLists } from './workspace.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;

const opening = createEvent<[isOpening: boolean]>();
const opened = createEvent<[caseId: number]>();
const left = createEvent();
const gone = createEvent<[caseId: number]>();
const loaded = createEvent<[bundle: CaseBundle]>();

/** Runs when a case begins to open, and when that has ended. */
export const onCaseOpening = opening.on;
/** Runs when the user has opened a case. */
export const onCaseOpened = opened.on;
/** Runs before another case is drawn, and when none is open any more. */
export const onCaseLeft = left.on;
/** Runs when a case that the user works on or wants to open turns out to be purged. */
export const onCaseGone = gone.on;
/** Runs after every load and every stored change of the open case. Costly drawing belongs in `onCaseSections`. */
export const onCaseLoaded = loaded.on;

/** What each listener of `onCaseSections` has drawn last. Cleared to make all of them draw. */
const drawnSections = new Map<object, readonly unknown[]>();

/**
 * Calls `draw` when a case is opened, on `redrawCase`, and when one of the selected values has changed:
 * `onCaseSections(({ evidence, case: { status } }) => [evidence, status], draw)`. Values are compared with `===`; every
 * part of the bundle, down to a single row, keeps its identity for as long as its content is the same.
 */
export function onCaseSections(
  select: (bundle: CaseBundle) => readonly unknown[],
  draw: (bundle: CaseBundle) => void,
): void {
  const listener = (bundle: CaseBundle): void => {
    const sections = select(bundle);
    const drawn = drawnSections.get(listener);
    if (drawn?.length === sections.length && drawn.every((one, index) => one === sections[index])) return;
    draw(bundle);
    drawnSections.set(listener, sections);
  };
  loaded.on(listener);
}

/** Incremented whenever a case is left, so that late answers can be dropped. */
let visit = 0;
let newestOpening = 0;
let loadedAt = 0;
let runningLoad: { readonly isCurrent: () => boolean; readonly load: Promise<CaseBundle | null> } | undefined;
/** Counts the changes that the host has stored, and the calls for a fresh read. */
let changes = 0;
/** How many cases are being opened. */
let openings = 0;
/** The host's change stamps from before the reads of the open case and of the case lists. */
let bundleStamp = '';
let listsStamp = '';
/** The map sheet that each case shows. */
const mapWorkspaces = new Map<number, string>();

export const qelOpenCase = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provide({ setActiveCase, loadActiveCaseBundle });
    onSessionEnd(forgetCase);
  },
});

/** Returns a check to call after each await: whether the same case is still open, in the same session. */
export function followCase(): () => boolean {
  const thisVisit = visit;
  return () => visit === thisVisit;
}

/**
 * Opens the case without changing the view. The previous case stays open until the new one has loaded, so that no
 * edit is saved into the wrong case. Returns false if edits couldn't be saved, the case couldn't be opened, or
 * another was chosen meanwhile.
 */
export async function setActiveCase(caseId: number): Promise<boolean> {
  openings += 1;
  opening.emit(true);
  try {
    return await openCase(caseId);
  } catch (error) {
    console.error('The case could not be opened.', error);
    if (codeOf(error) === 'QEL_CASE_NOT_FOUND') dropPurgedCase(caseId);
    else if (currentSession())
      context.showToast('Could not open the case. Your current view has been kept.', 'error');
    return false;
  } finally {
    openings -= 1;
    opening.emit(openings > 0);
  }
}

async function openCase(caseId: number): Promise<boolean> {
  const { api, state } = context;
  newestOpening += 1;
  const thisOpening = newestOpening;
  const isSameSession = followSession();
  if (state.bundle && state.bundle.case.id !== caseId && !(await mayLeaveCase())) return false;
  const [stamp, bundle] = await readUntilCurrent(async () => [
    await api.caseGetChangeStamp(),
    await readBundle(caseId),
  ]);
  if (!bundle) throw caseNotFound();
  if (thisOpening !== newestOpening || !isSameSession()) return false;
  const { changeStamps } = await api.caseSetActive(caseId);
  if (!isSameSession()) return false;
  opened.emit(caseId);
  holdCase(bundle, stamp === changeStamps[0] ? changeStamps[1] : stamp);
  return true;
}

/** Whether the case was loaded so recently that a reload can be skipped. */
export const isCaseFresh = (): boolean =>
  context.state.bundle !== null && performance.now() - loadedAt < 1000;

/** Redraws every section from the page's bundle, which resets controls whose change was refused. */
export function redrawCase(): void {
  const { bundle } = context.state;
  drawnSections.clear();
  if (bundle) loaded.emit(bundle);
}

/** Leaves the open case, and tells the host not to open it at the next start. */
export async function leaveCase(): Promise<void> {
  const isCurrent = followCase();
  await context.api.caseSetActive(null);
  if (isCurrent()) forgetCase();
}

/**
 * Reloads the open case and the case lists, unless nothing has changed in the database. A call during a load makes it
 * read once more, and shares its result: several changes in a row would otherwise read a large case many times over.
 * Returns null if no case is open, or another case by now.
 */
export async function loadActiveCaseBundle(): Promise<CaseBundle | null> {
  const caseId = context.state.activeCaseId;
  if (caseId === null) return null;
  if (runningLoad?.isCurrent()) {
    changes += 1;
    return runningLoad.load;
  }
  const load = loadCase(caseId).finally(() => {
    if (runningLoad?.load === load) runningLoad = undefined;
  });
  runningLoad = { isCurrent: followCase(), load };
  return load;
}

async function loadCase(caseId: number): Promise<CaseBundle | null> {
  const { state } = context;
  const isCurrent = followCase();
  let readAfter = changes;
  const [stamp, bundle, lists] = await readUntilCurrent(async () => {
    readAfter = changes;
    const newStamp = await context.api.caseGetChangeStamp();
    const isCaseRead = newStamp === bundleStamp && isCurrent();
    const newBundle = isCaseRead ? state.bundle : await readBundle(caseId);
    // One after the other, so that the host can answer the user between the two.
    const newLists = newStamp === listsStamp ? {} : await readLists();
    return [newStamp, newBundle, newLists] as const;
  });
  if (!isCurrent()) return null;
  if (changes !== readAfter) return loadCase(caseId); // Someone has joined just after the read had ended.
  runningLoad = undefined; // Whoever asks from now on needs a read of their own.
  Object.assign(state, lists);
  listsStamp = stamp;
  if (bundle) holdCase(bundle, stamp);
  else dropPurgedCase(caseId);
  return state.bundle;
}

/** Reloads the open case in the background. If that fails, the page keeps the bundle it has. */
export function refreshCase(): void {
  loadActiveCaseBundle().catch((error) => console.error('The case could not be loaded again.', error));
}

/**
 * Waits for the host to store a change of a case. If that case is open, `adopt` puts the change into its bundle, and
 * the changed sections are drawn before this function returns.
 */
export async function storeInCase<Answer extends MutationResult>(
  caseId: number,
  request: Promise<Answer>,
  adopt: (bundle: CaseBundle, answer: Answer) => CaseBundle = (bundle) => bundle,
): Promise<Answer> {
  const { state } = context;
  const answer = await request.catch((error) => {
    if (codeOf(error) === 'QEL_CASE_NOT_FOUND' && state.activeCaseId === caseId) dropPurgedCase(caseId);
    throw error;
  });
  if (!answer.ok) throw new Error(answer.reason ?? 'The change could not be saved.');
  changes += 1;
  if (state.bundle?.case.id === caseId) showBundle(adopt(state.bundle, answer));
  return answer;
}

/** Repeats the read if a change was stored meanwhile, so that the page never shows an older state. */
async function readUntilCurrent<Read>(read: () => Promise<Read>): Promise<Read> {
  const before = changes;
  const answer = read();
  await answer.catch(() => undefined);
  return changes === before ? answer : readUntilCurrent(read);
}

async function readBundle(caseId: number): Promise<CaseBundle | null> {
  const mapWorkspace = mapWorkspaces.get(caseId);
  if (!mapWorkspace) return context.api.caseGetBundle(caseId);
  try {
    return await context.api.caseGetBundle(caseId, mapWorkspace);
  } catch (error) {
    if (codeOf(error) !== 'QEL_MAP_WORKSPACE_NOT_FOUND') throw error;
    mapWorkspaces.delete(caseId); // Another user has deleted it.
    return context.api.caseGetBundle(caseId);
  }
}

/** Chooses the map sheet that the case shows from its next load on. */
export function chooseMapWorkspace(caseId: number, workspaceId: string): void {
  mapWorkspaces.set(caseId, workspaceId);
  bundleStamp = '';
}

function holdCase(bundle: CaseBundle, stamp: string): void {
  const { state } = context;
  if (state.bundle?.case.id !== bundle.case.id) forgetCase();
  state.activeCaseId = bundle.case.id;
  loadedAt = performance.now();
  bundleStamp = stamp;
  mapWorkspaces.set(bundle.case.id, bundle.mapWorkspace.id);
  showBundle(bundle);
}

function showBundle(bundle: CaseBundle): void {
  const { state } = context;
  const shown = keepUnchanged(state.bundle, bundle);
  state.bundle = shown;
  keepFocusWhile(() => keepSelection(() => loaded.emit(shown)));
}

function dropPurgedCase(caseId: number): void {
  const { state } = context;
  state.cases = state.cases.filter(({ id }) => id !== caseId);
  if (state.activeCaseId === caseId) forgetCase();
  gone.emit(caseId);
}

function forgetCase(): void {
  visit += 1;
  bundleStamp = '';
  listsStamp = '';
  drawnSections.clear();
  Object.assign(context.state, { activeCaseId: null, bundle: null });
  context.state.caseWorkspace.selectedEvidenceId = null;
  context.state.intake.selectedEvidenceId = null;
  left.emit();
}
