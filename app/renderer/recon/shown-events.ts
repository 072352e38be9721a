import type { ReconEventColumns } from '../../src/shared/recon/event-columns.ts';
import type { ReconSession, ReconSource } from '../../src/shared/recon/recon-records.ts';
import type { ReconSourceCategory } from '../../src/shared/recon/source-categories.ts';
import { countOf, searchForm } from '../../src/shared/text.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onReconChanged, recon, type ShownEvents, showEvents, timeOf } from './state.ts';

interface EventFilter {
  readonly session: Pick<ReconSession, 'incidentStart' | 'incidentEnd'> | null;
  readonly sources: readonly Pick<ReconSource, 'id' | 'activeStart' | 'activeEnd'>[];
  readonly categories: Iterable<ReconSourceCategory>;
  /** In its search form. */
  readonly query: string;
}

let query = '';
/** The records that were filtered last. */
let filtered: readonly unknown[] = [];

/** Decides which events the timeline, the list and playback show. */
export const qelReconShownEvents = Object.freeze({
  init(): void {
    onReconChanged(() => {
      const records = [recon.events, recon.sources, recon.session];
      if (records.some((one, index) => one !== filtered[index])) applyFilters();
      filtered = records;
    });
    onMarkup('data-qel-input', {
      'recon-search'({ value }: HTMLInputElement) {
        query = searchForm(value);
        applyFilters();
      },
    });
    onMarkup('data-qel-action', { 'recon-category': toggleCategory });
  },
});

function toggleCategory(pill: HTMLElement): void {
  const category = pill.dataset.cat as ReconSourceCategory;
  const isShown = !recon.shownCategories.delete(category);
  if (isShown) recon.shownCategories.add(category);
  pill.ariaPressed = String(isShown);
  applyFilters();
}

function applyFilters(): void {
  const { events, session, sources, shownCategories: categories } = recon;
  const { trimmedCount, ...shown } = filterEvents(events, { session, sources, categories, query });
  el('recon-trim-notice').hidden = trimmedCount === 0;
  el('recon-trim-hidden-count').textContent = `${countOf(trimmedCount, 'event')} hidden by Trim Time.`;
  showEvents(shown);
}

/** The arrays of the last filter, which the next one fills again: fresh memory would take longer than the filter. */
const arrays = new WeakMap<ReconEventColumns, ReturnType<typeof makeArrays>>();

const makeArrays = ({ count, texts }: ReconEventColumns) => ({
  rows: new Uint32Array(count),
  times: new Float64Array(count),
  isShown: new Uint8Array(count),
  found: new Uint8Array(count),
  searched: texts.map(searchForm),
});

function arraysFor(events: ReconEventColumns): ReturnType<typeof makeArrays> {
  const made = arrays.get(events) ?? makeArrays(events);
  arrays.set(events, made);
  return made;
}

/**
 * The events keep their order. One without a time is never trimmed. The result holds until the same events are filtered
 * again.
 */
export function filterEvents(
  events: ReconEventColumns,
  { session, sources, categories, query }: EventFilter,
): ShownEvents & { readonly trimmedCount: number } {
  const { count, texts, time, sourceId, category } = events;
  const { rows, times, isShown } = arraysFor(events);
  const incident = windowOf(session?.incidentStart, session?.incidentEnd);
  const starts: number[] = [];
  const ends: number[] = [];
  for (const { id, activeStart, activeEnd } of sources) {
    const { start, end } = windowOf(activeStart, activeEnd);
    starts[id] = Math.max(start, incident.start);
    ends[id] = Math.min(end, incident.end);
  }
  const isWanted = new Uint8Array(texts.length);
  for (const one of categories) isWanted[texts.indexOf(one)] = 1;
  markEvents(isShown.fill(0), category, isWanted);
  const found = query ? searchEvents(events, query) : isShown;

  let shownCount = 0;
  let trimmedCount = 0;
  for (let row = 0; row < count; row += 1) {
    const at = time[row] as number;
    const source = sourceId[row] as number;
    if (at < (starts[source] ?? incident.start) || at > (ends[source] ?? incident.end)) trimmedCount += 1;
    else if (isShown[row] && found[row]) {
      rows[shownCount] = row;
      times[shownCount] = Number.isNaN(at) ? Number.NEGATIVE_INFINITY : at;
      shownCount += 1;
    }
  }
  return { rows: rows.subarray(0, shownCount), times: times.subarray(0, shownCount), trimmedCount };
}

const windowOf = (start: string | null | undefined, end: string | null | undefined) => ({
  start: timeOf(start) ?? Number.NEGATIVE_INFINITY,
  end: timeOf(end) ?? Number.POSITIVE_INFINITY,
});

const SEARCHED = ['title', 'description', 'device', 'person', 'location', 'eventType'] as const;

/** What a text can hold of a match: all of it, or its beginning or end, where the match spans several fields. */
const [WHOLE, BEGINNING, END] = [1, 2, 4];

/**
 * Marks each event whose fields, joined by blanks, hold the query. Each distinct text is searched once: joining the
 * fields of every event would take a second.
 */
function searchEvents(events: ReconEventColumns, query: string): Uint8Array {
  const { searched, found } = arraysFor(events);
  // A match that begins in one field and ends in another has a blank where the first one ends.
  const blanks = Array.from(query.matchAll(/ /g), ({ index }) => index);
  const beginnings = blanks.map((index) => query.slice(0, index));
  const ends = blanks.map((index) => query.slice(index + 1));
  const matches = new Uint8Array(searched.length);
  // `entries` would take longer than the search.
  for (let place = 0; place < matches.length; place += 1) {
    const text = searched[place] as string;
    if (text.includes(query)) matches[place] = WHOLE;
    else if (blanks.length) {
      const isBeginning = beginnings.some((one) => text.endsWith(one));
      const isEnd = ends.some((one) => text.startsWith(one));
      matches[place] = (isBeginning ? BEGINNING : 0) | (isEnd ? END : 0);
    }
  }
  found.fill(0);
  for (const name of SEARCHED) markEvents(found, events[name], matches);
  if (!blanks.length) return found;
  const textOf = (row: number) => SEARCHED.map((name) => searched[events[name][row] ?? 0]).join(' ');
  for (let row = 0; row < found.length; row += 1) {
    const marks = found[row] as number;
    if (marks & WHOLE) continue;
    found[row] = marks === (BEGINNING | END) ? Number(textOf(row).includes(query)) : 0;
  }
  return found;
}

/** Adds to each event's marks those of its text in the column. */
function markEvents(marks: Uint8Array, column: Uint32Array, marksOfTexts: Uint8Array): void {
  for (let row = 0; row < marks.length; row += 1) {
    (marks[row] as number) |= marksOfTexts[column[row] as number] as number;
  }
}
