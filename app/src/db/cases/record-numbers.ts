import type { Database } from 'better-sqlite3-multiple-ciphers';
import {
  type NamedList,
  numberParties,
  unsavedOrganisationId,
  WHOLE_NAMES,
  withNumber,
} from '../../shared/cases/namesakes.ts';
import { readJsonList } from '../json-columns.ts';
import { type EmbeddedRecord, identityOf, isEmbeddedRecord, nameOldTexts } from './embedded-records.ts';
import { legacyVehicleId } from './vehicle-identity.ts';

type ListColumn = 'vehicles_json' | 'orgs_json';

/** The identity of a listed record, or else the one that the next save of its list gives it. */
export const identityToBe = (column: ListColumn, entry: EmbeddedRecord, place: number): string =>
  identityOf(entry) ||
  (column === 'vehicles_json' ? legacyVehicleId(entry, place) : unsavedOrganisationId(place));

/** Where the names of a case's records are, under the names that its lists give them. */
const ROWS = {
  people: 'id, first_name AS firstName, last_name AS lastName FROM case_people',
  assets: 'id, name, asset_number AS assetNumber FROM case_assets',
  places: 'id, street, city, province FROM case_places',
  alarms: `id, device_name AS deviceName, device_identifier AS deviceIdentifier, device_type AS deviceType
    FROM case_alarms`,
} as const;

interface NumberedRecord {
  /** The id of its row, or its identity. */
  readonly id: string;
  readonly record: object;
  /** '' if nobody else in the list bears its name now. */
  readonly number: string;
}

type ReadTexts = (list: NamedList, caseId: number) => ReadonlyMap<string, string>;

/** Reads the numbers of a list's records, by id or identity. */
export function createNumberReader(db: Database): ReadTexts {
  const readRecords = createRecordReader(db);
  return (list, caseId) => new Map(readRecords(list, caseId).map(({ id, number }) => [id, number]));
}

/** Reads the whole names of a list's records, with their numbers, by id or identity. */
export function createNameReader(db: Database): ReadTexts {
  const readRecords = createRecordReader(db);
  return (list, caseId) =>
    new Map(
      readRecords(list, caseId).map(({ id, record, number }) => [
        id,
        withNumber(WHOLE_NAMES[list]({ ...record }).trim(), number),
      ]),
    );
}

function createRecordReader(db: Database) {
  const inRows = (list: keyof typeof ROWS) => {
    const rows = db.prepare<[caseId: number], { readonly id: number }>(
      `SELECT ${ROWS[list]} WHERE case_id = ? ORDER BY id`,
    );
    return (caseId: number) => rows.all(caseId).map((row) => [String(row.id), row] as const);
  };
  const inCase = (column: ListColumn) => {
    const list = db.prepare<[id: number], string | null>(`SELECT ${column} FROM cases WHERE id = ?`).pluck();
    return (caseId: number) =>
      [...nameOldTexts(readJsonList(list.get(caseId) ?? null)).entries()].flatMap(([place, entry]) => {
        if (!isEmbeddedRecord(entry)) return [];
        const _qelEntityId = identityToBe(column, entry, place);
        return [[_qelEntityId, { ...entry, _qelEntityId }] as const];
      });
  };
  const readers: Readonly<Record<NamedList, (caseId: number) => (readonly [id: string, record: object])[]>> =
    {
      people: inRows('people'),
      assets: inRows('assets'),
      places: inRows('places'),
      alarms: inRows('alarms'),
      vehicles: inCase('vehicles_json'),
      orgs: inCase('orgs_json'),
    };

  return (list: NamedList, caseId: number): NumberedRecord[] => {
    const records = readers[list](caseId);
    const numbers = numberParties(
      list,
      records.map(([, record]) => record),
    );
    return records.map(([id, record], place) => ({ id, record, number: numbers[place] ?? '' }));
  };
}
