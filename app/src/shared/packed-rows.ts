import { inflate } from './inflate.ts';

/** The last message of an answer to the page. */
export interface PackedAnswer {
  /** Its long lists are empty: they have gone before, in `PackedStretch`es. */
  readonly answer?: unknown;
  /** Takes the place of `answer`. */
  readonly list?: GroupedList;
}

/** A part of a long list, which is sent before its answer. */
export interface PackedStretch {
  /** A `ListStretch` as JSON, deflated. */
  readonly stretch: string;
}

/**
 * Some records of a long list. Whoever writes or reads a long text answers nobody meanwhile, so a long list travels in
 * stretches, between which other messages can pass. Names and repeated values travel once in each.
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
export type Column = string | { readonly name: string; readonly columns: readonly Column[] };

export type Row = Readonly<Record<string, unknown>>;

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

interface ReadStretch {
  readonly member: ListStretch['member'];
  readonly rows: readonly unknown[];
}

/** The stretches of an answer by their texts. */
export type KnownStretches = ReadonlyMap<string, Promise<ReadStretch>>;

/**
 * Puts one answer together again from the parts that `packAnswer` has made. A stretch that an earlier answer held, too,
 * gives the same records, so that nobody needs to compare them.
 */
export function createAnswerReader(known: KnownStretches = new Map()) {
  const stretches = new Map<string, Promise<ReadStretch>>();
  const lists = new Map<ListStretch['member'], unknown[]>();
  let reading: Promise<unknown> = Promise.resolve();

  function append({ member, rows }: ReadStretch): void {
    const list = lists.get(member) ?? [];
    lists.set(member, list);
    for (const row of rows) list.push(row);
  }
  return {
    stretches: stretches as KnownStretches,
    add({ stretch }: PackedStretch): void {
      const read = known.get(stretch) ?? readStretch(stretch);
      stretches.set(stretch, read);
      reading = Promise.all([read, reading]).then(([next]) => append(next));
    },
    async finish({ answer, list }: PackedAnswer): Promise<unknown> {
      await reading;
      if (list) return unpackList(list);
      return lists.get(null) ?? (lists.size ? { ...(answer as Row), ...Object.fromEntries(lists) } : answer);
    },
  };
}

async function readStretch(stretch: string): Promise<ReadStretch> {
  const { member, first, columns, rows } = (await inflate(stretch).json()) as ListStretch;
  return {
    member,
    rows: first && columns ? rows.map((row) => fill(first, columns, row as unknown[])) : rows,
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
