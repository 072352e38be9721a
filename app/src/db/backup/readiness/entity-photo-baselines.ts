/** Every hash that a case's audit log records for the photos of its people, assets, devices and vehicles. */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { isSha256 } from '../../../shared/values/hash.ts';
import { isRecord, readText } from '../../../shared/values/read.ts';
import { ENTITY_FIRST_OBSERVED_MESSAGE, pathKey } from '../../custody/baseline-records.ts';
import {
  ENTITY_PHOTO_RELOCATION_MESSAGE,
  readEntityPhotoRelocations,
  relocatedRecords,
} from '../../custody/entity-photo-relocations.ts';
import { readJsonValue } from '../../json-columns.ts';
import { PHOTO_AUDIT_ROWS, readEntityPhotoRevision } from '../../outputs/entity-photo-history.ts';

export interface PhotoBaselineRecord {
  /** A path key. Null if the row names no path: the hash may then belong to any photo of the entity. */
  readonly path: string | null;
  readonly hash: string;
  readonly isFirstObserved?: true;
}

/** By `photoOwnerKey`. */
export type PhotoBaselines = ReadonlyMap<string, readonly PhotoBaselineRecord[]>;

export const photoOwnerKey = (entityType: string, entityKey: unknown): string => `${entityType}:${entityKey}`;

interface PhotoCase {
  readonly caseId: number;
  readonly caseNo: string | null;
  /** The hash that an entity's record has now, by `photoOwnerKey`. */
  readonly currentHashes: ReadonlyMap<string, string | null>;
}

type RowReader = (row: { readonly message: string; readonly text: string | null }) => boolean;

/** The reader returns null if any row can't be understood: it could be about any photo. */
export function createPhotoBaselineReader(db: Database): (photoCase: PhotoCase) => PhotoBaselines | null {
  const photoRows = db.prepare<[object], Parameters<RowReader>[0]>(
    `SELECT message, meta_json AS text FROM logs WHERE ${PHOTO_AUDIT_ROWS} ORDER BY id`,
  );
  return (photoCase) => {
    const baselines = new Map<string, PhotoBaselineRecord[]>();
    const readRow = createRowReader(photoCase, baselines);
    return photoRows.all({ caseId: photoCase.caseId }).every(readRow) ? baselines : null;
  };
}

function createRowReader(photoCase: PhotoCase, baselines: Map<string, PhotoBaselineRecord[]>): RowReader {
  function add(owner: string, records: readonly PhotoBaselineRecord[]): void {
    const known = baselines.get(owner);
    if (known) known.push(...records);
    else baselines.set(owner, [...records]);
  }

  function readRelocation(meta: unknown): boolean {
    const edges = readEntityPhotoRelocations(meta, photoCase);
    for (const edge of edges ?? []) {
      const owner = photoOwnerKey(edge.entityType, edge.entityKey);
      const carried = relocatedRecords(baselines.get(owner) ?? [], edge, photoCase.currentHashes.get(owner));
      // The move itself names the hash of the moved file, whatever is recorded at its old path.
      add(owner, carried?.length ? carried : [{ path: pathKey(edge.toPath), hash: edge.sha256 }]);
    }
    return edges !== null;
  }

  return ({ message, text }) => {
    const meta = readJsonValue(text);
    if (!isRecord(meta)) return false;
    if (message === ENTITY_PHOTO_RELOCATION_MESSAGE) return readRelocation(meta);
    const { entityType, entityKey, sha256 } = meta;
    if (typeof entityType !== 'string' || !readText(entityKey)) return false;
    const owner = photoOwnerKey(entityType, entityKey);
    if (!('entityPhotoRevision' in meta)) {
      const hash = readText(sha256);
      if (hash) add(owner, [{ path: null, hash }]);
      return true;
    }
    const revision = readEntityPhotoRevision(meta, photoCase.caseId);
    for (const descriptor of revision ?? []) {
      if ('malformed' in descriptor) return false;
      const { path, hash } = descriptor;
      if (hash) add(owner, [{ path, hash }]);
    }
    const isObservation =
      message.startsWith(ENTITY_FIRST_OBSERVED_MESSAGE) && meta.baselineOrigin === 'first_observed';
    if (isObservation && isSha256(sha256)) {
      add(owner, [{ path: pathKey(meta.filePath), hash: sha256, isFirstObserved: true }]);
    }
    return revision !== null;
  };
}
