import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { PackedAnswer } from '../../shared/packed-rows.ts';
import { answerJobs } from '../../utils/job-worker.ts';
import { openSqliteDatabase } from '../sqlite-driver.ts';
import { IS_CLOSING, IS_READING, type SearchJobs } from './search-jobs.ts';
import { createSearchTexts } from './search-texts.ts';

const texts = createSearchTexts();

/** Opens the database for one job only, so that the host never waits for an idle worker to close it. */
function read<Result>(
  { dbPath, key, gate }: SearchJobs['readTexts']['payload'],
  work: (db: Database, throwIfClosing: () => void) => Result,
): Result {
  const throwIfClosing = () => {
    if (Atomics.load(gate, IS_CLOSING)) throw new Error('The case database is about to close.');
  };
  Atomics.store(gate, IS_READING, 1); // Before the check, or the host could miss a connection that is about to open.
  try {
    throwIfClosing();
    const db = openSqliteDatabase(dbPath, { readonly: true, fileMustExist: true, key });
    try {
      return work(db, throwIfClosing);
    } finally {
      db.close();
    }
  } finally {
    Atomics.store(gate, IS_READING, 0);
    Atomics.notify(gate, IS_READING);
  }
}

answerJobs<SearchJobs>({
  readTexts: (file) =>
    read(file, (db, throwIfClosing) => {
      texts.update(db, throwIfClosing);
      return undefined;
    }),
  search: ({ query, ...file }) =>
    read(file, (db, throwIfClosing) =>
      JSON.stringify({ answer: texts.search(db, query, throwIfClosing) } satisfies PackedAnswer),
    ),
});
