/*
 * Keeps the list of a case's reconstruction sessions and decides which one is shown, through
 * entering the view, opening, creating, renaming and deleting, and when colleagues change
 * something. Each path ends in `showSession`, which has records.ts load the records, or in
 * `leaveSession`, and `drawRecon` then redraws menu and title through `draw`. Case and session can
 * change during any request, so answers are checked against `shownCaseId` or the shown session
 * before they are used. `knownLogId` marks how far the case's history is reflected on the page.
 * The title follows `titled` instead of `recon.session`, since it can be edited while the records
 * change.
 */
import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import { reconChannels } from '../../src/shared/channels/recon.ts';
import { sessionContent } from '../../src/shared/recon/recon-answers.ts';
import { RECON_CHANGE, type ReconSession } from '../../src/shared/recon/recon-records.ts';
import { countOf } from '../../src/shared/text.ts';
import { formatLocalDateLabel } from '../../src/shared/values/local-date.ts';
import { readRecord } from '../../src/shared/values/read.ts';
import { assertCaseEditable } from '../cases/case-changes.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { confirmIrreversible } from '../page/dialogs.ts';
import { el, icon, make } from '../page/elements.ts';
import { giveBack } from '../page/give-back.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLeft, onCaseLoaded, refreshCase } from '../page/open-case.ts';
import { gateOf } from '../page/role-gates.ts';
import { currentSession, followSession, onSessionEnd } from '../page/session.ts';
import { runOnce } from '../page/shared-dialog.ts';
import { getCurrentView, redrawView } from '../page/switch-view.ts';
import type { ViewEntry } from '../page/view-work.ts';
import { showBusy } from './busy.ts';
import { takeTypedText } from './drawer.ts';
import { stopPlayback } from './playback/playback.ts';
import { loadReconSession, showColleaguesChanges, storeInSession } from './records.ts';
import { takeTypedNotes } from './sources/notes.ts';
import { drawRecon, leaveReconSession, onReconChanged, recon, showTab } from './state.ts';

/**
 * Set once by `init`; the handlers below rely on it.
 */
let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'roles'>;
/**
 * Changed only by `forgetSessions`. Code that awaits an answer compares its own case with this one
 * afterwards, and drops the answer if they differ.
 */
let shownCaseId: number | null = null;
/** False until the sessions of the case are known: before that, the page can't say that there are none. */
let isListed = false;
/** The newest row of the case's history whose change the shown reconstruction has. */
let knownLogId = 0;
/** The session that the user is deleting. */
let deletingId = 0;

/**
 * A title of blanks counts as none. `rename` compares with this form, so leaving the shown
 * "Untitled" as it is stores nothing.
 */
const titleOf = ({ title }: ReconSession): string => title.trim() || 'Untitled';

/** The reconstruction sessions of the open case: their menu, and the name of the one that is shown. */
export const qelReconSessions = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'recon-new-session': (button) => runOnce(button, createSession),
      'recon-open-session': ({ dataset }) => openSession(Number(dataset.sessionId)),
      'recon-delete-session': ({ dataset }) => deleteSession(Number(dataset.sessionId)),
      'recon-rename-session': editTitle,
    });
    // The blur is the only thing that stores a title; Enter and Escape merely move the focus away.
    onMarkup('data-qel-blur', { 'recon-title': rename });
    onMarkup('data-qel-keydown', { 'recon-title': endEditing });
    onReconChanged(draw);
    onCaseLoaded(hearOfColleagues);
    onCaseLeft(() => queueMicrotask(followOpenCase)); // Another case may be taking its place.
    // This is the end of the page's session, not of a reconstruction session: nothing of the case
    // may stay in the state.
    onSessionEnd(() => {
      forgetSessions();
      showTab('sources');
    });
  },
});

/**
 * Lists the sessions of the open case and shows the one that was shown before, or else the first
 * of the list. Going back to the same case keeps the old session on the page until the answers
 * arrive.
 */
export async function enter({ isCurrent }: ViewEntry): Promise<void> {
  const { api, state } = context;
  if (!state.bundle) refreshCase(); // The top bar names the open case.
  const caseId = state.activeCaseId;
  // The check for null matters on the first visit without a case: both ids are null then, and only
  // `forgetSessions` sets `isListed`, which lets the page say that there is no session.
  if (caseId !== shownCaseId || caseId === null) forgetSessions(caseId);
  showTab('sources');
  if (caseId === null) return;
  const sessions = await api.reconSessionList(caseId);
  // The user may have left the view or changed the case while the list was read.
  if (!isCurrent() || shownCaseId !== caseId) return;
  isListed = true;
  recon.sessions = sessions;
  const before = recon.session;
  // If session 7 was shown and the list is now 9 and 4, 9 is chosen and 7 is reported as deleted.
  // An empty list gives undefined.
  const shown = sessions.find(({ id }) => id === before?.id) ?? sessions[0];
  // This has to come before another session is shown, because `tellDeleted` takes typed text only
  // while the deleted session is still the shown one.
  if (before && before.id !== shown?.id) tellDeleted(before);
  if (shown) await showSession(shown.id);
  else leaveSession();
}

/**
 * The session stays in `recon`, so that `enter` can find it again.
 */
export function leave(): void {
  stopPlayback(); // The clock also runs on the first tab, which may be shown already.
  showTab('sources');
}

/**
 * Does nothing if the same case is open again by the time the microtask runs, or if another view
 * is shown.
 */
function followOpenCase(): void {
  const isOther = context.state.activeCaseId !== shownCaseId;
  if (isOther && getCurrentView() === 'recon' && currentSession()) void redrawView();
}

/**
 * The case is set first, so that answers still under way for the former one fail their check.
 * Without a case there is nothing to list, so `isListed` is true at once; with one, it waits for
 * `enter`.
 */
function forgetSessions(caseId: number | null = null): void {
  shownCaseId = caseId;
  isListed = caseId === null;
  recon.sessions = [];
  leaveSession();
}

function leaveSession(): void {
  leaveReconSession();
  drawRecon();
}

async function openSession(sessionId: number): Promise<void> {
  el('recon-session-dd').hidePopover();
  await showSession(sessionId);
}

async function showSession(sessionId: number): Promise<void> {
  const isSameSession = followSession();
  const endBusy = showBusy('Opening reconstruction...', 'Loading timeline data, clips, and source context.');
  try {
    // Read before the records: if the newest row is 40 and a colleague adds 41 during loading, 40
    // is remembered and the change is asked for later. Read afterwards, 41 could pass as known
    // without being shown.
    const newestLogId = await context.api.caseGetNewestLogId(Number(shownCaseId));
    const outcome = await loadReconSession(sessionId);
    if (outcome === 'shown') knownLogId = newestLogId;
    if (outcome !== 'deleted') return;
    // The list still has the deleted session here; `replaceSession` reads it again. That may call
    // this method for the next session.
    tellDeleted(recon.sessions.find(({ id }) => id === sessionId));
    await replaceSession(sessionId);
  } catch (error) {
    if (isSameSession())
      context.showToast(formatActionError('Opening the reconstruction', error), 'error', 7000);
    drawRecon();
  } finally {
    endBusy();
  }
}

/** The page loads an open case again when another user has changed it; this does the same for the reconstruction. */
async function hearOfColleagues({ case: { id }, newestLogId }: CaseBundle): Promise<void> {
  const { session } = recon;
  if (getCurrentView() !== 'recon' || session?.caseId !== id || newestLogId <= knownLogId) return;
  try {
    const wanted = { sinceLogId: knownLogId, startingWith: RECON_CHANGE };
    const { changes, ...answer } = await context.api.caseGetOthersChanges(id, wanted);
    // Opening a session may have raised the number meanwhile, and it must not fall back.
    knownLogId = Math.max(knownLogId, answer.newestLogId);
    if (!changes.length) return;
    // Only changes that name an event of this session give an id. Others, such as a change of the
    // notes, still lead to the reading below.
    const eventIds = changes.flatMap(({ meta_json }) => {
      const { sessionId, eventId } = readRecord(JSON.parse(meta_json ?? '{}'));
      return sessionId === session.id && typeof eventId === 'number' ? [eventId] : [];
    });
    await listSessions();
    // An event that was corrected several times is read once. Repeats would also count towards the
    // limit above which all events are read.
    if ((await showColleaguesChanges([...new Set(eventIds)])) !== 'deleted') return;
    // The user's own deletion is under way: `deleteSession` shows the replacement, and no other
    // user is to be blamed.
    if (deletingId === session.id) return;
    tellDeleted(session);
    await replaceSession(session.id);
  } catch (error) {
    console.error("Other users' changes of the reconstruction could not be read.", error);
  }
}

/** Another user has deleted it: what was typed in it can't be stored any more, and is given back. */
function tellDeleted(session: ReconSession | undefined): void {
  // Typed text belongs to the session on the page, so it isn't taken when a different one was
  // deleted.
  const isShown = session !== undefined && session.id === recon.session?.id;
  const typed = isShown ? [takeTypedNotes(session.id), takeTypedText()].filter(Boolean).join('\n\n') : '';
  void giveBack('Another user has deleted this reconstruction.', typed);
}

/** Shows the session that was changed last, if the deleted one was on the page. */
async function replaceSession(deletedId: number): Promise<void> {
  await listSessions();
  const [next] = recon.sessions;
  // The user may have opened another session during the listing, or the deleted one was never
  // shown. Then only the menu needs drawing.
  if (recon.session && recon.session.id !== deletedId) drawRecon();
  else if (next) await showSession(next.id);
  else leaveSession();
}

/**
 * Changes the list without drawing it; callers draw afterwards.
 */
async function listSessions(): Promise<void> {
  const caseId = shownCaseId;
  const sessions = caseId === null ? [] : await context.api.reconSessionList(caseId);
  if (shownCaseId === caseId) recon.sessions = sessions;
}

async function createSession(): Promise<void> {
  const { api, state, showToast, roles } = context;
  if (!roles.require('investigator', 'create reconstruction sessions')) return;
  const caseId = state.activeCaseId;
  if (caseId === null) {
    showToast('Open a case before creating a reconstruction session.', 'warning', 5000);
    return;
  }
  el('recon-session-dd').hidePopover();
  try {
    const { id } = await api.reconSessionCreate(caseId, { title: 'New Reconstruction' });
    // The new session exists, but belongs to a case that is no longer shown.
    if (shownCaseId !== caseId) return;
    await listSessions();
    await showSession(id);
    // `showSession` handles its own errors, so returning doesn't mean that the session is shown.
    if (recon.session?.id === id) editTitle(); // What was pressed is gone, and the next step is a name.
  } catch (error) {
    const fallback = 'The reconstruction session could not be created.';
    const message = formatActionError('Creating a reconstruction session', error, { fallback });
    showToast(message, 'error', 5000);
  }
}

async function deleteSession(sessionId: number): Promise<void> {
  const { api, showToast } = context;
  const session = recon.sessions.find(({ id }) => id === sessionId);
  el('recon-session-dd').hidePopover(); // It would cover the question.
  if (!session || !assertCaseEditable()) return;
  // The `finally` block also runs when the question is declined or the counts can't be read,
  // before there is a busy display to end.
  let endBusy = () => {};
  try {
    const [sources, clips] = await Promise.all([
      api.reconSourceList(sessionId),
      api.reconClipList(sessionId),
    ]);
    const question = 'Delete this reconstruction session and all its data?';
    const detail = [titleOf(session), originalsOf(sources.length, clips.length)].join('\n');
    if (!(await confirmIrreversible(question, detail, 'Delete'))) return;
    endBusy = showBusy('Deleting reconstruction...', titleOf(session));
    deletingId = sessionId;
    // The request carries the same logs and clips that the question counted.
    const { cleanupWarning } = await api.reconSessionDelete(sessionId, sessionContent(sources, clips));
    if (cleanupWarning) showToast(cleanupWarning, 'warning', 8000);
    await replaceSession(sessionId);
  } catch (error) {
    showToast(formatActionError('Deleting the reconstruction', error), 'error', 7000);
    drawRecon(); // The host has emptied the players.
  } finally {
    deletingId = 0;
    endBusy();
  }
}

/** Tells which originals a deleted session takes with it. */
function originalsOf(logs: number, videos: number): string {
  const parts = [logs && countOf(logs, 'log'), videos && countOf(videos, 'video')].filter(Boolean);
  return parts.length ? `The originals are deleted from the workspace, too: ${parts.join(' and ')}.` : '';
}

function editTitle(): void {
  const title = el('recon-session-title');
  title.focus({ preventScroll: true });
  getSelection()?.selectAllChildren(title);
}

function endEditing(title: HTMLElement, event: KeyboardEvent): void {
  if (event.key !== 'Enter' && event.key !== 'Escape') return;
  event.preventDefault();
  // The title goes back before the focus moves, because the blur runs `rename` on whatever text is
  // there.
  if (event.key === 'Escape' && recon.session) title.textContent = titleOf(recon.session);
  el('recon-session-rename-btn').focus(); // Rather than nowhere. Leaving the title stores it.
}

async function rename(field: HTMLElement): Promise<void> {
  const title = field.textContent.trim();
  // If another session is opened while the title has the focus, the text still belongs to the one
  // in `titled`, and is stored there.
  const before = titled;
  if (before && title && title !== titleOf(before)) {
    const sent = { ...before, title };
    titled = sent; // What is typed meanwhile follows this title.
    try {
      await storeInSession(before.id, { title }, { title: before.title });
    } catch (error) {
      // A later rename or redraw may have set `titled` anew; that one is kept.
      if (titled === sent) titled = before;
      const message = `Could not rename the reconstruction: ${hostMessageOf(error)}`;
      context.showToast(message, 'error', 5000);
    }
  }
  drawTitle();
}

function draw(): void {
  const { session, sessions } = recon;
  drawTitle();
  // Stays hidden until the list is known, so that "no session" doesn't flash up during loading.
  el('recon-no-session').hidden = session !== null || !isListed;
  el('recon-workspace').hidden = session === null;
  el<HTMLButtonElement>('recon-session-rename-btn').disabled = session === null;
  el('recon-session-dd').replaceChildren(
    ...sessions.map(menuRow),
    ...(sessions.length ? [make('div', { class: 'menu-separator' })] : []),
    make(
      'button',
      {
        type: 'button',
        class: 'menu-item',
        'data-qel-action': 'recon-new-session',
        ...gateOf(reconChannels.reconSessionCreate),
      },
      icon('plus'),
      'New Reconstruction',
    ),
  );
}

/** The session whose title is shown, as it was then: a colleague may rename it while the title has the focus. */
let titled: ReconSession | null = null;

function drawTitle(): void {
  const title = el('recon-session-title');
  title.dataset.qelEditable = recon.session ? 'plaintext-only' : 'false';
  // Redrawing a focused title would overwrite what is being typed, so text and `titled` both wait
  // for the blur, when `rename` draws again.
  if (title === document.activeElement) return;
  titled = recon.session;
  const none = shownCaseId === null ? 'Select an active case to start reconstructing.' : 'No Session';
  title.textContent = recon.session ? titleOf(recon.session) : none;
  title.scrollLeft = 0;
}

function menuRow(session: ReconSession): HTMLElement {
  const id = { 'data-session-id': session.id };
  const open = make(
    'button',
    {
      type: 'button',
      class: `menu-item ${session.id === recon.session?.id ? 'active' : ''}`.trim(),
      'data-qel-action': 'recon-open-session',
      ...id,
    },
    icon('film'),
    make('span', { class: 'truncate' }, titleOf(session)),
    make('span', { class: 'muted' }, formatLocalDateLabel(session.updatedAt)),
  );
  const remove = make(
    'button',
    {
      type: 'button',
      class: 'icon-btn',
      title: 'Delete session',
      'aria-label': `Delete session ${titleOf(session)}`,
      'data-qel-action': 'recon-delete-session',
      ...gateOf(reconChannels.reconSessionDelete),
      ...id,
    },
    icon('trash'),
  );
  return make('div', { class: 'recon-session-row' }, open, remove);
}
