import { createHash } from 'node:crypto';
import { readText } from '../../shared/values/read.ts';

/** A vehicle or an organisation: both live as records in a list inside the case's row. */
export interface EmbeddedRecord {
  readonly _qelEntityId?: unknown;
  readonly [member: string]: unknown;
}

export const isEmbeddedRecord = (entry: unknown): entry is EmbeddedRecord =>
  typeof entry === 'object' && entry !== null && !Array.isArray(entry);

/** The identity under which links, photos and folders know a record; '' for one that has none yet. */
export const identityOf = (entry: unknown): string =>
  isEmbeddedRecord(entry) ? readText(entry._qelEntityId) : '';

/** The oldest cases keep some as no more than a text, which is then their name. */
export const nameOldTexts = (entries: readonly unknown[]): readonly unknown[] =>
  entries.map((entry) => (typeof entry === 'string' ? { name: entry } : entry));

/** The record's content in one form, in whatever order its members came. */
export const contentOf = ({ _qelEntityId, ...record }: EmbeddedRecord): string => orderedText(record);

/** Tells whether a list is still the one that somebody has seen. */
export const revisionOf = (entries: readonly unknown[]): string =>
  sha256(
    `[${entries.map((entry) => (isEmbeddedRecord(entry) ? orderedText(entry) : JSON.stringify(entry)))}]`,
  );

export const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex');

/** Written by hand, since an object would put members with numbers for names first. */
function orderedText(record: object): string {
  const members = Object.entries(record)
    .filter(([, value]) => value !== undefined)
    .sort(([one], [other]) => (one < other ? -1 : 1));
  return `{${members.map(([name, value]) => `${JSON.stringify(name)}:${JSON.stringify(value)}`)}}`;
}
