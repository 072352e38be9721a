/*
 * Draws the filter buttons and the list of hits from a search result, without keeping any state of
 * its own. The caller passes what was found, the chosen filter and the key of the active pane, and
 * gets a complete new drawing each time. Each section becomes a heading, its cards and, if it is
 * cut, a link to the rest; showRows receives them as rows with a key and a function that draws
 * them. Clicks are handled in search-view.ts, which reads the data attributes written here.
 */
import type { GlobalSearchResult, SearchSection } from '../../src/shared/search/search-result.ts';
import { searchForm } from '../../src/shared/text.ts';
import { severityBadge } from '../cases/case-state.ts';
import { el, icon, make } from '../page/elements.ts';
import { type ListRow, showRows } from '../page/growing-list.ts';
import { type AnyHit, entityKeyOf, kindOf, SECTIONS } from './hit-kinds.ts';
import { excerptOf, markedText } from './hit-texts.ts';

export type SearchFilter = SearchSection | 'all';

/** What the list shows. */
export interface Found {
  /**
   * As it was typed, without the spaces around it; rowsOf brings it into the form in which texts
   * are searched.
   */
  readonly query: string;
  readonly result: GlobalSearchResult;
}

/** How many hits of each section are listed while all sections are shown. */
const MAX_IN_ALL = 5;
/**
 * Applies to the title and to each meta text.
 */
const MAX_TITLE = 80;
const MAX_DETAIL = 120;

export function drawFilterBar({ result: { counts } }: Found, filter: SearchFilter): void {
  const pill = (key: SearchFilter, label: string, count: number) =>
    make(
      'button',
      {
        type: 'button',
        class: 'filter',
        'aria-pressed': String(key === filter),
        'data-qel-action': 'gs-set-filter',
        'data-filter': key,
      },
      label,
      make('b', {}, count.toLocaleString()),
    );
  const pills = [
    pill('all', 'All', counts.total),
    ...SECTIONS.flatMap((key) => (counts[key] ? [pill(key, kindOf(key).label, counts[key])] : [])),
  ];
  const bar = el('gs-filter-bar');
  // Read before the buttons are replaced, as the focus is lost with the old ones. The new button
  // of the same filter gets it back below; if none had it, nothing matches and the focus stays
  // where it is.
  const focused = bar.querySelector<HTMLElement>(':focus')?.dataset.filter;
  bar.hidden = !counts.total;
  bar.replaceChildren(...pills);
  pills.find(({ dataset }) => dataset.filter === focused)?.focus();
}

export function drawResults(found: Found, filter: SearchFilter, activeKey: string | undefined): void {
  // A chosen section is listed with all its delivered hits, while 'all' shortens each one.
  const shown = filter === 'all' ? SECTIONS : [filter];
  showRows(
    el('gs-list'),
    shown.flatMap((section) => rowsOf(section, found, filter === 'all', activeKey)),
  );
}

function rowsOf(
  section: SearchSection,
  { query, result }: Found,
  isShortened: boolean,
  activeKey: string | undefined,
): ListRow[] {
  const hits = result[section];
  if (!hits.length) return [];
  const { label } = kindOf(section);
  // The count may be higher than the number of delivered hits. If it is 0 although there are hits,
  // their number is used.
  const count = result.counts[section] || hits.length;
  const listed = isShortened ? hits.slice(0, MAX_IN_ALL) : hits;
  // Counts only delivered hits, as choosing the section can't show others. With 50 delivered of
  // 200 in all, the list shows 5, the link says 45 more and the heading "Showing 5 of 200".
  const more = hits.length - listed.length;
  // The heading gets 0 when all the hits were delivered, and then shows the plain count even if
  // the list is shortened. The place in a card's key is also right in the full list, since
  // shortening cuts only the end.
  return [
    { key: section, draw: () => headerOf(section, count, count > hits.length ? listed.length : 0) },
    ...listed.map((hit, place) => ({
      key: `${section} ${place}`,
      draw: () => cardOf(section, hit, place, searchForm(query), activeKey),
    })),
    ...(more
      ? [{ key: `more ${section}`, draw: () => moreOf(section, `View ${more} more ${label.toLowerCase()}`) }]
      : []),
  ];
}

const headerOf = (section: SearchSection, count: number, listed: number): HTMLElement =>
  make(
    'div',
    { class: 'gs-section' },
    make('h2', { class: 'section-label' }, kindOf(section).label),
    listed
      ? make(
          'span',
          { class: 'muted' },
          `Showing ${listed} of ${count.toLocaleString()}; refine your search.`,
        )
      : make('span', { class: 'count' }, String(count)),
  );

const moreOf = (section: SearchSection, text: string): HTMLElement =>
  make(
    'button',
    { type: 'button', class: 'list-row link', 'data-qel-action': 'gs-set-filter', 'data-filter': section },
    text,
    icon('arrow-right'),
  );

function cardOf(
  section: SearchSection,
  hit: AnyHit,
  place: number,
  query: string,
  activeKey: string | undefined,
): HTMLElement {
  const { icon: iconName, titleOf, metaOf, detailOf } = kindOf(section);
  // Compared by key, so a hit of a new search is marked if its pane is still open from an earlier
  // one.
  const isActive = entityKeyOf(section, hit) === activeKey;
  // The piece is cut around the match first and then searched again for marking, as the places
  // have shifted. The query must already be in its search form here.
  const show = (text: string, length: number) => markedText(excerptOf(text, query, length), query);
  // Dropped before the dots are set between the texts, or an empty one would leave two dots in a
  // row.
  const detail = detailOf?.(hit).filter(Boolean) ?? [];
  return make(
    'button',
    {
      type: 'button',
      class: `list-row gs-card${isActive ? ' active' : ''}`,
      'aria-current': isActive && 'true',
      'data-qel-action': 'gs-preview-card',
      'data-gs-key': `${section}-${place}`,
    },
    icon(iconName),
    make(
      'span',
      { class: 'list-row-body' },
      make('span', { class: 'list-row-title block truncate' }, show(titleOf(hit), MAX_TITLE)),
      ...(detail.length
        ? [make('span', { class: 'gs-detail' }, ...withDots(detail.map((text) => show(text, MAX_DETAIL))))]
        : []),
      make(
        'span',
        { class: 'list-row-meta' },
        ...withDots([
          ...(metaOf?.(hit) ?? [])
            .filter(Boolean)
            .map((text) => (section === 'findings' ? severityOf(text) : show(text, MAX_TITLE))),
          ...(section === 'cases' ? [] : caseOf(hit, section !== 'notes')),
        ]),
      ),
    ),
  );
}

function severityOf(severity: string): HTMLElement {
  const { cls, label } = severityBadge(severity);
  return make('span', { class: `sev-badge ${cls}` }, label);
}

/** The number and the title of the hit's case. */
export const caseOf = ({ caseNo, caseTitle }: AnyHit, hasTitle = true): HTMLElement[] => [
  make('span', { class: 'mono' }, caseNo),
  ...(hasTitle && caseTitle ? [markedText(caseTitle, '')] : []),
];

/**
 * Puts a dot between the parts but not before the first: a, b and c become a, ' · ', b, ' · ', c.
 */
export const withDots = (parts: readonly Node[]): (Node | string)[] =>
  parts.flatMap((part, index) => (index ? [' · ', part] : [part]));
