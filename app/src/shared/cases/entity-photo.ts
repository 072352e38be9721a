import type { MutationResult } from '../mutation-result.ts';
import { readText } from '../values/read.ts';

/** Who can have a reference photo. A device is an alarm or a device. */
export const ENTITY_PHOTO_TYPES = ['person', 'asset', 'device', 'vehicle'] as const;
export type EntityPhotoType = (typeof ENTITY_PHOTO_TYPES)[number];

export const isEntityPhotoType = (value: unknown): value is EntityPhotoType =>
  ENTITY_PHOTO_TYPES.some((type) => type === value);

export interface PhotoOwner {
  readonly caseId: number;
  readonly entityType: EntityPhotoType;
  /** The `_qelEntityId` of a vehicle, the record's id otherwise. */
  readonly entityKey: number | string;
}

/** Names a photo to read. */
export interface PhotoReference {
  readonly caseId: number;
  readonly entityType: EntityPhotoType;
  /** Absent for a vehicle that has no stable id; the host then finds it by `index`. */
  readonly entityKey?: number | string | undefined;
  readonly index?: number | undefined;
}

/** Sets a photo, or removes it. */
export interface PhotoChange extends PhotoOwner {
  /** The whole file as a base64 data URI. */
  readonly originalDataUrl?: string;
  readonly originalName?: string;
  readonly remove?: boolean;
  readonly operationId?: string;
}

export interface ChangedPhoto {
  readonly committed: true;
  /** Only after a new photo. */
  readonly thumbnailDataUrl?: string;
  /** The change is stored, but files that it has left over couldn't all be removed. */
  readonly cleanupIncomplete: boolean;
  /** Only for a vehicle: what the next save of the vehicles has to expect. */
  readonly vehiclesRevision?: string;
}

export interface PhotoChangeResult extends MutationResult, PhotoOwner, ChangedPhoto {
  readonly jobId?: string;
}

/** Whether a package that holds the case's files also holds a photo of this party. */
export const hasEntityPhoto = (party: Readonly<Record<string, unknown>>): boolean =>
  party.hasPhoto === true ||
  readText(party.photoOriginalPath) !== '' ||
  readText(party.photo).startsWith('data:');

/** Such as "3 photos of people, vehicles and things". */
export const describePhotoCount = (count: number): string =>
  count === 1 ? '1 photo of a person, vehicle or thing' : `${count} photos of people, vehicles and things`;
