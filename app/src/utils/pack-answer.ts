import type { Column, ListStretch, PackedAnswer, PackedStretch, Row } from '../shared/packed-rows.ts';
import { deflate } from './deflate.ts';

/** A `PackedAnswer` that a worker has written as JSON, so that the host only passes it on. */
class WrittenAnswer {
  readonly json: string;

  constructor(json: string) {
    this.json = json;
  }
}

/** For a handler, whose channel names the type that the page gets. */
export const writtenAnswer = <Answer>(json: string): Answer => new WrittenAnswer(json) as Answer;

/** A member of an answer that a worker has packed. */
class WrittenList {
  readonly stretches: readonly string[];

  constructor(stretches: readonly string[]) {
    this.stretches = stretches;
  }
}

/** For a handler, whose channel names the type that the page gets. */
export const writtenList = <Item>(stretches: readonly string[]): readonly Item[] =>
  new WrittenList(stretches) as unknown as readonly Item[];

const MIN_ROWS = 200;
/** In characters. To write or read so many takes a millisecond or two. */
const STRETCH_LENGTH = 120_000;

const isPlainRecord = (value: unknown): value is Row =>
  typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype;

const isLongList = (value: unknown): value is readonly unknown[] | WrittenList =>
  value instanceof WrittenList ||
  (Array.isArray(value) && value.length >= MIN_ROWS && isPlainRecord(value[0]));

/**
 * The parts in which an answer travels: its long lists in stretches, then the rest. Each is made when it is asked for.
 * A text is the JSON that a worker has written.
 */
export function* packAnswer(answer: unknown): Generator<PackedStretch | PackedAnswer | string> {
  if (answer instanceof WrittenAnswer) {
    yield answer.json;
  } else if (isLongList(answer)) {
    yield* packList(null, answer);
    yield { answer: [] };
  } else if (isPlainRecord(answer)) {
    const rest = { ...answer };
    for (const [member, value] of Object.entries(answer)) {
      if (!isLongList(value)) continue;
      yield* packList(member, value);
      rest[member] = [];
    }
    yield { answer: rest };
  } else {
    yield { answer };
  }
}

function* packList(
  member: ListStretch['member'],
  list: readonly unknown[] | WrittenList,
): Generator<PackedStretch> {
  const stretches = list instanceof WrittenList ? list.stretches : writeStretches(member, list);
  for (const stretch of stretches) yield { stretch };
}

/** For a worker: the list as `writtenList` takes it. */
export const writeList = (member: string, list: readonly unknown[]): string[] => [
  ...writeStretches(member, list),
];

function* writeStretches(member: ListStretch['member'], list: readonly unknown[]): Generator<string> {
  let count = MIN_ROWS;
  for (let start = 0; start < list.length; ) {
    // Ends at the same old records after a new one was put first, so that the page knows the stretch again.
    const rows = list.slice(start, start + ((list.length - start) % count || count));
    const stretch: ListStretch = { member, ...tableOf(rows) };
    const json = JSON.stringify(stretch);
    yield deflate(json);
    start += rows.length;
    count = 2 ** Math.max(0, Math.floor(Math.log2((rows.length * STRETCH_LENGTH) / json.length)));
  }
}

function tableOf(records: readonly unknown[]): Omit<ListStretch, 'member'> {
  if (!haveSameMembers(records)) return { rows: records };
  const columns = columnsOf(records);
  return { first: records[0] as Row, columns, rows: records.map((row) => valuesOf(row, columns)) };
}

/** The members in which the records differ. */
function columnsOf(records: readonly Row[]): Column[] {
  return Object.keys(records[0] ?? {}).flatMap((name): Column[] => {
    const values = records.map((row) => row[name]);
    if (values.every((value) => value === values[0])) return [];
    return [haveSameMembers(values) ? { name, columns: columnsOf(values) } : name];
  });
}

const valuesOf = (record: Row, columns: readonly Column[]): unknown[] =>
  columns.map((column) =>
    typeof column === 'string' ? record[column] : valuesOf(record[column.name] as Row, column.columns),
  );

function haveSameMembers(records: readonly unknown[]): records is readonly Row[] {
  const [first] = records;
  if (!isPlainRecord(first)) return false;
  const names = Object.keys(first);
  const fits = (row: unknown) =>
    isPlainRecord(row) &&
    Object.keys(row).length === names.length &&
    names.every((name) => isJsonValue(row[name]));
  return !names.includes('__proto__') && records.every(fits);
}

/** JSON leaves the other values out of a record, but writes null for them in a list. */
const isJsonValue = (value: unknown): boolean =>
  value !== undefined && typeof value !== 'function' && typeof value !== 'symbol';
