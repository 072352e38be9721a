import { MERGED_FIELDS, mergeTexts } from '../shared/cases/note-merge.ts';
import type { Conflict } from './changed-meanwhile.ts';

type Fields = Readonly<Record<string, unknown>>;

/** The value as a text to compare. What was never set, emptied and unticked is all the same. */
const textOf = (value: unknown): string =>
  typeof value === 'boolean' ? (value ? 'yes' : '') : String(value ?? '');

const wordsFor = (value: unknown): string => {
  const text = value === false ? 'no' : textOf(value);
  return text ? `“${text}”` : 'empty';
};

/** Lists carry no thumbnails, and the times change with every save. */
const NOT_SHOWN = new Set(['photo', 'hasPhoto', 'createdAt', 'updatedAt']);

/** Whether a stored record still is what the page had shown when its user decided to remove it. */
export const isAsShown = (stored: Fields, shown: Fields): boolean =>
  Object.keys(shown).every((name) => NOT_SHOWN.has(name) || textOf(stored[name]) === textOf(shown[name]));

/** For the audit row of a change: the names of the fields that it has emptied, if there are any. "No" is no empty field. */
export function describeCleared(
  before: Fields,
  after: Fields,
  fields = Object.keys(before),
): { readonly cleared?: readonly string[] } {
  const cleared = fields.filter(
    (name) => !NOT_SHOWN.has(name) && textOf(before[name]) && after[name] !== false && !textOf(after[name]),
  );
  return cleared.length ? { cleared } : {};
}

interface EditedRecord {
  readonly stored: Fields;
  /** The whole record as the page had shown it when its user began to edit. */
  readonly shown: Fields;
  readonly edits: Fields;
  readonly nameOf: (record: Fields) => string;
  /** Builds the refusal. A conflict without a field means that the record has another name. */
  readonly refusal: (conflicts: readonly Conflict[]) => Error;
}

/**
 * Returns the edits to store. Another user's changes of other fields are kept, and notes are merged. Throws if both have
 * changed the same field, or if the record has another name by now: it may then be about somebody else.
 */
export function reconcileEdits({ stored, shown, edits, nameOf, refusal }: EditedRecord): Fields {
  const [name, nameBefore] = [nameOf(stored) || '(no name)', nameOf(shown) || '(no name)'];
  if (name !== nameBefore) throw refusal([{ what: `${nameBefore} is now “${name}”` }]);
  const conflicts: Conflict[] = [];
  const reconciled = Object.entries(edits).map(([field, mine]) => {
    const [theirs, before] = [textOf(stored[field]), textOf(shown[field])];
    if (theirs === before || theirs === textOf(mine)) return [field, mine];
    if (MERGED_FIELDS.has(field)) return [field, mergeTexts(before, theirs, textOf(mine))];
    const what = `${wordsOf(field)} is now ${wordsFor(stored[field])}`;
    conflicts.push({ what: conflicts.length ? what : `${name}: ${what}`, field });
    return [field, mine];
  });
  if (conflicts.length) throw refusal(conflicts);
  return Object.fromEntries(reconciled);
}

/** "deviceType" as "device type", "eventAt" as "event time", "isStolen" as "stolen". */
export const wordsOf = (field: string): string =>
  field
    .replace(/^is(?=[A-Z])/, '')
    .replace(/At$/, 'Time')
    .replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`)
    .trim();
