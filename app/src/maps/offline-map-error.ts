/*
 * Turns any thrown value into a fixed code, a stage and a sentence fit to be shown. Classifying
 * first settles the code, then takes the sentence and fallback stage from the catalogue, and
 * lastly copies those attached details that pass a rule for their field. The two error builders
 * work the other way: they make errors that carry a code, a stage and details, which a later
 * classification reads back. Details are filtered when they are read, not when they are attached,
 * so a result should come from the classifier and not straight from an error's fields.
 */
import { codeOf, QelError } from '../shared/errors.ts';
import type { MapChange, MapPackageIdentity, OfflineMapFailure } from '../shared/maps/offline-map-results.ts';
import { isSha256 } from '../shared/values/hash.ts';
import { isRecord, readRecord } from '../shared/values/read.ts';

/**
 * Every failure of the offline maps reaches the page and the audit log as one entry of this catalogue. Paths and messages
 * of the system stay in the log.
 */

const STAGES = [
  'operation',
  'selection',
  'state',
  'access',
  'archive',
  'signature',
  'manifest',
  'inventory',
  'space',
  'content',
  'acceptance',
  'install',
  'notices',
  'complete',
  'audit',
  'configuration',
] as const;

/** The step in which a failure happened. */
export type MapStage = (typeof STAGES)[number];

/** For each code its sentence, and the stage of a failure that names none. */
const DEFINITIONS = {
  map_publisher_signature: ['This map package is not signed by a trusted publisher.', 'signature'],
  map_signature_invalid: ['The map package signature is invalid.', 'signature'],
  map_manifest_invalid: ['The map package metadata is invalid or incompatible.', 'manifest'],
  map_app_version: ['This map package requires a newer QEL version.', 'manifest'],
  map_inventory_invalid: ['The map package file inventory is invalid.', 'inventory'],
  map_package_size: ['The map package exceeds the supported size.', 'inventory'],
  map_support_size: ['A map support file exceeds the supported size.', 'inventory'],
  map_required_assets: ['The map package is missing required fonts or symbols.', 'inventory'],
  map_required_notices: ['The map package is missing its notices.', 'inventory'],
  map_coverage_invalid: ['The map package coverage is invalid.', 'manifest'],
  map_coverage_required: ['The map package needs overview and regional coverage.', 'manifest'],
  map_package_format: ['Select a supported QEL map package.', 'archive'],
  map_archive_inventory: ['The map package must contain unique, uncompressed files.', 'archive'],
  map_archive_manifest: ['The map package has no valid manifest.', 'archive'],
  map_archive_incomplete: ['The map archive is incomplete.', 'archive'],
  map_archive_integrity: [
    'The map archive failed its integrity check. Load an unchanged package.',
    'content',
  ],
  map_content_integrity: ['A map file failed its integrity check.', 'content'],
  map_file_size: ['The map package file size does not match its manifest.', 'content'],
  map_file_conflict: ['Conflicting map file sizes.', 'content'],
  map_unexpected_files: ['The map package contains unexpected or missing files.', 'inventory'],
  map_space: ['There is not enough free space to load this map.', 'space'],
  map_path_link: ['Map files cannot use symbolic links or junctions.', 'access'],
  map_pmtiles_format: ['The package contains an unsupported PMTiles archive.', 'content'],
  map_pmtiles_bounds: ['The PMTiles archive has invalid section bounds.', 'content'],
  map_pmtiles_root: ['The PMTiles root directory is invalid.', 'content'],
  map_generation_rollback: [
    'This map package is older than the version already accepted on this workstation.',
    'acceptance',
  ],
  map_generation_conflict: [
    'A different map manifest has already been accepted at the same generation.',
    'acceptance',
  ],
  map_acceptance_unavailable: [
    'Map acceptance history is unavailable. The accepted generation cannot safely be reset.',
    'acceptance',
  ],
  map_selection_invalid: ['Choose whether to use offline maps.', 'selection'],
  map_state_invalid: [
    'Offline map settings are unavailable. Reset map selection before loading a package.',
    'state',
  ],
  map_cancelled: ['Map import aborted.', 'archive'],
  map_busy: ['Another offline-map change is in progress. Wait for it to finish.', 'selection'],
  map_notices_unavailable: ['Load a verified map to view its notices.', 'notices'],
  map_notices_size: ['The map notices exceed the supported display size.', 'notices'],
  map_storage_access: [
    'Offline map storage cannot be accessed. Check folder access and try again.',
    'access',
  ],
  map_storage_missing: [
    'Offline map storage or package files are missing. Load the map package again.',
    'access',
  ],
  map_storage_io: [
    'Offline map storage could not be read or written. Check storage and try again.',
    'access',
  ],
  map_operation_failed: [
    'The offline map action could not be completed. Try again. If it continues, contact support.',
    'operation',
  ],
} as const satisfies Readonly<Record<string, readonly [sentence: string, stage: MapStage]>>;

/**
 * Derived from the catalogue's keys, so a new entry there is at once a valid code, and a misspelt
 * one in the table of foreign codes fails to compile.
 */
export type MapErrorCode = keyof typeof DEFINITIONS;

/** What the codes of other areas mean here. */
const FOREIGN_CODES: ReadonlyMap<string, MapErrorCode> = new Map([
  ['ABORT_ERR', 'map_cancelled'],
  ['FILE_JOB_CANCELED', 'map_cancelled'],
  ['EACCES', 'map_storage_access'],
  ['EPERM', 'map_storage_access'],
  ['EROFS', 'map_storage_access'],
  ['ENOENT', 'map_storage_missing'],
  ['ENOTDIR', 'map_storage_missing'],
  ['EIO', 'map_storage_io'],
  ['ENOSPC', 'map_storage_io'],
  ['EDQUOT', 'map_storage_io'],
  ['EMFILE', 'map_storage_io'],
  ['ENFILE', 'map_storage_io'],
  ['EBUSY', 'map_busy'],
  ['QEL_WORKSPACE_MAINTENANCE_ACTIVE', 'map_busy'],
]);

/** How many errors of a chain of causes are looked at. */
const MAX_CAUSES = 8;

/**
 * `-?` demands a rule even for optional fields, so a field added to the shared type won't compile
 * until it has one here. `Record` is the type parameter, not TypeScript's built-in type.
 */
type Rules<Record> = { readonly [Field in keyof Record]-?: (value: unknown) => boolean };

/** A text that isn't blank, is no longer than this, and has no control characters. */
export const isPlainText = (value: unknown, maxLength: number): value is string =>
  typeof value === 'string' &&
  value.trim() !== '' &&
  value.length <= maxLength &&
  [...value].every((character) => character >= ' ');

/**
 * Patterns given here must not have the `g` flag: `test` would then remember its position, and the
 * same text could pass once and fail the next time. They also need both anchors, or a valid part
 * would let the whole text through.
 */
const matches = (pattern: RegExp) => (value: unknown) => typeof value === 'string' && pattern.test(value);
const isBoolean = (value: unknown) => typeof value === 'boolean';
/**
 * Null is a valid answer and means that there is no package. A field that is absent reads as
 * undefined, which is refused.
 */
const isDigestOrNull = (value: unknown) => value === null || isSha256(value);
/**
 * Takes 0 and 5, but not -1, 1.5, the text '5' or anything above 2^53 - 1, where neighbouring
 * integers can no longer be told apart.
 */
const isCount = (value: unknown) => Number.isSafeInteger(value) && Number(value) >= 0;

/** What a manifest may say of its package; what the page and audit rows are told keeps to the same rules. */
export const IDENTITY_RULES: Rules<MapPackageIdentity> = {
  digest: isSha256,
  keyId: (value) => isPlainText(value, 80),
  id: matches(/^[a-z0-9][a-z0-9-]{0,79}$/),
  version: (value) => isPlainText(value, 40),
  dataDate: matches(/^\d{4}-\d{2}-\d{2}$/),
  // A package starts at generation 1. Zero is left to the change rules, which accept it.
  generation: (value) => isCount(value) && value !== 0,
};

/**
 * `previousEnabled` may be null besides true and false, whereas the other switches must be real
 * booleans.
 */
const CHANGE_RULES: Rules<MapChange> = {
  previousEnabled: (value) => value === null || isBoolean(value),
  enabled: isBoolean,
  requestedEnabled: isBoolean,
  modeKnown: isBoolean,
  previousDigest: isDigestOrNull,
  digest: isDigestOrNull,
  acceptedDigest: isDigestOrNull,
  generation: isCount,
  preservedGeneration: isCount,
};

/** Keeps the fields that pass their rules, in the order of the rules. */
function keepValid<Fields>(given: unknown, rules: Rules<Fields>): Partial<Fields> {
  // The loop runs over the rules, not over the given fields, so a field without a rule can't slip
  // through. For a change of { digest: 'x', enabled: true, path: '/home' } just { enabled: true }
  // is left: `digest` fails its rule, and `path` is never looked up.
  const fields = readRecord(given);
  const valid = Object.entries<(value: unknown) => boolean>(rules).flatMap(([name, isValid]) =>
    isValid(fields[name]) ? [[name, fields[name]]] : [],
  );
  return Object.fromEntries(valid) as Partial<Fields>;
}

/**
 * The digest is the one field an identity can't do without: if it is invalid, the rest is dropped
 * too. A bad version, by contrast, costs only the version.
 */
export function safePackageIdentity(identity: unknown): MapPackageIdentity | undefined {
  const { digest, ...others } = keepValid(identity, IDENTITY_RULES);
  return digest ? { digest, ...others } : undefined;
}

/**
 * No single field is required here. A change of which nothing is valid becomes undefined rather
 * than an empty object, so that the failure gets no `change` key at all.
 */
export function safeMapChange(change: unknown): MapChange | undefined {
  const valid = keepValid(change, CHANGE_RULES);
  return Object.keys(valid).length ? valid : undefined;
}

/**
 * `hasOwn` rather than `in`, since a code such as 'toString' would otherwise be found on the
 * prototype and yield no sentence.
 */
const isMapCode = (code: unknown): code is MapErrorCode =>
  typeof code === 'string' && Object.hasOwn(DEFINITIONS, code);

/**
 * A catalogue code counts on the outermost error alone; the chain of causes is then searched for
 * foreign codes, and the nearest one that is known wins.
 */
function findCode(error: unknown): MapErrorCode {
  // This must come before the causes. An error of the catalogue that wraps an EACCES would
  // otherwise lose its own, more exact code to `map_storage_access`.
  if (isMapCode(codeOf(error))) return codeOf(error) as MapErrorCode;
  let cause = error;
  // The limit also ends a chain that loops back on itself. A cause that is missing or no object
  // ends the search early.
  for (let seen = 0; seen < MAX_CAUSES && isRecord(cause); seen++) {
    // An abort is told by its name because a DOMException has the number 20 as its `code`, which
    // isn't in the table.
    const code = FOREIGN_CODES.get(cause.name === 'AbortError' ? 'ABORT_ERR' : codeOf(cause));
    if (code) return code;
    cause = cause.cause;
  }
  return 'map_operation_failed';
}

/**
 * What a caller knows about a failure. Classifying uses only the stage of it; the package and the
 * change must be attached to the error to be reported.
 */
export interface MapErrorContext {
  readonly stage?: MapStage | undefined;
  readonly packageIdentity?: MapPackageIdentity | undefined;
  readonly change?: MapChange | undefined;
}

/** Finds the catalogue's entry for any error. A stage that the error names itself wins over the given one. */
export function classifyOfflineMapError(error: unknown, { stage }: MapErrorContext = {}): OfflineMapFailure {
  // Anything can be thrown, even a text, so the fields are read through a helper instead of
  // directly from the error.
  const fields = readRecord(error);
  const code = findCode(error);
  const [sentence, usualStage] = DEFINITIONS[code];
  const packageIdentity = safePackageIdentity(fields.packageIdentity);
  const change = safeMapChange(fields.change);
  // A stage the error names counts only if it is in the list: 'other' is passed over for the
  // caller's stage, then for the usual one of the code. Keys without a value are left out, not set
  // to undefined.
  return {
    code,
    stage: STAGES.find((one) => one === fields.stage) ?? stage ?? usualStage,
    error: sentence,
    ...(packageIdentity && { packageIdentity }),
    ...(change && { change }),
  };
}

/** An error of the catalogue. `detail` takes the place of its sentence in the log. */
export function offlineMapError(
  code: MapErrorCode,
  { detail, ...fields }: MapErrorContext & { readonly cause?: unknown; readonly detail?: string } = {},
): QelError {
  const [sentence, stage] = DEFINITIONS[code];
  // The given fields come last, so a stage among them replaces the usual one. If it is given as
  // undefined, the classifier falls back later.
  return new QelError(code, detail ?? sentence, { stage, ...fields });
}

/** Wraps an error in one of the catalogue that also tells the stage, the package and what was changed. */
export function attachOfflineMapContext(cause: unknown, context: MapErrorContext): QelError {
  // The new message is the catalogue's sentence; the original message remains reachable through
  // `cause`.
  const { code, error, ...found } = classifyOfflineMapError(cause, context);
  // For the package and the change the caller's value goes first and the error's own fills the
  // gap, the reverse of the order for the stage.
  const { packageIdentity = found.packageIdentity, change = found.change } = context;
  return new QelError(code, error, { cause, stage: found.stage, packageIdentity, change });
}
