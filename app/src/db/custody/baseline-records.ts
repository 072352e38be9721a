/** What the audit log records about an item's photo and attachment. Readers select rows by the exact messages below. */
import { basename, dirname, isAbsolute, resolve } from 'node:path';
import { readVerifiedIntake } from '../../shared/evidence/verified-intake.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import { readRecord } from '../../shared/values/read.ts';
import { targetPathKey } from '../../utils/files/index.ts';

export const MEDIA_ROLES = ['photo', 'attachment'] as const;
export type MediaRole = (typeof MEDIA_ROLES)[number];

export const isMediaRole = (value: unknown): value is MediaRole =>
  value === 'photo' || value === 'attachment';

export const MEDIA_COLUMNS = { photo: 'image_path', attachment: 'attachment_path' } as const;
export type MediaPointers = Readonly<Record<(typeof MEDIA_COLUMNS)[MediaRole], string | null>>;

/** Prefixes; the item's label follows. */
export const ATTACHED_MESSAGES = Object.freeze({
  photo: 'Physical evidence photo attached:',
  attachment: 'Physical evidence file attached:',
});
export const FIRST_OBSERVED_MESSAGES = Object.freeze({
  photo: 'Physical evidence photo baseline first observed:',
  attachment: 'Physical evidence file baseline first observed:',
});
/** A prefix too; the entity's label follows. */
export const ENTITY_FIRST_OBSERVED_MESSAGE = 'Entity photo baseline first observed:';
/** The whole message of the audit row that a file's intake writes. */
export const PRIMARY_INTAKE_MESSAGE = 'Original file accepted by verified intake';
export const RELOCATION_MESSAGE = 'Custody media exact path association relocated';
export const LEGACY_RELOCATION_MESSAGE = 'Custody media relocated with original SHA-256 verification';

/** The first observed hash of an original that had none recorded. */
export interface FirstObservation {
  readonly filePath: string;
  readonly sha256: string;
  readonly sizeBytes: number;
  readonly observedAt: string;
  readonly reason: string;
  readonly userId: number | null;
  readonly actor: string;
}

export type BaselineOrigin = 'verified_intake' | 'first_observed' | 'recorded_origin_unknown';

export interface CustodyBaselineRecord {
  readonly auditId: number;
  /** A path key. */
  readonly path: string;
  /** As recorded; validated only when it is used. */
  readonly hash: string | null;
  /** Not set for the previous version that a replacement names. */
  readonly origin?: BaselineOrigin;
}

export interface CustodyBaselineHistory {
  /** What the primary file's intake recorded; null without a verified intake. */
  readonly primaryIntakeHash: string | null;
  readonly records: Readonly<Record<MediaRole, readonly CustodyBaselineRecord[]>>;
  /** The roles whose history can't be trusted. */
  readonly unavailable: ReadonlySet<MediaRole>;
  /** A hash that changes whenever the item's history does. */
  readonly identity: string;
}

/** Carries a recorded baseline to a moved file. It never creates a baseline. */
export interface CustodyMediaRelocationEdge {
  readonly version: 1;
  readonly caseId: number;
  readonly evidenceId: number;
  readonly role: MediaRole;
  /** The earliest audit row that recorded the moved version. */
  readonly attachmentAuditId: number;
  readonly fromPath: string;
  readonly toPath: string;
}

/** The form in which recorded paths are compared; '' for anything but an absolute path. */
export const pathKey = (path: unknown): string =>
  typeof path === 'string' && isAbsolute(path) ? targetPathKey(resolve(path)) : '';

/** Whether the path lies in `_physical/ev-<id>` of any root. Only the text is read: an old root may be gone. */
export function ownedMediaPath(path: unknown, evidenceId: number): boolean {
  const folder = dirname(pathKey(path)).toLowerCase();
  return basename(folder) === `ev-${evidenceId}` && basename(dirname(folder)) === '_physical';
}

export const isOwnedMove = (from: unknown, to: unknown, evidenceId: number): boolean =>
  ownedMediaPath(from, evidenceId) && ownedMediaPath(to, evidenceId) && pathKey(from) !== pathKey(to);

export const recordsAt = (records: readonly CustodyBaselineRecord[], path: unknown) => {
  const key = pathKey(path);
  return records.filter((record) => record.path === key);
};

/** The first observations, if they are the baseline: they count only where no other record has a hash. */
export function standingObservations(records: readonly CustodyBaselineRecord[]): CustodyBaselineRecord[] {
  const observed = records.filter(({ origin, hash }) => origin === 'first_observed' && normalizeSha256(hash));
  return records.every((record) => observed.includes(record) || !record.hash) ? observed : [];
}

export function authoritative(records: readonly CustodyBaselineRecord[]): readonly CustodyBaselineRecord[] {
  const observed = standingObservations(records);
  return observed.length ? observed : records;
}

export function agreeOnOneHash(records: readonly CustodyBaselineRecord[]): boolean {
  const hashes = new Set(records.map(({ hash }) => normalizeSha256(hash)));
  return hashes.size === 1 && !hashes.has(null);
}

/** Whether the metadata of an intake or attach row proves that the file came in verified. */
export function hasVerifiedIntake(meta: unknown): boolean {
  const { verifiedIntake, sha256, sizeBytes } = readRecord(meta);
  if (typeof sizeBytes !== 'number') return false;
  const original = { sha256: normalizeSha256(sha256) ?? '', sizeBytes };
  return readVerifiedIntake(verifiedIntake, { ...original, sourceKind: 'selected_source_file' }) !== null;
}
