import { basename } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { QelError } from '../shared/errors.ts';
import {
  isDescendantPath,
  isSamePath,
  type PublicationJournalRecord,
  type StagingAnswer,
  type StagingQuestion,
} from '../utils/files/index.ts';
import { INTAKE_AUDIT_ROWS, recordsIntake } from './intake-transaction.ts';
import { namesPath, PATH_COLUMNS, pathParameters } from './path-columns.ts';

/** The members of vehicles and of audit metadata that hold a path. */
const PATH_MEMBERS: ReadonlySet<string> = new Set([
  'photoOriginalPath',
  'originalPath',
  'filePath',
  'previousFilePath',
]);

const WINDOW_ROWS = 2048;
/** Smaller, since a case's row holds its vehicles' thumbnails. */
const WINDOW_CASES = 32;
const RANDOM_ID = /[0-9a-f]{8}-[0-9a-f-]{27}/i;

/** One thing to look for in one table, a window of rows at a time. */
interface Search {
  readonly table: string;
  readonly windowRows?: number;
  look(rows: RowRange): Partial<Pick<Findings, 'isReferenced' | 'isRegistered'>> | undefined;
}

interface RowRange {
  readonly after: number;
  readonly last: number;
}

interface Findings {
  isReferenced: boolean;
  isRegistered: boolean;
}

/** Only the code reaches the log. */
const unresolved = (code: string, cause?: unknown): QelError =>
  new QelError(code, 'Staging references could not be checked. The folder was kept.', { cause });

/**
 * Tells whether the open case database names an operation's folder or one of its candidates, and whether its intake
 * was registered. It searches for the random id in their names, so no recorded path has to be opened.
 * Throws when the database changes meanwhile.
 */
export async function scanIntegrityStagingReferences(
  db: Database,
  question: StagingQuestion,
  isSameWorkspace: () => boolean,
): Promise<StagingAnswer> {
  const stamp = () => {
    if (db.inTransaction || !isSameWorkspace()) throw unresolved('reference_workspace_changed');
    // The first number counts the commits of other connections, the second the changes of this one.
    return `${db.pragma('data_version', { simple: true })}:${db.prepare('SELECT total_changes()').pluck().get()}`;
  };
  const first = stamp();
  const isCurrent = () => stamp() === first;

  let isRegistered = false;
  for (const { table, windowRows = WINDOW_ROWS, look } of searchesFor(db, question)) {
    for (const rows of windowsOf(db, table, windowRows)) {
      const found = look(rows);
      if (found?.isReferenced) return { isReferenced: true, registration: 'unknown', isCurrent };
      isRegistered ||= Boolean(found?.isRegistered);
      await nextTurn();
      if (!isCurrent()) throw unresolved('reference_database_changed');
    }
  }
  const isMissing = !isRegistered && question.journal && knewCaseBefore(db, question.journal);
  const registration = isRegistered ? 'found' : isMissing ? 'missing' : 'unknown';
  return { isReferenced: false, registration, isCurrent };
}

function* windowsOf(db: Database, table: string, count: number): Generator<RowRange> {
  const findLast = db
    .prepare<[number, number], number | null>(
      `SELECT max(id) FROM (SELECT rowid AS id FROM ${table} WHERE rowid > ? ORDER BY rowid LIMIT ?)`,
    )
    .pluck();
  let after = Number.MIN_SAFE_INTEGER;
  for (;;) {
    const last = findLast.get(after, count);
    if (typeof last !== 'number') return;
    yield { after, last };
    after = last;
  }
}

/** A replaced or reset database can't prove that an older intake was never registered. */
const knewCaseBefore = (db: Database, { context, createdAt }: PublicationJournalRecord): boolean =>
  db.prepare('SELECT 1 FROM logs WHERE case_id = ? AND ts < ? LIMIT 1').get(context.caseId, createdAt) !==
  undefined;

function searchesFor(db: Database, { directory, candidates, journal }: StagingQuestion): Search[] {
  const targets = [directory, ...candidates];
  const ids = [...new Set(targets.map((path) => RANDOM_ID.exec(basename(path))?.[0] ?? basename(path)))].map(
    (id) => id.toLowerCase(),
  );
  const outputs = journal?.entries.map(({ finalPath }) => finalPath) ?? [];
  const given = {
    ...pathParameters(journal?.context.workspaceId ?? '', outputs),
    ...Object.fromEntries(ids.map((id, index) => [`id${index}`, id])),
  };
  const inWindow = 'rowid > @after AND rowid <= @last';
  const namesTarget = (column: string) =>
    ids.map((_id, index) => `instr(lower(${column}), @id${index})`).join(' OR ');

  const inColumns = PATH_COLUMNS.map((pathColumns): Search => {
    const { table, columns } = pathColumns;
    const query = db.prepare<object, Findings>(`
      SELECT max(${columns.map(namesTarget).join(' OR ')}) AS isReferenced,
        max(${namesPath(pathColumns)}) AS isRegistered
      FROM ${table} WHERE ${inWindow}`);
    return { table, look: (rows) => query.get({ ...given, ...rows }) };
  });

  const packages = db
    .prepare<RowRange, string>(`SELECT file_path FROM packages WHERE file_path <> '' AND ${inWindow}`)
    .pluck();
  const isAround = (folder: string) =>
    targets.some((target) => isSamePath(folder, target) || isDescendantPath(folder, target));
  const aroundTargets: Search = {
    table: 'packages',
    look: (rows) => ({ isReferenced: packages.all(rows).some(isAround) }),
  };

  const inJson = (table: string, column: string, condition: string, windowRows: number): Search => {
    const query = db
      .prepare<object, string>(`
        SELECT ${column} FROM ${table}
        WHERE ${inWindow} AND ${condition} AND (${namesTarget(column)} OR instr(${column}, '\\u'))`)
      .pluck();
    const look = (rows: RowRange) => {
      const found = query
        .all({ ...given, ...rows })
        .map((text) => readMetadata(text, ids, basename(directory)));
      return {
        isReferenced: found.some(({ isReferenced }) => isReferenced),
        isRegistered: found.some(({ isRegistered }) => isRegistered),
      };
    };
    return { table, windowRows, look };
  };
  return [
    ...inColumns,
    aroundTargets,
    inJson('cases', 'vehicles_json', 'TRUE', WINDOW_CASES),
    inJson('logs', 'meta_json', INTAKE_AUDIT_ROWS, WINDOW_ROWS),
  ];
}

/** Parses the JSON, since escapes can hide an id from a text search. */
function readMetadata(text: string, ids: readonly string[], operationId: string): Findings {
  let isReferenced = false;
  let value: unknown;
  try {
    value = JSON.parse(text, (member, path) => {
      const isPath = PATH_MEMBERS.has(member) && typeof path === 'string';
      isReferenced ||= isPath && ids.some((id) => path.toLowerCase().includes(id));
      return path;
    });
  } catch (error) {
    throw unresolved('invalid_reference_metadata', error);
  }
  return { isReferenced, isRegistered: recordsIntake(value, operationId) };
}
