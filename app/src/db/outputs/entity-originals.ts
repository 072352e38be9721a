/** Reads where the parties of a case keep their photo originals, without loading their thumbnails. */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { ENTITY_PHOTO_TYPES, type EntityPhotoType } from '../../shared/cases/entity-photo.ts';
import { LIST_OF_TYPE } from '../../shared/cases/namesakes.ts';
import { readRecord, readText } from '../../shared/values/read.ts';
import { nameOldTexts } from '../cases/embedded-records.ts';
import { ENTITY_PHOTO_TABLES } from '../cases/photo-places.ts';
import { createNameReader } from '../cases/record-numbers.ts';
import { legacyVehicleId } from '../cases/vehicle-identity.ts';
import { validEntityKey } from '../custody/entity-photo-relocations.ts';
import { readJsonValue } from '../json-columns.ts';
import {
  inRequestedOrder,
  invalidIdentity,
  type OriginalSelection,
  selectRows,
} from './original-selection.ts';

/**
 * One photo original with the party it belongs to. The columns of both queries below are aliased
 * to these names, so a renamed field must be renamed in the SQL too.
 */
export interface EntityOriginalRow {
  readonly entityType: EntityPhotoType;
  /**
   * The row id for people, assets and devices; for vehicles a text, either the stored id or one
   * derived from the content.
   */
  readonly entityKey: number | string;
  /**
   * Null for vehicles, whose query has no such time.
   */
  readonly createdAt: string | null;
  /** Whose photo it is. */
  readonly owner: string;
  readonly path: string | null;
  readonly hash: string | null;
  readonly name: string | null;
  readonly mime: string | null;
  readonly size: number | null;
  readonly hasThumbnail: 0 | 1;
}

/**
 * The thumbnail is only compared with an empty text inside SQLite, so its data never reaches this
 * process. `coalesce` makes a NULL photo give 0 instead of NULL.
 */
const TABLE_COLUMNS = `id, created_at AS createdAt, photo_original_path AS path, photo_original_hash AS hash,
  photo_original_name AS name, photo_original_mime AS mime, photo_original_size AS size,
  coalesce(photo, '') <> '' AS hasThumbnail`;

/**
 * A NULL or empty column counts as an empty list. A case that doesn't exist gives no row at all,
 * which `readVehicles` refuses.
 */
const STORED_VEHICLES =
  "SELECT coalesce(nullif(vehicles_json, ''), '[]') AS list FROM cases WHERE id = :caseId";

/**
 * The cast turns a JSON number into text and leaves NULL as it is. `member` goes into the SQL
 * unescaped, so pass only constants.
 */
const vehicleText = (member: string) => `CAST(vehicle ->> '${member}' AS TEXT)`;

/**
 * An entry that isn't an object is replaced by `{}`, because `->>` would fail on a plain text that
 * isn't JSON; `kind` keeps its real type for the later check. The order by `key` is the order of
 * the array, so that a row's index is also its place in the parsed list.
 */
const VEHICLE_ROWS = `
  SELECT kind, vehicle ->> '_qelEntityId' AS storedId, NULL AS createdAt,
    ${vehicleText('photoOriginalPath')} AS path, ${vehicleText('photoOriginalHash')} AS hash,
    ${vehicleText('photoOriginalName')} AS name, ${vehicleText('photoOriginalMime')} AS mime,
    vehicle ->> 'photoOriginalSize' AS size, coalesce(vehicle ->> 'photo', '') <> '' AS hasThumbnail
  FROM (SELECT key, type AS kind, iif(type = 'object', value, '{}') AS vehicle FROM json_each((${STORED_VEHICLES})))
  ORDER BY key`;

type StoredOriginal = Omit<EntityOriginalRow, 'owner'>;
type Stored = Omit<StoredOriginal, 'entityType' | 'entityKey'>;

/** People, assets, devices and vehicles, in that order. */
export function readEntityOriginals(
  db: Database,
  caseId: number,
  selected: OriginalSelection['entities'],
): EntityOriginalRow[] {
  const readNames = createNameReader(db);
  return ENTITY_PHOTO_TYPES.flatMap((entityType): EntityOriginalRow[] => {
    const rows = readRows(db, caseId, entityType, selected);
    // Names are looked up only for types that have rows. The map has text keys, hence
    // `String(row.entityKey)`; a party without a name gets an empty owner.
    const names = rows.length ? readNames(LIST_OF_TYPE[entityType], caseId) : new Map<string, string>();
    return rows.map((row) => ({ ...row, owner: names.get(String(row.entityKey)) ?? '' }));
  });
}

function readRows(
  db: Database,
  caseId: number,
  entityType: EntityPhotoType,
  selected: OriginalSelection['entities'],
): StoredOriginal[] {
  const keys =
    selected === 'all'
      ? selected
      : selected.filter((one) => one.entityType === entityType).map(({ entityKey }) => entityKey);
  // Also lets "all" through, since that text has a length of its own. Only an empty selection for
  // this type stops here.
  if (!keys.length) return [];
  // Vehicles have no table of their own. The whole list of the case is read and checked even if
  // one vehicle is selected, so one bad entry fails the request.
  if (entityType === 'vehicle')
    return inRequestedOrder(readVehicles(db, caseId), keys, (row) => row.entityKey);
  const source = `SELECT ${TABLE_COLUMNS} FROM ${ENTITY_PHOTO_TABLES[entityType]}`;
  return selectRows<Stored & { id: number }>(db, source, caseId, keys).map(({ id, ...stored }) => ({
    entityType,
    entityKey: id,
    ...stored,
  }));
}

function readVehicles(db: Database, caseId: number): StoredOriginal[] {
  const ask = (sql: string) => db.prepare<[object], unknown>(sql).pluck().get({ caseId });
  // `json_valid` comes first because `json_type` raises an error on malformed JSON. Malformed
  // text, JSON other than an array and a missing case all end in the same refusal.
  if (ask(`SELECT iif(json_valid(list), json_type(list), NULL) FROM (${STORED_VEHICLES})`) !== 'array') {
    throw invalidIdentity();
  }
  const rows = db
    .prepare<[object], Stored & { kind: string; storedId: unknown }>(VEHICLE_ROWS)
    .all({ caseId });
  // A vehicle without an id is identified by its content, so only then is the whole list parsed.
  const whole = rows.every(({ storedId }) => readText(storedId))
    ? []
    : nameOldTexts(readJsonValue(String(ask(STORED_VEHICLES))) as unknown[]);
  const seen = new Set<string>();
  return rows.flatMap(({ kind, storedId, ...stored }, index) => {
    // The oldest cases store a vehicle as a plain text.
    if (kind !== 'object' && kind !== 'text') throw invalidIdentity();
    // `whole` is empty only if each row has a stored id, and then the right side isn't evaluated.
    // The index is part of the derived id, so the rows must keep the order of the array.
    const entityKey = readText(storedId) || legacyVehicleId(readRecord(whole[index]), index);
    const isValid = validEntityKey('vehicle', entityKey);
    // A vehicle without a usable key is left out if it has neither photo data nor a thumbnail. If
    // it has any, leaving it out would hide a photo, so the next line throws.
    if (!isValid && !Object.values(stored).some(Boolean)) return [];
    // Two vehicles with the same key are refused even if neither has a photo, as the key couldn't
    // tell them apart.
    if (!isValid || seen.has(entityKey)) throw invalidIdentity();
    seen.add(entityKey);
    return { entityType: 'vehicle' as const, entityKey, ...stored };
  });
}
