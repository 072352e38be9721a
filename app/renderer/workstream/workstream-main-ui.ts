/*
 * Draws the Workstream view's counters and lists from the page's case bundle and keeps one filter
 * for each tab. Opening the view draws the bundle at hand, marks a wanted entry and then loads the
 * case again. Changed case sections and changed filters redraw through the same
 * `renderWorkstreamFull`, which does nothing while another view is shown.
 */
import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import { countOf } from '../../src/shared/text.ts';
import type { PageContext } from '../page/context.ts';
import { el, make } from '../page/elements.ts';
import { revealRow, showRows } from '../page/growing-list.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { onMarkup } from '../page/markup.ts';
import { loadActiveCaseBundle, onCaseLeft, onCaseSections } from '../page/open-case.ts';
import { perform, provide } from '../page/operations.ts';
import { onSessionEnd } from '../page/session.ts';
import { getCurrentView } from '../page/switch-view.ts';
import { provideView, type ViewEntry } from '../page/view-work.ts';
import { renderWorkstreamComments } from './comment-thread.ts';
import { renderWorkstreamFindings } from './findings-list.ts';
import { renderWorkstreamTasks } from './task-list.ts';
import { countWork, TABS, type WorkstreamTab } from './workstream-filters.ts';

declare module '../page/operations.ts' {
  interface PageOperations {
    /** Redraws the Workstream view, if it is shown. */
    renderWorkstreamFull(): void;
    /** Opens the Workstream view at one entry of the open case, whatever filter was set. */
    showWorkstreamEntry(tab: WorkstreamTab, id: number): void;
  }
}

let context: Pick<PageContext, 'state'>;
/** The filters apply to every case until the session ends. */
const filters: Record<WorkstreamTab, string> = { findings: 'all', tasks: 'all', comments: 'all' };

/** The entry that the view's next opening shows. */
let wanted: { readonly tab: WorkstreamTab; readonly id: number } | undefined;

/** The Workstream view: its counters, filters and three lists. */
export const qelWorkstreamMainUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provide({ renderWorkstreamFull, showWorkstreamEntry });
    provideView('workstream', { enter });
    onCaseSections(({ findings, tasks, comments }) => [findings, tasks, comments], renderWorkstreamFull);
    onCaseLeft(clear);
    onSessionEnd(() => {
      // Going through the setter also resets the filter buttons, which would otherwise still show
      // the old choice.
      for (const tab of TABS) setWorkstreamFilter(tab, 'all');
    });
    onMarkup('data-qel-action', {
      'workstream-filter': ({ dataset }) =>
        setWorkstreamFilter(
          dataset.workstreamFilterGroup as WorkstreamTab,
          dataset.workstreamFilter ?? 'all',
        ),
    });
  },
});

/** Shows the bundle that the page has at once, then reloads it. */
async function enter({ isCurrent }: ViewEntry): Promise<void> {
  if (!perform('ensureActiveCaseOrRedirect')) return;
  // Removes the message of an earlier failed load before this attempt.
  el('wkst-failure').hidden = true;
  renderWorkstreamFull();
  // Has to follow the drawing, because the entry's row is looked up in the list just filled.
  if (wanted) revealRow(el(`wkst-${wanted.tab}`), wanted.id)?.classList.add('active');
  // Cleared even if no row was found, so that a later ordinary opening does not mark an old entry.
  wanted = undefined;
  try {
    await loadActiveCaseBundle();
  } catch (error) {
    console.error('The case could not be loaded.', error);
    // The load may fail after the user has moved on; the error is still logged, but the message is
    // shown only for the current opening.
    if (!isCurrent()) return;
    el('wkst-failure-text').textContent = `The case could not be loaded: ${hostMessageOf(error)}`;
    el('wkst-failure').hidden = false;
  }
}

function showWorkstreamEntry(tab: WorkstreamTab, id: number): void {
  // The order matters. The filter is lifted first, since it could hide the entry, and `wanted` is
  // set before the switch, because `enter` reads it when the view opens.
  setWorkstreamFilter(tab, 'all');
  wanted = { tab, id };
  perform('switchWorkstreamTab', tab);
}

function clear(): void {
  // Stays hidden until `renderWorkstreamFull` next draws a bundle; the lists are emptied too, so
  // no rows of the case that was left remain.
  el('wkst').hidden = true;
  for (const tab of TABS) showRows(el(`wkst-${tab}`), [], { fromEnd: tab === 'comments' });
}

function setWorkstreamFilter(group: WorkstreamTab, value: string): void {
  filters[group] = value;
  for (const pill of el(`wkst-pane-${group}`).querySelectorAll<HTMLElement>('.wkst-filter')) {
    // `toggle` with a second argument returns the resulting state, so the class and `aria-pressed`
    // cannot disagree.
    pill.ariaPressed = String(pill.classList.toggle('active', pill.dataset.workstreamFilter === value));
  }
  renderWorkstreamFull();
}

function renderWorkstreamFull(): void {
  const { bundle } = context.state;
  // Changes that arrive while another view is shown are not lost, because `enter` draws the bundle
  // afresh on the next opening.
  if (!bundle || getCurrentView() !== 'workstream') return;
  el('wkst').hidden = false;
  showCounters(bundle);
  renderWorkstreamTasks(bundle.tasks, filters.tasks);
  renderWorkstreamFindings(bundle.findings, filters.findings);
  renderWorkstreamComments(bundle.comments, filters.comments);
}

function showCounters(bundle: CaseBundle): void {
  const { findings, tasks, comments } = bundle;
  const { openFindings, criticalFindings, openTasks, overdueTasks, completedTasks } = countWork(bundle);
  // A count of 0 gives an empty array, which adds nothing when spread. Three open findings, one of
  // them critical, read "3 open · 1 critical".
  const alert = (count: number, word: string) =>
    count ? [' · ', make('span', { class: 'tone-danger tone-text' }, `${count} ${word}`)] : [];
  // Each key completes an element id that starts with `wkst-`, so a key and its id in the markup
  // must change together.
  const texts = {
    'nav-sub-findings': findings.length
      ? [`${openFindings} open`, ...alert(criticalFindings, 'critical')]
      : ['No findings'],
    'nav-sub-tasks': tasks.length ? [`${openTasks} open`, ...alert(overdueTasks, 'overdue')] : ['No tasks'],
    'nav-sub-comments': [comments.length ? countOf(comments.length, 'comment') : 'No comments'],
    'pane-count-findings': findings.length ? [`${openFindings} open`] : [],
    'pane-count-comments': comments.length ? [`${comments.length} total`] : [],
    'stat-overdue': [String(overdueTasks)],
    'stat-open': [String(openTasks)],
    'stat-done': [String(completedTasks)],
  };
  // An empty array clears the element, which removes a count left from an earlier drawing.
  for (const [name, content] of Object.entries(texts)) el(`wkst-${name}`).replaceChildren(...content);
  // The tone is set only above zero, and is taken away again when the count returns to 0.
  el('wkst-stat-overdue').classList.toggle('tone-text', overdueTasks > 0);
  el('wkst-stat-done').classList.toggle('tone-text', completedTasks > 0);
}
