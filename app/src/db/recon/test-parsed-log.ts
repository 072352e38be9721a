import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { LOG_COLUMNS, type ReconLogEvent, writeParsedLog } from './parsed-log.ts';

const EMPTY = Object.fromEntries(LOG_COLUMNS.map((column) => [column, ''])) as ReconLogEvent;

/** For tests: what a row of a log says; nothing else than this. */
export const logEvent = (values: Partial<ReconLogEvent>): ReconLogEvent => ({ ...EMPTY, ...values });

/** For tests: a log with these events, as `bulkInsertReconEvents` takes it. */
export function parsedLogOf(events: readonly ReconLogEvent[], { isNewestFirst = false } = {}) {
  const file = { path: join(mkdtempSync(join(tmpdir(), 'log-')), 'events.sqlite'), key: null };
  const eventCount = writeParsedLog(file, events);
  return { file, eventCount, parseFailures: 0, warnings: [], timeZone: null, isNewestFirst };
}
