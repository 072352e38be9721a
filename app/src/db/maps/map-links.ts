/*
 * Ties map pins to the records of a case: it checks a link, finds what the linked record is called
 * now, and writes that name onto pins before records go. Checking and keeping both go through
 * readRecordNames, which sets up one finder for each link type within one case. Some finders query
 * a row, while those for vehicles and organisations search JSON lists on the case row. These lists
 * and the record numbers are remembered after their first use, so a name function shouldn't be
 * kept across changes to the case.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { LIST_OF_TYPE, withNumber } from '../../shared/cases/namesakes.ts';
import { getEvidenceCode } from '../../shared/evidence/item-types.ts';
import { MAP_LINK_TYPES, type MapLinkType } from '../../shared/maps/map-items.ts';
import { readId, readRecord, readText } from '../../shared/values/read.ts';
import { identityOf, isEmbeddedRecord, nameOldTexts } from '../cases/embedded-records.ts';
import { createNumberReader } from '../cases/record-numbers.ts';
import { normalizeVehicleIdentities } from '../cases/vehicle-identity.ts';
import type { EvidenceRow } from '../evidence/evidence-statements.ts';
import { readJsonList } from '../json-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';

/** The record that a pin stands for. */
export interface MapLinkedEntity {
  readonly type: MapLinkType;
  readonly id: string;
  readonly label: string;
}

export interface MapLinks {
  /** Returns null for a missing or incomplete link, and throws for a record that the case doesn't have. */
  resolveMapLinkedEntity(caseId: number, link: unknown): MapLinkedEntity | null;
  /** Returns a function that tells what a record is called now; undefined if the case has it no more. */
  readRecordNames(caseId: number): (type: string, id: string) => string | undefined;
  /** To be called before records are removed: their pins go on with the last name. */
  keepRecordNames(caseId: number): void;
}

/**
 * Counts UTF-16 units of the name before withNumber gets it, so whatever that call adds comes on
 * top.
 */
const MAX_LABEL_LENGTH = 240;

/** Returns the label of a record, or undefined if the case has no such record. */
type FindLabel = (id: string) => string | undefined;

/**
 * Empty parts drop out along with their separator: '', 'Delta' and 'BC' joined by ', ' give
 * 'Delta, BC'. If nothing is left the result is '', which lets callers fall back with ||.
 */
const joined = (separator: string, ...parts: readonly unknown[]): string =>
  parts.map(readText).filter(Boolean).join(separator);

export function createMapLinks({ db, statements }: CaseUnit): MapLinks {
  const evidenceNames = db.prepare<
    [id: number, caseId: number],
    Pick<EvidenceRow, 'id' | 'original_name' | 'stored_name'>
  >('SELECT id, original_name, stored_name FROM evidence WHERE id = ? AND case_id = ?');
  // The condition also skips pins whose type is NULL, because NULL <> '' isn't true in SQL.
  const linkedPins = db.prepare<
    [caseId: number],
    { readonly id: number; readonly type: string; readonly recordId: string; readonly label: string | null }
  >(`
    SELECT id, linked_entity_type AS type, linked_entity_id AS recordId, linked_entity_label AS label
    FROM case_map_items WHERE case_id = ? AND linked_entity_type <> ''`);
  const setLabel = db.prepare<[label: string, id: number]>(
    'UPDATE case_map_items SET linked_entity_label = ? WHERE id = ?',
  );
  const embedded = createEmbeddedLists(db);
  const readNumbers = createNumberReader(db);

  // Nothing is read here. Each finder does its reading when it is called, so types that no pin
  // uses cost nothing.
  function findersOf(caseId: number): Readonly<Record<MapLinkType, FindLabel>> {
    /** For records in tables of their own. */
    const byRow =
      <Row extends { readonly id: number }>(
        statement: { get(id: number, caseId: number): Row | undefined },
        labelOf: (row: Row) => string,
        noun = '',
      ): FindLabel =>
      (id) => {
        // The case id is part of the lookup, so a record of another case counts as not found.
        const row = statement.get(readId(id), caseId);
        // A person with neither name gives 'Person #12'. Evidence passes no noun, as its label is
        // never empty.
        return row && (labelOf(row) || `${noun} #${row.id}`);
      };
    // Every lookup searches the whole list, so it is parsed and normalised once and not again for
    // each pin.
    const vehicles = once(() => normalizeVehicleIdentities(embedded.vehicles(caseId)));
    const organisations = once(() => nameOldTexts(embedded.organisations(caseId)).filter(isEmbeddedRecord));

    return {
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
        (row) => `${getEvidenceCode(row)} ${row.original_name || row.stored_name || 'Evidence'}`,
      ),
      // List entries are found by their text id, compared exactly; readId is only for records with
      // a row.
      vehicle: (id) => {
        const vehicle = vehicles().find(({ _qelEntityId }) => _qelEntityId === id);
        return (
          vehicle && (joined(' ', vehicle.year, vehicle.make, vehicle.model, vehicle.plate) || 'Vehicle')
        );
      },
      organization: (id) => {
        const found = organisations().find((entry) => identityOf(entry) === id);
        return found && (readText(found.name) || readText(found.organization) || 'Organization');
      },
    };
  }

  function readRecordNames(caseId: number): (type: string, id: string) => string | undefined {
    const finders = findersOf(caseId);
    const numbers = new Map<MapLinkType, ReadonlyMap<string, string>>();
    function numberOf(type: MapLinkType, id: string): string | undefined {
      if (type === 'evidence') return undefined; // Its name begins with a number.
      // The numbers of a type are read at its first named record and then shared: fifty pins on
      // persons need one read.
      const known = numbers.get(type) ?? readNumbers(LIST_OF_TYPE[type], caseId);
      numbers.set(type, known);
      return known.get(id);
    }
    return (given, id) => {
      // An unknown type gives undefined and doesn't throw, so one odd pin can't stop
      // keepRecordNames.
      const type = given.toLowerCase();
      if (!isLinkType(type)) return undefined;
      const name = finders[type](id)?.trim().slice(0, MAX_LABEL_LENGTH);
      return name && withNumber(name, numberOf(type, id));
    };
  }

  return {
    resolveMapLinkedEntity(caseId, link) {
      const given = readRecord(link);
      // An id of ' ' gets past this line, then reads as empty and throws below. So does a type of
      // '', which isn't counted as missing.
      if (given.type == null || given.id == null || given.id === '') return null;
      const type = readText(given.type).toLowerCase();
      const id = readText(given.id);
      if (!isLinkType(type) || !id) throw new Error('Invalid linked case record');
      const label = readRecordNames(caseId)(type, id);
      if (label === undefined) throw new Error('Linked case record was not found in this case');
      return { type, id, label };
    },

    readRecordNames,

    keepRecordNames(caseId) {
      const nameOf = readRecordNames(caseId);
      // all() fetches the pins before the first update, as better-sqlite3 refuses writes on a
      // connection while a query is being iterated.
      for (const { id, type, recordId, label } of linkedPins.all(caseId)) {
        const name = nameOf(type, recordId);
        // A pin whose record is already gone has no current name and keeps its stored label. Equal
        // labels aren't written again.
        if (name !== undefined && name !== label) setLabel.run(name, id);
      }
    },
  };
}

/**
 * Remembers the first value that is neither null nor undefined. If read throws, nothing is
 * remembered and the next call tries again.
 */
function once<Value>(read: () => Value): () => Value {
  let value: Value | undefined;
  return () => {
    value ??= read();
    return value;
  };
}

const isLinkType = (type: string): type is MapLinkType => MAP_LINK_TYPES.some((one) => one === type);

function createEmbeddedLists(db: Database) {
  const listOf = (column: 'vehicles_json' | 'orgs_json') => {
    // A column name can't be a bound parameter, so it is put into the SQL; the type of column
    // limits it to two fixed names.
    const list = db.prepare<[id: number], string | null>(`SELECT ${column} FROM cases WHERE id = ?`).pluck();
    return (caseId: number) => readJsonList(list.get(caseId) ?? null);
  };
  return { vehicles: listOf('vehicles_json'), organisations: listOf('orgs_json') };
}
