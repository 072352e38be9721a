/*
 * Verifies the signature of a package manifest, then parses the signed bytes and checks the rules
 * for fields, files and datasets. In manifestFromEnvelope the envelope names a key, the key
 * vouches for the decoded bytes, and nothing in them is parsed before that. A breach throws an
 * offline map error with a code, and once the signature holds, the error also carries the identity
 * of the package.
 */
import { createHash, createPublicKey, type KeyObject, verify } from 'node:crypto';
import type { InstalledMap, InstalledMapDataset } from '../../shared/maps/offline-map-configuration.ts';
import type { MapPackageIdentity } from '../../shared/maps/offline-map-results.ts';
import { isSha256 } from '../../shared/values/hash.ts';
import { isRecord, readList, readRecord } from '../../shared/values/read.ts';
import {
  attachOfflineMapContext,
  IDENTITY_RULES,
  isPlainText,
  type MapErrorCode,
  offlineMapError,
} from '../offline-map-error.ts';

/** The name of the signed manifest, in a package and in the folder of an installed one. */
export const MANIFEST_FILE = 'manifest.json';
/**
 * Bounds the manifest entry of the archive in bytes and the Base64 payload in characters; 2 MiB of
 * Base64 decode to at most 1.5 MiB.
 */
export const MAX_MANIFEST_BYTES = 2 * 1024 ** 2;
const MAX_SUPPORT_FILE_BYTES = 16 * 1024 ** 2;
export const MAX_CONTENT_BYTES = 100 * 1024 ** 3;
/**
 * Does not count the manifest itself, so an archive may hold 4097 entries.
 */
export const MAX_FILES = 4096;
/**
 * Equals the length of REQUIRED_FILES, four sprite and three glyph files; a notice and the tile
 * archives are demanded later.
 */
const MIN_FILES = 7;

/** Public Ed25519 keys in PEM, by key id. */
export type PublisherKeys = Readonly<Record<string, string>>;

/** The content of `manifest.json`. */
export interface MapPackageEnvelope {
  /** The manifest as JSON, in Base64. */
  readonly payload: string;
  /** The Ed25519 signature of the decoded payload, in Base64. */
  readonly signature: string;
  /**
   * Lies outside the signed payload and merely selects the key; naming a different key makes the
   * verification fail.
   */
  readonly keyId: string;
}

export interface MapPackageFile {
  readonly name: string;
  readonly size: number;
  readonly sha256: string;
}

export interface MapPackageManifest extends InstalledMap {
  readonly formatVersion: 1;
  readonly schema: 'protomaps-v4';
  /** Counts the publisher's releases: a workstation never goes back to an earlier one. */
  readonly generation: number;
  readonly sourceSha256: string;
  readonly minimumAppVersion: string;
  readonly files: readonly MapPackageFile[];
}

export interface CheckedMapPackage {
  readonly manifest: MapPackageManifest;
  /** The bytes of all files. */
  readonly total: number;
  readonly digest: string;
  readonly packageIdentity: MapPackageIdentity;
}

export const isTileArchive = (name: string): boolean => name.endsWith('.pmtiles');
export const isNotice = (name: string): boolean => name.startsWith('licenses/');
const archiveOf = (dataset: unknown): string => `ranges/${readRecord(dataset).id}.pmtiles`;

/**
 * The patterns are anchored at both ends and allow no dot in a folder name, so
 * 'ranges/../x.pmtiles' matches none of them.
 */
const FILE_NAMES = [
  /^ranges\/[a-z0-9-]+\.pmtiles$/,
  /^glyphs\/[A-Za-z0-9 -]+\/\d{1,6}-\d{1,6}\.pbf$/,
  /^sprites\/v4\/light(@2x)?\.(json|png)$/,
  /^licenses\/[A-Za-z0-9-]+\.txt$/,
];
const MAX_NAME_LENGTH = 180;

const REQUIRED_FILES = [
  ...['light.json', 'light.png', 'light@2x.json', 'light@2x.png'].map((name) => `sprites/v4/${name}`),
  ...['Regular', 'Medium', 'Italic'].map((style) => `glyphs/Noto Sans ${style}/0-255.pbf`),
];

/** The two datasets, in the order in which a manifest lists them. */
const DATASETS = [
  { role: 'overview', minZoom: 0, maxZoom: 8 },
  { role: 'detail', minZoom: 9, maxZoom: 15 },
] as const;

/** Checks the signature of a manifest and everything that the manifest says. */
export function manifestFromEnvelope(
  envelope: unknown,
  keys: PublisherKeys,
  appVersion: string,
): CheckedMapPackage {
  const { payload, signature, keyId } = readRecord(envelope);
  // Object.hasOwn keeps inherited names such as 'toString' from passing as key ids. The length is
  // limited before anything is decoded.
  const isSigned =
    typeof payload === 'string' &&
    payload.length <= MAX_MANIFEST_BYTES &&
    typeof signature === 'string' &&
    typeof keyId === 'string' &&
    IDENTITY_RULES.keyId(keyId) &&
    Object.hasOwn(keys, keyId);
  if (!isSigned) throw offlineMapError('map_publisher_signature');
  const signed = Buffer.from(payload, 'base64');
  if (!isSignatureValid(signed, Buffer.from(signature, 'base64'), keys[keyId] ?? '')) {
    throw offlineMapError('map_signature_invalid');
  }

  // Computed outside the try, so that the refusal of an unreadable manifest can still name it.
  const digest = createHash('sha256').update(signed).digest('hex');
  try {
    const manifest = readManifest(signed, appVersion);
    const { id, version, dataDate, generation } = manifest;
    const total = sizeOf(manifest.files);
    return { manifest, total, digest, packageIdentity: { digest, keyId, id, version, dataDate, generation } };
  } catch (error) {
    // The other identity fields are left out, as they may be the very ones that failed.
    throw attachOfflineMapContext(error, { packageIdentity: { digest, keyId } });
  }
}

function isSignatureValid(signed: Buffer, signature: Buffer, pem: string): boolean {
  let key: KeyObject;
  try {
    key = createPublicKey(pem);
  } catch (cause) {
    throw offlineMapError('map_signature_invalid', { cause, detail: 'A publisher key is not valid PEM.' });
  }
  // Ed25519 takes no separate digest algorithm, hence null. The type is tested first, so a key of
  // another kind is refused without being used.
  return key.asymmetricKeyType === 'ed25519' && verify(null, signed, key, signature);
}

function readManifest(signed: Buffer, appVersion: string): MapPackageManifest {
  const manifest = parseManifest(signed);
  // Comes before the field checks: a manifest with formatVersion 2 and a minimum above the running
  // version reports map_app_version, not map_manifest_invalid.
  demand(isVersionReached(manifest.minimumAppVersion, appVersion), 'map_app_version');
  demand(hasValidFields(manifest), 'map_manifest_invalid');
  const files = checkFiles(readList(manifest.files));
  demand(
    REQUIRED_FILES.every((name) => files.has(name)),
    'map_required_assets',
  );
  demand([...files.keys()].some(isNotice), 'map_required_notices');
  const datasets = readList(manifest.datasets);
  demand(datasets.length === DATASETS.length, 'map_coverage_required');
  // The order counts: each dataset is compared with the expected one at its index, so a swapped
  // pair fails. The id is checked before it becomes part of an archive name.
  demand(
    DATASETS.every(
      (expected, index) => isDataset(datasets[index], expected) && files.has(archiveOf(datasets[index])),
    ),
    'map_coverage_invalid',
  );
  return manifest as unknown as MapPackageManifest;
}

function demand(isGood: boolean, code: MapErrorCode): asserts isGood {
  if (!isGood) throw offlineMapError(code);
}

function parseManifest(signed: Buffer): Readonly<Record<string, unknown>> {
  let manifest: unknown;
  try {
    // With fatal set, malformed UTF-8 throws instead of turning into replacement characters.
    manifest = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(signed));
  } catch (cause) {
    throw offlineMapError('map_manifest_invalid', { cause });
  }
  demand(isRecord(manifest), 'map_manifest_invalid');
  return manifest;
}

/** Whether the running version is the least one or a later one. Both must be three numbers. */
function isVersionReached(minimum: unknown, running: string): boolean {
  const [least, own] = [minimum, running].map((version) =>
    typeof version === 'string' && /^\d+\.\d+\.\d+$/.test(version) ? version.split('.').map(Number) : null,
  );
  if (!least || !own) return false;
  // The first differing number decides. With 1.9.5 running and 1.10.0 as the minimum, index 1
  // compares 9 with 10 and the answer is no; -1 means equal versions, which is enough.
  const first = own.findIndex((number, index) => number !== least[index]);
  return first === -1 || Number(own[first]) > Number(least[first]);
}

function hasValidFields(manifest: Readonly<Record<string, unknown>>): boolean {
  const { formatVersion, schema, name, attribution, sourceSha256 } = manifest;
  const fileCount = readList(manifest.files).length;
  return (
    formatVersion === 1 &&
    schema === 'protomaps-v4' &&
    (['id', 'version', 'dataDate', 'generation'] as const).every((field) =>
      IDENTITY_RULES[field](manifest[field]),
    ) &&
    isPlainText(name, 100) &&
    isPlainText(attribution, 500) &&
    isSha256(sourceSha256) &&
    fileCount >= MIN_FILES &&
    fileCount <= MAX_FILES
  );
}

function checkFiles(listed: readonly unknown[]): ReadonlyMap<string, MapPackageFile> {
  const files = new Map<string, MapPackageFile>();
  for (const file of listed) {
    // Names must be unique, but hashes may repeat. The demand also narrows the type of the file
    // for the lines below.
    demand(isFile(file) && !files.has(file.name), 'map_inventory_invalid');
    demand(isTileArchive(file.name) || file.size <= MAX_SUPPORT_FILE_BYTES, 'map_support_size');
    files.set(file.name, file);
  }
  demand(sizeOf([...files.values()]) <= MAX_CONTENT_BYTES, 'map_package_size');
  return files;
}

/**
 * Counts the size once for each name, even where files share a hash. Unpacking reads those repeats
 * too, so its progress adds up to this total.
 */
const sizeOf = (files: readonly MapPackageFile[]): number =>
  files.reduce((total, { size }) => total + size, 0);

function isFile(value: unknown): value is MapPackageFile {
  const { name, size, sha256 } = readRecord(value);
  return (
    typeof name === 'string' &&
    name.length <= MAX_NAME_LENGTH &&
    FILE_NAMES.some((form) => form.test(name)) &&
    Number.isSafeInteger(size) &&
    Number(size) >= 1 &&
    isSha256(sha256)
  );
}

function isDataset(value: unknown, expected: (typeof DATASETS)[number]): value is InstalledMapDataset {
  const { id, bounds, role, minZoom, maxZoom } = readRecord(value);
  // Missing or non-numeric edges become undefined or NaN, which fail the comparisons below. As
  // west must be less than east, a box across the 180th meridian, such as 170 to -170, is refused.
  const [west, south, east, north] = readList(bounds).map((degrees) =>
    typeof degrees === 'number' ? degrees : Number.NaN,
  ) as [number, number, number, number];
  return (
    IDENTITY_RULES.id(id) &&
    role === expected.role &&
    minZoom === expected.minZoom &&
    maxZoom === expected.maxZoom &&
    readList(bounds).length === 4 &&
    -180 <= west &&
    west < east &&
    east <= 180 &&
    -90 <= south &&
    south < north &&
    north <= 90
  );
}
