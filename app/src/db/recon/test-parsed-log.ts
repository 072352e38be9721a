import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type ReconLogEvent, writeParsedLog } from './parsed-log.ts';

/** For tests: a log with these events, as `bulkInsertReconEvents` takes it. */
export function parsedLogOf(events: readonly ReconLogEvent[], { isNewestFirst = false } = {}) {
  const file = { path: join(mkdtempSync(join(tmpdir(), 'log-')), 'events.sqlite'), key: null };
  const eventCount = writeParsedLog(file, events);
  return { file, eventCount, parseFailures: 0, warnings: [], timeZone: null, isNewestFirst };
}
