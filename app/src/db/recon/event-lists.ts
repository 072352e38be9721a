import type { Database } from 'better-sqlite3-multiple-ciphers';
import {
  joinEventColumns,
  type PackedReconEvents,
  type ReconEventValues,
} from '../../shared/recon/event-columns.ts';
import type { ReconEvent } from '../../shared/recon/recon-records.ts';
import { deflate } from '../../utils/deflate.ts';
import { mapEvent } from './recon-rows.ts';
import { prepareEventLists, TIMELINE_ORDER } from './recon-statements.ts';

/** All events of a session, in the order of the timeline. Each list takes long for a large log. */
export interface ReconEventLists {
  /** Whole records. Throws for a session with too many of them. */
  listReconEvents(sessionId: number, includeExcluded?: boolean): ReconEvent[];
  /** What the page draws of them, in columns. With a source, only that one's events. */
  packReconEvents(sessionId: number, options: PackOptions): PackedReconEvents;
}

/** No answer to the page can be longer, and the memory that many more would take ends the whole application. */
const MAX_WHOLE_RECORDS = 500_000;

export interface PackOptions {
  readonly includeExcluded: boolean;
  readonly sourceId?: number | undefined;
}

interface DrawnEvents {
  readonly sessionId: number;
  readonly includeExcluded: 0 | 1;
  readonly sourceId: number | null;
}

type DrawnRow = Omit<ReconEventValues, 'time' | 'isExcluded'> & {
  readonly reconTs: string | null;
  readonly isExcluded: 0 | 1 | null;
};

const textOf = (column: string) => `coalesce(event.${column}, '')`;

const DRAWN_COLUMNS: Readonly<Record<keyof DrawnRow, string>> = {
  id: 'event.id',
  sourceId: 'event.source_id',
  reconTs: 'event.recon_ts',
  isExcluded: 'event.is_excluded',
  manualOrder: 'coalesce(event.manual_order_override, 0)',
  category: textOf('category'),
  eventType: textOf('event_type'),
  title: textOf('title'),
  description: textOf('description'),
  device: textOf('device'),
  person: textOf('person'),
  location: textOf('location'),
};

/** It only reads, so the connection may be read-only. */
export function createEventLists(db: Database, lists = prepareEventLists(db)): ReconEventLists {
  const DRAWN = `
    FROM recon_events event JOIN recon_sources source ON source.id = event.source_id
    WHERE event.session_id = :sessionId AND event.source_id = coalesce(:sourceId, event.source_id)
      AND (:includeExcluded OR event.is_excluded = 0)`;
  const countDrawn = db.prepare<[DrawnEvents], number>(`SELECT count(*) ${DRAWN}`).pluck();
  const listDrawn = db.prepare<[DrawnEvents], DrawnRow>(`
    SELECT ${Object.entries(DRAWN_COLUMNS).map(([name, value]) => `${value} AS ${name}`)}
    ${DRAWN} ORDER BY ${TIMELINE_ORDER}`);

  function* readDrawn(wanted: DrawnEvents): Generator<ReconEventValues> {
    for (const { reconTs, isExcluded, ...row } of listDrawn.iterate(wanted)) {
      yield { ...row, time: Date.parse(reconTs ?? ''), isExcluded: Boolean(isExcluded) };
    }
  }

  return {
    listReconEvents(sessionId, includeExcluded = false) {
      const list = includeExcluded ? lists.stmtListAllReconEvents : lists.stmtListReconEvents;
      const events: ReconEvent[] = [];
      for (const row of list.iterate(sessionId)) {
        if (events.length === MAX_WHOLE_RECORDS) {
          throw new Error('The session has too many events for a list of whole records. Ask for columns.');
        }
        events.push(mapEvent(row));
      }
      return events;
    },

    packReconEvents(sessionId, { includeExcluded, sourceId = null }) {
      const wanted = { sessionId, includeExcluded: includeExcluded ? 1 : 0, sourceId } as const;
      // In one transaction, so that the count is right.
      const joined = db.transaction(() => joinEventColumns(countDrawn.get(wanted) ?? 0, readDrawn(wanted)))();
      return { packed: deflate(joined) };
    },
  };
}
