/** The baselines of the reference photos of people, assets, devices and vehicles, as the audit log records them. */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { isEntityPhotoType } from '../../shared/cases/entity-photo.ts';
import type { RecordedBaseline } from '../../shared/custody/integrity-result.ts';
import { readVerifiedIntake } from '../../shared/evidence/verified-intake.ts';
import { entityPhotoArtifactId } from '../../shared/outputs/original-check.ts';
import { isSha256, normalizeSha256 } from '../../shared/values/hash.ts';
import { readRecord } from '../../shared/values/read.ts';
import { isRecordedTime } from '../../shared/values/time.ts';
import { sha256 } from '../cases/embedded-records.ts';
import { MAX_HISTORY_BYTES, MAX_HISTORY_ROWS } from '../custody/baseline-history.ts';
import { type BaselineOrigin, ENTITY_FIRST_OBSERVED_MESSAGE, pathKey } from '../custody/baseline-records.ts';
import {
  ENTITY_PHOTO_RELOCATION_MESSAGE,
  readEntityPhotoRelocations,
  relocatedRecords,
  validEntityKey,
} from '../custody/entity-photo-relocations.ts';
import { readJsonValue } from '../json-columns.ts';
import { MAX_AUDIT_METADATA_BYTES } from '../workstream/audit-log.ts';
import type { EntityOriginalRow } from './entity-originals.ts';

export interface EntityPhotoHistory {
  readonly baseline: RecordedBaseline;
  /** A hash that changes whenever the entity's history does. */
  readonly identity: string;
}

type Meta = Readonly<Record<string, unknown>>;

/** The photo before or after one change. */
export type RevisionDescriptor = { readonly field: 'current' | 'previous' } & (
  | { readonly malformed: true }
  | { readonly original: Meta; readonly path: string; readonly hash: string | null }
);

/**
 * One row of `logs`, as selected by `HISTORY_ROWS`.
 */
interface AuditRow {
  readonly id: number;
  readonly message: string;
  /** Null if it is missing or too long. */
  readonly metaText: string | null;
}

/**
 * What has been gathered about one entity while the audit rows are applied in order. `records`
 * leads to the baseline, `relevant` only to the identity hash.
 */
interface Reading {
  readonly entity: EntityOriginalRow;
  readonly records: {
    readonly path: string;
    readonly hash: string | null;
    readonly origin: BaselineOrigin;
  }[];
  readonly relevant: [id: number, metaText: string | null][];
  /**
   * Once true, it is never reset; later rows still add records.
   */
  isUnavailable: boolean;
}

/** By artifact id. */
type Readings = ReadonlyMap<string, Reading>;

interface OwningCase {
  readonly caseId: number;
  readonly caseNo: string;
}

/**
 * `LIKE` ignores the case of ASCII letters in SQLite, and the pattern accepts any text after
 * "photo ".
 */
const PHOTO_MESSAGES = ['Person', 'Asset', 'Device', 'Vehicle', 'Alarm'].map(
  (noun) => `message LIKE '${noun} photo %'`,
);

/** Which rows of `logs` record a case's entity photos. */
export const PHOTO_AUDIT_ROWS = `
  case_id = :caseId AND level = 'Audit' AND (
    (category = 'Storage' AND message = '${ENTITY_PHOTO_RELOCATION_MESSAGE}')
    OR (category = 'Case' AND (${PHOTO_MESSAGES.join(' OR ')} OR CASE
      WHEN json_valid(meta_json) THEN json_type(meta_json, '$.entityPhotoRevision') IS NOT NULL
      ELSE instr(meta_json, 'entityPhotoRevision') END)))`;

/**
 * Asks for one row more than the limit, which shows whether there are too many. The length is
 * taken of a BLOB because that of a text counts characters, not bytes. A row with too long
 * metadata stays in the result with a null `metaText`, so that it isn't overlooked.
 */
const HISTORY_ROWS = `
  SELECT id, message,
    CASE WHEN length(CAST(meta_json AS BLOB)) <= ${MAX_AUDIT_METADATA_BYTES} THEN meta_json END AS metaText
  FROM logs WHERE ${PHOTO_AUDIT_ROWS}
  ORDER BY id LIMIT ${MAX_HISTORY_ROWS + 1}`;

/** Returns the entities with their histories. A history that can't be read makes the baseline unavailable. */
export function withPhotoHistories(
  db: Database,
  owner: OwningCase,
  entities: readonly EntityOriginalRow[],
): (EntityOriginalRow & EntityPhotoHistory)[] {
  if (!entities.length) return [];
  const rows = db.prepare<[object], AuditRow>(HISTORY_ROWS).all({ caseId: owner.caseId });
  // Too many rows make each baseline unavailable from the start. The rows within the limit are
  // still applied, so that the identity reflects them.
  const isTooLong = rows.length > MAX_HISTORY_ROWS;
  // A `Map` keeps its order of insertion, so the result follows the order of `entities`.
  const readings: Readings = new Map(
    entities.map((entity) => [
      entityPhotoArtifactId(entity.entityType, entity.entityKey),
      { entity, records: [], relevant: [], isUnavailable: isTooLong },
    ]),
  );
  let bytes = 0;
  for (const row of rows.slice(0, MAX_HISTORY_ROWS)) {
    bytes += Buffer.byteLength(row.metaText ?? '');
    // A row that goes beyond the byte limit isn't applied, and `applyRow` returns false for one
    // whose entity is unclear. Such a row could concern any entity, so all of them become
    // unavailable and record it as relevant.
    if (bytes <= MAX_HISTORY_BYTES && applyRow(row, readings, owner)) continue;
    for (const reading of readings.values()) {
      reading.isUnavailable = true;
      reading.relevant.push([row.id, row.metaText]);
    }
    // Only the byte limit ends the loop. After an unclear row the later ones are still read, as
    // they belong in the identity.
    if (bytes > MAX_HISTORY_BYTES) break;
  }
  return [...readings.values()].map((reading) => ({
    ...reading.entity,
    baseline: baselineOf(reading),
    identity: sha256(JSON.stringify([reading.relevant, reading.isUnavailable])),
  }));
}

/** Returns false for a row that doesn't say which entity it concerns. */
function applyRow({ id, message, metaText }: AuditRow, readings: Readings, owner: OwningCase): boolean {
  // Handles two kinds of rows: a relocation, which can concern several entities, and a photo
  // change, which concerns one.
  const meta = readRecord(readJsonValue(metaText));
  if (message === ENTITY_PHOTO_RELOCATION_MESSAGE) {
    const edges = readEntityPhotoRelocations(meta, owner);
    for (const edge of edges ?? []) {
      const reading = readings.get(entityPhotoArtifactId(edge.entityType, edge.entityKey));
      // The row can also move photos of entities that weren't asked for.
      if (!reading) continue;
      reading.relevant.push([id, metaText]);
      // Works on the records gathered so far, so the rows have to be applied in the order of their
      // ids. Carried records are added to the earlier ones, which stay under their old path.
      const carried = relocatedRecords(reading.records, edge, reading.entity.hash);
      if (carried) reading.records.push(...carried);
      else reading.isUnavailable = true;
    }
    // Null means that the relocation couldn't be read. The loop above then did nothing, and false
    // makes the caller mark all entities.
    return edges !== null;
  }
  const { entityType, entityKey } = meta;
  if (!isEntityPhotoType(entityType) || !validEntityKey(entityType, entityKey)) return false;
  const reading = readings.get(entityPhotoArtifactId(entityType, String(entityKey)));
  // The row names its entity clearly, but that one wasn't asked for. True keeps the others
  // available.
  if (!reading) return true;
  // Comes before the revision is read, so that a malformed one changes the identity too.
  reading.relevant.push([id, metaText]);
  const descriptors = readEntityPhotoRevision(meta, owner.caseId);
  if (!descriptors) reading.isUnavailable = true;
  for (const descriptor of descriptors ?? []) {
    if ('malformed' in descriptor) {
      reading.isUnavailable = true;
      continue;
    }
    const { field, original, path, hash } = descriptor;
    // Only the photo after the change can prove its origin from this row. The previous one is
    // recorded with its path and hash alone.
    const origin = field === 'current' ? originOf(original, message, meta) : 'recorded_origin_unknown';
    reading.records.push({ path, hash, origin });
  }
  return true;
}

/** Reads the revision in the metadata of one photo's audit row. Returns null if it is missing or malformed. */
export function readEntityPhotoRevision(meta: Meta, caseId: number): RevisionDescriptor[] | null {
  const revision = readRecord(meta.entityPhotoRevision);
  const identity = readRecord(revision.identity);
  // Compared strictly with the row's own metadata: an `entityKey` of 7 in one place and "7" in the
  // other makes the revision malformed.
  const isOwn =
    identity.caseId === caseId &&
    identity.entityType === meta.entityType &&
    identity.entityKey === meta.entityKey;
  if (revision.version !== 1 || !isRecordedTime(revision.recordedAt) || !isOwn) return null;
  // Null means that there was no photo on that side: a first photo has `previous` null and gives
  // one descriptor. A field that is absent is undefined, not null, so it isn't dropped here. If
  // both are null, the list is empty, which is a valid revision and not the null of a malformed
  // one.
  return (['current', 'previous'] as const)
    .filter((field) => revision[field] !== null)
    .map((field) => {
      const original = readRecord(revision[field]);
      const [path, hash] = [pathKey(original.originalPath), original.originalHash];
      // A hash may be null, but it has to be present. A bad descriptor is returned as malformed
      // instead of dropped, so that the caller can mark the entity.
      return path && (hash === null || typeof hash === 'string')
        ? { field, original, path, hash }
        : { field, malformed: true };
    });
}

/** A row's claim about the origin counts only with the facts that prove it. */
function originOf(original: Meta, message: string, meta: Meta): BaselineOrigin {
  const hash = normalizeSha256(original.originalHash) ?? '';
  const { baselineOrigin, originalSize: sizeBytes, verifiedIntake } = original;
  // The claim alone isn't enough: the intake record has to fit the same hash and size and come
  // from received upload bytes.
  const isVerified =
    baselineOrigin === 'verified_intake' &&
    typeof sizeBytes === 'number' &&
    readVerifiedIntake(verifiedIntake, { sha256: hash, sizeBytes, sourceKind: 'received_upload_bytes' });
  if (isVerified) return 'verified_intake';
  // The claim has to stand both in the revision and in the row itself, and the observed hash and
  // path have to be those of the photo. If one of these conditions fails, the origin counts as
  // unknown.
  const isObserved =
    baselineOrigin === 'first_observed' &&
    meta.baselineOrigin === 'first_observed' &&
    message.startsWith(ENTITY_FIRST_OBSERVED_MESSAGE) &&
    isRecordedTime(meta.observedAt) &&
    isSha256(meta.sha256) &&
    meta.sha256 === hash &&
    pathKey(meta.filePath) === pathKey(original.originalPath);
  return isObserved ? 'first_observed' : 'recorded_origin_unknown';
}

function baselineOf({ entity, records, isUnavailable }: Reading): RecordedBaseline {
  const key = pathKey(entity.path);
  // Paths are compared by their `pathKey`, the form in which the records hold them.
  const atPath = records.filter(({ path }) => path === key);
  const matching = atPath.filter(({ hash }) => normalizeSha256(hash) === normalizeSha256(entity.hash));
  // The order of this list decides: a verified intake wins over a first observation, whichever was
  // recorded first. Only records with the entity's present path and hash count.
  const origin = ['verified_intake', 'first_observed'].find((known) =>
    matching.some((record) => record.origin === known),
  );
  // `recordedHashes` has each hash recorded at this path, not just the matching ones, so that a
  // differing one remains visible. An unavailable history still returns what was gathered, along
  // with the issue.
  return {
    hash: entity.hash || null,
    origin: origin ?? 'recorded_origin_unknown',
    recordedHashes: atPath.map(({ hash }) => hash),
    issue: isUnavailable ? 'unavailable' : null,
  };
}
