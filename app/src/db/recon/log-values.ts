import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { MappedHeaders } from '../../shared/recon/recon-records.ts';
import type { ReconEventRow } from './recon-statements.ts';

/** The texts of an event that come from its log and can be corrected: their columns, and the log's field for each. */
const LOG_TEXTS = {
  eventType: ['event_type', 'event_type'],
  title: ['title', 'description'],
  description: ['description', 'description'],
  device: ['device', 'device'],
  person: ['person', 'person'],
  location: ['location', 'location'],
} as const;

type LogValues = Readonly<Record<string, unknown>>;

/** The log's own value of each text that differs from it, as JSON. */
function differingValues(
  event: ReconEventRow,
  logValueOf: (name: keyof typeof LOG_TEXTS) => unknown,
): string {
  const names = Object.keys(LOG_TEXTS) as (keyof typeof LOG_TEXTS)[];
  const values = names.map((name) => [name, logValueOf(name)] as const);
  return JSON.stringify(
    Object.fromEntries(values.filter(([name, value]) => value !== (event[LOG_TEXTS[name][0]] ?? ''))),
  );
}

/** What `corrected_fields_json` holds after a correction. */
export function keepLogValues(before: ReconEventRow, after: ReconEventRow): string {
  const kept = readJson(before.corrected_fields_json);
  return differingValues(after, (name) => kept[name] ?? before[LOG_TEXTS[name][0]] ?? '');
}

/** An event that was corrected before the log's values were kept. */
const WITHOUT_LOG_VALUES = "edited_at <> '' AND corrected_fields_json IS NULL";
export const EVENTS_WITHOUT_LOG_VALUES = `recon_events (source_id) WHERE ${WITHOUT_LOG_VALUES}`;

/** Takes the log's values of earlier corrections from the rows of the log. */
export function fillLogValues(db: Database) {
  const events = db
    .prepare<[], ReconEventRow>(`SELECT * FROM recon_events WHERE ${WITHOUT_LOG_VALUES}`)
    .all();
  if (!events.length) return;
  return () => {
    const getMapping = db.prepare<[number], string>(
      'SELECT mapped_headers_json FROM recon_sources WHERE id = ?',
    );
    const store = db.prepare('UPDATE recon_events SET corrected_fields_json = ? WHERE id = ?');
    for (const event of events) {
      const mapping = readJson(getMapping.pluck().get(event.source_id)) as MappedHeaders;
      const cells = readJson(event.raw_payload_json);
      const headerOf = (field: string) =>
        Object.keys(mapping).findLast((header) => mapping[header] === field && header in cells);
      const isReadable = Object.keys(cells).length > 0;
      const values = differingValues(event, (name) => cells[headerOf(LOG_TEXTS[name][1]) ?? ''] ?? '');
      store.run(isReadable ? values : '{}', event.id);
    }
  };
}

/** A record that can't be read counts as empty: it must keep nobody from opening the case or correcting the event. */
function readJson(text: string | null | undefined): LogValues {
  try {
    return JSON.parse(text || '{}');
  } catch {
    return {};
  }
}
