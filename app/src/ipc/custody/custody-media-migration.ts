/**
 * Brings every recorded version of every item's photo and attachment into the item's folder under the evidence root.
 *
 * 1. Plan: each version is found and compared with its recorded hash. Nothing is written.
 * 2. Copy: each copy is verified, then gets its recorded name. After a failure or a crash, the next run finds and
 *    checks the finished copies, and removes leftover staging folders. Sources are never deleted, and no file is
 *    overwritten.
 * 3. Commit: the item's pointers and the audit row that carries their baselines, in one transaction.
 */
import { existsSync, linkSync, lstatSync, mkdtempSync, readdirSync } from 'node:fs';
import { dirname, join, win32 } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  LEGACY_RELOCATION_MESSAGE,
  MEDIA_COLUMNS,
  MEDIA_ROLES,
  type MediaRole,
} from '../../db/custody/baseline-records.ts';
import {
  type CustodyMediaHistory,
  type CustodyMediaReference,
  type MediaVersions,
  mediaKey,
  recordedCustodyMediaHash,
} from '../../db/custody/custody-media-history.ts';
import type { CustodyMediaRow } from '../../db/custody/media-pointers.ts';
import type { QelDb } from '../../db/qel-db.ts';
import type { RelocationFailure } from '../../shared/custody/custody-media.ts';
import { codeOf, messageOf } from '../../shared/errors.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import {
  assertFileJobAuthority,
  copyFileAndHashWithWorker,
  ensureDir,
  flushFolder,
  hashFileWithWorker,
  protectOriginal,
  removeTreeSync,
} from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import {
  getPhysicalEvidenceDir,
  localPathOf,
  validateCanonicalManagedPath,
} from '../../utils/storage/managed-storage.ts';

export interface MigrationOptions {
  readonly db: QelDb;
  readonly evidenceRoot: string;
  readonly hashFile?: (path: string) => Promise<string>;
  readonly copyFileAndHash?: (source: string, destination: string) => Promise<unknown>;
  /** False in a restore, which may use only the files under the root and hashes all of them. */
  readonly allowRecordedSourceFallback?: boolean;
  readonly platform?: NodeJS.Platform;
}

export interface CustodyMediaMigrationResult {
  readonly migrated: number;
  readonly failures: readonly RelocationFailure[];
}

/** One item's migration. */
interface Item extends Required<MigrationOptions> {
  readonly row: CustodyMediaRow;
  readonly folder: string;
  readonly versions: MediaVersions;
  /** An attachment that only its row records. It may be older than the items' own folders. */
  readonly rowOnly: CustodyMediaReference | null;
}

/** The file that the row names for one role. */
interface CurrentFile {
  readonly path: string;
  readonly target: string;
  /** Whether versions may also be taken from their recorded paths. */
  readonly allowsRecordedPaths: boolean;
}

interface Copy {
  readonly source: string;
  readonly destination: string;
  readonly hash: string;
}

const MAX_LISTED_NAMES = 20;
const STAGING_PREFIX = '.relocate-';
/** Our own refusals. Other messages can hold private paths, so they never reach the page. */
const OWN_REASON = /^(Custody|Current custody|Attachment hash|A recorded|Recorded custody|The destination) /;
const GENERAL_REASON = 'Custody media relocation failed. Original references were retained; contact support.';

/** A failed item keeps its pointers, and the run goes on with the next. */
export async function migrateCustodyMedia({
  db,
  evidenceRoot,
  hashFile = hashFileWithWorker,
  copyFileAndHash = copyFileAndHashWithWorker,
  allowRecordedSourceFallback = true,
  platform = process.platform,
}: MigrationOptions): Promise<CustodyMediaMigrationResult> {
  const options = { db, evidenceRoot, hashFile, copyFileAndHash, allowRecordedSourceFallback, platform };
  const histories = new Map<number, CustodyMediaHistory>();
  const failed: { readonly row: CustodyMediaRow; readonly error: unknown }[] = [];
  let migrated = 0;
  for (const row of db.listCustodyMediaRows()) {
    await nextTurn(); // Every sign-in looks for the files of all items; the host must answer meanwhile.
    assertFileJobAuthority(); // A sign-out closes the database, and then every remaining item would fail.
    try {
      const history = histories.get(row.case_id) ?? db.loadCustodyMediaHistory(row.case_id);
      histories.set(row.case_id, history);
      if (await migrateItem(beginItem(options, row, history))) migrated++;
    } catch (error) {
      failed.push({ row, error });
    }
  }
  const rowsByNow = new Map(failed.length ? db.listCustodyMediaRows().map((row) => [row.id, row]) : []);
  const failures = failed
    .filter(({ row }) => !isMovedByNow(row, rowsByNow.get(row.id), evidenceRoot))
    .map(({ row, error }) => describeFailure(row.id, error));
  return { migrated, failures };
}

/** Two users who sign in at once move the same items, and the slower one finds them changed. */
function isMovedByNow(row: CustodyMediaRow, now: CustodyMediaRow | undefined, evidenceRoot: string): boolean {
  if (!now) return true; // Removed meanwhile.
  const columns = Object.values(MEDIA_COLUMNS);
  const folder = getPhysicalEvidenceDir(evidenceRoot, row.id);
  return (
    columns.some((column) => now[column] !== row[column]) &&
    columns.every((column) => !now[column] || dirname(now[column]) === folder)
  );
}

function describeFailure(evidenceId: number, error: unknown): RelocationFailure {
  const reason = OWN_REASON.test(messageOf(error)) ? messageOf(error) : GENERAL_REASON;
  const failure = { evidenceId, reason };
  logFor('custody').warn('Custody media relocation requires attention.', {
    ...failure,
    code: codeOf(error),
  });
  return failure;
}

function beginItem(
  options: Required<MigrationOptions>,
  row: CustodyMediaRow,
  history: CustodyMediaHistory,
): Item {
  const versions = new Map(history.get(row.id));
  const filePath = row.attachment_path;
  const sha256 = normalizeSha256(row.attachment_hash);
  const isRecorded = [...versions.values()].some(({ type }) => type === 'attachment');
  const rowOnly =
    filePath && sha256 && !isRecorded
      ? ({ type: 'attachment', filePath, sha256, origin: null } as const)
      : null;
  if (rowOnly) versions.set(mediaKey('attachment', filePath), rowOnly);
  return { ...options, row, versions, rowOnly, folder: getPhysicalEvidenceDir(options.evidenceRoot, row.id) };
}

/** Returns false when everything was already in place. */
async function migrateItem(item: Item): Promise<boolean> {
  const { db, row, versions } = item;
  const current = new Map<MediaRole, CurrentFile | undefined>();
  for (const role of MEDIA_ROLES) current.set(role, await identifyCurrentFile(item, role));
  const copies: Copy[] = [];
  for (const version of versions.values()) {
    const copy = await planCopy(item, version, current.get(version.type));
    if (copy) copies.push(copy);
  }
  const next = {
    image_path: current.get('photo')?.target ?? row.image_path,
    attachment_path: current.get('attachment')?.target ?? row.attachment_path,
  };
  const isInPlace = next.image_path === row.image_path && next.attachment_path === row.attachment_path;
  if (isInPlace && !copies.length) {
    removeStagingFolders(item);
    return false;
  }

  assertManaged(item, item.folder);
  ensureDir(item.folder);
  for (const copy of copies) await copyVersion(item, copy);
  removeStagingFolders(item);
  flushFolder(item.folder);

  const filenames = [...versions.values()].slice(0, MAX_LISTED_NAMES).map(nameOf);
  const isMoved = db.moveCustodyMedia(row, {
    next,
    describe: (edges) => ({
      message: LEGACY_RELOCATION_MESSAGE,
      meta: {
        evidenceId: row.id,
        mediaCount: versions.size,
        filenames,
        ...(edges.length > 0 && { custodyMediaRelocations: edges }),
      },
    }),
  });
  if (isMoved) return true;
  throw new Error('Custody media changed during relocation. Retry after the current edit completes.');
}

const nameOf = ({ filePath }: CustodyMediaReference): string => win32.basename(filePath);

async function identifyCurrentFile(item: Item, role: MediaRole): Promise<CurrentFile | undefined> {
  const { row, folder, versions, allowRecordedSourceFallback } = item;
  const pointer = row[MEDIA_COLUMNS[role]];
  if (!pointer) return undefined;
  const path = allowRecordedSourceFallback ? pointer : join(folder, win32.basename(pointer));
  if (!allowRecordedSourceFallback) {
    assertManaged(item, path);
    if (!existsSync(path)) throw new Error('A recorded custody current file is missing. Contact support.');
  }
  const named = versions.get(mediaKey(role, path));
  const version = named ?? (await identifyByHash(item, role, path));
  const hash = recordedCustodyMediaHash(versions, role, version.filePath);
  if (role === 'attachment' && hash !== row.attachment_hash?.toLowerCase()) {
    throw new Error('Attachment hash conflicts with its recorded baseline.');
  }
  const allowsRecordedPaths = allowRecordedSourceFallback && (!named || named.filePath === pointer);
  return { path, target: join(folder, nameOf(version)), allowsRecordedPaths };
}

async function identifyByHash({ versions, hashFile }: Item, role: MediaRole, path: string) {
  if (!existsSync(localPathOf(path)))
    throw new Error('Current custody media identity is unresolved. Contact support.');
  const hash = await hashFile(path);
  const [match, another] = [...versions.values()].filter(
    ({ type, sha256 }) => type === role && sha256 === hash,
  );
  if (match && !another) return match;
  throw new Error('Current custody media identity is ambiguous. Contact support.');
}

/** Returns null for a version that is already at its destination. */
async function planCopy(
  item: Item,
  version: CustodyMediaReference,
  current?: CurrentFile,
): Promise<Copy | null> {
  const destination = destinationOf(item, version);
  const hash = recordedCustodyMediaHash(item.versions, version.type, version.filePath);
  const source =
    current && candidateSources(version, destination, current).find((path) => existsSync(localPathOf(path)));
  if (existsSync(destination)) {
    // A file that stays where it is isn't hashed at every sign-in: custody checks and exports do that.
    const staysInPlace = source === destination && current?.path === current?.target;
    if (!staysInPlace || !item.allowRecordedSourceFallback) await assertMatches(item, destination, hash);
    return null;
  }
  if (!source) throw new Error('A recorded custody original is missing. Contact support.');
  await assertMatches(item, source, hash);
  return { source, destination, hash };
}

const candidateSources = (version: CustodyMediaReference, destination: string, current: CurrentFile) => [
  ...(destination === current.target ? [current.path] : []),
  join(dirname(current.path), nameOf(version)),
  ...(current.allowsRecordedPaths ? [version.filePath] : []),
];

function destinationOf(item: Item, version: CustodyMediaReference): string {
  // Windows rules accept both separators, so this also reads paths that were recorded on another system.
  const recordedFolder = win32.dirname(win32.normalize(version.filePath)).toLowerCase();
  const isOwned = recordedFolder.endsWith(getPhysicalEvidenceDir('\\', item.row.id, win32));
  if (!isOwned && version !== item.rowOnly) {
    throw new Error('Recorded custody media is outside its managed ownership directory.');
  }
  const name = nameOf(version);
  if (/^\.{0,2}$|[<>:"|?*]|[^ -\uffff]/.test(name)) throw new Error('Recorded custody filename is invalid.');
  const destination = join(item.folder, name);
  assertManaged(item, destination);
  return destination;
}

async function copyVersion(item: Item, { source, destination, hash }: Copy): Promise<void> {
  assertManaged(item, destination);
  const staging = mkdtempSync(join(item.folder, STAGING_PREFIX));
  try {
    const staged = join(staging, 'media');
    await item.copyFileAndHash(source, staged);
    await assertMatches(item, staged, hash);
    assertManaged(item, destination);
    linkUnlessTaken(staged, destination);
  } finally {
    removeTreeSync(staging); // At once: a file with a second hard link is refused by every check.
  }
  protectOriginal(destination, item.platform);
  await assertMatches(item, destination, hash);
}

/**
 * A crash can leave a staging folder, with a second hard link to the finished copy. Call this only when every version
 * is in place: until then the folder may belong to another user's running sign-in.
 */
function removeStagingFolders({ folder }: Item): void {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (entry.isDirectory() && entry.name.startsWith(STAGING_PREFIX))
      removeTreeSync(join(folder, entry.name));
  }
}

/** Unlike a rename, a link never overwrites. Another user's sign-in may have just made the same copy. */
function linkUnlessTaken(staged: string, destination: string): void {
  try {
    linkSync(staged, destination);
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error;
  }
}

function assertManaged({ evidenceRoot }: Item, path: string): void {
  if (!validateCanonicalManagedPath(evidenceRoot, path).ok) {
    throw new Error('The destination ownership directory is unsafe.');
  }
}

async function assertMatches({ hashFile }: Item, path: string, hash: string): Promise<void> {
  if (lstatSync(path).isFile() && (await hashFile(path)) === hash) return;
  throw new Error('Custody media does not match its recorded SHA-256.');
}
