/**
 * An inventory lists the files below a folder, with their sizes and perhaps their hashes. A backup carries one of itself,
 * and a restore proves with it what it has extracted or set aside. Folders aren't listed, so an empty one leaves no trace.
 */
import { existsSync, statSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { codeOf } from '../../shared/errors.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import { readRecord } from '../../shared/values/read.ts';
import { checkEachInChunks, forEachBounded, hashWeight, splitIntoBatches } from '../../utils/bounded-work.ts';
import {
  copyDirAsync,
  copyFileIfExistsAsync,
  type FileJobOptions,
  isDescendantPath,
  runFileJob,
} from '../../utils/files/index.ts';

export interface BackupInventoryEntry {
  /** Relative to the inventory's root, with "/". */
  readonly path: string;
  readonly sizeBytes: number;
}

export interface HashedInventoryEntry extends BackupInventoryEntry {
  readonly sha256: string;
}

interface Tree {
  readonly files: BackupInventoryEntry[];
  readonly folders: string[];
}

const LISTED_AT_ONCE = 128;
/** Strict copies are steps of a backup or restore, which the page shows as a whole. */
const UNREPORTED = { broadcast: false };
const { compare } = new Intl.Collator('en');

export function normalizeInventoryPath(value: unknown): string {
  const path = String(value ?? '')
    .replaceAll('\\', '/')
    .replace(/^\.\//, '');
  if (!path || path.startsWith('/') || path.split('/').includes('..')) {
    throw new Error(`Unsafe backup inventory path: ${value}`);
  }
  return path;
}

/** Lists files and folders. Refuses links and devices; a missing root is an empty one. */
export async function listFileTree(
  root: string,
  { exclude = [] }: { readonly exclude?: readonly string[] } = {},
): Promise<Tree> {
  const excluded = new Set(exclude.map(normalizeInventoryPath));
  const tree: Tree = { files: [], folders: [] };

  async function list(folder: string): Promise<void> {
    const entries = (await readFolder(join(root, folder)))
      .map((entry) => ({ entry, path: normalizeInventoryPath(folder + entry.name) }))
      .filter(({ path }) => !excluded.has(path))
      .sort((one, other) => compare(one.entry.name, other.entry.name));
    for (let first = 0; first < entries.length; first += LISTED_AT_ONCE) {
      const some = entries.slice(first, first + LISTED_AT_ONCE);
      const sizes = await Promise.all(
        some.map(({ entry, path }) => (entry.isFile() ? sizeOf(join(root, path)) : null)),
      );
      for (const [index, { entry, path }] of some.entries()) {
        if (entry.isSymbolicLink()) throw new Error(`Backup staging cannot include symbolic links: ${path}`);
        if (entry.isDirectory()) {
          tree.folders.push(path);
          await list(`${path}/`);
        } else if (!entry.isFile()) {
          throw new Error(`Backup staging contains an unsupported entry: ${path}`);
        } else if (typeof sizes[index] === 'number') {
          tree.files.push({ path, sizeBytes: sizes[index] });
        }
      }
    }
  }

  await list('');
  return tree;
}

const readFolder = (path: string) =>
  readdir(path, { withFileTypes: true }).catch((error) => {
    if (codeOf(error) === 'ENOENT') return [];
    throw error;
  });

/** Null for a file that was deleted since its folder was read. */
const sizeOf = (path: string): Promise<number | null> =>
  lstat(path).then(
    ({ size }) => size,
    (error) => {
      if (codeOf(error) === 'ENOENT') return null;
      throw error;
    },
  );

export const listFileInventory = (
  root: string,
  options?: { readonly exclude?: readonly string[] },
): Promise<readonly BackupInventoryEntry[]> => listFileTree(root, options).then(({ files }) => files);

/**
 * Throws unless the folder holds exactly the declared files, each with its size. `inventory` is what an archive or a
 * manifest says, so nothing of it is trusted.
 */
export async function verifyFileInventory(
  root: string,
  inventory: unknown,
  { allowedExtra = [] }: { readonly allowedExtra?: readonly string[] } = {},
): Promise<{ readonly ok: true; readonly fileCount: number }> {
  if (!Array.isArray(inventory) || !inventory.length)
    throw new Error('Backup inventory is missing or empty.');
  const { files, folders } = await listFileTree(root, { exclude: allowedExtra });
  const sizes = new Map(files.map(({ path, sizeBytes }) => [path, sizeBytes]));
  const foldersFound = new Set(folders);
  const declared = new Set<string>();
  await checkEachInChunks(inventory, (entry) => {
    const { path: given, sizeBytes } = readRecord(entry);
    const path = normalizeInventoryPath(given);
    if (declared.has(path)) throw new Error(`Duplicate backup inventory path: ${path}`);
    declared.add(path);
    const target = resolve(root, path);
    if (target !== resolve(root) && !isDescendantPath(resolve(root), target)) {
      throw new Error(`Backup inventory escapes its root: ${path}`);
    }
    if (foldersFound.has(path)) throw new Error(`Backup inventory entry is not a file: ${path}`);
    const size = sizes.get(path);
    if (size === undefined) throw new Error(`Backup is missing an inventoried file: ${path}`);
    if (readSize(sizeBytes) !== size) throw new Error(`Backup file size mismatch: ${path}`);
  });
  const undeclared = files.find(({ path }) => !declared.has(path));
  if (undeclared) throw new Error(`Backup contains an undeclared file: ${undeclared.path}`);
  return { ok: true, fileCount: declared.size };
}

/** Some archives hold their sizes as texts. */
const readSize = (value: unknown): number | null =>
  typeof value === 'number' || (typeof value === 'string' && /^\d+$/.test(value)) ? Number(value) : null;

export async function createHashedFileInventory(
  root: string,
  { exclude, ...options }: FileJobOptions & { readonly exclude?: readonly string[] } = {},
): Promise<readonly HashedInventoryEntry[]> {
  const files = await listFileInventory(root, exclude && { exclude });
  const hashes = await hashFiles(root, files, options);
  return files.map(({ path, sizeBytes }) => ({ path, sizeBytes, sha256: hashes.get(path) as string }));
}

/** As `verifyFileInventory`, and each file must have its declared SHA-256. With `hashes`, no file is read again. */
export async function verifyHashedFileInventory(
  root: string,
  inventory: unknown,
  {
    allowedExtra,
    hashes: known,
    ...options
  }: FileJobOptions & {
    readonly allowedExtra?: readonly string[];
    /** By path: what the caller hashed while it wrote the files. */
    readonly hashes?: ReadonlyMap<string, string>;
  } = {},
): Promise<true> {
  await verifyFileInventory(root, inventory, allowedExtra && { allowedExtra });
  const declared = (inventory as readonly unknown[]).map((entry): HashedInventoryEntry => {
    const { path: given, sizeBytes, sha256: hash } = readRecord(entry);
    const path = normalizeInventoryPath(given);
    const sha256 = normalizeSha256(hash);
    if (!sha256) throw new Error(`Backup inventory SHA-256 is invalid: ${path}`);
    return { path, sizeBytes: Number(sizeBytes), sha256 };
  });
  const hashes = known ?? (await hashFiles(root, declared, options));
  const changed = declared.find(({ path, sha256 }) => hashes.get(path) !== sha256);
  if (changed) throw new Error(`Backup file SHA-256 mismatch: ${changed.path}`);
  return true;
}

/** Hashes the files side by side, many small ones in one job. Returns the hashes by path. */
async function hashFiles(
  root: string,
  files: readonly BackupInventoryEntry[],
  options: FileJobOptions,
): Promise<ReadonlyMap<string, string>> {
  const hashes = new Map<string, string>();
  await forEachBounded(
    splitIntoBatches(files, ({ sizeBytes }) => sizeBytes),
    async ({ files: batch }) => {
      const filePaths = batch.map(({ path }) => resolve(root, path));
      const result = await runFileJob('hashFiles', { filePaths }, options);
      for (const [index, { path }] of batch.entries()) hashes.set(path, result.hashes[index] as string);
    },
    { weight: hashWeight },
  );
  return hashes;
}

/** Returns their size. `label` begins the message: "Restored evidence". */
export function assertFilesMatch(source: string, destination: string, label = 'file'): number {
  const [one, other] = [statSync(source), statSync(destination)];
  if (!one.isFile() || !other.isFile() || one.size !== other.size) {
    throw new Error(`${label} copy verification failed.`);
  }
  return other.size;
}

/** Copies in a worker, and returns the size of the copy. */
export async function copyFileStrict(source: string, destination: string, label = 'file'): Promise<number> {
  if (!source || !existsSync(source)) throw new Error(`${label} source is missing.`);
  if (!(await copyFileIfExistsAsync(source, destination, UNREPORTED)) || !existsSync(destination)) {
    throw new Error(`${label} could not be copied.`);
  }
  return assertFilesMatch(source, destination, label);
}

/** Copies in a worker, and returns the copy's inventory. Proves names and sizes; a hashed inventory proves contents. */
export async function copyDirectoryStrict(
  source: string,
  destination: string,
  label = 'directory',
  copy: (source: string, destination: string, options: FileJobOptions) => Promise<boolean> = copyDirAsync,
): Promise<readonly BackupInventoryEntry[]> {
  if (!source || !existsSync(source)) throw new Error(`${label} source is missing.`);
  const expected = await listFileInventory(source);
  if (!(await copy(source, destination, UNREPORTED)) || !existsSync(destination)) {
    throw new Error(`${label} could not be copied.`);
  }
  const copied = await listFileInventory(destination);
  const isSame =
    copied.length === expected.length &&
    copied.every(
      ({ path, sizeBytes }, index) =>
        path === expected[index]?.path && sizeBytes === expected[index].sizeBytes,
    );
  if (!isSame) throw new Error(`${label} copy verification failed.`);
  return copied;
}
