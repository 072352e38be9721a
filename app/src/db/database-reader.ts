/**
 * Reads the case database in a worker, with a connection of its own that is open for one job only.
 * `createDatabaseReader` keeps the worker, and ends its reading when the database closes; `answerReadingJobs` is the
 * worker's side.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { QelError } from '../shared/errors.ts';
import { answerJobs, type JobTable, type JobWorker, startJobWorker } from '../utils/job-worker.ts';
import { logFor } from '../utils/rolling-log.ts';
import type { DatabaseFile } from './backup/database-jobs.ts';
import { openSqliteDatabase } from './sqlite-driver.ts';

/** Shared with the worker: whether the host wants the database for itself, and whether the worker has it open. */
type Gate = Int32Array<SharedArrayBuffer>;
const IS_CLOSING = 0;
const IS_READING = 1;

const LONGEST_WAIT_MS = 5000;

/** The payload of each job names the database to read. */
type ReadingJobs<Jobs> = JobTable<Jobs> & {
  readonly [Type in keyof Jobs]: { readonly payload: DatabaseFile };
};

interface Gated extends DatabaseFile {
  readonly gate: Gate;
}

type GatedJobs<Jobs extends ReadingJobs<Jobs>> = {
  readonly [Type in keyof Jobs]: {
    readonly payload: Jobs[Type]['payload'] & Gated;
    readonly result: Jobs[Type]['result'];
  };
};

export interface DatabaseReader<Jobs extends ReadingJobs<Jobs>> {
  /** Starts the worker, which takes longer than most jobs. Call it as soon as one is likely. */
  start(): void;
  run<Type extends keyof Jobs & string>(
    type: Type,
    payload: Jobs[Type]['payload'],
  ): Promise<Jobs[Type]['result']>;
  /**
   * Ends the worker, and with it whatever it has kept. Returns once its connection is closed: the database's file may be
   * replaced right after, and the host can't await the worker's end before.
   */
  end(): void;
}

export function createDatabaseReader<Jobs extends ReadingJobs<Jobs>>(
  fileName: `${string}-worker.js`,
): DatabaseReader<Jobs> {
  let current: { readonly worker: JobWorker<GatedJobs<Jobs>>; readonly gate: Gate } | undefined;

  function start() {
    if (!current || current.worker.hasEnded()) {
      const gate = new Int32Array(new SharedArrayBuffer(2 * Int32Array.BYTES_PER_ELEMENT));
      current = { worker: startJobWorker<GatedJobs<Jobs>>(fileName), gate };
    }
    return current;
  }

  return {
    start: () => void start(),

    async run(type, payload) {
      const running = start();
      try {
        return await running.worker.run(type, { ...payload, gate: running.gate });
      } catch (error) {
        if (running === current) throw error;
        throw new QelError('QEL_DB_CLOSED', 'The case database was closed meanwhile. Try again.');
      }
    },

    end() {
      if (!current) return;
      const { worker, gate } = current;
      current = undefined;
      Atomics.store(gate, IS_CLOSING, 1);
      if (Atomics.wait(gate, IS_READING, 1, LONGEST_WAIT_MS) === 'timed-out') {
        logFor('db').warn('A worker still reads the database, which is about to close.', { fileName });
      }
      void worker.close();
    },
  };
}

/** The whole body of a worker file. Long jobs call `throwIfClosing` again and again. */
export function answerReadingJobs<Jobs extends ReadingJobs<Jobs>>(
  kinds: {
    readonly [Type in keyof Jobs]: (
      db: Database,
      payload: Jobs[Type]['payload'],
      throwIfClosing: () => void,
    ) => Jobs[Type]['result'];
  },
): void {
  type Work = (db: Database, payload: DatabaseFile, throwIfClosing: () => void) => unknown;
  const answers = Object.entries<Work>(kinds).map(([type, work]) => [
    type,
    (payload: Gated) => read(payload, (db, throwIfClosing) => work(db, payload, throwIfClosing)),
  ]);
  answerJobs<GatedJobs<Jobs>>(Object.fromEntries(answers));
}

function read(
  { dbPath, key, gate }: Gated,
  work: (db: Database, throwIfClosing: () => void) => unknown,
): unknown {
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
