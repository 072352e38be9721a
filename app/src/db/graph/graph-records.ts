import type { Database } from 'better-sqlite3-multiple-ciphers';
import { type GraphNodeType, splitNodeId } from '../../shared/graph/graph-data.ts';
import { readText } from '../../shared/values/read.ts';

/** A row with the columns that a graph shows. Whole rows would take several times as long to reach the page. */
export interface RecordRow {
  readonly id: number;
  readonly case_id: number;
  readonly [column: string]: unknown;
}

const KINDS = ['case', 'person', 'address', 'asset', 'alarm', 'item', 'statement', 'tag', 'lists'] as const;
type Kind = (typeof KINDS)[number];

/** What a graph is built from. A tag has a row for each of its cases; `lists` are a case's vehicles and organisations. */
export type GraphRecords = Readonly<Record<Kind, Map<number | string, RecordRow>>>;

export const createRecords = (): GraphRecords =>
  Object.fromEntries(KINDS.map((kind) => [kind, new Map()])) as GraphRecords;

const compareTexts = (one: string, other: string): number => Number(one > other) - Number(one < other);
const byId = (one: RecordRow, other: RecordRow): number => one.id - other.id || one.case_id - other.case_id;
const newestFirst = (one: RecordRow, other: RecordRow): number =>
  compareTexts(readText(other.opened_at), readText(one.opened_at)) || byId(other, one);
const ORDER: Readonly<Partial<Record<Kind, typeof byId>>> = {
  case: newestFirst,
  lists: newestFirst,
  statement: (one, other) =>
    one.case_id - other.case_id ||
    Number(one.statement_number) - Number(other.statement_number) ||
    Number(one.revision_number) - Number(other.revision_number),
};

/** Records come in the order in which they were made, statements by number, and cases newest first. */
export const inOrder = (records: GraphRecords, kind: Kind): readonly RecordRow[] =>
  [...records[kind].values()].sort(ORDER[kind] ?? byId);

/** Where the record behind a node is. Phones and e-mail addresses are found through the people who have them. */
export const KIND_OF: ReadonlyMap<GraphNodeType, Kind> = new Map([
  ['case', 'case'],
  ['person', 'person'],
  ['address', 'address'],
  ['asset', 'asset'],
  ['alarm', 'alarm'],
  ['file', 'item'],
  ['evidence', 'item'],
  ['statement', 'statement'],
  ['tag', 'tag'],
  ['vehicle', 'lists'],
  ['organization', 'lists'],
]);

export interface RecordReader {
  /** Adds all records of the cases. */
  addCases(records: GraphRecords, caseIds: readonly number[], kinds?: readonly Kind[]): void;
  /** Adds single records of any case. Phones and e-mail addresses have none. */
  addNodes(records: GraphRecords, nodeIds: Iterable<string>): void;
}

export function createRecordReader(db: Database): RecordReader {
  function select(source: string, columns: string, owner = 'case_id', id = 'id') {
    const prepare = (column: string) =>
      db.prepare<[ids: string], RecordRow>(
        `SELECT ${columns} FROM ${source} WHERE ${column} IN (SELECT value FROM json_each(?))`,
      );
    return { ofCases: prepare(owner), single: prepare(id) };
  }
  const statements: Readonly<Record<Kind, ReturnType<typeof select>>> = {
    case: select(
      'cases',
      `id, id AS case_id, case_no, title, description, type, priority, status, investigator, secondary_investigator,
       police_ref, classification_code, opened_at`,
      'id',
    ),
    person: select('case_people', 'id, case_id, first_name, last_name, role, phone, email'),
    address: select('case_places', 'id, case_id, street, city, province, notes'),
    asset: select('case_assets', 'id, case_id, name, asset_number, type, serial, value'),
    alarm: select(
      'case_alarms',
      'id, case_id, device_name, device_type, device_identifier, event_at, response_type, notes',
    ),
    item: select(
      'evidence',
      'id, case_id, item_type, original_name, stored_name, doc_type, priority_tag, size_bytes, created_at',
    ),
    statement: select(
      'case_statements',
      `id, case_id, statement_number, revision_number, provider_entity_type, provider_entity_id, provider_name,
       provider_role, statement_form, title, status, taken_at`,
    ),
    tag: select('case_tags JOIN tags ON tags.id = tag_id', 'tags.id, case_id, name', 'case_id', 'tag_id'),
    lists: select('cases', 'id, id AS case_id, opened_at, vehicles_json, orgs_json', 'id'),
  };

  function add(records: GraphRecords, kind: Kind, by: 'ofCases' | 'single', ids: Iterable<number>): void {
    for (const row of statements[kind][by].iterate(JSON.stringify([...ids]))) {
      records[kind].set(kind === 'tag' ? `${row.id} ${row.case_id}` : row.id, row);
    }
  }

  return {
    addCases(records, caseIds, kinds = KINDS) {
      for (const kind of kinds) add(records, kind, 'ofCases', caseIds);
    },
    addNodes(records, nodeIds) {
      const ids = new Map<Kind, Set<number>>();
      for (const nodeId of nodeIds) {
        const [type, key] = splitNodeId(nodeId);
        const kind = KIND_OF.get(type);
        const id = Number.parseInt(key, 10);
        if (kind && !records[kind].has(id)) ids.set(kind, (ids.get(kind) ?? new Set()).add(id));
      }
      for (const [kind, wanted] of ids) add(records, kind, 'single', wanted);
    },
  };
}
