import { readList, readRecord, readText } from '../values/read.ts';

/** One user's edit of a list of names. The host applies it to the stored list, so other users' edits are kept. */
export interface ListChange {
  readonly add?: readonly string[];
  readonly remove?: readonly string[];
}

/** Returns undefined for a value that is not a record, such as a whole list or a text. */
export function readListChange(value: unknown): ListChange | undefined {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return undefined;
  const { add, remove } = readRecord(value);
  const readNames = (names: unknown) => readList(names).map(readText).filter(Boolean);
  return { add: readNames(add), remove: readNames(remove) };
}

/** Names with the same `keyOf` count as one name; the first spelling is kept. */
export function applyListChange(
  names: readonly string[],
  { add = [], remove = [] }: ListChange,
  keyOf = (name: string) => name,
): readonly string[] {
  const removed = new Set(remove.map(keyOf));
  const kept = names.filter((name) => !removed.has(keyOf(name)));
  for (const name of add) if (!kept.some((other) => keyOf(other) === keyOf(name))) kept.push(name);
  return kept;
}

/** A reference field stores its references as one comma-separated text. */
export const splitReferences = (text: string): readonly string[] =>
  text
    .split(',')
    .map((reference) => reference.trim())
    .filter(Boolean);
