import { QelError } from '../../shared/errors.ts';
import { alignedTimestamp } from '../../shared/recon/aligned-timestamp.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { LOG_COLUMNS } from './parsed-log.ts';

interface Target {
  readonly sessionId: number;
  readonly sourceId: number;
  readonly category: string;
  readonly offsetSeconds: number;
  /** The log runs backwards, and its events of one second, too. */
  readonly isNewestFirst: boolean;
}

/** All events of a source at once. Each of these takes long for a large log. */
export interface SourceEvents {
  /** Throws if an analyst has worked on any of them. */
  assertSourceEventsReplaceable(sourceId: number): void;
  /** Puts them at their parsed times plus the offset. */
  align(sourceId: number, offsetSeconds: number): void;
  /** Replaces the source's events by those of `parsed_log.events`. */
  replace(target: Target): void;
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

  return {
    assertSourceEventsReplaceable(sourceId) {
      if (!findAnalystWork.get(sourceId)) return;
      throw new QelError(
        'RECON_ANALYST_WORK_PRESERVED',
        'Remapping or reparsing is blocked because this source contains analyst work. The existing mapping and events have been preserved. Import a separate source to use a different mapping.',
      );
    },

    align: (sourceId, offsetSeconds) => void align.run(offsetSeconds, sourceId),

    replace({ isNewestFirst, ...target }) {
      statements.stmtDeleteReconSourceEvents.run(target.sourceId);
      db.prepare<[typeof target]>(`
        INSERT INTO recon_events
          (session_id, source_id, category, recon_ts, title, ${LOG_COLUMNS}, conflict_flag)
        SELECT :sessionId, :sourceId, :category,
          iif(:offsetSeconds, qel_aligned_timestamp(parsed_ts, :offsetSeconds), parsed_ts), description, ${LOG_COLUMNS}, conflict_flag
        FROM parsed_log.events ORDER BY rowid ${isNewestFirst ? 'DESC' : ''}`).run(target);
    },
  };
}
