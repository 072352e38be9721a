/*
 * Answers the two jobs of `SystemLogJobs` on a database reader. `findLastId` gives the upper bound
 * that `writeCsv` takes as `lastId`, so rows logged in between stay out of the file. Rows are read
 * one by one and written in batches, while the hash, size and count grow along.
 */
import { createHash } from 'node:crypto';
import { closeSync, openSync, writeSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { encodeCsvRows } from '../../shared/csv.ts';
import { QelError } from '../../shared/errors.ts';
import type { SystemLogRow } from '../../shared/workstream/system-log.ts';
import { freeBytes } from '../../utils/files/index.ts';
import { answerReadingJobs } from '../database-reader.ts';
import { addUnicodeSearch } from '../search/unicode-search.ts';
import { prepareSystemLogSelection } from './system-log.ts';
import type { SystemLogJobs } from './system-log-jobs.ts';

const HEADER = ['Timestamp', 'Level', 'Category', 'Case Number', 'User', 'Message', 'Metadata'];
const ROWS_AT_ONCE = 1000;
/** Left free on the drive, on which others work meanwhile. */
const SPACE_MARGIN_BYTES = 64 * 1024 * 1024;

answerReadingJobs<SystemLogJobs>({
  findLastId(db, { options }, throwIfClosing) {
    const lastId = db.prepare<[], number>('SELECT coalesce(max(id), 0) FROM logs').pluck().get() ?? 0;
    // Destructuring takes just the first row and then closes the iterator, so the rest of the
    // selection isn't read.
    const [row] = selectLogs(db, throwIfClosing)(options, lastId);
    return row ? lastId : 0;
  },

  writeCsv(db, { options, lastId, path }, throwIfClosing) {
    // With "wx", opening fails if the path exists, so no file is overwritten.
    const file = openSync(path, 'wx');
    const hash = createHash('sha256');
    let [sizeBytes, count] = [0, 0];
    function write(rows: readonly (readonly unknown[])[]): void {
      throwIfClosing();
      const bytes = Buffer.from(encodeCsvRows(rows));
      const free = freeBytes(dirname(path));
      if (free !== null && free < bytes.length + SPACE_MARGIN_BYTES) {
        throw new QelError('ENOSPC', 'The log is larger than the free space.');
      }
      // `writeSync` may write fewer bytes than it was given; the loop goes on from where it
      // stopped.
      for (let start = 0; start < bytes.length; ) start += writeSync(file, bytes, start);
      hash.update(bytes);
      sizeBytes += bytes.length;
    }
    try {
      write([HEADER]);
      let rows: unknown[][] = [];
      for (const row of selectLogs(db, throwIfClosing)(options, lastId)) {
        count += 1;
        // `push` returns the new length: 2,500 rows make two batches of 1,000 here and one of 500
        // after the loop.
        if (rows.push(cellsOf(row)) < ROWS_AT_ONCE) continue;
        write(rows);
        rows = [];
      }
      if (rows.length) write(rows);
    } finally {
      closeSync(file);
    }
    return { sha256: hash.digest('hex'), sizeBytes, count };
  },
});

function selectLogs(db: Database, throwIfClosing: () => void) {
  // SQLite looks up functions when a statement is prepared, so the search function must be added
  // first.
  addUnicodeSearch(db, throwIfClosing);
  return prepareSystemLogSelection(db);
}

/**
 * The order must match `HEADER`.
 */
const cellsOf = (row: SystemLogRow) => [
  row.ts,
  row.level,
  row.category,
  row.case_no,
  row.actor,
  row.message,
  row.meta_json,
];
