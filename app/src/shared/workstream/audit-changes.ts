/** What an audit row's metadata says, in the same words on the page and on papers. */
import { WHOLE_NAMES, withNumber } from '../cases/namesakes.ts';
import { nameOfEmbedded } from '../cases/parties.ts';
import { formatMapPoint } from '../maps/item-texts.ts';
import { excerptAt, excerptsOfChange, fmtBytes, takeFitting } from '../text.ts';
import { normalizeSha256 } from '../values/hash.ts';
import { isRecord, readList, readRecord, readText } from '../values/read.ts';
import { isStructuredAuditValue, wordAuditValue } from './audit-timeline.ts';

type Fields = Readonly<Record<string, unknown>>;

/** Some pages of a printed timeline: what was changed at once is told whole. */
const MAX_LENGTH = 10_000;
/** For one text. What is longer is told in part. */
export const LONGEST_VALUE = 4000;
/** The second is for rows in which longer texts would leave no room for the others. */
const VALUE_LENGTHS = [LONGEST_VALUE, 240] as const;
const MAX_LIST_LENGTH = 700;
const MAX_FACT_LENGTH = 240;
const MAX_NAME_LENGTH = 80;
/** A value that would run into the words around it. An initial ends no sentence. */
const NEEDS_QUOTES = /[.!?]$|[\p{L}\p{N}]{3}[.!?] |[;·] | to |^.{60,} /u;
/** What is private, or nothing for people. */
const UNTOLD_KEY = /path|root|password|passphrase|token|secret|key|url|^actor$|^evidenceIdList/i;

/** Changed fields and lists, photos, and the files that have left the workspace; '' for none. */
export function describeAuditChanges(meta: Fields): string {
  const changes = readList(meta.changes).map(readRecord);
  const { shown, more } = tellAll((longest) => changes.map((change) => describeChange(change, longest)));
  return (
    [...shown, more > 0 && `And ${more} more.`].filter(Boolean).join(' ') ||
    describeTextList(meta) ||
    describePhotos(meta) ||
    describeItemMedium(meta) ||
    describeReviewCopy(meta) ||
    joinNames(readList(meta.clips).map(readRecord).map(describeVideo)) ||
    describeFileNames(meta)
  );
}

/** The texts that have room, with long values cut shorter where the other texts would have none. */
function tellAll(wordAll: (longest: number) => readonly string[], room = MAX_LENGTH) {
  let told: readonly string[] = [];
  let shown: readonly string[] = [];
  for (const longest of VALUE_LENGTHS) {
    told = wordAll(longest).filter(Boolean);
    shown = takeFitting(told, room);
    if (shown.length === told.length) break;
  }
  return { shown, more: told.length - shown.length };
}

/**
 * Every member that people can read, as "role changed from Witness to Suspect · phone cleared (was 555-0147)". The members
 * of a patch count like the row's own. Older rows don't say what a field had been. Ids are told only where nothing else is.
 */
export function describeAuditFields({ patch, values, was, cleared, ...meta }: Fields): string {
  const former = readRecord(was);
  // Older rows don't name what was emptied. They may hold a whole form, in which an empty field had been empty before.
  const emptied = readList(cleared).map(readText);
  const members = { ...meta, ...readRecord(patch), ...readRecord(values) };
  const keys = Object.keys(members).filter((key) => !emptied.includes(key));
  const isId = (key: string) => /(?:^|_)ids?$|Ids?$/.test(key);
  const word = (key: string, longest: number): string => {
    if (/^(?:lat|lng)2?$/.test(key)) return key === 'lat' ? describePosition(members) : '';
    if (UNTOLD_KEY.test(key)) return '';
    if (key in former) return describeValue(wordsOf(key), former[key], members[key], longest);
    return describeField(wordsOf(key), members[key], longest);
  };
  const wordEmptied = (key: string, longest: number): string =>
    (!UNTOLD_KEY.test(key) && describeValue(wordsOf(key), former[key], '', longest)) ||
    `${wordsOf(key)} cleared`;
  const { shown, more } = tellAll((longest) => {
    const facts = [
      ...keys.filter((key) => !isId(key)).map((key) => word(key, longest)),
      ...emptied.map((key) => wordEmptied(key, longest)),
    ].filter(Boolean);
    return facts.length ? facts : keys.map((key) => word(key, longest));
  });
  return [...shown, more > 0 && `and ${more} more`].filter(Boolean).join(' · ');
}

/** Of a map item. On a map without ground, coordinates mean nothing, and older rows don't say whether there was any. */
function describePosition({ lat, lng, lat2, lng2, drawnOnMap }: Fields): string {
  const wordPoint = (north: unknown, east: unknown) =>
    typeof north === 'number' && typeof east === 'number' ? formatMapPoint({ lat: north, lng: east }) : '';
  const points = drawnOnMap === true ? [wordPoint(lat, lng), wordPoint(lat2, lng2)].filter(Boolean) : [];
  return ['position', points.join(' – ')].filter(Boolean).join(': ');
}

/** A value in one line, or '' for what nobody could read. */
export function wordValue(value: unknown): string {
  if (typeof value === 'boolean') return value ? 'Yes' : 'No';
  if (typeof value === 'number') return Number.isFinite(value) ? String(value) : '';
  return typeof value === 'string' && !isStructuredAuditValue(value)
    ? wordAuditValue(value.replace(/\s+/g, ' ').trim())
    : '';
}

/** "a.jpg (1.5 KB), SHA-256 …", as far as it is known. */
export function describeFile(name: string, sizeBytes: unknown, sha256: unknown): string {
  const bytes = typeof sizeBytes === 'object' ? Number.NaN : Number(sizeBytes);
  if (!name || !Number.isFinite(bytes) || bytes < 0) return name;
  const hash = normalizeSha256(sha256);
  return `${name} (${fmtBytes(bytes)})${hash ? `, SHA-256 ${hash}` : ''}`;
}

/** "firstName" and "first_name" as "first name". */
const wordsOf = (key: string): string =>
  key.replaceAll('_', ' ').replace(/(?<=[a-z])[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);

function describeField(name: string, value: unknown, longest: number): string {
  if (isRecord(value) && 'after' in value) return describeValue(name, value.before, value.after, longest);
  const text = Array.isArray(value) ? joinNames(value.map(wordValue).filter(Boolean)) : wordValue(value);
  return text && `${name}: ${excerptAt(text, 0, longest)}`;
}

function describeChange(change: Fields, longest: number): string {
  const name = excerptAt(wordValue(change.label || change.field || 'Value'), 0, 60);
  const [before, after] = [change.before ?? change.from, change.after ?? change.to];
  const text = [before, after].some(isStructuredAuditValue)
    ? describeRecords(name, before, after, longest)
    : describeValue(name, before, after, longest);
  return text && (/[.!?]”$/.test(text) ? text : `${text}.`);
}

function describeValue(name: string, before: unknown, after: unknown, longest: number): string {
  const texts = excerptsOfChange(wordValue(before), wordValue(after), longest);
  const [from, to] = texts.some((text) => NEEDS_QUOTES.test(text))
    ? texts.map((text) => text && `“${text}”`)
    : texts;
  if (!to) return from ? `${name} cleared (was ${from})` : '';
  if (from === to) return `${name} changed (${to})`; // In its line breaks, or in what may not be shown.
  return from ? `${name} changed from ${from} to ${to}` : `${name} changed to ${to}`;
}

/** Vehicles and organisations are logged as the whole list before and after the change. */
function describeRecords(name: string, before: unknown, after: unknown, longest: number): string {
  const [was, is] = [readRecords(before), readRecords(after)];
  const unclear = `${name} changed`;
  if (!was || !is) return unclear;
  const [findBefore, findAfter] = [finderIn(was), finderIn(is)];
  const added = is.filter((record) => !findBefore(record));
  const removed = was.filter((record) => !findAfter(record));
  // Without identities, a changed record looks like one that was removed and another that was added.
  if (added.length && removed.length && ![...added, ...removed].every(identityOf)) return unclear;
  const wordAll = (length: number) => [
    ...added.map((record) => `${nameOf(record)} added${describeContent(record, length)}`),
    ...removed.map(
      (record) => `${nameOf(record)} removed${describeLostPhoto(record)}${describeContent(record, length)}`,
    ),
    ...is.flatMap((record) => describeRecord(record, findBefore(record), length)),
  ];
  // A text before and after the change, and the rest of its record.
  const { shown, more } = tellAll(wordAll, 2 * longest + 1000);
  if (!shown.length) return unclear;
  return `${name}: ${[...shown, more > 0 && `and ${more} more`].filter(Boolean).join('; ')}`;
}

/** Returns null for a text that can't be read any more. The oldest cases hold some entries as plain texts. */
function readRecords(value: unknown): readonly Fields[] | null {
  if (value && !isStructuredAuditValue(value)) return null;
  const list = readList(typeof value === 'string' && value ? JSON.parse(value) : value);
  return list.map((entry) => (isRecord(entry) ? entry : { name: entry }));
}

const identityOf = ({ _qelEntityId }: Fields): string => readText(_qelEntityId);

/** Finds the same record in a list: by its identity or, if either of them has none yet, by its content. */
function finderIn(records: readonly Fields[]): (record: Fields) => Fields | undefined {
  const contentOf = ({ _qelEntityId, _number, ...content }: Fields) => JSON.stringify(content);
  const byIdentity = new Map(records.map((record) => [identityOf(record), record]));
  const byContent = new Map(records.map((record) => [contentOf(record), record]));
  return (record) => {
    const known = identityOf(record) && byIdentity.get(identityOf(record));
    if (known) return known;
    const equal = byContent.get(contentOf(record));
    return equal && !(identityOf(equal) && identityOf(record)) ? equal : undefined;
  };
}

const nameOf = (record: Fields, name = nameOfEmbedded(record)): string =>
  withNumber(excerptAt(name || '(unnamed)', 0, MAX_NAME_LENGTH), readText(record._number));

/** With the plate: the case may have several cars of one model. */
const wholeNameOf = (record: Fields): string =>
  nameOf(record, WHOLE_NAMES.vehicles(record).trim() || undefined);

/** Not so are the record's identity, its number and its photo. */
const isTold = (field: string): boolean => !/^(?:_|photo)/.test(field);

/** What the record says besides its name. */
function describeContent(record: Fields, longest: number): string {
  const name = nameOfEmbedded(record);
  const facts = Object.entries(record)
    .filter(([field, value]) => isTold(field) && !/^(?:make|model)$/.test(field) && value !== name)
    .map(([field, value]) => describeField(wordsOf(field), value, longest))
    .filter(Boolean);
  return facts.length ? ` (${facts.join(' · ')})` : '';
}

const describeRecord = (record: Fields, before: Fields = record, longest: number): string[] =>
  Object.keys({ ...before, ...record })
    .filter(isTold)
    .filter((field) => JSON.stringify(before[field] ?? '') !== JSON.stringify(record[field] ?? ''))
    .map((field) => {
      const change = describeValue(wordsOf(field), before[field], record[field], longest);
      return `${wholeNameOf(record)}: ${change || `${wordsOf(field)} changed`}`;
    });

/** Tags are logged as the whole list before and after the change. */
function describeTextList({ before, after }: Fields): string {
  if (!Array.isArray(before) || !Array.isArray(after)) return '';
  const added = after.filter((text) => !before.includes(text)).map(wordValue);
  const removed = before.filter((text) => !after.includes(text)).map(wordValue);
  return [added.length && `Added: ${joinNames(added)}.`, removed.length && `Removed: ${joinNames(removed)}.`]
    .filter(Boolean)
    .join(' ');
}

/** The original of a replaced or removed photo is deleted: its audit row is all that remains of it. */
function describePhotos(meta: Fields): string {
  const { current, previous } = readRecord(meta.entityPhotoRevision);
  const [photo, former] = [current, previous].map((one) => {
    const { originalName, originalSize, originalHash } = readRecord(one);
    return one ? describeFile(wordValue(originalName) || 'a photo', originalSize, originalHash) : '';
  });
  if (!photo && !former) {
    const lost = describeLostPhoto(meta).trim();
    return lost && [lost, describeAuditFields({ values: meta.values })].filter(Boolean).join(' · ');
  }
  const name = wordValue(meta.name);
  return `${name && `${name}: `}${[photo, former].filter(Boolean).join(', in place of ')}`;
}

/** The photo or attachment of a physical item. Its stored path begins its file name with the kind and the time of intake. */
function describeItemMedium({ mediaType, filePath, previousFilePath, ...medium }: Fields): string {
  const nameOf = (path: unknown) =>
    readText(path)
      .replace(/^.*[\\/]/, '')
      .replace(/^(?:photo|attachment)_\d+_/, '');
  const name = mediaType ? nameOf(filePath) : '';
  const file = describeFile(name, medium.sizeBytes, medium.sha256);
  return name && previousFilePath ? `${file}, in place of ${nameOf(previousFilePath)}` : file;
}

const describeVideo = ({ label, fileSize, fileHash }: Fields): string =>
  describeFile(wordValue(label), fileSize, fileHash);

/** An original that has left although its content wasn't proven. */
function describeReviewCopy({ review, integrity }: Fields): string {
  const reason = wordValue(readRecord(review).reason);
  const { comparison } = readRecord(integrity);
  const finding = comparison === 'mismatch' ? 'does not match its recorded' : 'has no valid recorded';
  return reason && `It ${finding} hash. Reason: ${excerptAt(reason, 0, MAX_FACT_LENGTH)}`;
}

/** Of a record that was removed together with its photo. */
function describeLostPhoto({ photo }: Fields): string {
  if (!isRecord(photo)) return '';
  return ` with the photo ${describeFile(wordValue(photo.originalName), photo.sizeBytes, photo.sha256)}`.trimEnd();
}

/** The files that have left the workspace. A row names as many of them as have room in it. */
export function describeFileNames({ fileNames, fileCount }: Fields): string {
  const names = readList(fileNames).map(wordValue);
  return names.length ? `Files: ${joinNames(names, Number(readText(fileCount)))}` : '';
}

function joinNames(names: readonly string[], count = 0): string {
  const shown = takeFitting(
    names.map((name) => excerptAt(name, 0, MAX_FACT_LENGTH)),
    MAX_LIST_LENGTH,
  );
  const more = Math.max(names.length, count) - shown.length;
  return `${shown.join(', ')}${more > 0 ? ` and ${more} more` : ''}`;
}
