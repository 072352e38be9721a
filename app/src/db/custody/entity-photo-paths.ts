/*
 * Lists where the photo originals of entities are recorded and points those records at the files
 * under another evidence root. People, assets and devices have a table row each, while vehicles
 * sit in a JSON list in their case, so the two kinds are read and updated by separate statements
 * but share `newPlaceOf` and `recordMove`. A rewrite first looks for the file at its new place,
 * then updates the record on condition that it is still as read, and adds an audit row after an
 * update that took effect.
 */
import { join, win32 } from 'node:path';
import type { PhotoOwner } from '../../shared/cases/entity-photo.ts';
import { safeName } from '../../shared/safe-name.ts';
import { readRecord, sentText } from '../../shared/values/read.ts';
import { ENTITY_PHOTO_FOLDER } from '../../utils/storage/managed-storage.ts';
import { identityOf } from '../cases/embedded-records.ts';
import { ENTITY_PHOTO_TABLES } from '../cases/photo-places.ts';
import { readJsonList } from '../json-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { createEntityPhotoRelocation, ENTITY_PHOTO_RELOCATION_MESSAGE } from './entity-photo-relocations.ts';
import { caseFolderIn, findTargetFile } from './rewrite-targets.ts';

/** `entityKey` is '' for a vehicle without an identity. */
export interface EntityPhotoOriginal extends PhotoOwner {
  readonly caseNo: string | null;
  /**
   * As recorded; the file need not be there.
   */
  readonly path: string;
  readonly hash: string | null;
}

interface VehicleList {
  readonly caseId: number;
  readonly caseNo: string | null;
  /**
   * The list's text exactly as read, which `replaceVehicles` compares before it writes.
   */
  readonly json: string;
}

/** Where the photo originals of all cases' people, assets, devices and vehicles are recorded to be. */
export function createEntityPhotoPaths({ db, addLog, unaudited }: CaseUnit) {
  // Table names can't be bound as parameters, so both statements are built per table from the
  // constant map. The update matches the old path and hash as well as the id, with `IS` so that a
  // null hash equals null; a record changed in between yields no changes.
  const tables = Object.entries(ENTITY_PHOTO_TABLES).map(([entityType, table]) => ({
    photos: db.prepare<[], EntityPhotoOriginal>(`
      SELECT case_id AS caseId, case_no AS caseNo, '${entityType}' AS entityType, entity.id AS entityKey,
        photo_original_path AS path, photo_original_hash AS hash
      FROM ${table} AS entity LEFT JOIN cases ON cases.id = case_id
      WHERE trim(photo_original_path) <> '' ORDER BY entity.id`),
    repoint: db.prepare<EntityPhotoOriginal & { target: string }>(`
      UPDATE ${table} SET photo_original_path = :target
      WHERE id = :entityKey AND photo_original_path = :path AND photo_original_hash IS :hash`),
  }));
  // The text search just narrows down the cases. A list that contains the member name may still
  // hold vehicles without a path, which `vehiclePhoto` drops.
  const vehicleLists = db.prepare<[], VehicleList>(`
    SELECT id AS caseId, case_no AS caseNo, vehicles_json AS json FROM cases
    WHERE instr(vehicles_json, 'photoOriginalPath') ORDER BY id`);
  const replaceVehicles = db.prepare<VehicleList & { next: string }>(
    'UPDATE cases SET vehicles_json = :next WHERE id = :caseId AND vehicles_json = :json',
  );

  const movePhotos = (work: () => void) =>
    unaudited('A photo without a recorded hash has no history to carry along.', work);

  function recordMove(photo: EntityPhotoOriginal, toPath: string): void {
    // The edge is null for a move that can't carry its history, for example one without a valid
    // hash. The new path then stands without an audit row.
    const edge = createEntityPhotoRelocation({ ...photo, fromPath: photo.path, toPath, sha256: photo.hash });
    if (!edge) return;
    addLog({
      level: 'Audit',
      category: 'Storage',
      caseId: photo.caseId,
      message: ENTITY_PHOTO_RELOCATION_MESSAGE,
      meta: { entityPhotoRelocations: [edge] },
    });
  }

  // All moves of one case go into a single replacement of its list, since the update compares the
  // whole text and a second one based on the same read would no longer match.
  function rewriteVehicles(evidenceRoot: string, list: VehicleList): void {
    const moves: [EntityPhotoOriginal, target: string][] = [];
    const vehicles = readJsonList(list.json).map((vehicle) => {
      const photo = vehiclePhoto(list, vehicle);
      // A vehicle without an identity has the key '' and stays as it is: neither its folder nor
      // its audit record could be told from another's.
      const target = photo?.entityKey && newPlaceOf(evidenceRoot, photo);
      if (!photo || !target) return vehicle;
      moves.push([photo, target]);
      // The other members of the vehicle are carried over unchanged.
      return { ...readRecord(vehicle), photoOriginalPath: target };
    });
    if (!moves.length) return;
    movePhotos(() => {
      // No change means that the list was edited after it was read. Returning here keeps the log
      // free of moves that did not happen.
      if (!replaceVehicles.run({ ...list, next: JSON.stringify(vehicles) }).changes) return;
      for (const move of moves) recordMove(...move);
    });
  }

  return {
    listEntityPhotoOriginals: (): EntityPhotoOriginal[] => [
      ...tables.flatMap(({ photos }) => photos.all()),
      ...vehicleLists
        .all()
        .flatMap((list) => readJsonList(list.json).flatMap((vehicle) => vehiclePhoto(list, vehicle) ?? [])),
    ],

    /** A record that another user has changed since it was read is left for the next run. */
    rewriteEntityPhotoPaths(evidenceRoot: string): void {
      for (const { photos, repoint } of tables) {
        for (const photo of photos.all()) {
          const target = newPlaceOf(evidenceRoot, photo);
          if (!target) continue;
          movePhotos(() => {
            // The audit row depends on the update, so a record that was changed meanwhile gets
            // neither.
            if (repoint.run({ ...photo, target }).changes) recordMove(photo, target);
          });
        }
      }
      for (const list of vehicleLists.all()) rewriteVehicles(evidenceRoot, list);
    },
  };
}

/**
 * Returns null for a vehicle without a photo path, which callers take as nothing to list or move.
 */
function vehiclePhoto({ caseId, caseNo }: VehicleList, vehicle: unknown): EntityPhotoOriginal | null {
  const { photoOriginalPath, photoOriginalHash } = readRecord(vehicle);
  const path = sentText(photoOriginalPath);
  if (!path) return null;
  const hash = sentText(photoOriginalHash);
  return { caseId, caseNo, entityType: 'vehicle', entityKey: identityOf(vehicle), path, hash };
}

/** The photo's path under the root, if a file is there and the record names another. */
function newPlaceOf(evidenceRoot: string, { caseNo, entityType, entityKey, path }: EntityPhotoOriginal) {
  const folder = join(
    caseFolderIn(evidenceRoot, caseNo),
    ENTITY_PHOTO_FOLDER,
    entityType,
    safeName(entityKey),
  );
  const target = join(folder, win32.basename(path));
  // The current path is ruled out before the disk is asked, so a photo already in place causes no
  // write.
  return target !== path && findTargetFile(evidenceRoot, target) ? target : null;
}
