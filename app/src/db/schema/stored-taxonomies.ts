import { DEFAULT_DOCUMENT_TYPES, isRetiredDefaultDocumentType } from '../../shared/document-types.ts';
import { DEFAULT_CASE_TYPES } from '../../shared/settings/case-types.ts';
import { readRecord, readText } from '../../shared/values/read.ts';
import { DEFAULT_LOCATIONS } from './default-settings.ts';

/**
 * Brings a stored list up to date with its defaults, and returns the same list when it is.
 * An entry that the user made stays as it was stored. One of the `offered` defaults that is missing was deleted.
 */
type Renewal = (stored: readonly unknown[], offered: ReadonlySet<unknown>) => readonly unknown[];

/** The settings keys whose lists are renewed at every open, in this order. */
export const RENEWALS: { readonly [key: string]: Renewal } = {
  doc_types: renewDocumentTypes,
  locations: addMissingLocations,
  case_types: addMissingCaseTypes,
};

/** The defaults that this version adds to lists that have never had them. Place codes and case types don't overlap. */
export const OFFERED_DEFAULTS: readonly string[] = [
  ...DEFAULT_LOCATIONS.map(({ code }) => code),
  ...DEFAULT_CASE_TYPES,
];

/** Codes of the first set of document types, with the name where the code is still in use. */
const LEGACY_TYPES: ReadonlyMap<string, string | null> = new Map([
  ['VID', 'CCTV Footage'],
  ['AUD', 'Audio Recording'],
  ['LOG', 'Log / Export'],
  ['RPT', null],
  ['STMT', null],
  ['PHOTO', null],
  ['COR', null],
  ['FILE', null],
  ['OTHER', null],
]);

const upperCode = (entry: unknown): string => readText(readRecord(entry).code).toUpperCase();
const nameOf = (entry: unknown): string => readText(readRecord(entry).name);

function renewDocumentTypes(stored: readonly unknown[]): readonly unknown[] {
  const current = holdsLegacyTypes(stored) ? replaceLegacyTypes(stored) : stored;
  const kept = current.filter((entry) => !isRetiredDefaultDocumentType(entry));
  return kept.length < current.length ? kept : current;
}

/**
 * Users create legacy codes and names too: their own "Photo" gets the code PHOTO, and "Video" may be renamed to
 * "CCTV Footage". So a code that only repeats its name proves nothing, and a list with any default that only the
 * current set has is not the legacy list.
 */
function holdsLegacyTypes(stored: readonly unknown[]): boolean {
  const hasLegacyName = stored.some((entry) => LEGACY_TYPES.get(upperCode(entry)) === nameOf(entry));
  const hasLegacyCode = stored.some(
    (entry) =>
      LEGACY_TYPES.get(upperCode(entry)) === null && upperCode(entry) !== nameOf(entry).toUpperCase(),
  );
  const hasCurrentType = stored.some((entry) =>
    DEFAULT_DOCUMENT_TYPES.some(
      ({ code, name }) => !LEGACY_TYPES.has(code) && code === upperCode(entry) && name === nameOf(entry),
    ),
  );
  return (hasLegacyName || hasLegacyCode) && !hasCurrentType;
}

function replaceLegacyTypes(stored: readonly unknown[]): readonly unknown[] {
  const own = stored.filter((entry) => upperCode(entry) && !LEGACY_TYPES.has(upperCode(entry)));
  const taken = new Set(own.map(upperCode));
  return [...DEFAULT_DOCUMENT_TYPES.filter(({ code }) => !taken.has(code)), ...own];
}

function addMissingLocations(stored: readonly unknown[], offered: ReadonlySet<unknown>): readonly unknown[] {
  const known = new Set(stored.map(upperCode));
  const missing = DEFAULT_LOCATIONS.filter(({ code }) => !known.has(code) && !offered.has(code));
  return missing.length ? [...stored, ...missing] : stored;
}

/** The list's "Other" stays its last choice. */
function addMissingCaseTypes(stored: readonly unknown[], offered: ReadonlySet<unknown>): readonly unknown[] {
  const names = stored.map((entry) => readText(entry).toLowerCase());
  const missing = DEFAULT_CASE_TYPES.filter(
    (type) => !names.includes(type.toLowerCase()) && !offered.has(type),
  );
  if (!missing.length) return stored;
  const other = names.lastIndexOf('other');
  return stored.toSpliced(other < 0 ? stored.length : other, 0, ...missing);
}
