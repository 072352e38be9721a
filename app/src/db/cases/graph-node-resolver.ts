import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { GraphNodeType } from '../../shared/graph/graph-data.ts';
import { readId, readText } from '../../shared/values/read.ts';
import { readJsonList } from '../json-columns.ts';
import { emailsIn, phonesIn } from './contacts.ts';
import { identityOf } from './embedded-records.ts';

/** One end of a link. */
export interface LinkEnd {
  /** Whether the record behind it is still there. */
  readonly exists: boolean;
  readonly type: string;
  readonly id: string;
  /** The cases that the record belongs to. */
  readonly caseIds: readonly number[];
}

type FindCases = (id: string) => readonly number[];

/** Rows that are found by their own id, and the column that names their case. */
const byRowId =
  (table: string, owner = 'case_id', key = 'id') =>
  (db: Database): FindCases => {
    const owners = db.prepare<[id: number], number>(`SELECT ${owner} FROM ${table} WHERE ${key} = ?`).pluck();
    return (id) => owners.all(readId(id));
  };

/** The people who have a phone number or an e-mail address. */
const byContact =
  (column: 'phone' | 'email', keysIn: (text: string) => readonly string[]) =>
  (db: Database): FindCases => {
    const people = db.prepare<[], [caseId: number, contact: string]>(
      `SELECT case_id, ${column} FROM case_people WHERE ${column} IS NOT NULL ORDER BY id`,
    );
    const sharing = new Map<string, number[]>();
    for (const [caseId, contact] of people.raw().iterate()) {
      for (const key of keysIn(contact)) {
        const known = sharing.get(key);
        if (known) known.push(caseId);
        else sharing.set(key, [caseId]);
      }
    }
    return (id) => keysIn(id).flatMap((key) => sharing.get(key) ?? []);
  };

/** Records inside a case's row: by their identity, or by their place for one that has none yet. */
const byEmbeddedId =
  (column: 'vehicles_json' | 'orgs_json') =>
  (db: Database): FindCases => {
    const lists = db.prepare<[id: number], string | null>(`SELECT ${column} FROM cases WHERE id = ?`).pluck();
    return (id) => {
      const [, caseId, entity = ''] = /^(\d+)_(.+)$/s.exec(id) ?? [];
      const wanted = entity.trim();
      const isIt = (entry: unknown, place: number) => (identityOf(entry) || String(place)) === wanted;
      return readJsonList(lists.get(readId(caseId)) ?? null).some(isIt) ? [readId(caseId)] : [];
    };
  };

const FINDERS: Readonly<Record<GraphNodeType, (db: Database) => FindCases>> = {
  case: byRowId('cases', 'id'),
  person: byRowId('case_people'),
  address: byRowId('case_places'),
  asset: byRowId('case_assets'),
  alarm: byRowId('case_alarms'),
  file: byRowId('evidence'),
  evidence: byRowId('evidence'),
  statement: byRowId('case_statements'),
  tag: byRowId('case_tags', 'case_id', 'tag_id'),
  phone: byContact('phone', (text) => phonesIn(text).map(({ digits }) => digits)),
  email: byContact('email', emailsIn),
  vehicle: byEmbeddedId('vehicles_json'),
  organization: byEmbeddedId('orgs_json'),
};
const isNodeType = (type: string): type is GraphNodeType => Object.hasOwn(FINDERS, type);

export function normalizeNodeType(value: unknown): string {
  const type = readText(value).toLowerCase();
  return type === 'org' ? 'organization' : type;
}

export const normalizeNodeId = (value: unknown): string => readText(value).slice(0, 320);

/**
 * Returns a function that resolves a link's end to its record, in any case. Use it for many ends at once: the people
 * of all cases are read only once.
 */
export function createGraphNodeResolver({ db }: { readonly db: Database }) {
  const finders = new Map<string, FindCases>();

  function finderOf(type: string): FindCases | undefined {
    if (!finders.has(type) && isNodeType(type)) finders.set(type, FINDERS[type](db));
    return finders.get(type);
  }

  return (givenType: unknown, givenId: unknown): LinkEnd => {
    const type = normalizeNodeType(givenType);
    const id = normalizeNodeId(givenId);
    const caseIds = db.open && id ? [...new Set(finderOf(type)?.(id))] : [];
    return { exists: caseIds.length > 0, type, id, caseIds };
  };
}

/** The same for one end. */
export const resolveGraphNode = (database: { readonly db: Database }, type: unknown, id: unknown): LinkEnd =>
  createGraphNodeResolver(database)(type, id);
