import { basename, isAbsolute } from 'node:path';
import type { EntityPhotoType } from '../../shared/cases/entity-photo.ts';
import { LIST_OF_TYPE } from '../../shared/cases/namesakes.ts';
import { QelError } from '../../shared/errors.ts';
import { readVerifiedIntake, type VerifiedIntake } from '../../shared/evidence/verified-intake.ts';
import { ENTITY_FIRST_OBSERVED_MESSAGE, type FirstObservation } from '../custody/baseline-records.ts';
import { readJsonList } from '../json-columns.ts';
import { PATH_COLUMNS } from '../path-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { fitsAuditRow } from '../workstream/audit-log.ts';
import { createPhotoPlaces, type EntityPhoto, type StoredPhoto } from './photo-places.ts';
import { createNameReader } from './record-numbers.ts';
import { vehicleCollectionRevision } from './vehicle-identity.ts';

/** A new photo with the proof that its original came in verified. */
export interface EntityPhotoUpdate extends EntityPhoto {
  readonly verifiedIntake: VerifiedIntake;
}

export interface PhotoObservation extends FirstObservation {
  readonly caseId: number;
  readonly entityType: EntityPhotoType;
  readonly entityKey: number | string;
  /** What the audit log calls the entity. */
  readonly label: string;
}

type BaselineOrigin = 'verified_intake' | 'first_observed' | 'recorded_origin_unknown';

/** The reference photos of people, assets, devices and vehicles. Their history is in the audit rows alone. */
export interface EntityPhotos {
  /** The photo as it is stored; undefined for an entity that the case doesn't have. */
  readEntityPhoto(caseId: number, type: EntityPhotoType, key: number | string): StoredPhoto | undefined;
  /** The revision of the case's vehicle list, which a vehicle's photo is a part of. */
  readVehiclesRevision(caseId: number): string;
  /** Replaces thumbnail and original together; null removes them. The file of the former original is still there. */
  setCaseEntityPhoto(
    caseId: number,
    type: EntityPhotoType,
    key: number | string,
    update: EntityPhotoUpdate | null,
    actor: string,
  ): { readonly previousPath: string };
  /**
   * Whether any record names this original. Only its random file name is searched for: resolving all recorded paths
   * can take a second.
   */
  isOriginalInUse(filePath: string): boolean;
  /** Records the hash of an original that has none. Returns the id of the audit row. */
  recordEntityPhotoFirstObservation(observation: PhotoObservation): number;
}

export function createEntityPhotos({
  db,
  statements,
  changeCase,
  runImmediateTransaction,
  addLog,
}: CaseUnit): EntityPhotos {
  const places = createPhotoPlaces(db);
  const readNames = createNameReader(db);
  const inUse = [...PATH_COLUMNS, { table: 'cases', columns: ['vehicles_json'] }].map(
    ({ table, columns }) =>
      `EXISTS (SELECT 1 FROM ${table} WHERE ${columns.map((column) => `instr(${column}, @name)`).join(' OR ')})`,
  );
  const findUse = db.prepare<[{ readonly name: string }], 0 | 1>(`SELECT ${inUse.join(' OR ')}`).pluck();

  return {
    readEntityPhoto: (caseId, type, key) => places[type].read(caseId, key),
    readVehiclesRevision: (caseId) =>
      vehicleCollectionRevision(readJsonList(statements.stmtGetCase.get(caseId)?.vehicles_json ?? null)),
    isOriginalInUse: (filePath) => findUse.get({ name: basename(filePath) }) === 1,

    setCaseEntityPhoto: (caseId, entityType, entityKey, update, actor) =>
      changeCase(caseId, actor, { category: 'Case', requireEditable: true }, (now) => {
        const place = places[entityType];
        const noun = `${entityType.charAt(0).toUpperCase()}${entityType.slice(1)}`;
        const before = place.read(caseId, entityKey);
        if (!before) throw new Error(`${noun} not found`);
        const meta = {
          entityType,
          entityKey,
          name: readNames(LIST_OF_TYPE[entityType], caseId).get(String(entityKey)) ?? '',
          photoChanged: true,
          originalName: update?.originalName ?? null,
          sha256: update?.originalHash ?? null,
          entityPhotoRevision: {
            version: 1,
            recordedAt: now,
            identity: { caseId, entityType, entityKey },
            current: update && {
              ...originalOf(update, 'verified_intake'),
              verifiedIntake: readVerifiedEntityIntake(update),
            },
            previous: hasOriginal(before) ? originalOf(before, 'recorded_origin_unknown') : null,
          },
        };
        assertKeptWhole(
          meta,
          'Entity photo revision metadata exceeds the audit size limit. The previous photo has not been changed.',
        );
        place.write(caseId, entityKey, update, now);
        return {
          result: { previousPath: before.originalPath ?? '' },
          message: `${noun} photo ${update ? 'updated' : 'removed'}`,
          meta,
        };
      }),

    recordEntityPhotoFirstObservation({ caseId, entityType, entityKey, actor, label, ...observed }) {
      const { filePath, sha256, sizeBytes, observedAt, reason, userId } = observed;
      return runImmediateTransaction(() => {
        const place = places[entityType];
        const photo = place.read(caseId, entityKey);
        // In a table row only NULL means "no hash"; in a vehicle record an empty string does, too.
        const lacksHash = entityType === 'vehicle' ? !photo?.originalHash : photo?.originalHash === null;
        if (!photo || photo.originalPath?.trim() !== filePath || !lacksHash) {
          throw new QelError(
            'QEL_FIRST_OBSERVED_CHANGED',
            'The entity photo changed before its first-observed baseline was recorded.',
          );
        }
        const baselineOrigin = 'first_observed';
        const current = originalOf(
          { ...photo, originalPath: filePath, originalHash: sha256 },
          baselineOrigin,
        );
        const meta = {
          entityType,
          entityKey,
          filePath,
          sha256,
          sizeBytes,
          baselineOrigin,
          observedAt,
          reason,
          userId,
          entityPhotoRevision: {
            version: 1,
            recordedAt: observedAt,
            identity: { caseId, entityType, entityKey },
            current,
            previous: null,
          },
        };
        assertKeptWhole(
          meta,
          'The first-observed baseline record exceeds the audit size limit. Nothing was recorded.',
        );
        place.writeHash(caseId, entityKey, sha256);
        const message = `${ENTITY_FIRST_OBSERVED_MESSAGE} ${label}`;
        return addLog({ level: 'Audit', category: 'Case', caseId, actor, message, meta });
      });
    },
  };
}

/** Validates the intake record before it is written: an audit row can't be corrected later. */
function readVerifiedEntityIntake(update: EntityPhotoUpdate): VerifiedIntake {
  const { originalHash: sha256, originalSize: sizeBytes, originalPath, verifiedIntake } = update;
  const sourceKind = 'received_upload_bytes';
  const intake = readVerifiedIntake(verifiedIntake, { sha256, sizeBytes, sourceKind });
  if (intake && isAbsolute(originalPath)) return intake;
  throw new QelError(
    'INVALID_ENTITY_PHOTO_VERIFICATION',
    'Entity photo intake verification is invalid. The previous photo has not been changed.',
  );
}

const hasOriginal = ({ thumbnail, ...original }: StoredPhoto): boolean =>
  Object.values(original).some(Boolean);

const originalOf = (
  { originalPath, originalName, originalHash, originalMime, originalSize }: StoredPhoto,
  baselineOrigin: BaselineOrigin,
) => ({ originalPath, originalName, originalHash, originalMime, originalSize, baselineOrigin });

/** The audit log would replace oversized metadata with an omission record, and the photo's history would be lost. */
function assertKeptWhole(meta: object, refusal: string): void {
  if (!fitsAuditRow(meta)) throw new Error(refusal);
}
