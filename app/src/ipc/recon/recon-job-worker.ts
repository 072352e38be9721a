import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { DatabaseFile } from '../../db/backup/database-jobs.ts';
import { openQelDb, type QelDb } from '../../db/qel-db.ts';
import { createEventLists } from '../../db/recon/event-lists.ts';
import { summarizeReconEvents, writeReconEventsCsv } from '../../db/recon/event-reports.ts';
import { openSqliteDatabase } from '../../db/sqlite-driver.ts';
import type { DateOrder } from '../../shared/recon/recon-records.ts';
import { answerJobs } from '../../utils/job-worker.ts';
import {
  applyReconMappingTemplate,
  guessMapping,
  selectReconMappingTemplate,
  selectReconMappingTemplatePrefill,
} from './logs/column-mapping.ts';
import { readLogEvents } from './logs/log-events.ts';
import { logRefused } from './logs/log-refusal.ts';
import { surveyLog } from './logs/survey-log.ts';
import type { GuessedColumns, ReconJobs } from './recon-jobs.ts';

/** The connection ends with the worker. */
const openDb = ({ dbPath, key }: DatabaseFile): QelDb =>
  openQelDb({ dbPath, openDatabase: () => openSqliteDatabase(dbPath, { fileMustExist: true, key }) });

function readEvents<Result>({ dbPath, key }: DatabaseFile, read: (db: Database) => Result): Result {
  const reader = openSqliteDatabase(dbPath, { readonly: true, fileMustExist: true, key });
  try {
    return read(reader);
  } finally {
    reader.close();
  }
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

  parseLog({ path, sha256, sessionId, sourceId, actor, mapping, isNewMapping, ...file }, job) {
    const { mappedHeaders, dateOrder } = mapping;
    let notice = '';
    const readLog: Parameters<QelDb['bulkInsertReconEvents']>[2] = (replaceEvents) => {
      function read(order: DateOrder) {
        const log = readLogEvents({ path, sha256 }, mappedHeaders, order, job.throwIfCancelled);
        return { eventCount: replaceEvents(log.events), ...log.summary() };
      }
      let parsed = read(dateOrder);
      if (dateOrder === 'auto') {
        const question = ORDER_QUESTIONS[parsed.dateOrderInference];
        if (question) throw logRefused(question);
        // Without an order, a date is read day first unless it can't be.
        if (parsed.dateOrderInference === 'mdy') parsed = read('mdy');
      }
      notice = parsed.notice;
      return { eventCount: parsed.eventCount, parseFailures: parsed.failures, warnings: parsed.warnings };
    };
    const newMapping = isNewMapping ? mapping : undefined;
    const stored = openDb(file).bulkInsertReconEvents(sessionId, sourceId, readLog, actor, newMapping);
    return { ...stored, notice };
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
