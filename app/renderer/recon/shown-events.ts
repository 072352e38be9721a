import type { ReconEventColumns } from '../../src/shared/recon/event-columns.ts';
import type { ReconSession, ReconSource } from '../../src/shared/recon/recon-records.ts';
import type { ReconSourceCategory } from '../../src/shared/recon/source-categories.ts';
import { countOf } from '../../src/shared/text.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onReconChanged, recon, type ShownEvents, showEvents, timeOf } from './state.ts';

interface EventFilter {
  readonly session: Pick<ReconSession, 'incidentStart' | 'incidentEnd'> | null;
  readonly sources: readonly Pick<ReconSource, 'id' | 'activeStart' | 'activeEnd'>[];
  readonly categories: Iterable<ReconSourceCategory>;
  /** In small letters. */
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
        query = value.toLowerCase();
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

/** The events keep their order. One without a time is never trimmed. */
export function filterEvents(
  events: ReconEventColumns,
  { session, sources, categories, query }: EventFilter,
): ShownEvents & { readonly trimmedCount: number } {
  const { count, texts, time, sourceId, category } = events;
  const incident = windowOf(session?.incidentStart, session?.incidentEnd);
  const windows = new Map(
    sources.map(({ id, activeStart, activeEnd }) => {
      const { start, end } = windowOf(activeStart, activeEnd);
      return [id, { start: Math.max(start, incident.start), end: Math.min(end, incident.end) }];
    }),
  );
  const shownCategories = new Set(Array.from(categories, (one) => texts.indexOf(one)));
  const found = query ? searchEvents(events, query) : null;

  const rows = new Uint32Array(count);
  const times = new Float64Array(count);
  let shownCount = 0;
  let trimmedCount = 0;
  for (let row = 0; row < count; row += 1) {
    const at = time[row] ?? Number.NaN;
    const { start, end } = windows.get(sourceId[row] ?? 0) ?? incident;
    if (at < start || at > end) {
      trimmedCount += 1;
      continue;
    }
    if (!shownCategories.has(category[row] ?? -1)) continue;
    if (found && !found[row]) continue;
    rows[shownCount] = row;
    times[shownCount] = Number.isNaN(at) ? Number.NEGATIVE_INFINITY : at;
    shownCount += 1;
  }
  return { rows: rows.slice(0, shownCount), times: times.slice(0, shownCount), trimmedCount };
}

const windowOf = (start: string | null | undefined, end: string | null | undefined) => ({
  start: timeOf(start) ?? Number.NEGATIVE_INFINITY,
  end: timeOf(end) ?? Number.POSITIVE_INFINITY,
});

const SEARCHED = ['title', 'description', 'device', 'person', 'location', 'eventType'] as const;

const lowerCased = new WeakMap<ReconEventColumns, readonly string[]>();

/**
 * Marks each event whose fields, joined by blanks, hold the query. Each distinct text is searched once: joining the
 * fields of every event would take a second.
 */
function searchEvents(events: ReconEventColumns, query: string): Uint8Array {
  const texts = lowerCased.get(events) ?? events.texts.map((text) => text.toLowerCase());
  lowerCased.set(events, texts);
  const found = markEvents(events, (place) => texts[place]?.includes(query));
  // A match that begins in one field and ends in another has a blank where the first one ends.
  const beginnings = Array.from(query.matchAll(/ /g), ({ index }) => query.slice(0, index));
  if (!beginnings.length) return found;
  const mayBegin = markEvents(events, (place) => beginnings.some((one) => texts[place]?.endsWith(one)));
  const textOf = (row: number) => SEARCHED.map((name) => texts[events[name][row] ?? 0]).join(' ');
  return found.map((isFound, row) => isFound || Number(mayBegin[row] && textOf(row).includes(query)));
}

/** Marks each event that has a wanted text in a field. */
function markEvents(events: ReconEventColumns, isWanted: (place: number) => boolean | undefined): Uint8Array {
  const wanted = new Uint8Array(events.texts.length);
  for (let place = 0; place < wanted.length; place += 1) wanted[place] = Number(isWanted(place));
  const marks = new Uint8Array(events.count);
  for (const name of SEARCHED) {
    const column = events[name];
    for (let row = 0; row < events.count; row += 1) marks[row] ||= wanted[column[row] ?? 0] ?? 0;
  }
  return marks;
}
