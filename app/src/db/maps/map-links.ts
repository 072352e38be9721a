import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { MapLinkType } from '../../shared/maps/map-items.ts';
import { readId, readRecord, readText } from '../../shared/values/read.ts';
import { identityOf, isEmbeddedRecord, nameOldTexts } from '../cases/embedded-records.ts';
import { normalizeVehicleIdentities } from '../cases/vehicle-identity.ts';
import type { EvidenceRow } from '../evidence/evidence-statements.ts';
import { readJsonList } from '../json-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';

/** The record that a pin stands for. The label is kept as it was when the link was made. */
export interface MapLinkedEntity {
  readonly type: MapLinkType;
  readonly id: string;
  readonly label: string;
}

const MAX_LABEL_LENGTH = 240;

/** Returns the label of a record, or undefined if the case has no such record. */
type FindLabel = (caseId: number, id: string) => string | undefined;

const joined = (separator: string, ...parts: readonly unknown[]): string =>
  parts.map(readText).filter(Boolean).join(separator);

export function createMapLinks({ db, statements }: CaseUnit) {
  const evidenceNames = db.prepare<
    [id: number, caseId: number],
    Pick<EvidenceRow, 'id' | 'original_name' | 'stored_name'>
  >('SELECT id, original_name, stored_name FROM evidence WHERE id = ? AND case_id = ?');
  const embedded = createEmbeddedLists(db);

  /** For records in tables of their own. */
  const byRow =
    <Row extends { readonly id: number }>(
      statement: { get(id: number, caseId: number): Row | undefined },
      labelOf: (row: Row) => string,
      noun = '',
    ): FindLabel =>
    (caseId, id) => {
      const row = statement.get(readId(id), caseId);
      return row && (labelOf(row) || `${noun} #${row.id}`);
    };

  const finders: Readonly<Record<MapLinkType, FindLabel>> = {
    person: byRow(
      statements.stmtGetCasePerson,
      (row) => joined(' ', row.last_name?.toUpperCase(), row.first_name),
      'Person',
    ),
    asset: byRow(statements.stmtGetCaseAsset, (row) => row.name || row.asset_number || '', 'Asset'),
    place: byRow(
      statements.stmtGetCasePlace,
      (row) => joined(', ', row.street, row.city, row.province),
      'Place',
    ),
    device: byRow(
      statements.stmtGetCaseAlarm,
      (row) => row.device_name || row.device_identifier || '',
      'Device',
    ),
    evidence: byRow(
      evidenceNames,
      (row) => `EV-${row.id} ${row.original_name || row.stored_name || 'Evidence'}`,
    ),
    vehicle: (caseId, id) => {
      const vehicle = normalizeVehicleIdentities(embedded.vehicles(caseId)).find(
        ({ _qelEntityId }) => _qelEntityId === id,
      );
      return vehicle && (joined(' ', vehicle.year, vehicle.make, vehicle.model, vehicle.plate) || 'Vehicle');
    },
    organization: (caseId, id) => {
      const found = nameOldTexts(embedded.organisations(caseId))
        .filter(isEmbeddedRecord)
        .find((entry) => identityOf(entry) === id);
      return found && (readText(found.name) || readText(found.organization) || 'Organization');
    },
  };

  /** Returns null for a missing or incomplete link, and throws for a record that the case doesn't have. */
  return function resolveMapLinkedEntity(caseId: number, link: unknown): MapLinkedEntity | null {
    const given = readRecord(link);
    if (given.type == null || given.id == null || given.id === '') return null;
    const type = readText(given.type).toLowerCase();
    const id = readText(given.id);
    if (!isLinkType(type, finders) || !id) throw new Error('Invalid linked case record');
    const label = finders[type](caseId, id);
    if (label === undefined) throw new Error('Linked case record was not found in this case');
    return { type, id, label: label.trim().slice(0, MAX_LABEL_LENGTH) };
  };
}

const isLinkType = (type: string, finders: object): type is MapLinkType => Object.hasOwn(finders, type);

function createEmbeddedLists(db: Database) {
  const listOf = (column: 'vehicles_json' | 'orgs_json') => {
    const list = db.prepare<[id: number], string | null>(`SELECT ${column} FROM cases WHERE id = ?`).pluck();
    return (caseId: number) => readJsonList(list.get(caseId) ?? null);
  };
  return { vehicles: listOf('vehicles_json'), organisations: listOf('orgs_json') };
}
