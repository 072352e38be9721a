import type { Database } from 'better-sqlite3-multiple-ciphers';
import { readId, readText } from '../../shared/values/read.ts';
import { readJsonList } from '../json-columns.ts';
import { identityOf } from './embedded-records.ts';

/** One end of a link. */
export interface GraphNode {
  /** Whether the record behind it is still there. */
  readonly exists: boolean;
  readonly type: string;
  readonly id: string;
  /** The cases that the record belongs to. */
  readonly caseIds: readonly number[];
}

type FindCases = (db: Database, id: string) => number[];

/** Rows that are found by their own id, and the column that names their case. */
const byRowId =
  (table: string, owner = 'case_id', key = 'id'): FindCases =>
  (db, id) =>
    db
      .prepare<[id: number], number>(`SELECT ${owner} FROM ${table} WHERE ${key} = ?`)
      .pluck()
      .all(readId(id));

/** People who share a phone number or an address. One who has none shares nothing. */
const byContact =
  (column: 'phone' | 'email', keyOf: (text: string) => string): FindCases =>
  (db, id) => {
    const people = db.prepare<[], [caseId: number, contact: string]>(
      `SELECT case_id, ${column} FROM case_people WHERE ${column} IS NOT NULL ORDER BY id`,
    );
    const key = keyOf(id);
    const sharing = people
      .raw()
      .all()
      .filter(([, contact]) => key && keyOf(contact) === key);
    return sharing.map(([caseId]) => caseId);
  };

/** Records inside a case's row: by their identity, or by their place for one that has none yet. */
const byEmbeddedId =
  (column: 'vehicles_json' | 'orgs_json'): FindCases =>
  (db, id) => {
    const [, caseId, entity = ''] = /^(\d+)_(.+)$/s.exec(id) ?? [];
    const wanted = entity.trim();
    const stored = db
      .prepare<[id: number], string | null>(`SELECT ${column} FROM cases WHERE id = ?`)
      .pluck()
      .get(readId(caseId));
    const isIt = (entry: unknown, place: number) => (identityOf(entry) || String(place)) === wanted;
    return readJsonList(stored ?? null).some(isIt) ? [readId(caseId)] : [];
  };

const NODE_TYPES: ReadonlyMap<string, FindCases> = new Map([
  ['case', byRowId('cases', 'id')],
  ['person', byRowId('case_people')],
  ['address', byRowId('case_places')],
  ['asset', byRowId('case_assets')],
  ['alarm', byRowId('case_alarms')],
  ['file', byRowId('evidence')],
  ['evidence', byRowId('evidence')],
  ['statement', byRowId('case_statements')],
  ['tag', byRowId('case_tags', 'case_id', 'tag_id')],
  ['phone', byContact('phone', (text) => text.replace(/\D/g, ''))],
  ['email', byContact('email', (text) => text.trim().toLowerCase())],
  ['vehicle', byEmbeddedId('vehicles_json')],
  ['organization', byEmbeddedId('orgs_json')],
]);

export const GRAPH_NODE_TYPES: ReadonlySet<string> = new Set(NODE_TYPES.keys());

export function normalizeNodeType(value: unknown): string {
  const type = readText(value).toLowerCase();
  return type === 'org' ? 'organization' : type;
}

export const normalizeNodeId = (value: unknown): string => readText(value).slice(0, 320);

/** Finds the record that a link's end names, in whatever case it is. */
export function resolveGraphNode(
  { db }: { readonly db: Database },
  givenType: unknown,
  givenId: unknown,
): GraphNode {
  const type = normalizeNodeType(givenType);
  const id = normalizeNodeId(givenId);
  const find = db.open && id ? NODE_TYPES.get(type) : undefined;
  const caseIds = [...new Set(find?.(db, id))];
  return { exists: caseIds.length > 0, type, id, caseIds };
}
