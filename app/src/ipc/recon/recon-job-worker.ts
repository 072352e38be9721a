/*
 * Answers the jobs on reconstruction logs and their events inside a worker. `surveyLog` and
 * `readLog` work without the case database; `readLog` leaves the events in a separate file, from
 * which a later `storeLog` takes them. Jobs that change the case database go through `write`,
 * which returns the audit rows along with the answer, and those that only query it go through
 * `readEvents` on a read-only connection.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { DatabaseFile } from '../../db/backup/database-jobs.ts';
import { openQelDb, type QelDb } from '../../db/qel-db.ts';
import { createEventLists } from '../../db/recon/event-lists.ts';
import { summarizeReconEvents, writeReconEventsCsv } from '../../db/recon/event-reports.ts';
import { writeParsedLog } from '../../db/recon/parsed-log.ts';
import { openSqliteDatabase } from '../../db/sqlite-driver.ts';
import type { DateOrder } from '../../shared/recon/recon-records.ts';
import { answerJobs } from '../../utils/job-worker.ts';
import {
  applyReconMappingTemplate,
  guessEventType,
  guessMapping,
  selectReconMappingTemplate,
  selectReconMappingTemplatePrefill,
} from './logs/column-mapping.ts';
import { readLogEvents } from './logs/log-events.ts';
import { logRefused } from './logs/log-refusal.ts';
import { surveyLog } from './logs/survey-log.ts';
import { removeWithOriginals } from './originals-removal.ts';
import type { GuessedColumns, ReadLog, ReconJobs, Written } from './recon-jobs.ts';

/** The connection ends with the worker. */
function write<Answer>({ dbPath, key }: DatabaseFile, work: (db: QelDb) => Answer): Written<Answer> {
  const openDatabase = () => openSqliteDatabase(dbPath, { fileMustExist: true, key });
  const db = openQelDb({ dbPath, openDatabase });
  // The work comes first, so that the list includes the audit rows that it adds.
  const answer = work(db);
  return { answer, logRows: db.ownLogRows.list() };
}

/**
 * `read` must return a finished result: the connection closes as soon as it returns, so a promise
 * or a lazy iterator would find it closed.
 */
function readEvents<Result>({ dbPath, key }: DatabaseFile, read: (db: Database) => Result): Result {
  const reader = openSqliteDatabase(dbPath, { readonly: true, fileMustExist: true, key });
  try {
    return read(reader);
  } finally {
    reader.close();
  }
}

/**
 * Keyed by what the dates of a log suggest. A finding without an entry here needs no question, and
 * the parse goes on.
 */
const ORDER_QUESTIONS: Readonly<Record<string, string>> = {
  conflict:
    'This source mixes day-first and month-first numeric dates. Select one date order before parsing.',
  ambiguous:
    'Select whether this source uses day/month/year, month/day/year or year/month/day before parsing.',
};

answerJobs<ReconJobs>({
  surveyLog: ({ mapping, timeZone, category = '', templates = [], ...file }) =>
    surveyLog(file, (headers): GuessedColumns => {
      const guess = guessMapping(headers);
      // A template for exactly these columns wins over one picked by category. Only the exact one
      // may also set the date order; with the other it stays 'auto'.
      const exact = selectReconMappingTemplate(templates, headers);
      const template = exact ?? selectReconMappingTemplatePrefill(templates, category);
      // Changes `guess` in place, as does the next call, so the fields and confidences must be
      // taken from it afterwards.
      applyReconMappingTemplate(guess, headers, template);
      guessEventType(guess, headers, template);
      // The order of the properties matters: a given `mapping` replaces the guessed headers and
      // date order, while the confidence after it stays that of the guess.
      return {
        mappedHeaders: Object.fromEntries(guess.fields),
        dateOrder: exact?.dateOrder ?? 'auto',
        timeZone,
        ...mapping,
        confidence: Object.fromEntries(guess.confidence),
        template,
        isExactTemplate: exact !== null,
      };
    }),

  readLog({ path, sha256, events: file, ...reading }, job): ReadLog {
    function read(dateOrder: DateOrder) {
      const log = readLogEvents({ path, sha256 }, { ...reading, dateOrder }, job.throwIfCancelled);
      const eventCount = writeParsedLog(file, log.events);
      const { dateOrderInference, ...summary } = log.summary();
      return { log: { eventCount, ...summary }, dateOrderInference };
    }
    const { log, dateOrderInference } = read(reading.dateOrder);
    // A chosen order is final, even if the dates would suggest another or contradict each other.
    if (reading.dateOrder !== 'auto') return log;
    // Reached only with 'auto'. If the dates turn out to be 'mdy', the first pass has read 03/04
    // as 3 April, so the whole log is read again into the same file, which makes it 4 March.
    const question = ORDER_QUESTIONS[dateOrderInference];
    if (question) throw logRefused(question);
    // Without an order, a date is read day first unless it can't be.
    return dateOrderInference === 'mdy' ? read('mdy').log : log;
  },

  // After the named fields are taken out, `file` holds the path and key of the case database,
  // while the events' own file is inside `log`. `void` keeps the answer undefined, as `Written`
  // declares.
  storeLog: ({ sessionId, sourceId, actor, log, mapping, ...file }) =>
    write(file, (db) => void db.bulkInsertReconEvents(sessionId, sourceId, log, actor, mapping)),

  updateSource: ({ sourceId, patch, actor, ...file }) =>
    write(file, (db) => void db.updateReconSource(sourceId, patch, actor)),

  // `removeWithOriginals` calls the inner function within its transaction, so the rows go together
  // with the journal that names their files. The key present in `record` decides what is removed;
  // a session also passes `expected`.
  remove: ({ dataDir, actor, dbPath, key, ...record }) =>
    write({ dbPath, key }, (db) =>
      removeWithOriginals({ db, dataDir, actor }, () => {
        if ('clipId' in record) return db.removeReconClip(record.clipId, actor);
        if ('sourceId' in record) return db.removeReconSource(record.sourceId, actor);
        return db.deleteReconSession(record.sessionId, actor, record.expected);
      }),
    ),

  listEvents: ({ sessionId, includeExcluded, ...file }) =>
    readEvents(file, (reader) => createEventLists(reader).listReconEvents(sessionId, includeExcluded)),

  packEvents: ({ sessionId, includeExcluded, sourceId, ...file }) =>
    readEvents(file, (reader) =>
      createEventLists(reader).packReconEvents(sessionId, { includeExcluded, sourceId }),
    ),

  summarizeEvents: ({ sessionId, ...file }) =>
    readEvents(file, (reader) => summarizeReconEvents(reader, sessionId)),

  // Only the path and key are split off, and the rest of the payload is handed on as the request.
  writeEventsCsv: ({ dbPath, key, ...request }) =>
    readEvents({ dbPath, key }, (reader) => writeReconEventsCsv(reader, request)),
});
