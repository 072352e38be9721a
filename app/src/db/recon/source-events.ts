import { QelError } from '../../shared/errors.ts';
import { alignedTimestamp } from '../../shared/recon/aligned-timestamp.ts';
import type { CaseUnit } from '../unit-of-work.ts';

/** What a row of a log says, in the order of these columns. */
const LOG_COLUMNS = [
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

/** One row of a log: a text for each of the columns above. */
export type ReconLogEvent = readonly string[] & { readonly length: (typeof LOG_COLUMNS)['length'] };
const PARSED_TS = LOG_COLUMNS.indexOf('parsed_ts');

/** One by one, the rows would take more than twice as long. */
const ROWS_AT_ONCE = 16;
const ROW = `(${Array(LOG_COLUMNS.length + 1)
  .fill('?')
  .join(', ')})`;

interface Target {
  readonly sessionId: number;
  readonly sourceId: number;
  readonly category: string;
  readonly offsetSeconds: number;
}

/** All events of a source at once. Each of these takes long for a large log. */
export interface SourceEvents {
  /** Throws if an analyst has worked on any of them. */
  assertSourceEventsReplaceable(sourceId: number): void;
  /** Puts them at their parsed times plus the offset. */
  align(sourceId: number, offsetSeconds: number): void;
  /** Replaces the source's events as the new ones are read. Returns their number. */
  replace(target: Target, events: Iterable<ReconLogEvent>): number;
}

const ANALYST_WORK = `
  is_excluded <> 0 OR exclude_reason <> '' OR review_note <> '' OR manual_order_override <> 0
  OR coalesce(corrected_fields_json, '') NOT IN ('', '{}') OR edited_at <> '' OR edited_by <> ''`;

export function createSourceEvents({ db, statements }: CaseUnit): SourceEvents {
  db.function('qel_aligned_timestamp', { deterministic: true }, (parsedTs, offset) =>
    alignedTimestamp(String(parsedTs ?? ''), Number(offset)),
  );
  const findAnalystWork = db.prepare<[sourceId: number]>(
    `SELECT 1 FROM recon_events WHERE source_id = ? AND (${ANALYST_WORK}) LIMIT 1`,
  );
  const align = db.prepare<[offsetSeconds: number, sourceId: number]>(
    'UPDATE recon_events SET recon_ts = qel_aligned_timestamp(parsed_ts, ?) WHERE source_id = ?',
  );

  const insertRows = (rows: number) =>
    db.prepare<[Target, readonly unknown[]]>(`
      INSERT INTO recon_events
        (session_id, source_id, category, recon_ts, title, ${LOG_COLUMNS.join(', ')}, conflict_flag)
      SELECT :sessionId, :sourceId, :category,
        iif(:offsetSeconds, qel_aligned_timestamp(parsed_ts, :offsetSeconds), parsed_ts), description, *
      FROM (
        SELECT ${[...LOG_COLUMNS, 'conflict_flag'].map((column, index) => `column${index + 1} AS ${column}`).join(', ')}
        FROM (VALUES ${Array(rows).fill(ROW).join(', ')}))`);

  return {
    assertSourceEventsReplaceable(sourceId) {
      if (!findAnalystWork.get(sourceId)) return;
      throw new QelError(
        'RECON_ANALYST_WORK_PRESERVED',
        'Remapping or reparsing is blocked because this source contains analyst work. The existing mapping and events have been preserved. Import a separate source to use a different mapping.',
      );
    },

    align: (sourceId, offsetSeconds) => void align.run(offsetSeconds, sourceId),

    replace(target, events) {
      statements.stmtDeleteReconSourceEvents.run(target.sourceId);
      const insert = insertRows(ROWS_AT_ONCE);
      let count = 0;
      let values: unknown[] = [];
      for (const event of markConflicts(events)) {
        values.push(...event);
        if (++count % ROWS_AT_ONCE) continue;
        insert.run(target, values);
        values = [];
      }
      if (values.length) insertRows(count % ROWS_AT_ONCE).run(target, values);
      return count;
    },
  };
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
