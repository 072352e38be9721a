/** The list of files that a package must hold. It always comes from the package's producer, never from the package. */
import { createHash } from 'node:crypto';
import { exportCapacityError, MAX_PACKAGE_ENTRIES } from '../../shared/outputs/export-capacity.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import {
  type FileJobOptions,
  type InventorySummary,
  normalizeAndValidateEntryName,
  runFileJob,
  throwIfCancelled,
} from '../../utils/files/index.ts';
import { runSynchronousCheck } from '../outputs/export-guard.ts';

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

export interface VerificationOptions {
  readonly signal?: AbortSignal | undefined;
  /** Runs before and after every file. It must be synchronous, and throws to stop the check. */
  readonly assertCurrent?: () => unknown;
  readonly onEntryVerified?: (entry: ExpectedEntry & { readonly index: number }) => unknown;
  /** Replaces the worker job that hashes a file of a folder, or a published ZIP. */
  readonly hashFile?: (path: string) => Promise<{ readonly hash: string; readonly sizeBytes: number }>;
}

const MAX_INVENTORY_BYTES = 32 * 1024 * 1024;

export function normalizeExpectedZipEntries(expected: readonly ExpectedEntry[]): {
  readonly entries: readonly ExpectedEntry[];
  readonly lowerCasePaths: ReadonlySet<string>;
} {
  if (!expected.length) throw new Error('Package verification requires at least one expected file.');
  if (expected.length > MAX_PACKAGE_ENTRIES) throw exportCapacityError();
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

export function assertMayVerify({ signal, assertCurrent }: VerificationOptions): void {
  throwIfCancelled(signal);
  if (assertCurrent) runSynchronousCheck(assertCurrent, 'Package guards must run synchronously.');
}

export const hashQuietly = (filePath: string, signal?: FileJobOptions['signal']) =>
  runFileJob('hashFile', { filePath }, { signal, broadcast: false });
