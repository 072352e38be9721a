import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { GraphLinkedCase } from '../../shared/graph/graph-data.ts';
import { searchForm } from '../../shared/text.ts';
import { readText } from '../../shared/values/read.ts';
import { emailsIn, phonesIn } from '../cases/contacts.ts';
import { identityOf, isEmbeddedRecord } from '../cases/embedded-records.ts';
import { readJsonList } from '../json-columns.ts';
import type { RecordRow } from './graph-records.ts';

/**
 * What connects the cases of a workspace. To find it takes a look at everyone in every case, so it is found in a
 * worker, and kept until the database changes.
 */
export interface Connections {
  /** By id, in the order in which a node lists its cases. */
  readonly cases: ReadonlyMap<number, GraphLinkedCase>;
  /** The cases of each phone, e-mail address, tag and vehicle that is known in several, by node id in the same order. */
  readonly casesOf: ReadonlyMap<string, readonly number[]>;
  /** The people who share a name, a phone or an e-mail address, oldest first, by what `contactsOf` returns. */
  readonly people: ReadonlyMap<string, readonly number[]>;
}

/** What a person may share with others: their name, and the node ids of their phones and e-mail addresses. */
export function contactsOf({ first_name, last_name, phone, email }: RecordRow): string[] {
  const contacts: string[] = [];
  const first = searchForm(readText(first_name));
  const last = searchForm(readText(last_name));
  if (first && last) contacts.push(`name_${first} ${last}`);
  for (const { digits } of phonesIn(phone)) contacts.push(`phone_${digits}`);
  for (const address of emailsIn(email)) contacts.push(`email_${address}`);
  return contacts;
}

/** Reads all tables as of one moment, while others go on writing. */
export const findConnections = (db: Database): Connections => db.transaction(() => readConnections(db))();

function readConnections(db: Database): Connections {
  const cases = readCases(db);
  const places = new Map([...cases.keys()].map((caseId, place) => [caseId, place]));
  const inOrder = (caseIds: readonly number[]) =>
    [...new Set(caseIds)].sort((one, other) => Number(places.get(one)) - Number(places.get(other)));

  const casesOf = new Map<string, readonly number[]>();
  function addCases(nodeIds: readonly string[], rows: readonly OfCase[]): void {
    const caseIds = inOrder(rows.map((row) => row.case_id));
    if (caseIds.length < 2) return;
    for (const nodeId of nodeIds) {
      const known = casesOf.get(nodeId); // A vehicle's, by its other plate.
      casesOf.set(nodeId, known ? inOrder([...known, ...caseIds]) : caseIds);
    }
  }

  const people = findSharing(
    db
      .prepare<[], RecordRow>(
        'SELECT id, case_id, first_name, last_name, phone, email FROM case_people ORDER BY id',
      )
      .iterate(),
    contactsOf,
  );
  for (const [contact, group] of people) addCases([contact], group);
  const tags = db.prepare<[], OfCase & { readonly tag_id: number }>('SELECT tag_id, case_id FROM case_tags');
  for (const [tag, group] of findSharing(tags.iterate(), ({ tag_id }) => [`tag_${tag_id}`]))
    addCases([tag], group);
  for (const [, group] of findSharing(readVehicles(db), ({ plates }) => plates)) {
    addCases(
      group.map(({ nodeId }) => nodeId),
      group,
    );
  }
  return {
    cases,
    casesOf,
    people: new Map([...people].map(([contact, group]) => [contact, group.map(({ id }) => id)])),
  };
}

interface OfCase {
  readonly case_id: number;
}

/** The groups of rows that share a key with others. */
function findSharing<Row>(rows: Iterable<Row>, keysOf: (row: Row) => readonly string[]): Map<string, Row[]> {
  const firstOf = new Map<string, Row>();
  const groups = new Map<string, Row[]>(); // Most rows share nothing, and need no list.
  for (const row of rows) {
    for (const key of keysOf(row)) {
      const first = firstOf.get(key);
      const group = groups.get(key);
      if (group) group.push(row);
      else if (first) groups.set(key, [first, row]);
      else firstOf.set(key, row);
    }
  }
  return groups;
}

function* readVehicles(db: Database) {
  const lists = db.prepare<[], { readonly id: number; readonly vehicles_json: string }>(
    'SELECT id, vehicles_json FROM cases WHERE vehicles_json IS NOT NULL',
  );
  for (const { id, vehicles_json } of lists.iterate()) {
    for (const [place, vehicle] of readJsonList(vehicles_json).entries()) {
      yield {
        nodeId: `vehicle_${id}_${identityOf(vehicle) || place}`,
        case_id: id,
        plates: platesOf(vehicle),
      };
    }
  }
}

function readCases(db: Database): Map<number, GraphLinkedCase> {
  const { compare } = new Intl.Collator();
  return new Map(
    db
      .prepare<[], GraphLinkedCase>(`
        SELECT id, ifnull(case_no, '') AS caseNo, ifnull(title, '') AS title, ifnull(status, '') AS status FROM cases`)
      .all()
      .map((row) => ({ row, text: `${row.caseNo}|${row.title}|${row.id}`.toLowerCase() }))
      .sort((one, other) => compare(one.text, other.text))
      .map(({ row }) => [row.id, row]),
  );
}

/** What people write where nothing is known. */
const PLACEHOLDERS: readonly string[] = ['UNKNOWN', 'NONE', 'NA'];

/** A vehicle's VIN and plate, without blanks and punctuation. Vowel signs count: in Nepal, they name the district. */
function platesOf(vehicle: unknown): string[] {
  if (!isEmbeddedRecord(vehicle)) return [];
  const { vin, plate, license_plate, registration } = vehicle;
  return [vin, plate || license_plate || registration]
    .map((text) =>
      readText(text)
        .normalize('NFKC')
        .toUpperCase()
        .replace(/[^\p{L}\p{M}\p{N}]/gu, ''),
    )
    .filter((key) => key.length >= 2 && !PLACEHOLDERS.includes(key));
}
