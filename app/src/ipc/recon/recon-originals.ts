/** What logs and videos have in common when they come in: where they are kept, who may add them, and how failures read. */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import nodePath, { basename, join, type PlatformPath, resolve } from 'node:path';
import type { QelDb } from '../../db/qel-db.ts';
import { type ReconAssetType, unsupportedReconType } from '../../media/recon-file-types.ts';
import { codeOf, QelError } from '../../shared/errors.ts';
import type { ReconClip, ReconSource } from '../../shared/recon/recon-records.ts';
import { withoutTrailingDots } from '../../shared/safe-name.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import { readRecord } from '../../shared/values/read.ts';
import {
  assertArtifactPathIdentity,
  BLOCKED_FILE,
  BLOCKED_FILE_TEXT,
  captureArtifactPathIdentity,
} from '../../utils/files/index.ts';
import { isManagedReconFile } from '../../utils/storage/managed-evidence-ownership.ts';
import {
  buildManagedReconCaseDirectory,
  ensureManagedDirectory,
  isForeignShare,
  sanitizeSegment,
} from '../../utils/storage/managed-storage.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { describeFailure, reconLogger } from './recon-log.ts';

const MAX_NAME_LENGTH = 120;

/** The words of each refusal differ between logs and videos. */
const PATH_REFUSALS = {
  source: {
    missing: 'Reconstruction source file is missing.',
    remote: 'Reconstruction source must be a local file path.',
    network: 'Network paths are not supported for reconstruction sources.',
    relative: 'Reconstruction source must be an absolute file path.',
    notFound: 'Reconstruction source file was not found.',
  },
  clip: {
    missing: 'Reconstruction clip source is missing.',
    remote: 'Reconstruction clip source must be a local file path.',
    network: 'Network paths are not supported for reconstruction playback.',
    relative: 'Reconstruction clip source must be an absolute file path.',
    notFound: 'Reconstruction clip source file was not found.',
  },
} as const;

/** Refuses what is no file of this computer, and a file type that can't be used. Returns the trimmed path. */
export function assertLocalReconPath<Path extends string>(
  type: ReconAssetType,
  given: Path,
  rules: PlatformPath = nodePath,
): Path {
  const path = given.trim() as Path;
  const refusals = PATH_REFUSALS[type];
  if (!path) throw new Error(refusals.missing);
  if (/^([a-z][a-z0-9+.-]*:)?\/\/|^file:/i.test(path)) throw new Error(refusals.remote);
  if (/^[a-z][a-z0-9+.-]*:/i.test(path) && !/^[a-z]:[\\/]/i.test(path)) throw new Error(refusals.remote);
  if (isForeignShare(path)) throw new Error(refusals.network);
  if (!rules.isAbsolute(path)) throw new Error(refusals.relative);
  if (rules === nodePath && !existsSync(path)) throw new QelError('ENOENT', refusals.notFound);
  const unsupported = unsupportedReconType(type, path);
  if (unsupported) throw new Error(unsupported);
  return path;
}

/** Throws for a file that neither a recorded hash nor its place proves to be the original. */
export function assertProvable(
  {
    filePath,
    fileHash,
    originalName,
  }: Pick<ReconSource | ReconClip, 'filePath' | 'fileHash' | 'originalName'>,
  place: Parameters<typeof isManagedReconFile>[1],
): void {
  if (normalizeSha256(fileHash) || isManagedReconFile(resolve(filePath), place)) return;
  throw new Error(
    `${originalName || basename(filePath)} has no recorded SHA-256 and lies outside the workspace, so it can't be proven to be the original. Remove it from the reconstruction, or import it again.`,
  );
}

/** The name under which an original is kept. Its extension is never cut, since players and parsers go by it. */
export function managedReconFileName(selectedPath: string, fallback: string): string {
  const { name, ext } = nodePath.parse(selectedPath);
  const stem = sanitizeSegment(name, fallback).slice(0, MAX_NAME_LENGTH - ext.length);
  return (withoutTrailingDots(stem) || fallback) + ext;
}

/** Binds an intake to the session, the user and the database that it began with. */
export interface ReconAuthority {
  readonly db: QelDb;
  readonly dataDir: string;
  readonly caseId: number;
  /** Returns a free path for an original. Each import has a folder of its own. */
  pathFor(selectedPath: string, fallback: 'source' | 'video'): string;
  /** Repeats every check after long work. */
  revalidate(): Promise<unknown>;
  /** Runs right before an irreversible step. Returns the actor for the records and their audit row. */
  assertCurrent(): { readonly actor: string };
}

export function reconAuthority(
  { caseDb, dataDir }: Pick<IpcHandlerContext, 'caseDb' | 'dataDir'>,
  call: Call,
  sessionId: number,
): ReconAuthority {
  const db = caseDb.ensureDb();
  const caseId = db.getReconSession(sessionId)?.caseId;
  if (!caseId) throw new Error('Reconstruction session not found.');
  db.assertCaseMutable(caseId); // Or large files would be copied for nothing.
  let assertFolder = () => {};

  function assertCurrent() {
    const fresh = call.assertCurrent();
    if (caseDb.ensureDb() !== db) throw changed('workspace changed during reconstruction preparation');
    if (db.getReconSession(sessionId)?.caseId !== caseId) {
      throw changed('reconstruction session changed during preparation');
    }
    assertFolder();
    return fresh;
  }

  return {
    db,
    dataDir,
    caseId,
    pathFor(selectedPath, fallback) {
      const folder = ensureManagedDirectory(buildManagedReconCaseDirectory(dataDir, caseId));
      const identity = captureArtifactPathIdentity(folder);
      assertFolder = () => void assertArtifactPathIdentity(identity);
      return join(folder, randomUUID(), managedReconFileName(selectedPath, fallback));
    },
    assertCurrent,
    revalidate: () => call.revalidate().then(assertCurrent),
  };
}

/** The code of the refusal when a colleague has removed the session meanwhile. */
export const SESSION_CHANGED = 'FILE_JOB_RESOURCE_CHANGED';

const changed = (what: string) => new QelError(SESSION_CHANGED, `The ${what}. Reload it and try again.`);

const PLAIN_FAILURES: Readonly<Record<string, string>> = {
  FILE_JOB_IDENTITY_CHANGED: 'The selected file changed while it was read. Try again.',
  FILE_READ_LEASE_LOST: 'The selected file changed while it was read. Try again.',
  QEL_CASE_PURGE_ARTIFACT_FAILED:
    'The location of the selected file could not be verified. Links, junctions and moved folders are not supported.',
  ENOENT: 'The selected file could not be found.',
  EBUSY: 'The file is open in another program. Close it and try again.',
  EACCES: 'Access to the selected file was denied.',
  EPERM: 'Access to the selected file was denied.',
  [BLOCKED_FILE]: `${BLOCKED_FILE_TEXT}.`,
  ENOSPC: 'There is not enough free space on the QEL data drive to keep a copy of this file.',
};

/** The failure of a file as a sentence for the user, or null. The log keeps what the user no longer sees. */
export function plainReconFileFailure(error: unknown, details: object): string | null {
  const { reason } = readRecord(readRecord(error).details);
  const code = reason === 'artifact_identity_changed' ? 'FILE_JOB_IDENTITY_CHANGED' : codeOf(error);
  const sentence = PLAIN_FAILURES[code] ?? null;
  if (sentence) {
    reconLogger.warn('Reconstruction file could not be read', { ...details, ...describeFailure(error) });
  }
  return sentence;
}
