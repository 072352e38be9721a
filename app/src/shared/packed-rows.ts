/** The last message of an answer to the page. */
export interface PackedAnswer {
  /** Its long lists are empty: they have gone before, as `ListStretch`es. */
  readonly answer?: unknown;
  /** Takes the place of `answer`. */
  readonly list?: GroupedList;
}

/**
 * Some records of a long list. The link to the page costs time for every character, and whoever writes or reads a long
 * text answers nobody meanwhile. So a long list travels in stretches, between which other messages can pass, and names
 * and repeated values travel once in each.
 */
export interface ListStretch {
  /** The member of the answer that holds the list, or null if the answer is the list. */
  readonly member: string | null;
  /** The first record. Each row holds only the values of `columns`, in which the records differ. */
  readonly first?: Row;
  readonly columns?: readonly Column[];
  /** Whole records, if there is no `first`. */
  readonly rows: readonly unknown[];
}

/** The name of a member. Where its values are records of one kind, they are rows of their own `columns`. */
type Column = string | { readonly name: string; readonly columns: readonly Column[] };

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
class WrittenAnswer {
  readonly json: string;

  constructor(json: string) {
    this.json = json;
  }
}

/** For a handler, whose channel names the type that the page gets. */
export const writtenAnswer = <Answer>(json: string): Answer => new WrittenAnswer(json) as Answer;

/** The `ListStretch`es of a member of an answer, written as JSON by a worker. */
class WrittenList {
  readonly stretches: readonly string[];

  constructor(stretches: readonly string[]) {
    this.stretches = stretches;
  }
}

/** For a handler, whose channel names the type that the page gets. */
export const writtenList = <Item>(stretches: readonly string[]): readonly Item[] =>
  new WrittenList(stretches) as unknown as readonly Item[];

type Row = Readonly<Record<string, unknown>>;

const MIN_ROWS = 200;
/** Most lists then have stretches of 10,000 to 30,000 characters, which a pipe takes in at once. */
const STRETCH_ROWS = 100;
const STRETCH_VALUES = 800;

const isPlainRecord = (value: unknown): value is Row =>
  typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype;

const isLongList = (value: unknown): value is readonly unknown[] | WrittenList =>
  value instanceof WrittenList ||
  (Array.isArray(value) && value.length >= MIN_ROWS && isPlainRecord(value[0]));

/**
 * The parts in which an answer travels: its long lists in stretches, then the rest. Each is made when it is asked for.
 * Texts are the JSON that a worker has written.
 */
export function* packAnswer(answer: unknown): Generator<ListStretch | PackedAnswer | string> {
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

function* packList(member: ListStretch['member'], list: readonly unknown[] | WrittenList) {
  if (list instanceof WrittenList) return yield* list.stretches;
  let length = STRETCH_ROWS;
  for (let start = 0; start < list.length; ) {
    const stretch: ListStretch = { member, ...tableOf(list.slice(start, start + length)) };
    yield stretch;
    start += length;
    // Short rows come in longer stretches, since each stretch takes time of its own.
    length = Math.max(STRETCH_ROWS, Math.floor(STRETCH_VALUES / countValues(stretch.columns)));
  }
}

const countValues = (columns: readonly Column[] = []): number =>
  columns.reduce((sum, column) => sum + (typeof column === 'string' ? 1 : countValues(column.columns)), 0);

/** For a worker: the list as `writtenList` takes it. */
export const writeList = (member: string, list: readonly unknown[]): string[] =>
  Array.from(packList(member, list), (stretch) => JSON.stringify(stretch));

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

/** Puts one answer together again from the parts that `packAnswer` has made. */
export function createAnswerReader() {
  const lists = new Map<ListStretch['member'], unknown[]>();
  return {
    add({ member, first, columns, rows }: ListStretch): void {
      const list = lists.get(member) ?? [];
      lists.set(member, list);
      for (const row of rows) list.push(first && columns ? fill(first, columns, row as unknown[]) : row);
    },
    finish({ answer, list }: PackedAnswer): unknown {
      if (list) return unpackList(list);
      return lists.get(null) ?? (lists.size ? { ...(answer as Row), ...Object.fromEntries(lists) } : answer);
    },
  };
}

export function unpackList({ names, rows, groupNames, groups }: GroupedList): unknown[] {
  const blank = blankRecord([...groupNames, ...names]);
  const records = new Map(groups.map((facts) => [facts[0], fill(blank, groupNames, facts)]));
  return rows.map(([key, ...values]) => fill(records.get(key) ?? blank, names, values));
}

/** Copies of one record share its shape; records that grow member by member become slow dictionaries. */
const blankRecord = (names: readonly string[]): Row =>
  JSON.parse(JSON.stringify(Object.fromEntries(names.map((name) => [name, null]))));

function fill(record: Row, columns: readonly Column[], values: readonly unknown[]): Row {
  const filled: Record<string, unknown> = { ...record };
  columns.forEach((column, index) => {
    const value = values[index];
    if (typeof column === 'string') filled[column] = value;
    else filled[column.name] = fill(record[column.name] as Row, column.columns, value as unknown[]);
  });
  return filled;
}
