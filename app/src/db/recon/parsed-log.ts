/**
 * The events of a log on their way to the case database. They are first written to a private database file, so that the
 * case is locked only while they are copied, and not while the log is read.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { createConflictMarks } from '../../shared/recon/event-columns.ts';
import { escapePragmaString, openSqliteDatabase, supportsEncryption } from '../sqlite-driver.ts';

/** The columns of an event that come from its log. */
export const LOG_COLUMNS = [
  'original_ts',
  'parsed_ts',
  'event_type',
  'description',
  'source_system',
  'device',
  'person',
  'location',
  'vehicle',
  'organization',
  'raw_payload_json',
] as const;

/** What one row of a log says. */
export type ReconLogEvent = Readonly<Record<(typeof LOG_COLUMNS)[number], string>>;

/** One by one, the rows would take more than twice as long. */
const ROWS_AT_ONCE = 16;

export interface ParsedLogFile {
  readonly path: string;
  /** The case database's own passphrase, or null. */
  readonly key: string | null;
}

/**
 * Most logs are in order, so nearly all conflicts are already known here. To mark them in the case database would take as
 * long as to store the events.
 */
interface LogRow {
  readonly event: ReconLogEvent;
  isConflict: 0 | 1;
}

const valuesOf = (rows: readonly LogRow[]): readonly unknown[] =>
  rows.flatMap(({ event, isConflict }) => [...LOG_COLUMNS.map((column) => event[column]), isConflict]);

/** Writes the events to the file, in place of any that it has, and returns their number. */
export function writeParsedLog({ path, key }: ParsedLogFile, events: Iterable<ReconLogEvent>): number {
  const db = openSqliteDatabase(path, { key });
  try {
    // The file is worthless after a crash.
    db.pragma('journal_mode = OFF');
    db.pragma('synchronous = OFF');
    const columns = [...LOG_COLUMNS, 'conflict_flag'];
    const insertRows = (count: number) => {
      const row = `(${columns.map(() => '?').join()})`;
      return db.prepare<[readonly unknown[]]>(`INSERT INTO events VALUES ${Array(count).fill(row).join()}`);
    };
    db.exec(`DROP TABLE IF EXISTS events; CREATE TABLE events (${columns.join()}); BEGIN`);
    const insert = insertRows(ROWS_AT_ONCE);
    const waiting: LogRow[] = [];
    const markConflict = createConflictMarks<LogRow>((row) => {
      row.isConflict = 1;
    });
    let count = 0;
    for (const event of events) {
      const row: LogRow = { event, isConflict: 0 };
      if (event.parsed_ts) markConflict(row, event.parsed_ts);
      count++;
      // The last one waits, since the next event may be at the same time.
      if (waiting.push(row) > ROWS_AT_ONCE) insert.run(valuesOf(waiting.splice(0, ROWS_AT_ONCE)));
    }
    if (waiting.length) insertRows(waiting.length).run(valuesOf(waiting));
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
