/** Several people of a case may be called "Unknown Male". A number tells them apart, the same on every page and paper. */
import { searchForm } from '../text.ts';
import { readRecord, readText, sentText } from '../values/read.ts';

type Fields = Readonly<Record<string, unknown>>;

interface Named {
  /** The record's id, which it keeps for good. Its number comes from it. */
  readonly id: string;
  readonly name: string;
}

const joined = (separator: string, ...texts: readonly unknown[]): string =>
  texts.map(sentText).filter(Boolean).join(separator);
const firstOf = (...texts: readonly unknown[]): string => texts.map(sentText).find(Boolean) ?? '';
const trimmed = (...texts: readonly unknown[]): readonly string[] => texts.map(readText);

/**
 * The whole name of a record in each list of a case; '' if it has none. Vehicles and organisations of the oldest cases may
 * have only a `name`, `label` or `title`. SQL spells names itself in `db/backup/readiness/entity-photos.ts` and
 * `db/search/search-sections.ts`.
 */
export const WHOLE_NAMES = {
  people: ({ firstName, lastName }) => joined(' ', firstName, lastName),
  vehicles: ({ make, model, plate, name }) => joined(' ', make, model, plate) || firstOf(name),
  orgs: ({ name, label, title }) => firstOf(name, label, title),
  places: ({ street, city, province }) => joined(', ', street, city, province),
  assets: ({ name, assetNumber }) => firstOf(name, assetNumber),
  alarms: ({ deviceName, deviceIdentifier, deviceType }) => firstOf(deviceName, deviceIdentifier, deviceType),
} satisfies Readonly<Record<string, (record: Fields) => string>>;

export type NamedList = keyof typeof WHOLE_NAMES;

/** What a record is called where the rest of its whole name stands beside it. */
export const SHORT_NAMES: typeof WHOLE_NAMES = {
  people: ({ firstName, lastName }) => joined(' ', ...trimmed(firstName, lastName)),
  vehicles: ({ make, model, plate, name }) =>
    joined(' ', ...trimmed(make, model)) || firstOf(...trimmed(plate, name)),
  orgs: ({ name, label, title }) => firstOf(...trimmed(name, label, title)),
  places: ({ street, city }) => joined(', ', ...trimmed(street, city)),
  assets: ({ name }) => readText(name),
  alarms: ({ deviceName, deviceIdentifier, deviceType }) =>
    firstOf(...trimmed(deviceName, deviceIdentifier, deviceType)),
};

/** The list that has the records of a type, as photos and map pins name it. */
export const LIST_OF_TYPE = {
  person: 'people',
  vehicle: 'vehicles',
  organization: 'orgs',
  place: 'places',
  asset: 'assets',
  device: 'alarms',
} as const;

export const inBrackets = (number = ''): string => number && `(no. ${number})`;

/** "Unknown Male (no. 16)"; without a number, only the name. */
export const withNumber = (name: string, number = ''): string =>
  name && number ? `${name} ${inBrackets(number)}` : name;

export const withoutNumber = (name: string): string => name.replace(/ \(no\. \d+\)$/, '');

/** Returns the number of each record whose name another one of the list bears, too; '' for all others. */
export function numberNamesakes(records: readonly Named[]): string[] {
  const named = records.map(({ id, name }) => ({ id, name: comparedForm(name) }));
  const [known, shared] = [new Set<string>(), new Set<string>()];
  for (const { name } of named) (known.has(name) ? shared : known).add(name);
  const namesakes = named.filter(({ name }) => shared.has(name));
  // Somebody may have been entered as "Unknown Male (no. 2)".
  const numbered = new Set(namesakes.map(({ id, name }) => withNumber(name, numberOf(id))));
  return named.map(({ id, name }) => (shared.has(name) || numbered.has(name) ? numberOf(id) : ''));
}

/** The same for one of a case's lists, as its record holds it. */
export const numberParties = (list: NamedList, parties: readonly object[]): string[] =>
  numberNamesakes(
    parties.map(readRecord).map((party, place) => ({
      id: idOf(party, place),
      name: WHOLE_NAMES[list](party),
    })),
  );

/** The number that a party has in its list's place, also while nobody else bears its name. */
export const numberOfParty = (party: Fields, place: number): string => numberOf(idOf(party, place));

const idOf = ({ _qelEntityId, id }: Fields, place: number): string =>
  readText(_qelEntityId ?? id) || unsavedOrganisationId(place);

/** Organisations of old cases get this identity with their next save. Their number is known before. */
export const unsavedOrganisationId = (place: number): string => `organization-${place}`;

const comparedForm = (name: string): string =>
  searchForm(name)
    .replace(/\s\s+|[^\S ]/g, ' ') // Much faster than to replace each single blank.
    .trim();

/** The ids of vehicles and organisations are too long to be read. */
export function numberOf(id: string): string {
  if (/^\d+$/.test(id)) return id;
  let hash = 0x811c9dc5; // FNV-1a
  for (const character of id) hash = Math.imul(hash ^ (character.codePointAt(0) ?? 0), 0x01000193);
  return String(10_000 + ((hash >>> 0) % 90_000));
}
