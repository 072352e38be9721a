/**
 * The events of a log on their way to the case database. They are first written to a private database file, so that the
 * case is locked only while they are copied, and not while the log is read.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { escapePragmaString, openSqliteDatabase, supportsEncryption } from '../sqlite-driver.ts';

/** The texts that an event takes over from its log as they are. */
export const TEXT_COLUMNS = [
  'event_type',
  'description',
  'source_system',
  'device',
  'person',
  'location',
  'vehicle',
  'organization',
] as const;

/** What a row of a log says, in the order of these columns. */
export const LOG_COLUMNS = ['original_ts', 'parsed_ts', ...TEXT_COLUMNS, 'raw_payload_json'] as const;

/** One row of a log: a text for each of the columns above. */
export type ReconLogEvent = readonly string[] & { readonly length: (typeof LOG_COLUMNS)['length'] };
const PARSED_TS = LOG_COLUMNS.indexOf('parsed_ts');

/** One by one, the rows would take more than twice as long. */
const ROWS_AT_ONCE = 16;

export interface ParsedLogFile {
  readonly path: string;
  /** The case database's own passphrase, or null. */
  readonly key: string | null;
}

/** Writes the events to the file, in place of any that it has, and returns their number. */
export function writeParsedLog({ path, key }: ParsedLogFile, events: Iterable<ReconLogEvent>): number {
  const db = openSqliteDatabase(path, { key });
  try {
    // The file is worthless after a crash.
    db.pragma('journal_mode = OFF');
    db.pragma('synchronous = OFF');
    const columns = [...LOG_COLUMNS, 'conflict_flag'];
    const insertRows = (rows: number) => {
      const row = `(${columns.map(() => '?').join()})`;
      return db.prepare<[readonly unknown[]]>(`INSERT INTO events VALUES ${Array(rows).fill(row).join()}`);
    };
    db.exec(`DROP TABLE IF EXISTS events; CREATE TABLE events (${columns.join()}); BEGIN`);
    const insert = insertRows(ROWS_AT_ONCE);
    let count = 0;
    let values: unknown[] = [];
    for (const event of markConflicts(events)) {
      values.push(...event);
      if (++count % ROWS_AT_ONCE) continue;
      insert.run(values);
      values = [];
    }
    if (values.length) insertRows(count % ROWS_AT_ONCE).run(values);
    db.exec('COMMIT');
    return count;
  } finally {
    db.close();
  }
}

/** Lets the work read the events as the table `parsed_log.events`. It must not begin in a transaction. */
export function withParsedLog<Result>(
  db: Database,
  { path, key }: ParsedLogFile,
  work: () => Result,
): Result {
  // A file that is attached without a key gets that of the case database. An empty one says that it isn't encrypted.
  const withKey = supportsEncryption ? `KEY ${escapePragmaString(key ?? '')}` : '';
  db.prepare(`ATTACH ? AS parsed_log ${withKey}`).run(path);
  try {
    return work();
  } finally {
    db.exec('DETACH parsed_log');
  }
}

/**
 * Adds whether the event before or after it has the same time. As most logs are in order, few marks are missing, and to
 * make them all afterwards would take as long as to store the events.
 */
function* markConflicts(events: Iterable<ReconLogEvent>): Generator<readonly unknown[], void> {
  let timeBefore = '';
  let waiting: ReconLogEvent | undefined;
  function mark(event: ReconLogEvent, timeAfter = ''): readonly unknown[] {
    const time = event[PARSED_TS] as string;
    const isConflict = time !== '' && (time === timeBefore || time === timeAfter);
    timeBefore = time;
    return [...event, Number(isConflict)];
  }
  for (const event of events) {
    if (waiting) yield mark(waiting, event[PARSED_TS]);
    waiting = event;
  }
  if (waiting) yield mark(waiting);
}
