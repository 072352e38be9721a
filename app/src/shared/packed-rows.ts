/**
 * The link to the page costs time for every character, and in a long list of records more than half of the characters
 * are repeated member names. Such a list therefore travels as a table: the names once, then the values of each row.
 */
export interface PackedAnswer {
  readonly answer?: unknown;
  /** The members of `answer` whose records were replaced by lists of values, with the names of those values. */
  readonly columns?: Readonly<Record<string, readonly string[]>>;
  /** Takes the place of `answer`. */
  readonly list?: GroupedList;
}

/**
 * An answer that is one long list, whose records come in groups with facts in common, such as the map items of all
 * cases. Each fact travels once.
 */
export interface GroupedList {
  /** The names of a record's own values. */
  readonly names: readonly string[];
  /** The key of the record's group, then its values. */
  readonly rows: readonly (readonly unknown[])[];
  /** The names of a group's facts, its key among them. */
  readonly groupNames: readonly string[];
  /** The facts of each group, its key first. */
  readonly groups: readonly (readonly unknown[])[];
}

/** A `PackedAnswer` that a worker has written as JSON, so that the host only passes it on. */
export class WrittenAnswer {
  readonly json: string;

  constructor(json: string) {
    this.json = json;
  }
}

/** For a handler, whose channel names the type that the page gets. */
export const writtenAnswer = <Answer>(json: string): Answer => new WrittenAnswer(json) as Answer;

type Row = Readonly<Record<string, unknown>>;

const MIN_ROWS = 200;

const isPlainRecord = (value: unknown): value is Row =>
  typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype;

/** JSON leaves the other values out of a record, but writes null for them in a list. */
const isJsonValue = (value: unknown): boolean =>
  value !== undefined && typeof value !== 'function' && typeof value !== 'symbol';

/** Returns undefined unless the value is a long list of records that all have the same members. */
function columnsOf(value: unknown): string[] | undefined {
  if (!Array.isArray(value) || value.length < MIN_ROWS || !isPlainRecord(value[0])) return undefined;
  const names = Object.keys(value[0]);
  const fits = (row: unknown) =>
    isPlainRecord(row) &&
    Object.keys(row).length === names.length &&
    names.every((name) => Object.hasOwn(row, name) && isJsonValue(row[name]));
  return !names.includes('__proto__') && value.every(fits) ? names : undefined;
}

/** Packs the long lists among the answer's own members. */
export function packRows(answer: unknown): PackedAnswer {
  if (!isPlainRecord(answer)) return { answer };
  const tables = Object.entries(answer).flatMap(([member, value]) => {
    const names = columnsOf(value);
    return names ? [[member, names] as const] : [];
  });
  if (!tables.length) return { answer };
  const packed = { ...answer };
  for (const [member, names] of tables) {
    packed[member] = (answer[member] as Row[]).map((row) => names.map((name) => row[name]));
  }
  return { answer: packed, columns: Object.fromEntries(tables) };
}

export function unpackRows({ answer, columns, list }: PackedAnswer): unknown {
  if (list) return unpackList(list);
  if (!columns) return answer;
  const unpacked = { ...(answer as Row) };
  for (const [member, names] of Object.entries(columns)) {
    const blank = blankRecord(names);
    unpacked[member] = (unpacked[member] as unknown[][]).map((values) => fill(blank, names, values));
  }
  return unpacked;
}

function unpackList({ names, rows, groupNames, groups }: GroupedList): Row[] {
  const blank = blankRecord([...groupNames, ...names]);
  const records = new Map(groups.map((facts) => [facts[0], fill(blank, groupNames, facts)]));
  return rows.map(([key, ...values]) => fill(records.get(key) ?? blank, names, values));
}

/** Copies of one record share its shape; records that grow member by member become slow dictionaries. */
const blankRecord = (names: readonly string[]): Row =>
  JSON.parse(JSON.stringify(Object.fromEntries(names.map((name) => [name, null]))));

function fill(record: Row, names: readonly string[], values: readonly unknown[]): Row {
  const filled: Record<string, unknown> = { ...record };
  names.forEach((name, index) => {
    filled[name] = values[index];
  });
  return filled;
}
