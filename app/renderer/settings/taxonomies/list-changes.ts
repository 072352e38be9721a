import { readList } from '../../../src/shared/values/read.ts';
import { changedMembers } from '../../page/changed-members.ts';
import { CASE_TYPES, DOC_TYPES, type Entry, type Taxonomy } from './taxonomy-table.ts';

// Each change takes the stored list and returns the new one. Entries that it doesn't touch stay as they were stored.

export const MAX_CODE_LENGTH = 6;

/** Why an entry can't be saved. `gone`: another administrator has changed or deleted it. */
export type Conflict = 'duplicate' | 'gone';

export const entriesOf = (taxonomy: Taxonomy, stored: unknown): Entry[] =>
  readList(stored)
    .map(taxonomy.read)
    .filter((entry) => entry !== null);

const equalIgnoringCase = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();

/** Older lists can repeat a name or a code, so both must match. */
function isEntry(taxonomy: Taxonomy, stored: unknown, { name, code }: Entry): boolean {
  const entry = taxonomy.read(stored);
  if (!entry) return false;
  return taxonomy === CASE_TYPES
    ? equalIgnoringCase(entry.name, name)
    : entry.name === name && entry.code === code;
}

export const removeEntry = (taxonomy: Taxonomy, stored: unknown, entry: Entry): unknown[] =>
  readList(stored).filter((one) => !isEntry(taxonomy, one, entry));

/**
 * Appends `entry`, or stores what differs in it from `edited`, the entry as it was shown. A derived code is none of
 * `borne`, which records still bear.
 */
export function saveEntry(
  taxonomy: Taxonomy,
  stored: unknown,
  entry: Entry,
  edited?: Entry,
  borne: readonly string[] = [],
): unknown[] | Conflict {
  const list = readList(stored);
  const rest = edited ? removeEntry(taxonomy, list, edited) : list;
  if (edited && rest.length === list.length) return 'gone';

  const others = entriesOf(taxonomy, rest);
  const isDuplicate =
    taxonomy === CASE_TYPES
      ? others.some(({ name }) => equalIgnoringCase(name, entry.name))
      : !edited && entry.code && isCodeUsed(entry.code, codesOf(others));
  if (isDuplicate) return 'duplicate';

  const code =
    taxonomy === DOC_TYPES && !entry.code
      ? deriveCode(entry.name, [...codesOf(others), ...borne])
      : entry.code;
  if (!edited) return [...list, taxonomy.write({ ...entry, code })];
  const changes = changedMembers({ ...entry, code }, edited);
  return list.map((one) =>
    isEntry(taxonomy, one, edited) ? taxonomy.write({ ...edited, ...taxonomy.read(one), ...changes }) : one,
  );
}

/** An entry moved down lands after `target`, one moved up before it. Returns undefined when either is gone. */
export function moveEntry(
  taxonomy: Taxonomy,
  stored: unknown,
  moved: Entry,
  target: Entry,
): unknown[] | undefined {
  const list = readList(stored);
  const from = list.findIndex((one) => isEntry(taxonomy, one, moved));
  const to = list.findIndex((one) => isEntry(taxonomy, one, target));
  return from < 0 || to < 0 ? undefined : list.toSpliced(from, 1).toSpliced(to, 0, list[from]);
}

const codesOf = (entries: readonly Entry[]): string[] => entries.map(({ code }) => code);

const isCodeUsed = (code: string, codes: readonly string[]): boolean =>
  codes.some((one) => equalIgnoringCase(one, code));

/** Evidence stores only the code, so a second "EVIDEN" becomes "EVIDE2". */
function deriveCode(name: string, taken: readonly string[]): string {
  const letters = name.replace(/[^a-z0-9]/gi, '').toUpperCase() || 'TYPE';
  let code = letters.slice(0, MAX_CODE_LENGTH);
  for (let number = 2; isCodeUsed(code, taken); number++) {
    code = letters.slice(0, MAX_CODE_LENGTH - String(number).length) + number;
  }
  return code;
}
