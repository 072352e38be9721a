/*
 * Runs the search view: it reads the query, asks the host, and hands the answer to the list and
 * the filter bar. Typing starts a search after a pause, entering the view or retrying starts one
 * at once, and all of them go through runGlobalSearch. The last answer and the chosen filter are
 * kept here, so a change of filter or of the panes draws again without a new search. Just one of
 * the start, empty, list and failure areas is visible at a time.
 */
import type { SearchSection } from '../../src/shared/search/search-result.ts';
import { excerptAt } from '../../src/shared/text.ts';
import type { PageContext, PageModule } from '../page/context.ts';
import { debounce } from '../page/debounce.ts';
import { el } from '../page/elements.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { onMarkup } from '../page/markup.ts';
import { createNewestAnswer } from '../page/newest-answer.ts';
import { followSession, onSessionEnd } from '../page/session.ts';
import { activeEntityKey, onPanesChanged, openPreview, qelSearchPanes, restorePanes } from './panes.ts';
import { drawFilterBar, drawResults, type Found, type SearchFilter } from './result-list.ts';

const PAUSE_MS = 300;
/** Someone may have pasted a page. */
const MAX_SHOWN_QUERY = 120;

let context: Pick<PageContext, 'api'>;
let found: Found | undefined;
let filter: SearchFilter = 'all';
/**
 * All searches share this one object, so drop also discards an answer that is still awaited.
 */
const newest = createNewestAnswer(followSession);
const searchLater = debounce(runGlobalSearch, PAUSE_MS);

/** The search over all cases that aren't archived. */
const qelGlobalSearchUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onSessionEnd(clear);
    // Moves the mark of the active hit when a pane is opened, activated or cleared; the list isn't
    // scrolled.
    onPanesChanged(drawList);
    onMarkup('data-qel-input', {
      'global-search-query'() {
        el('gs-clear-btn').hidden = !typed();
        searchLater();
      },
    });
    onMarkup('data-qel-action', {
      'global-search-clear'() {
        clear();
        input().focus();
      },
      'global-search-retry': runGlobalSearch,
      'gs-set-filter': ({ dataset }) => setFilter(dataset.filter as SearchFilter),
      'gs-preview-card'({ dataset }) {
        // The key has the form 'people-3', written by cardOf. Names of sections must therefore not
        // contain a hyphen.
        const [section, place] = (dataset.gsKey ?? '').split('-') as [SearchSection, string];
        // The place counts within the section's whole list of hits, whatever filter is chosen.
        const hit = found?.result[section][Number(place)];
        if (hit) openPreview(section, hit);
      },
    });
  },
});

export const modules: readonly PageModule[] = [qelSearchPanes, qelGlobalSearchUi];

/** What the user has typed is searched again: the cases may have changed. */
export function enter(): Promise<void> {
  // Comes before the search, so that the list can mark the hit of a restored active pane.
  restorePanes();
  input().focus();
  return runGlobalSearch();
}

const input = (): HTMLInputElement => el<HTMLInputElement>('gs-query');
const typed = (): string => input().value.trim();

/** The last results stay until the new ones are there. */
async function runGlobalSearch(): Promise<void> {
  const query = typed();
  if (!query) {
    // Without this, the answer to an earlier query could still appear over the start text.
    newest.drop();
    return showState('gs-start'); // The filter buttons stay, and bring the last results back.
  }
  // Shown beside the current state; showState hides it again, whatever the search ends with.
  el('gs-searching').hidden = false;
  await newest.draw(
    context.api.globalSearch(query),
    (result) => {
      if (typed() !== query) return; // The next search has been typed already.
      found = { query, result };
      filter = 'all';
      drawFound();
      // Comes after drawFound has made the list visible, as a hidden element can't be scrolled.
      el('gs-list').scrollTop = 0;
    },
    (error) => {
      el('gs-failure-text').textContent = hostMessageOf(error);
      showState('gs-failure');
    },
  );
}

function setFilter(chosen: SearchFilter): void {
  filter = chosen;
  drawFound();
  el('gs-list').scrollTop = 0;
}

function drawFound(): void {
  if (!found) return;
  drawFilterBar(found, filter);
  drawList();
  el('gs-none-query').textContent = excerptAt(found.query, 0, MAX_SHOWN_QUERY);
  // Decided by the total of all sections, not by the chosen filter.
  showState(found.result.counts.total ? 'gs-list' : 'gs-none');
}

function drawList(): void {
  // The panes may change before anything was found or after a clear; there is nothing to draw
  // then.
  if (found) drawResults(found, filter, activeEntityKey());
}

function clear(): void {
  // A search that is still waiting for the pause finds the field empty and just shows the start
  // again.
  newest.drop();
  found = undefined;
  filter = 'all';
  input().value = '';
  el('gs-clear-btn').hidden = true;
  el('gs-filter-bar').hidden = true;
  for (const place of ['gs-filter-bar', 'gs-list', 'gs-none-query']) el(place).replaceChildren();
  showState('gs-start');
}

const STATES = ['gs-start', 'gs-none', 'gs-list', 'gs-failure'] as const;

function showState(shown: (typeof STATES)[number]): void {
  for (const state of STATES) el(state).hidden = state !== shown;
  el('gs-searching').hidden = true;
}
