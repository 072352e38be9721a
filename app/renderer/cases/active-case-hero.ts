/*
 * Fills the sidebar's block for the open case and the count badges of its findings, tasks and
 * comments. The same draw function runs when the page state is loaded, when a case is loaded and
 * when a case is left, and each time it reads the page state afresh. It prefers the loaded bundle
 * and falls back on the case's summary in the list, so the block can be filled while there is no
 * bundle.
 */
import type { CaseBundleCase } from '../../src/shared/cases/case-bundle.ts';
import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import { UNTITLED_CASE } from '../../src/shared/cases/case-title.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon, make } from '../page/elements.ts';
import { onCaseLeft, onCaseLoaded } from '../page/open-case.ts';
import type { PageState } from '../page/state.ts';
import { onStateLoaded } from '../page/workspace.ts';
import { lookupLocationName } from '../settings/settings-options.ts';
import { isTaskOpen, priorityChipClass, statusChipClass, statusOf } from './case-state.ts';

/** The open case in the sidebar, with the counts of its findings, tasks and comments below. */
export const qelActiveCaseUi = Object.freeze({
  init({ state }: Pick<PageContext, 'state'>): void {
    const draw = () => drawActiveCase(state);
    onStateLoaded(draw);
    onCaseLoaded(draw);
    onCaseLeft(draw);
  },
});

function drawActiveCase(state: PageState): void {
  const { bundle, cases, activeCaseId } = state;
  const summary = cases.find(({ id }) => id === activeCaseId);
  const shown = bundle?.case ?? summary;
  const hero = el('sidebar-case');
  hero.dataset.view = shown ? 'case' : 'all-cases';
  hero.replaceChildren(...(shown ? linesOf(shown, state.settings) : NO_CASE()));

  showCount('findings', bundle?.findings.length ?? summary?.openFindingsCount ?? 0);
  showCount('tasks', bundle?.tasks.filter(isTaskOpen).length ?? summary?.openTasksCount ?? 0);
  // No count is taken from the summary here, so without a bundle this badge counts 0 and stays
  // hidden.
  showCount('comments', bundle?.comments.length ?? 0);
}

const NO_CASE = () => [
  make('span', { class: 'sidebar-case-title' }, 'No active case'),
  make('span', { class: 'sidebar-case-meta' }, 'Create or open a case'),
];

function linesOf(
  shown: CaseBundleCase | CaseSummary,
  settings: PageState['settings'],
): readonly HTMLElement[] {
  const status = statusOf(shown);
  // An empty priority is shown as MED, in the text as well as in the colour.
  const priority = shown.priority || 'MED';
  // Empty parts are dropped before the join, so no separator is left over: an investigator without
  // a known location gives just the name, and with neither the whole line is omitted.
  const meta = [shown.investigator, lookupLocationName(shown.locationCode, settings)].filter(Boolean);
  return [
    make('span', { class: 'sidebar-case-num' }, shown.caseNo),
    make(
      'span',
      { class: 'sidebar-case-title', dir: 'auto', 'data-placeholder': UNTITLED_CASE },
      shown.title,
    ),
    make(
      'span',
      { class: 'sidebar-case-chips' },
      make('span', { class: `chip ${statusChipClass(status)}` }, icon('circle'), status.toUpperCase()),
      make('span', { class: `chip ${priorityChipClass(priority)}` }, icon('flag'), priority.toUpperCase()),
    ),
    ...(meta.length ? [make('span', { class: 'sidebar-case-meta' }, meta.join(' · '))] : []),
  ];
}

function showCount(item: 'findings' | 'tasks' | 'comments', count: number): void {
  const badge = el(`nav-${item}-badge`);
  badge.textContent = String(count);
  badge.hidden = count === 0;
}
