/*
 * Reads and writes the reference photo of a person, asset, device or vehicle through one
 * interface. The first three keep it in columns of their own table row. Vehicles have no table:
 * they are entries of a JSON list in the case's row, so changing one photo rewrites the whole
 * list. Both kinds of place return the same photo shape, and their statements are prepared once,
 * when the places are created.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { EntityPhotoType } from '../../shared/cases/entity-photo.ts';
import { sentText } from '../../shared/values/read.ts';
import { readJsonList } from '../json-columns.ts';
import { createEmbeddedLinks } from './embedded-links.ts';
import { type EmbeddedRecord, identityOf } from './embedded-records.ts';
import { normalizeVehicleIdentities, type StoredVehicle } from './vehicle-identity.ts';

/** A reference photo and the file that it was made of. */
export interface EntityPhoto {
  /** A JPEG data URI. */
  readonly thumbnail: string;
  readonly originalPath: string;
  readonly originalName: string;
  readonly originalHash: string;
  readonly originalMime: string;
  readonly originalSize: number;
}

/** As stored: any member may be null or empty. */
export type StoredPhoto = { readonly [Member in keyof EntityPhoto]: EntityPhoto[Member] | null };

/** Where one kind of entity keeps its photos. */
export interface PhotoPlace {
  /** Undefined for an entity that the case doesn't have. A number names a vehicle by its place in the list. */
  read(caseId: number, key: number | string): StoredPhoto | undefined;
  /**
   * A null photo clears the stored one. Writes find a vehicle by its identity only, while read
   * also takes its place in the list. An unknown key raises no error here.
   */
  write(caseId: number, key: number | string, photo: EntityPhoto | null, now: string): void;
  /**
   * Replaces the hash alone; the thumbnail and the other details of the original stay.
   */
  writeHash(caseId: number, key: number | string, hash: string): void;
}

export const ENTITY_PHOTO_TABLES = {
  person: 'case_people',
  asset: 'case_assets',
  device: 'case_alarms',
} as const;

export const createPhotoPlaces = (db: Database): Readonly<Record<EntityPhotoType, PhotoPlace>> => ({
  person: placeInTable(db, ENTITY_PHOTO_TABLES.person),
  asset: placeInTable(db, ENTITY_PHOTO_TABLES.asset),
  device: placeInTable(db, ENTITY_PHOTO_TABLES.device),
  vehicle: placeInVehicles(db),
});

function placeInTable(db: Database, table: string): PhotoPlace {
  // The aliases are the member names of StoredPhoto, so a row can be returned without mapping.
  const find = db.prepare<[id: unknown, caseId: number], StoredPhoto>(`
    SELECT photo AS thumbnail, photo_original_path AS originalPath, photo_original_name AS originalName,
      photo_original_hash AS originalHash, photo_original_mime AS originalMime, photo_original_size AS originalSize
    FROM ${table} WHERE id = ? AND case_id = ?`);
  const replace = db.prepare<[StoredPhoto & { readonly id: unknown; caseId: number; now: string }]>(`
    UPDATE ${table} SET photo = :thumbnail, photo_original_path = :originalPath, photo_original_name = :originalName,
      photo_original_hash = :originalHash, photo_original_mime = :originalMime, photo_original_size = :originalSize,
      updated_at = :now
    WHERE id = :id AND case_id = :caseId`);
  // Leaves updated_at alone, unlike the replacement of a photo.
  const setHash = db.prepare<[hash: string, id: unknown, caseId: number]>(
    `UPDATE ${table} SET photo_original_hash = ? WHERE id = ? AND case_id = ?`,
  );
  // Lists every member because better-sqlite3 throws if a named parameter has no value.
  const nothing: StoredPhoto = {
    thumbnail: '',
    originalPath: null,
    originalName: null,
    originalHash: null,
    originalMime: null,
    originalSize: null,
  };
  return {
    // The statements bind the id before the case id, the reverse of this method's parameters. Both
    // are numbers for most callers of such SQL, so a swap would go unnoticed.
    read: (caseId, id) => find.get(id, caseId),
    write: (caseId, id, photo, now) => replace.run({ ...(photo ?? nothing), id, caseId, now }),
    writeHash: (caseId, id, hash) => setHash.run(hash, id, caseId),
  };
}

function placeInVehicles(db: Database): PhotoPlace {
  const links = createEmbeddedLinks(db);
  const findList = db
    .prepare<[caseId: number], string | null>('SELECT vehicles_json FROM cases WHERE id = ?')
    .pluck();
  const replaceList = db.prepare<[json: string, caseId: number]>(
    'UPDATE cases SET vehicles_json = ? WHERE id = ?',
  );
  // A missing case gives undefined and an empty column gives null; both are read as null.
  const listOf = (caseId: number) => readJsonList(findList.get(caseId) ?? null);

  /** Also stores the identities of all vehicles: a vehicle without one is identified by its content, photo included. */
  function change(caseId: number, key: number | string, members: EmbeddedRecord): void {
    // Kept beside the normalized list, because only the stored entries show which vehicles had no
    // identity yet. The two are compared by index, so normalizing must keep the order.
    const stored = listOf(caseId);
    const vehicles = normalizeVehicleIdentities(stored);
    const unnamed = [...vehicles.entries()].filter(([place]) => !identityOf(stored[place]));
    // Done before the photo changes, while the content that identifies an unnamed vehicle is still
    // the stored one. If only the second of three vehicles is unnamed, the map has one entry, with
    // key 1.
    links.nameByIdentity(
      'vehicle',
      caseId,
      new Map(unnamed.map(([place, { _qelEntityId }]) => [place, _qelEntityId])),
    );
    // Members that aren't passed keep their values, which lets writeHash pass just the hash. If no
    // identity matches, the list is still stored with its identities.
    const changed = vehicles.map((vehicle) =>
      vehicle._qelEntityId === key ? { ...vehicle, ...members } : vehicle,
    );
    replaceList.run(JSON.stringify(changed), caseId);
  }

  function findVehicle(caseId: number, key: number | string): StoredVehicle | undefined {
    // Identities added here exist only in memory; change() is what stores them.
    const vehicles = normalizeVehicleIdentities(listOf(caseId));
    // With three vehicles, key 2 gives the last one and key 3 gives undefined.
    return typeof key === 'number' ? vehicles[key] : vehicles.find((one) => one._qelEntityId === key);
  }

  return {
    read(caseId, key) {
      const vehicle = findVehicle(caseId, key);
      return vehicle && photoOf(vehicle);
    },
    // Clearing stores '' and 0 here, not the nulls that the tables get. The time is not used, as
    // this place writes no timestamp.
    write: (caseId, key, photo) =>
      change(caseId, key, {
        photo: photo?.thumbnail ?? '',
        photoOriginalPath: photo?.originalPath ?? '',
        photoOriginalName: photo?.originalName ?? '',
        photoOriginalHash: photo?.originalHash ?? '',
        photoOriginalMime: photo?.originalMime ?? '',
        photoOriginalSize: photo?.originalSize ?? 0,
      }),
    writeHash: (caseId, key, hash) => change(caseId, key, { photoOriginalHash: hash }),
  };
}

/**
 * List entries are free-form JSON, so types are checked on reading: a size stored as the text
 * '2048' becomes null.
 */
const photoOf = (vehicle: StoredVehicle): StoredPhoto => ({
  thumbnail: sentText(vehicle.photo),
  originalPath: sentText(vehicle.photoOriginalPath),
  originalName: sentText(vehicle.photoOriginalName),
  originalHash: sentText(vehicle.photoOriginalHash),
  originalMime: sentText(vehicle.photoOriginalMime),
  originalSize: typeof vehicle.photoOriginalSize === 'number' ? vehicle.photoOriginalSize : null,
});
