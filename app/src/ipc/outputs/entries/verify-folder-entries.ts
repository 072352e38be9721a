/** Proves that a folder holds exactly the expected files, each with its hash and size, and no links. */
import { lstatSync, readdirSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { QelError } from '../../../shared/errors.ts';
import { exportCapacityError, MAX_PACKAGE_ENTRIES } from '../../../shared/outputs/export-capacity.ts';
import {
  checkEachInChunks,
  forEachBounded,
  hashWeight,
  INVENTORY_CHUNK,
} from '../../../utils/bounded-work.ts';
import {
  type ArtifactPathIdentity,
  assertArtifactPathIdentity,
  assertFileIdentity,
  captureArtifactPathIdentity,
  type FileIdentityRecord,
  inspectFileIdentity,
  isExistingDirectoryIdentity,
  normalizeAndValidateEntryName,
} from '../../../utils/files/index.ts';
import {
  assertMayVerify,
  describePackageEntryInventory,
  type ExpectedEntry,
  hashQuietly,
  normalizeExpectedZipEntries,
  type PackageEntryInventory,
  type VerificationOptions,
} from './expected-entries.ts';

export interface FolderFile {
  readonly relativePath: string;
  readonly filePath: string;
  /** Covers every folder above the file too. */
  readonly identity: ArtifactPathIdentity;
}

export interface FolderInventory {
  readonly rootIdentity: ArtifactPathIdentity;
  /** In the order of the expected entries. */
  readonly files: readonly FolderFile[];
}

/**
 * Marks a wrong hash or size. A different set of names throws a plain error without this code.
 */
export const FOLDER_MISMATCH = 'QEL_PACKAGE_FOLDER_MISMATCH';

/**
 * Folders count as well as files, so a tree of nothing but empty folders also comes to an end.
 */
const MAX_VISITED_ENTRIES = 8 * MAX_PACKAGE_ENTRIES;

const otherEntrySet = () => new Error('The package folder entry set did not match the export inventory.');

/** Compares the names only. Empty folders are allowed, and other files that `mayHold` accepts. */
export async function inventoryFolderEntries(
  rootPath: string,
  expected: readonly ExpectedEntry[],
  mayHold: (relativePath: string) => boolean = () => false,
): Promise<FolderInventory> {
  const { entries } = normalizeExpectedZipEntries(expected);
  const root = resolve(rootPath);
  // Taken before the walk and compared after it, so a root that is replaced in between is noticed.
  const rootIdentity = captureArtifactPathIdentity(root);
  if (!isExistingDirectoryIdentity(rootIdentity)) throw new Error('The package folder is unavailable.');
  const found = await listFiles(root);
  const byPath = new Map(found.map((file) => [file.relativePath, file]));
  // A missing file adds nothing here, which leaves `files` shorter than `entries`. What remains in
  // `byPath` after the deletions is unexpected: with a and sub/b expected and a, sub/b and c
  // found, c is left and `mayHold` decides on it.
  const files = entries.flatMap(({ relativePath }) => byPath.get(relativePath) ?? []);
  for (const { relativePath } of entries) byPath.delete(relativePath);
  if (files.length !== entries.length || ![...byPath.keys()].every(mayHold)) throw otherEntrySet();
  assertArtifactPathIdentity(rootIdentity);
  return { rootIdentity, files };
}

/**
 * Walks with a stack of its own instead of recursion. The order of the result doesn't matter,
 * since the caller looks files up by path.
 */
async function listFiles(root: string): Promise<FolderFile[]> {
  const files: FolderFile[] = [];
  const folders = [root];
  let visited = 0;
  for (let folder = folders.pop(); folder; folder = folders.pop()) {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      visited += 1;
      if (visited > MAX_VISITED_ENTRIES) throw exportCapacityError();
      // Lets other work run during a long walk, which otherwise reads folders synchronously.
      if (visited % INVENTORY_CHUNK === 0) await nextTurn();
      // The listing reports a link as itself, not as its target, so a link is refused before
      // anything behind it is visited.
      if (entry.isSymbolicLink()) throw new Error('Package folders cannot contain links or reparse points.');
      if (!entry.isDirectory() && !entry.isFile()) {
        throw new Error('Package folders cannot contain unsupported filesystem entries.');
      }
      const filePath = join(folder, entry.name);
      const identity = captureArtifactPathIdentity(filePath);
      // The entry was listed a moment ago, so it has vanished since.
      if (!identity.exists) throw otherEntrySet();
      if (entry.isDirectory()) folders.push(filePath);
      else
        files.push({
          relativePath: normalizeAndValidateEntryName(relative(root, filePath)),
          filePath,
          identity,
        });
    }
  }
  return files;
}

/** `beforeFinalCheck` is awaited between the last hash and the last walk: the place to refresh a request's authority. */
export async function verifyFolderEntriesAgainstExpected(
  rootPath: string,
  expected: readonly ExpectedEntry[],
  options: VerificationOptions & {
    readonly beforeFinalCheck?: () => unknown;
    readonly mayHold?: (relativePath: string) => boolean;
  } = {},
): Promise<PackageEntryInventory & { readonly ok: true }> {
  // From here on the normalized entries are used, because `verifyFile` pairs an entry with its
  // file by index and both lists must have the same order.
  const inventory = describePackageEntryInventory(expected);
  const { hashFile = (path: string) => hashQuietly(path, options.signal) } = options;
  const guard = () => assertMayVerify(options);
  guard();
  const { rootIdentity, files } = await inventoryFolderEntries(rootPath, inventory.entries, options.mayHold);
  /** With size and times, so that the last check also finds a file that was written to after its hash. */
  const hashed: FileIdentityRecord[] = [];

  async function verifyFile(entry: ExpectedEntry, index: number): Promise<void> {
    const { filePath, identity } = files[index] as FolderFile;
    guard();
    assertArtifactPathIdentity(identity);
    // Recorded before the hash, so that a write during the hashing shows up in the last check too.
    hashed.push(inspectFileIdentity(filePath));
    const { hash, sizeBytes } = await hashFile(filePath);
    // Hashing takes time, so a cancel, a stale request or a replaced path has to be looked for
    // again.
    guard();
    assertArtifactPathIdentity(identity);
    // Both the number of bytes that were hashed and the present size on disk must match. A file
    // that grew after it was read fails on the second.
    const hasSize = [sizeBytes, lstatSync(filePath).size].every((size) => size === entry.sizeBytes);
    if (hash.toLowerCase() !== entry.sha256 || !hasSize) {
      throw new QelError(
        FOLDER_MISMATCH,
        `Package folder integrity did not match for ${entry.relativePath}.`,
      );
    }
    await options.onEntryVerified?.({ ...entry, index });
    guard();
  }

  // Several files may be in progress at once, so `hashed` need not follow the order of the
  // entries. The last check takes each record by itself.
  await forEachBounded(inventory.entries, verifyFile, { weight: hashWeight });
  await options.beforeFinalCheck?.();
  guard();
  // Finds files that were added or removed since the first walk. It compares names only, so the
  // records of the hashed files are checked after it.
  await inventoryFolderEntries(rootPath, inventory.entries, options.mayHold);
  await checkEachInChunks(hashed, (record) => assertFileIdentity(record));
  assertArtifactPathIdentity(rootIdentity);
  // The checks before this may take several turns, so cancellation and the caller's guard get a
  // last look before success is reported.
  guard();
  return { ok: true, ...inventory };
}
