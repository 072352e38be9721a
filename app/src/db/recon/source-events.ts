import { QelError } from '../../shared/errors.ts';
import { alignedTimestamp } from '../../shared/recon/aligned-timestamp.ts';
import type { CaseUnit } from '../unit-of-work.ts';

/** What a row of a log says, in the order of these columns. */
const STAGED_COLUMNS = [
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

/** One event of a log that has just been parsed: a text for each of the columns above. */
export type StagedReconEvent = readonly string[] & { readonly length: (typeof STAGED_COLUMNS)['length'] };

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
  /** Collects new events in memory, without the write lock. */
  stage(events: Iterable<StagedReconEvent>): void;
  /** Replaces the source's events by the staged ones, and returns their number. */
  replaceByStaged(target: Target): number;
}

const ANALYST_WORK = `
  is_excluded <> 0 OR exclude_reason <> '' OR review_note <> '' OR manual_order_override <> 0
  OR coalesce(corrected_fields_json, '') NOT IN ('', '{}') OR edited_at <> '' OR edited_by <> ''`;

/** Conflicts within the log are marked as it is stored. That is far quicker than afterwards. */
const REPEATED_TIMES = `
  SELECT parsed_ts FROM temp.staged_recon_events WHERE parsed_ts <> '' GROUP BY parsed_ts HAVING count(*) > 1`;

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

  return {
    assertSourceEventsReplaceable(sourceId) {
      if (!findAnalystWork.get(sourceId)) return;
      throw new QelError(
        'RECON_ANALYST_WORK_PRESERVED',
        'Remapping or reparsing is blocked because this source contains analyst work. The existing mapping and events have been preserved. Import a separate source to use a different mapping.',
      );
    },

    align: (sourceId, offsetSeconds) => void align.run(offsetSeconds, sourceId),

    stage(events) {
      db.exec(`
        DROP TABLE IF EXISTS temp.staged_recon_events;
        CREATE TEMP TABLE staged_recon_events (${STAGED_COLUMNS.join(', ')})`);
      const insert = db.prepare(
        `INSERT INTO temp.staged_recon_events VALUES (${STAGED_COLUMNS.map(() => '?').join(', ')})`,
      );
      // It writes nothing that lasts, so it takes no lock and needs no audit row.
      db.transaction(() => {
        for (const event of events) insert.run(event);
      })();
    },

    replaceByStaged({ sessionId, sourceId, category, offsetSeconds }) {
      statements.stmtDeleteReconSourceEvents.run(sourceId);
      const { changes } = db
        .prepare(`
          INSERT INTO recon_events
            (session_id, source_id, category, recon_ts, title, conflict_flag, ${STAGED_COLUMNS.join(', ')})
          SELECT :sessionId, :sourceId, :category,
            iif(:offsetSeconds = 0, parsed_ts, qel_aligned_timestamp(parsed_ts, :offsetSeconds)),
            description, parsed_ts IN (${REPEATED_TIMES}), ${STAGED_COLUMNS.join(', ')}
          FROM temp.staged_recon_events ORDER BY rowid`)
        .run({ sessionId, sourceId, category, offsetSeconds });
      db.exec('DROP TABLE temp.staged_recon_events');
      return changes;
    },
  };
}
