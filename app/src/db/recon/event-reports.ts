/** What reports and packages say of a session's events. Each reads all of them, so call it in a worker. */
import { createHash } from 'node:crypto';
import { closeSync, fsyncSync, openSync, writeSync } from 'node:fs';
import { basename } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { encodeCsvRows } from '../../shared/csv.ts';
import type { ReconSource } from '../../shared/recon/recon-records.ts';
import { stableJson } from '../../shared/values/stable-json.ts';
import { IN_CONFLICT } from './recon-statements.ts';

/**
 * Included and excluded add up to the total. The counts from conflicts to missingTime are taken
 * independently, so one event can be in several of them.
 */
export interface ReconEventSummary {
  readonly total: number;
  readonly included: number;
  readonly excluded: number;
  readonly conflicts: number;
  readonly corrected: number;
  readonly reviewNotes: number;
  /** Events without a place on the timeline. */
  readonly missingTime: number;
  /** The most frequent first. */
  readonly categories: readonly { readonly label: string; readonly count: number }[];
}

/**
 * Reads the events twice, once for the counts and once for the categories, and derives the
 * included ones from the difference.
 */
export function summarizeReconEvents(db: Database, sessionId: number): ReconEventSummary {
  // SQL's total() gives 0 where sum() would give null, so a session without events still yields
  // numbers. A time that julianday can't read counts as missing, just like an empty or null one.
  const counts = db
    .prepare<[object], Omit<ReconEventSummary, 'included' | 'categories'>>(`
      SELECT count(*) AS total, total(coalesce(is_excluded, 0) <> 0) AS excluded, total(${IN_CONFLICT}) AS conflicts,
        total(coalesce(corrected_fields_json, '') NOT IN ('', '{}')) AS corrected,
        total(trim(coalesce(review_note, '')) <> '') AS reviewNotes,
        total(julianday(nullif(recon_ts, '')) IS NULL) AS missingTime
      FROM recon_events event WHERE session_id = :sessionId`)
    .get({ sessionId });
  // Null and empty categories share one label. Sorting by label after the count keeps the order of
  // equally frequent categories the same on each run.
  const categories = db
    .prepare<[number], { readonly label: string; readonly count: number }>(`
      SELECT coalesce(nullif(category, ''), 'Uncategorized') AS label, count(*) AS count
      FROM recon_events WHERE session_id = ? GROUP BY label ORDER BY count DESC, label`)
    .all(sessionId);
  const found = counts ?? {
    total: 0,
    excluded: 0,
    conflicts: 0,
    corrected: 0,
    reviewNotes: 0,
    missingTime: 0,
  };
  return { ...found, included: found.total - found.excluded, categories };
}

/** The columns of the CSV, each with its SQL. */
const EVENT_COLUMNS: readonly (readonly [heading: string, value: string])[] = [
  ['Event ID', 'event.id'],
  ['Session ID', 'event.session_id'],
  ['Source ID', 'event.source_id'],
  ['Source Name', "''"],
  ['Category', 'event.category'],
  ['Original Timestamp', 'original_ts'],
  ['Parsed Timestamp', 'parsed_ts'],
  ['Reconstructed Timestamp', 'recon_ts'],
  ['Event Type', 'event_type'],
  ['Title', 'title'],
  ['Description', 'description'],
  ['Source System', 'source_system'],
  ['Device', 'device'],
  ['Person', 'person'],
  ['Location', 'location'],
  ['Vehicle', 'vehicle'],
  ['Organization', 'organization'],
  ['Excluded', "iif(coalesce(is_excluded, 0), 'true', 'false')"],
  ['Exclude Reason', 'exclude_reason'],
  ['Corrected Fields JSON', "coalesce(nullif(corrected_fields_json, ''), '{}')"],
  ['Review Note', 'review_note'],
  ['Manual Order Override', 'coalesce(manual_order_override, 0)'],
  ['Source Precedence', 'coalesce(source_precedence, 0)'],
  ['Conflict', `iif(${IN_CONFLICT}, 'true', 'false')`],
  ['Edited At', 'edited_at'],
  ['Edited By', 'edited_by'],
];
/**
 * Gives -1 for a heading that isn't in the list, so a heading renamed there must be renamed in the
 * lookup below too. Otherwise its cells would quietly lose their special treatment.
 */
const placeOf = (heading: string) => EVENT_COLUMNS.findIndex(([one]) => one === heading);
/**
 * These are positions 2, 3 and 19 of a row. They are looked up so that columns can be moved or
 * added without changing the writer.
 */
const [SOURCE_ID, SOURCE_NAME, CORRECTED] = ['Source ID', 'Source Name', 'Corrected Fields JSON'].map(
  placeOf,
);
/**
 * Limits how many rows are held in memory. The heading counts as a row, so 2500 events are written
 * in batches of 999, 1000 and 501.
 */
const ROWS_AT_ONCE = 1000;

export interface EventsCsvRequest {
  readonly sessionId: number;
  /** The session's, for their names. */
  readonly sources: readonly ReconSource[];
  /** Must be free. */
  readonly path: string;
}

/**
 * The hash and the size are those of the bytes as written, and the count leaves out the heading.
 */
export interface WrittenEventsCsv {
  readonly sha256: string;
  readonly sizeBytes: number;
  readonly eventCount: number;
}

/**
 * Writes the whole chronology, excluded events included. The same events give the same bytes, whose hash goes into
 * reports. Events without a time come as if they were of 1970.
 */
export function writeReconEventsCsv(
  db: Database,
  { sessionId, sources, path }: EventsCsvRequest,
): WrittenEventsCsv {
  // A source without a name goes by the last part of its file path.
  const names = new Map(
    sources.map(({ id, sourceName, filePath }) => [id, sourceName || basename(filePath)]),
  );
  // Raw rows are arrays in the order of EVENT_COLUMNS, which is what keeps cells under their
  // headings. The 1970 time serves only for sorting, and the cell keeps what is stored. The id
  // comes last in the order to settle ties, without which the same events could give different
  // bytes.
  const rows = db
    .prepare<[object], unknown[]>(`
      SELECT ${EVENT_COLUMNS.map(([, value]) => value)}
      FROM recon_events event JOIN recon_sources source ON source.id = event.source_id
      WHERE event.session_id = :sessionId
      ORDER BY iif(julianday(nullif(recon_ts, '')) IS NULL, '1970-01-01T00:00:00.000Z', recon_ts),
        coalesce(source_precedence, 0), coalesce(manual_order_override, 0), event.id`)
    .raw();
  const hash = createHash('sha256');
  // The flag makes opening fail if the path exists, so an earlier file is never overwritten.
  const file = openSync(path, 'wx');
  let sizeBytes = 0;
  let eventCount = 0;
  let waiting: unknown[][] = [EVENT_COLUMNS.map(([heading]) => heading)];
  // Hashes and writes the same buffer, so the hash needs no second pass over the file. Batches
  // simply follow one another, which relies on the encoder ending the last row with a line break.
  function write(): void {
    const bytes = Buffer.from(encodeCsvRows(waiting));
    hash.update(bytes);
    // One call may write fewer bytes than it was given, so the rest is written from where it
    // stopped.
    for (let written = 0; written < bytes.length; ) written += writeSync(file, bytes, written);
    sizeBytes += bytes.length;
    waiting = [];
  }
  try {
    for (const row of rows.iterate({ sessionId })) {
      eventCount++;
      waiting.push(
        row.map((value, column) => {
          // The SQL leaves this cell empty, and the name is filled in from the source id in the
          // same row.
          if (column === SOURCE_NAME) return names.get(Number(row[SOURCE_ID as number]));
          // Puts the keys in a fixed order, so {"b":1,"a":[null]} becomes {"a":[null],"b":1} and
          // equal corrections give equal bytes. The SQL has already turned null and empty text
          // into '{}', which parses.
          return column === CORRECTED ? stableJson(JSON.parse(String(value))) : value;
        }),
      );
      if (waiting.length === ROWS_AT_ONCE) write();
    }
    // Writes the last, partly filled batch. For a session without events that is the heading
    // alone.
    if (waiting.length) write();
    // Forces the data to disk before the hash is handed out.
    fsyncSync(file);
  } finally {
    // Runs after a failure too, in which case the rows written so far stay at the path.
    closeSync(file);
  }
  return { sha256: hash.digest('hex'), sizeBytes, eventCount };
}
