import { toLocalParts } from '../../shared/values/local-date.ts';
import type { AuditLogEntry } from './audit-timeline-data.ts';

/** Equal events of one user and day that follow each other: while someone writes a note, each pause saves it. */
export interface EventRun<Entry> {
  /** Of the newest event. */
  readonly event: Entry;
  /** Of the oldest one; the same if there is only one. */
  readonly first: Entry;
  readonly count: number;
}

/** Joins equal events that follow each other, so that each run prints as one line. */
export function joinEqualEvents<Entry extends AuditLogEntry>(
  newestFirst: readonly Entry[],
): readonly EventRun<Entry>[] {
  const { add, runs } = createEventRuns<Entry>();
  newestFirst.forEach(add);
  return runs;
}

/** The same for events that come one by one, the newest first. */
export function createEventRuns<Entry extends AuditLogEntry>() {
  const runs: EventRun<Entry>[] = [];
  let content = '';
  return {
    runs: runs as readonly EventRun<Entry>[],
    add(event: Entry): void {
      const contentBefore = content;
      content = contentOf(event);
      const last = content === contentBefore ? runs.at(-1) : undefined;
      if (last && dayOf(last.first) === dayOf(event)) {
        runs[runs.length - 1] = { ...last, first: event, count: last.count + 1 };
      } else runs.push({ event, first: event, count: 1 });
    },
  };
}

const contentOf = ({ actor, level, category, message, meta_json, meta }: AuditLogEntry): string =>
  JSON.stringify([actor, level, category, message, meta_json ?? meta]);

const dayOf = ({ ts }: AuditLogEntry): string => toLocalParts(ts).date;
