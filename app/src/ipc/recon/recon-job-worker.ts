import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { DatabaseFile } from '../../db/backup/database-jobs.ts';
import { openQelDb, type QelDb } from '../../db/qel-db.ts';
import { createEventLists } from '../../db/recon/event-lists.ts';
import { summarizeReconEvents, writeReconEventsCsv } from '../../db/recon/event-reports.ts';
import type { StagedReconEvent } from '../../db/recon/source-events.ts';
import { openSqliteDatabase } from '../../db/sqlite-driver.ts';
import type { DateOrder, MappedHeaders } from '../../shared/recon/recon-records.ts';
import { answerJobs } from '../../utils/job-worker.ts';
import {
  applyReconMappingTemplate,
  guessMapping,
  selectReconMappingTemplate,
  selectReconMappingTemplatePrefill,
} from './logs/column-mapping.ts';
import { createEventReader } from './logs/log-events.ts';
import { logRefused } from './logs/log-refusal.ts';
import { type LogFile, readLogRows } from './logs/read-log.ts';
import { surveyLog } from './logs/survey-log.ts';
import type { GuessedColumns, ParsedEvents, ReconJobs } from './recon-jobs.ts';

/** Stays open for the worker's next job, because collected events belong to the connection. */
let db: QelDb | undefined;

function openDb({ dbPath, key }: DatabaseFile): QelDb {
  db ??= openQelDb({ dbPath, openDatabase: () => openSqliteDatabase(dbPath, { fileMustExist: true, key }) });
  return db;
}

function readEvents<Result>({ dbPath, key }: DatabaseFile, read: (db: Database) => Result): Result {
  const reader = openSqliteDatabase(dbPath, { readonly: true, fileMustExist: true, key });
  try {
    return read(reader);
  } finally {
    reader.close();
  }
}

/** Collects the log's events in the connection's memory. */
function stageEvents(
  { stageReconEvents }: QelDb,
  log: LogFile,
  mappedHeaders: MappedHeaders,
  dateOrder: DateOrder,
): ParsedEvents {
  const rows = readLogRows(log);
  const reader = createEventReader(rows.next().value ?? [], mappedHeaders, dateOrder);
  stageReconEvents(
    (function* (): Generator<StagedReconEvent> {
      for (const cells of rows) {
        const event = reader.toEvent(cells);
        if (event) yield event;
      }
    })(),
  );
  return reader.summary();
}

const ORDER_QUESTIONS: Readonly<Record<string, string>> = {
  conflict:
    'This source mixes day-first and month-first numeric dates. Select one date order before parsing.',
  ambiguous: 'Select whether this source uses day/month/year or month/day/year before parsing.',
};

answerJobs<ReconJobs>({
  surveyLog: ({ mappedHeaders, category = '', templates = [], ...file }) =>
    surveyLog(file, (headers): GuessedColumns => {
      const guess = guessMapping(headers);
      const exact = selectReconMappingTemplate(templates, headers);
      const template = exact ?? selectReconMappingTemplatePrefill(templates, category);
      applyReconMappingTemplate(guess, headers, template);
      return {
        mappedHeaders: mappedHeaders ?? Object.fromEntries(guess.fields),
        confidence: Object.fromEntries(guess.confidence),
        template,
        isExactTemplate: exact !== null,
      };
    }),

  parseLog({ path, sha256, mappedHeaders, dateOrder, ...file }) {
    const stage = (order: DateOrder) => stageEvents(openDb(file), { path, sha256 }, mappedHeaders, order);
    const parsed = stage(dateOrder);
    if (dateOrder !== 'auto') return parsed;
    const question = ORDER_QUESTIONS[parsed.dateOrderInference];
    if (question) throw logRefused(question);
    // Without an order, a date is read day first unless it can't be.
    return parsed.dateOrderInference === 'mdy' ? stage('mdy') : parsed;
  },

  storeEvents({ sessionId, sourceId, actor, dbPath, key, ...log }) {
    return { eventCount: openDb({ dbPath, key }).bulkInsertReconEvents(sessionId, sourceId, log, actor) };
  },

  updateSource({ sourceId, patch, actor, ...file }) {
    openDb(file).updateReconSource(sourceId, patch, actor);
    return undefined;
  },

  removeSource({ sourceId, actor, ...file }) {
    openDb(file).removeReconSource(sourceId, actor);
    return undefined;
  },

  deleteSession({ sessionId, actor, ...file }) {
    openDb(file).deleteReconSession(sessionId, actor);
    return undefined;
  },

  listEvents: ({ sessionId, includeExcluded, ...file }) =>
    readEvents(file, (reader) => createEventLists(reader).listReconEvents(sessionId, includeExcluded)),

  packEvents: ({ sessionId, includeExcluded, sourceId, ...file }) =>
    readEvents(file, (reader) =>
      createEventLists(reader).packReconEvents(sessionId, { includeExcluded, sourceId }),
    ),

  summarizeEvents: ({ sessionId, ...file }) =>
    readEvents(file, (reader) => summarizeReconEvents(reader, sessionId)),

  writeEventsCsv: ({ dbPath, key, ...request }) =>
    readEvents({ dbPath, key }, (reader) => writeReconEventsCsv(reader, request)),
});
