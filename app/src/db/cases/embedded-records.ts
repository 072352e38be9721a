import { createHash, randomUUID } from 'node:crypto';
import { numberOf } from '../../shared/cases/namesakes.ts';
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

/** Returns a function that makes identities for new records of a list. None has the number of another record. */
export function createIdentities(noun: string, known: readonly string[]): () => string {
  const numbers = new Set(known.map(numberOf));
  return () => {
    let id: string;
    do id = `${noun}-${randomUUID()}`;
    while (numbers.has(numberOf(id)));
    numbers.add(numberOf(id));
    return id;
  };
}

/** The oldest cases store some entries as plain strings, which become their names. */
export const nameOldTexts = (entries: readonly unknown[]): readonly unknown[] =>
  entries.map((entry) => (typeof entry === 'string' ? { name: entry } : entry));

/** A canonical text of the record, independent of key order. */
export const contentOf = ({ _qelEntityId, ...record }: EmbeddedRecord): string => orderedText(record);

/** A hash of the list, to detect that it has changed since it was read. */
export const revisionOf = (entries: readonly unknown[]): string =>
  sha256(
    `[${entries.map((entry) => (isEmbeddedRecord(entry) ? orderedText(entry) : JSON.stringify(entry)))}]`,
  );

export const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex');

/** Serialised by hand, because objects put integer-like keys first. */
function orderedText(record: object): string {
  const members = Object.entries(record)
    .filter(([, value]) => value !== undefined)
    .sort(([one], [other]) => (one < other ? -1 : 1));
  return `{${members.map(([name, value]) => `${JSON.stringify(name)}:${JSON.stringify(value)}`)}}`;
}
