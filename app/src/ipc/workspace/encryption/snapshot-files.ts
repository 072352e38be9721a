/**
 * The files of a safety snapshot: `db_snapshot/db_security/<operation>-<time>-<id>/` holds a copy of the database, one of
 * the security config if there was one, and a manifest with their hashes. All of this blocks its thread for as long as
 * the database is large, so it runs in `safety-snapshot-worker.ts`.
 */
import { randomUUID } from 'node:crypto';
import {
  closeSync,
  copyFileSync,
  existsSync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  statSync,
  writeSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { openSqliteDatabase } from '../../../db/sqlite-driver.ts';
import { createConsistentSqliteSnapshot } from '../../../db/sqlite-snapshot.ts';
import type { EncryptionOperation } from '../../../shared/backup/encryption.ts';
import { messageOf, QelError } from '../../../shared/errors.ts';
import { readList, readRecord, readText } from '../../../shared/values/read.ts';
import { isoNow } from '../../../shared/values/time.ts';
import {
  flushFolder,
  flushNames,
  hashFilePath,
  readJson,
  removeTreeSync,
  writeJsonAtomically,
} from '../../../utils/files/index.ts';
import { validateCanonicalManagedPath } from '../../../utils/storage/managed-path-checks.ts';
import type { CaseDbSecuritySnapshotRef } from './change-journal.ts';
import { getCaseDbSecurityFilePath } from './security-config.ts';

const DATABASE_COPY = 'qel.sqlite';
const SNAPSHOT_MANIFEST_FILE = 'snapshot-manifest.json';
const SNAPSHOT_SCHEMA_VERSION = 1;
const ZEROS = Buffer.alloc(1024 * 1024);

interface SafetySnapshotFileRecord {
  readonly name: string;
  readonly sizeBytes: number;
  readonly sha256: string;
}

const rootOf = (dataDir: string): string => join(dataDir, 'db_snapshot', 'db_security');

/** The path of a new snapshot. The change's journal names it before the folder exists. */
export const newSafetyDir = (dataDir: string, operation: EncryptionOperation): string =>
  join(rootOf(dataDir), `${operation}-${isoNow().replace(/[:.]/g, '-')}-${randomUUID()}`);

/** Only the name in the journal counts: the workspace may have been moved since. */
function folderOf(dataDir: string, safetyDir: string): string {
  const name = basename(safetyDir);
  if (!/^(enable|disable)-[\w-]+$/.test(name)) {
    throw unusable('Database security snapshot path is not managed by QEL.');
  }
  return withoutLinks(dataDir, join(rootOf(dataDir), name));
}

function withoutLinks(dataDir: string, path: string): string {
  const validation = validateCanonicalManagedPath(dataDir, path);
  if (validation.ok) return validation.resolvedPath;
  throw unusable('Database security snapshot path contains a reparse point.', new Error(validation.reason));
}

/** The snapshot is not what the journal says, and never will be. */
const unusable = (message: string, cause?: unknown): QelError =>
  new QelError('QEL_DB_SECURITY_SNAPSHOT_INVALID', message, { cause });

export interface SnapshotRequest {
  readonly dataDir: string;
  readonly dbPath: string;
  /** The database's passphrase, or null for a plain one. */
  readonly key: string | null;
  readonly operation: EncryptionOperation;
  readonly safetyDir: string;
}

/** Copies the database, which may be in use. A failure leaves the folder to whoever settles the change. */
export function createSnapshot(request: SnapshotRequest): CaseDbSecuritySnapshotRef {
  const { dataDir, dbPath, key, operation } = request;
  const safetyDir = folderOf(dataDir, request.safetyDir);
  mkdirSync(dirname(safetyDir), { recursive: true });
  mkdirSync(safetyDir);
  const db = openSqliteDatabase(dbPath, { fileMustExist: true, key });
  try {
    createConsistentSqliteSnapshot(db, join(safetyDir, DATABASE_COPY));
  } finally {
    db.close();
  }
  const config = getCaseDbSecurityFilePath(dataDir);
  const names = [DATABASE_COPY];
  if (existsSync(config)) {
    copyFileSync(config, join(safetyDir, basename(config)));
    names.push(basename(config));
  } else if (operation === 'disable') {
    throw new Error('Encrypted database security metadata is missing from the safety snapshot.');
  }
  for (const name of names) flushFile(join(safetyDir, name));

  const manifest = join(safetyDir, SNAPSHOT_MANIFEST_FILE);
  const expectedPreState = { encryptionEnabled: operation === 'disable' };
  const containsPlaintext = operation === 'enable';
  writeJsonAtomically(manifest, {
    schemaVersion: SNAPSHOT_SCHEMA_VERSION,
    createdAt: isoNow(),
    operation,
    expectedPreState,
    containsPlaintext,
    files: names.map((name) => describeFile(join(safetyDir, name))),
  });
  // A power cut may not take the folder away while the database is being rewritten.
  flushNames([safetyDir, rootOf(dataDir), dirname(rootOf(dataDir))]);
  return { safetyDir, manifestSha256: hashFilePath(manifest), expectedPreState, containsPlaintext };
}

/** Copies a file of any size. The copy survives a power cut once its folder is flushed, too. */
export function copyFlushed(from: string, to: string): void {
  copyFileSync(from, to);
  flushFile(to);
}

function flushFile(path: string): void {
  const file = openSync(path, 'r+');
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

function describeFile(path: string): SafetySnapshotFileRecord {
  const state = statSync(path);
  const name = basename(path);
  if (!state.isFile() || !state.size) throw unusable(`Database security snapshot file is empty: ${name}`);
  return { name, sizeBytes: state.size, sha256: hashFilePath(path) };
}

/** The paths of a snapshot's verified files. */
export interface VerifiedSnapshot {
  readonly safetyDir: string;
  readonly database: string;
  /** Missing when the database was plain. */
  readonly config: string | undefined;
}

/** Proves that the snapshot is the one that the journal names, byte for byte. */
export function validateSnapshot(dataDir: string, snapshot: CaseDbSecuritySnapshotRef): VerifiedSnapshot {
  const safetyDir = folderOf(dataDir, snapshot.safetyDir ?? '');
  if (!existsSync(safetyDir)) throw unusable('Database security snapshot is missing.');
  const manifest = withoutLinks(dataDir, join(safetyDir, SNAPSHOT_MANIFEST_FILE));
  if (!existsSync(manifest)) throw unusable('Database security snapshot manifest is missing.');
  if (hashFilePath(manifest) !== snapshot.manifestSha256) {
    throw unusable('Database security snapshot manifest integrity check failed.');
  }
  const { schemaVersion, files } = readRecord(readJson(manifest));
  if (Number(schemaVersion) !== SNAPSHOT_SCHEMA_VERSION) {
    throw unusable('Database security snapshot manifest version is unsupported.');
  }
  const records = readList(files).map(readRecord);
  if (!records.length) throw unusable('Database security snapshot manifest contains no files.');
  const verified = new Map<string, string>();
  for (const record of records) {
    const name = readText(record.name);
    if (!name || name !== basename(name) || verified.has(name)) {
      throw unusable('Database security snapshot manifest contains an unsafe file name.');
    }
    const path = withoutLinks(dataDir, join(safetyDir, name));
    const { sizeBytes, sha256 } = existsSync(path) ? describeFile(path) : { sizeBytes: 0, sha256: '' };
    if (sizeBytes !== record.sizeBytes || sha256 !== record.sha256) {
      throw unusable(`Database security snapshot integrity check failed for ${name}.`);
    }
    verified.set(name, path);
  }
  const database = verified.get(DATABASE_COPY);
  if (!database) throw unusable('Database security snapshot does not contain qel.sqlite.');
  return { safetyDir, database, config: verified.get(basename(getCaseDbSecurityFilePath(dataDir))) };
}

/**
 * Overwrites the snapshot's files with zeros and deletes its folder. Throws if it remains. Returns the files that could
 * not be overwritten before they were deleted.
 */
export function removeSnapshot(dataDir: string, safetyDir: string): readonly string[] {
  const folder = folderOf(dataDir, safetyDir);
  if (!existsSync(folder)) return [];
  const paths = readdirSync(folder).map((name) => join(folder, name));
  for (const path of paths) assertOverwritable(path);
  const failures: string[] = [];
  for (const path of paths) {
    try {
      overwriteFile(path);
    } catch (error) {
      failures.push(`${basename(path)}: ${messageOf(error)}`);
    }
  }
  removeTreeSync(folder);
  flushFolder(dirname(folder)); // The journal that names the folder is deleted next.
  return failures;
}

/** Overwriting a link or a file with a second name would destroy something outside the snapshot. */
function assertOverwritable(path: string): void {
  const state = lstatSync(path);
  const fault = state.isSymbolicLink()
    ? 'is a reparse point'
    : !state.isFile()
      ? 'is not a regular file'
      : state.nlink !== 1
        ? 'has another hard link'
        : null;
  if (fault) {
    throw new Error(`Database security snapshot entry ${basename(path)} ${fault}, so the snapshot was kept.`);
  }
}

function overwriteFile(path: string): void {
  assertOverwritable(path);
  const { size } = lstatSync(path);
  const file = openSync(path, 'r+');
  try {
    for (let written = 0; written < size; ) {
      written += writeSync(file, ZEROS, 0, Math.min(ZEROS.length, size - written), written);
    }
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
