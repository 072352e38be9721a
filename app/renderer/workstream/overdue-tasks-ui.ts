/*
 * Shows the number of overdue tasks of all cases in the top bar, and opens a popout that lists
 * them. Page events make `syncGlobalOverdueBadge` recount from the page state, and a view switch
 * also fetches newer rows and a newer count into that state. The popout is drawn from the state
 * when it opens and isn't redrawn while it stays open, though a total of zero closes it.
 * `listeners` doubles as the open flag, so opening and closing must go through `showOverduePopout`
 * and `closePopout`.
 */
import { countOf } from '../../src/shared/text.ts';
import { getRelativeLocalDayLabel } from '../../src/shared/values/local-date.ts';
import { priorityChip } from '../cases/case-state.ts';
import type { PageContext } from '../page/context.ts';
import { debounce } from '../page/debounce.ts';
import { el, make, outlineIcon } from '../page/elements.ts';
import { showRows } from '../page/growing-list.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLeft, onCaseLoaded, setActiveCase } from '../page/open-case.ts';
import { currentSession, followSession, onSessionEnd } from '../page/session.ts';
import { afterSwitchView } from '../page/switch-view.ts';
import { onStateLoaded } from '../page/workspace.ts';
import { priorityMark } from './entry-parts.ts';
import { collectOverdue, type OverdueTask } from './overdue-tasks.ts';
import { switchWorkstreamTab } from './workstream-intake-ui.ts';

let context: Pick<PageContext, 'api' | 'state'>;
/** Removes the page's listeners of the open popout. Undefined while the popout is closed. */
let listeners: AbortController | undefined;

/** The top bar's count of overdue tasks of all cases, and its list. */
export const qelOverdueTasksUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    for (const on of [onStateLoaded, onCaseLoaded, onCaseLeft, onSessionEnd]) on(syncGlobalOverdueBadge);
    const refreshSoon = debounce(refreshOverdue, 0); // A quick run of view switches fetches once.
    afterSwitchView(() => {
      closePopout();
      syncGlobalOverdueBadge();
      refreshSoon();
    });
    onMarkup('data-qel-action', {
      'toggle-overdue-popout': () => (listeners ? closePopout({ returnFocus: true }) : showOverduePopout()),
      async 'open-overdue-task'({ dataset }) {
        // The tab changes only after the case has become the active one. A falsy answer leaves the
        // tab as it is.
        if (await setActiveCase(Number(dataset.caseId))) switchWorkstreamTab('tasks');
      },
    });
  },
});

function syncGlobalOverdueBadge(): void {
  // Without a session the total is 0 even if the state still holds rows, which empties and hides
  // the button and closes the popout.
  const total = currentSession() ? collectOverdue(context.state).total : 0;
  el('topbar-overdue-count').textContent = total ? String(total) : '';
  el('topbar-overdue-btn').hidden = total === 0;
  if (total === 0) closePopout();
}

/** A list or count that fails to load keeps its current value. */
async function refreshOverdue(): Promise<void> {
  const { api, state } = context;
  // Taken before the requests start, so that answers which arrive after a change of session are
  // dropped and not written into the new session's state.
  const isSameSession = followSession();
  if (!currentSession()) return;
  // `allSettled` lets one request fail without losing the other's answer. At most 25 rows are
  // asked for, so the count is a request of its own.
  const [rows, count] = await Promise.allSettled([api.tasksOverdue(25), api.tasksOverdueCount()]);
  if (!isSameSession()) return;
  if (rows.status === 'fulfilled') {
    state.overdue = rows.value;
    // A provisional count, which the separate one overwrites below. With 25 rows and a count of
    // 40, 40 remains, so the two steps must keep this order.
    state.overdueCount = rows.value.length;
  }
  if (count.status === 'fulfilled') state.overdueCount = count.value;
  syncGlobalOverdueBadge();
}

function showOverduePopout(): void {
  const { tasks, total } = collectOverdue(context.state);
  const anchor = el('topbar-overdue-btn');
  const popout = el('overdue-popout');
  // With a total of 40 and 25 listed tasks, the title ends in " - showing 25".
  const shown = total > tasks.length ? ` - showing ${tasks.length}` : '';
  el('overdue-popout-title').textContent = `${countOf(total, 'Overdue Task')}${shown}`;
  const first = el('overdue-open-first');
  // The list can be empty although the badge shows a number, if the count has loaded and the rows
  // haven't. The button then has no case to open.
  first.hidden = !tasks[0];
  first.dataset.caseId = String(tasks[0]?.caseId);
  showRows(
    el('overdue-rows'),
    tasks.map((task) => ({ key: task.id, draw: () => rowOf(task) })),
  );

  // Measured once per opening and handed to the style sheet as custom properties. Later changes of
  // the layout don't update them.
  const { right, bottom } = anchor.getBoundingClientRect();
  popout.style.setProperty('--anchor-right', `${right}px`);
  popout.style.setProperty('--anchor-bottom', `${bottom}px`);
  popout.hidden = false;
  anchor.ariaExpanded = 'true';
  // Must follow the unhiding, since a hidden element can't take the focus. Without a row the
  // popout itself is focused.
  (popout.querySelector<HTMLElement>('button.overdue-row') ?? popout).focus({ preventScroll: true });

  // One controller serves both listeners, so a single `abort` removes them. In the capture phase
  // they run before handlers on inner elements, which therefore can't keep a press from them.
  listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  document.addEventListener('keydown', closeOnEscape, options);
  document.addEventListener('mousedown', closeOnOutsidePress, options);
}

function closeOnEscape(event: KeyboardEvent): void {
  // The open list of a select has the focus on an option, and is closed first.
  if (event.key !== 'Escape' || event.target instanceof HTMLOptionElement) return;
  // Keeps the key from the elements below, so that one press closes the popout and nothing else.
  event.stopPropagation();
  closePopout({ returnFocus: true });
}

function closeOnOutsidePress({ target }: MouseEvent): void {
  // The button counts as inside. Otherwise its mousedown would close the popout and the click that
  // follows would open it again.
  if (!(target as Element).closest('#overdue-popout, #topbar-overdue-btn')) closePopout();
}

function closePopout({ returnFocus = false } = {}): void {
  // View switches and a zero total also call this while nothing is open. Without the guard they
  // would reach into the page for no reason.
  if (!listeners) return;
  listeners.abort();
  listeners = undefined;
  const anchor = el('topbar-overdue-btn');
  // Asked for by Escape and by the button, but not by a press elsewhere, which would lose the
  // focus it has just set.
  if (returnFocus) anchor.focus({ preventScroll: true });
  anchor.ariaExpanded = 'false';
  el('overdue-popout').hidden = true;
  showRows(el('overdue-rows'), []);
}

function rowOf(task: OverdueTask): HTMLElement {
  const due = getRelativeLocalDayLabel(task.dueDate) || 'No due date';
  const title = task.title || 'Untitled task';
  const caseLabel = task.caseLabel || 'Unassigned case';
  const assignee = task.assignee || 'Unassigned';
  const { label } = priorityChip(task.priority);
  // The cells can be cut off on screen, so each carries its whole text as a tooltip.
  const cell = (text: string, look: string) => make('span', { class: `truncate ${look}`, title: text }, text);
  return make(
    'button',
    {
      type: 'button',
      class: 'overdue-row',
      title: [title, due, caseLabel, assignee, label].join(' | '),
      'aria-label': `${title}, due ${due}, ${caseLabel}, assigned to ${assignee}, priority ${label}`,
      'data-qel-action': 'open-overdue-task',
      'data-case-id': task.caseId,
    },
    make('span', { class: 'truncate tone-danger tone-text', title: due }, outlineIcon('clock'), ` ${due}`),
    cell(title, 'list-row-title'),
    cell(caseLabel, 'overdue-detail'),
    cell(assignee, 'overdue-detail'),
    priorityMark(task.priority),
  );
}
