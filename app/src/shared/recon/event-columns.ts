/**
 * The events of a large log as the page draws them: a column for each field instead of a record for each event. The link
 * to the page would take minutes for as many records.
 */
import { inflate } from '../inflate.ts';

const NUMBERS = ['id', 'sourceId', 'time', 'manualOrder'] as const;
const TEXTS = ['category', 'eventType', 'title', 'description', 'device', 'person', 'location'] as const;

type NumberColumn = (typeof NUMBERS)[number];
type TextColumn = (typeof TEXTS)[number];

/**
 * In the order of the timeline. `time` is in milliseconds, and NaN for an event without one. The text columns hold places
 * in `texts`, which has every distinct text once.
 */
export type ReconEventColumns = {
  readonly count: number;
  readonly texts: readonly string[];
  readonly isExcluded: Uint8Array;
} & Readonly<Record<NumberColumn, Float64Array>> &
  Readonly<Record<TextColumn, Uint32Array>>;

/**
 * What to ask of a session's events: all of them in columns, or only those of one log, whose clock was put right, say; or
 * one event as a whole record, which has its row of the log.
 */
export type ReconEventQuery =
  { readonly columns: true; readonly sourceId?: number } | { readonly eventId: number };

/** The columns as they travel: compressed, in base64. */
export interface PackedReconEvents {
  readonly packed: string;
}

/** An event's own values, with texts instead of places. */
export type ReconEventValues = Readonly<
  Record<NumberColumn, number> & Record<TextColumn, string> & { isExcluded: boolean }
>;

/**
 * Joins the columns of `count` events into one buffer: the longest numbers first, so that each column begins where its
 * type allows. The events are taken one at a time, since millions at once would fill the memory.
 */
export function joinEventColumns(count: number, events: Iterable<ReconEventValues>): Uint8Array {
  const places = new Map<string, number>();
  function placeOf(text: string): number {
    const known = places.get(text);
    if (known !== undefined) return known;
    places.set(text, places.size);
    return places.size - 1;
  }
  const numbers = NUMBERS.map((name) => ({ name, column: new Float64Array(count) }));
  const textPlaces = TEXTS.map((name) => ({ name, column: new Uint32Array(count) }));
  const isExcluded = new Uint8Array(count);
  let row = 0;
  for (const event of events) {
    for (const { name, column } of numbers) column[row] = event[name];
    for (const { name, column } of textPlaces) column[row] = placeOf(event[name]);
    isExcluded[row++] = Number(event.isExcluded);
  }
  const texts = new TextEncoder().encode(JSON.stringify([...places.keys()]));
  const parts = [
    new Uint8Array(Float64Array.of(count).buffer),
    ...[...numbers, ...textPlaces].map(({ column }) => new Uint8Array(column.buffer)),
    isExcluded,
    texts,
  ];
  const joined = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let end = 0;
  for (const part of parts) {
    joined.set(part, end);
    end += part.length;
  }
  return joined;
}

export async function unpackReconEvents({ packed }: PackedReconEvents): Promise<ReconEventColumns> {
  return splitEventColumns(await inflate(packed).arrayBuffer());
}

/** Undoes `joinEventColumns`. */
export function splitEventColumns(buffer: ArrayBufferLike): ReconEventColumns {
  const [count = 0] = new Float64Array(buffer, 0, 1);
  let start = 8;
  function next<Column>(
    Type: new (buffer: ArrayBufferLike, start: number, length: number) => Column,
    width: number,
  ) {
    const column = new Type(buffer, start, count);
    start += count * width;
    return column;
  }
  return {
    count,
    ...(Object.fromEntries(NUMBERS.map((name) => [name, next(Float64Array, 8)])) as Record<
      NumberColumn,
      Float64Array
    >),
    ...(Object.fromEntries(TEXTS.map((name) => [name, next(Uint32Array, 4)])) as Record<
      TextColumn,
      Uint32Array
    >),
    isExcluded: next(Uint8Array, 1),
    texts: JSON.parse(new TextDecoder().decode(new Uint8Array(buffer, start))),
  };
}

export interface ReplacedEvents {
  /** The events that take the place of others, in the order of the timeline. */
  readonly changed: ReconEventColumns;
  isReplaced(row: number): boolean;
  /** Orders events of equal time; lower comes first. */
  precedenceOf(sourceId: number): number;
}

/** Returns the columns with some events replaced, in the order of the timeline. */
export function replaceEvents(
  events: ReconEventColumns,
  { changed, isReplaced, precedenceOf }: ReplacedEvents,
): ReconEventColumns {
  const timeOf = ({ time }: ReconEventColumns, row: number) => {
    const at = time[row] ?? Number.NaN;
    return Number.isNaN(at) ? Number.NEGATIVE_INFINITY : at;
  };
  const tieOf = ({ sourceId, manualOrder, id }: ReconEventColumns, row: number) => [
    precedenceOf(sourceId[row] ?? 0),
    manualOrder[row] ?? 0,
    id[row] ?? 0,
  ];
  function isBefore(changedRow: number, row: number): boolean {
    const [time, otherTime] = [timeOf(changed, changedRow), timeOf(events, row)];
    if (time !== otherTime) return time < otherTime;
    const [one, other] = [tieOf(changed, changedRow), tieOf(events, row)];
    const different = one.findIndex((value, index) => value !== other[index]);
    return (one[different] ?? 0) < (other[different] ?? 0);
  }

  /** Rows of `events`, and rows of `changed` as negative numbers from -1 on. */
  const order = new Int32Array(events.count + changed.count);
  let count = 0;
  let next = 0;
  for (let row = 0; row < events.count; row += 1) {
    if (isReplaced(row)) continue;
    while (next < changed.count && isBefore(next, row)) order[count++] = -1 - next++;
    order[count++] = row;
  }
  while (next < changed.count) order[count++] = -1 - next++;

  /** A loop, since `from` takes seconds for a million events. */
  function fill<Column extends Uint8Array | Uint32Array | Float64Array>(
    column: Column,
    kept: Column,
    replaced: ArrayLike<number>,
  ): Column {
    for (let index = 0; index < count; index += 1) {
      const row = order[index] ?? 0;
      column[index] = (row < 0 ? replaced[-1 - row] : kept[row]) ?? 0;
    }
    return column;
  }
  const texts = [...events.texts];
  const places = new Map<string, number | null>(changed.texts.map((text) => [text, null]));
  for (const [place, text] of events.texts.entries()) if (places.has(text)) places.set(text, place);
  const newPlaces = changed.texts.map((text) => places.get(text) ?? texts.push(text) - 1);
  const numbers = NUMBERS.map((name) => [name, fill(new Float64Array(count), events[name], changed[name])]);
  const textPlaces = TEXTS.map((name) => {
    const replaced = Array.from(changed[name], (place) => newPlaces[place] ?? 0);
    return [name, fill(new Uint32Array(count), events[name], replaced)];
  });
  return {
    count,
    texts,
    isExcluded: fill(new Uint8Array(count), events.isExcluded, changed.isExcluded),
    ...(Object.fromEntries(numbers) as Record<NumberColumn, Float64Array>),
    ...(Object.fromEntries(textPlaces) as Record<TextColumn, Uint32Array>),
  };
}

/**
 * Calls `mark` for each event that stands at the same time as another one. Hand the events to the returned function in
 * the order of their times, without those that are excluded or have none. The host's rule is `IN_CONFLICT`.
 */
export function createConflictMarks<Event>(mark: (event: Event) => void) {
  let before: Event;
  let timeBefore: number | string | undefined;
  return (event: Event, time: number | string): void => {
    if (time === timeBefore) {
      mark(before);
      mark(event);
    }
    before = event;
    timeBefore = time;
  };
}

/** Which events of the timeline are in conflict: 1 for each of them. */
export function findEventConflicts({
  time,
  isExcluded,
}: Pick<ReconEventColumns, 'time' | 'isExcluded'>): Uint8Array {
  const conflicts = new Uint8Array(time.length);
  const markConflict = createConflictMarks<number>((row) => {
    conflicts[row] = 1;
  });
  for (let row = 0; row < time.length; row += 1) {
    const at = time[row] ?? Number.NaN;
    if (!isExcluded[row] && !Number.isNaN(at)) markConflict(row, at);
  }
  return conflicts;
}
