/** The list of files that a package must hold. It always comes from the package's producer, never from the package. */
import { createHash } from 'node:crypto';
import { exportCapacityError, MAX_PACKAGE_ENTRIES } from '../../../shared/outputs/export-capacity.ts';
import { normalizeSha256 } from '../../../shared/values/hash.ts';
import { normalizeAndValidateEntryName } from '../archives/zip-reader.ts';

/** A fixed-size summary of a folder: file count, bytes, and one digest over names, sizes and hashes. */
export interface InventorySummary {
  readonly entryCount: number;
  readonly sizeBytes: number;
  readonly inventorySha256: string;
  readonly inventoryDigestScheme: string;
}

export interface ExpectedEntry {
  /** The path inside the package, with "/" between segments. */
  readonly relativePath: string;
  readonly sha256: string;
  readonly sizeBytes: number;
}

export interface PackageEntryInventory extends InventorySummary {
  /** Sorted by path. */
  readonly entries: readonly ExpectedEntry[];
}

const MAX_INVENTORY_BYTES = 32 * 1024 * 1024;

export function normalizeExpectedZipEntries(expected: readonly ExpectedEntry[]): {
  readonly entries: readonly ExpectedEntry[];
  readonly lowerCasePaths: ReadonlySet<string>;
} {
  if (!expected.length) throw new Error('Package verification requires at least one expected file.');
  if (expected.length > MAX_PACKAGE_ENTRIES) throw exportCapacityError(expected.length, MAX_PACKAGE_ENTRIES);
  const entries = expected.map(({ sizeBytes, ...entry }) => {
    const relativePath = normalizeAndValidateEntryName(entry.relativePath);
    const sha256 = normalizeSha256(entry.sha256);
    if (!sha256) throw new Error(`ZIP verification is missing a valid SHA-256 hash for ${relativePath}.`);
    if (!isByteCount(sizeBytes))
      throw new Error(`ZIP verification is missing a valid size for ${relativePath}.`);
    return { relativePath, sha256, sizeBytes };
  });
  const lowerCasePaths = new Set(entries.map(({ relativePath }) => relativePath.toLowerCase()));
  if (lowerCasePaths.size < entries.length) {
    throw new Error('ZIP verification received duplicate expected entry paths.');
  }
  return { entries, lowerCasePaths };
}

export const isByteCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0;

/** Journals and receipts store the digest, so the bytes that it covers must never change. */
export function describePackageEntryInventory(expected: readonly ExpectedEntry[]): PackageEntryInventory {
  const entries = [...normalizeExpectedZipEntries(expected).entries].sort((one, other) =>
    one.relativePath < other.relativePath ? -1 : 1,
  );
  const serialized = Buffer.from(`${JSON.stringify(entries)}\n`);
  if (serialized.length > MAX_INVENTORY_BYTES) throw exportCapacityError();
  const sizeBytes = entries.reduce((total, entry) => total + entry.sizeBytes, 0);
  if (!Number.isSafeInteger(sizeBytes)) throw new Error('The package file size exceeds its supported range.');
  return {
    entries,
    entryCount: entries.length,
    sizeBytes,
    inventoryDigestScheme: 'qel-file-inventory-v1',
    inventorySha256: createHash('sha256').update(serialized).digest('hex'),
  };
}
