/*
 * Prepares the SQL statements for a case's assets, people, places and alarms. One generic builder
 * makes the same set for each table from its list of writable columns, and the exported function
 * gives the results their public names. Table names, column names and sort orders become part of
 * the SQL text, so they must be constants from code; values are bound as parameters. The row types
 * describe what the reads return and also limit which column names the builder accepts.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { writesTo } from '../table-writes.ts';

interface PartyRow {
  readonly id: number;
  /**
   * Reads of a single row match this together with id, so an id from another case finds nothing.
   */
  readonly case_id: number;
  readonly notes: string | null;
  readonly created_at: string | null;
  readonly updated_at: string | null;
}

/** The thumbnail as a data URI, and the stored original that it was made from. */
interface PhotoColumns {
  readonly photo: string | null;
  /**
   * The photo_original columns are in none of the field lists below, so editing a party leaves
   * them as they are. placeInTable in photo-places.ts writes them together with the thumbnail.
   */
  readonly photo_original_path: string | null;
  readonly photo_original_name: string | null;
  readonly photo_original_hash: string | null;
  readonly photo_original_mime: string | null;
  readonly photo_original_size: number | null;
}

export interface CaseAssetRow extends PartyRow, PhotoColumns {
  readonly name: string | null;
  readonly asset_number: string | null;
  readonly type: string | null;
  readonly serial: string | null;
  readonly location: string | null;
  readonly value: number | null;
  readonly condition: string | null;
  /**
   * Not nullable, unlike the other asset columns: assetValues turns whatever it is given into 0 or
   * 1.
   */
  readonly is_stolen: 0 | 1;
}

export interface CasePersonRow extends PartyRow, PhotoColumns {
  readonly first_name: string | null;
  readonly last_name: string | null;
  readonly role: string | null;
  readonly phone: string | null;
  readonly email: string | null;
}

export interface CasePlaceRow extends PartyRow {
  readonly street: string | null;
  readonly city: string | null;
  readonly province: string | null;
  readonly country: string | null;
}

/** An alarm or a device. */
export interface CaseAlarmRow extends PartyRow, PhotoColumns {
  readonly device_name: string | null;
  readonly device_type: string | null;
  readonly device_identifier: string | null;
  readonly event_at: string | null;
  readonly response_type: string | null;
}

/**
 * Ties each table name to its row type, so that a column listed for the wrong table fails to
 * compile.
 */
interface PartyTables {
  case_assets: CaseAssetRow;
  case_people: CasePersonRow;
  case_places: CasePlaceRow;
  case_alarms: CaseAlarmRow;
}

/**
 * The statements belong to the given connection, so prepare them again for another one. A new
 * column must be added to the row type, to the field list here and to the mappers in
 * party-values.ts and party-records.ts.
 */
export function preparePartyStatements(db: Database) {
  const assets = prepareParty(db, 'case_assets', [
    'name',
    'asset_number',
    'type',
    'serial',
    'location',
    'value',
    'condition',
    'is_stolen',
    'notes',
    'photo',
  ]);
  const people = prepareParty(db, 'case_people', [
    'first_name',
    'last_name',
    'role',
    'phone',
    'email',
    'notes',
    'photo',
  ]);
  // CasePlaceRow has no photo columns, so listWithoutPhotos is never called for places. It is a
  // function for this reason: better-sqlite3 compiles SQL when it is prepared, and a SELECT of
  // missing columns would throw at once.
  const places = prepareParty(db, 'case_places', ['street', 'city', 'province', 'country', 'notes']);
  // Sorts by event time in descending text order. Null and '' both count as '', so alarms without
  // a time come last; with equal times, the higher id comes first.
  const alarms = prepareParty(
    db,
    'case_alarms',
    ['device_name', 'device_type', 'device_identifier', 'event_at', 'response_type', 'notes', 'photo'],
    "coalesce(event_at, '') DESC, id DESC",
  );
  return {
    stmtListCaseAssets: assets.list,
    stmtListCaseAssetsWithoutPhotos: assets.listWithoutPhotos(),
    stmtGetCaseAsset: assets.get,
    stmtInsertCaseAsset: assets.insert,
    stmtUpdateCaseAsset: assets.update,
    stmtDeleteCaseAsset: assets.remove,

    stmtListCasePeople: people.list,
    stmtListCasePeopleWithoutPhotos: people.listWithoutPhotos(),
    stmtGetCasePerson: people.get,
    stmtInsertCasePerson: people.insert,
    stmtUpdateCasePerson: people.update,
    stmtDeleteCasePerson: people.remove,

    stmtListCasePlaces: places.list,
    stmtGetCasePlace: places.get,
    stmtInsertCasePlace: places.insert,
    stmtUpdateCasePlace: places.update,
    stmtDeleteCasePlace: places.remove,

    stmtListCaseAlarms: alarms.list,
    stmtListCaseAlarmsWithoutPhotos: alarms.listWithoutPhotos(),
    stmtGetCaseAlarm: alarms.get,
    stmtInsertCaseAlarm: alarms.insert,
    stmtUpdateCaseAlarm: alarms.update,
    stmtDeleteCaseAlarm: alarms.remove,
  };
}

/** The statements of one kind of party. Writes also match the case id, so that they can't reach another case's row. */
function prepareParty<Table extends keyof PartyTables, Field extends keyof PartyTables[Table] & string>(
  db: Database,
  table: Table,
  fields: readonly Field[],
  order = 'id',
) {
  type Row = PartyTables[Table];
  // Inserts take the case id and both timestamps besides the listed fields. Updates name the row
  // by id and case_id and set only the fields and updated_at, so created_at keeps its first value.
  const writes = writesTo<Row>(db, table);
  return {
    list: db.prepare<[case_id: number], Row>(`SELECT * FROM ${table} WHERE case_id = ? ORDER BY ${order}`),
    /** Thumbnails are large, so lists carry only a flag. */
    listWithoutPhotos: () =>
      db.prepare<[case_id: number], Omit<Row, 'case_id' | 'photo'> & { readonly has_photo: 0 | 1 }>(`
        SELECT id, ${fields.filter((field) => field !== 'photo').join(', ')}, created_at, updated_at,
          photo_original_path, photo_original_name, photo_original_hash, photo_original_mime, photo_original_size,
          coalesce(photo, '') <> '' OR coalesce(photo_original_path, '') <> '' AS has_photo
        FROM ${table} WHERE case_id = ? ORDER BY ${order}`),
    get: db.prepare<[id: number, case_id: number], Row>(
      `SELECT * FROM ${table} WHERE id = ? AND case_id = ?`,
    ),
    insert: writes.insert(['case_id', ...fields, 'created_at', 'updated_at']),
    update: writes.update({ by: ['id', 'case_id'], set: [...fields, 'updated_at'] }),
    remove: db.prepare<[id: number, case_id: number]>(`DELETE FROM ${table} WHERE id = ? AND case_id = ?`),
  };
}
