import { MERGED_FIELDS, type MergedFields, reconcileTexts } from '../shared/cases/note-merge.ts';
import { partsOfChange } from '../shared/text.ts';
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
/** Photos have audit rows of their own. */
const NOT_TOLD = /^(?:id|photo.*|hasPhoto|createdAt|updatedAt)$/;

/** Whether a stored record still is what the page had shown when its user decided to remove it. */
export const isAsShown = (stored: Fields, shown: Fields): boolean =>
  Object.keys(shown).every((name) => NOT_SHOWN.has(name) || textOf(stored[name]) === textOf(shown[name]));

interface DescribedEdits {
  /** The edits, with texts as they were merged. Of a long text, only the part that has changed. */
  readonly patch: Fields;
  /** What the changed fields had said. */
  readonly was?: Fields;
  /** The names of the fields that are empty now. "No" is no empty field. */
  readonly cleared?: readonly string[];
}

/** For the audit row of a change. Notes are saved at each pause in typing, and the log must not grow by all of them. */
export function describeEdits(
  edits: Fields,
  before: Fields,
  after: Fields,
  fields = Object.keys(before),
): DescribedEdits {
  const changed = fields.filter(
    (name) => !NOT_SHOWN.has(name) && textOf(before[name]) !== textOf(after[name]),
  );
  const was = fieldsWithText(before, (name) => changed.includes(name));
  const patch = { ...edits };
  for (const [name, edit] of Object.entries(edits)) {
    const former = before[name];
    if (typeof former !== 'string' || typeof edit !== 'string') continue;
    const [part, editedPart] = partsOfChange(former, edit);
    patch[name] = editedPart;
    if (name in was) was[name] = part;
  }
  const cleared = changed.filter((name) => after[name] !== false && !textOf(after[name]));
  return { patch, ...(Object.keys(was).length && { was }), ...(cleared.length && { cleared }) };
}

/** For the audit row of a record that is added or removed: its fields that say something. */
export function describeFields(record: Fields): { readonly values?: Fields } {
  const values = fieldsWithText(record, (name) => !NOT_TOLD.test(name));
  return Object.keys(values).length ? { values } : {};
}

const fieldsWithText = (record: Fields, isWanted: (name: string) => boolean): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(record).filter(
      ([name, value]) => isWanted(name) && typeof value !== 'object' && textOf(value),
    ),
  );

interface EditedRecord {
  readonly stored: Fields;
  /** The whole record as the page had shown it when its user began to edit. */
  readonly shown: Fields;
  readonly edits: Fields;
  readonly nameOf: (record: Fields) => string;
  /** Builds the refusal. A conflict without a field means that the record has another name. */
  readonly refusal: (conflicts: readonly Conflict[]) => Error;
}

interface ReconciledEdits extends MergedFields {
  readonly edits: Fields;
}

/** For edits that come without the record as it was shown. */
export const asSent = (edits: Fields): ReconciledEdits => ({ edits, merged: {}, hasConflict: false });

/**
 * Returns the edits to store. Another user's changes of other fields are kept, and notes are merged. Throws if both have
 * changed the same field, or if the record has another name by now: it may then be about somebody else.
 */
export function reconcileEdits({ stored, shown, edits, nameOf, refusal }: EditedRecord): ReconciledEdits {
  const [name, nameBefore] = [nameOf(stored) || '(no name)', nameOf(shown) || '(no name)'];
  if (name !== nameBefore) throw refusal([{ what: `${nameBefore} is now “${name}”` }]);
  const conflicts: Conflict[] = [];
  const merged: Record<string, string> = {};
  let hasConflict = false;
  for (const [field, mine] of Object.entries(edits)) {
    const [theirs, before] = [textOf(stored[field]), textOf(shown[field])];
    if (theirs === before || theirs === textOf(mine)) continue;
    if (MERGED_FIELDS.has(field)) {
      const both = reconcileTexts(before, theirs, textOf(mine));
      merged[field] = both.text;
      hasConflict ||= both.hasConflict;
      continue;
    }
    const what = `${wordsOf(field)} is now ${wordsFor(stored[field])}`;
    conflicts.push({ what: conflicts.length ? what : `${name}: ${what}`, field });
  }
  if (conflicts.length) throw refusal(conflicts);
  return { edits: { ...edits, ...merged }, merged, hasConflict };
}

/** "deviceType" as "device type", "eventAt" as "event time", "isStolen" as "stolen". */
export const wordsOf = (field: string): string =>
  field
    .replace(/^is(?=[A-Z])/, '')
    .replace(/At$/, 'Time')
    .replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`)
    .trim();
