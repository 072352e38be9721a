import { QelError } from '../../shared/errors.ts';
import { type JobWorker, startJobWorker } from '../../utils/job-worker.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { DatabaseFile } from '../backup/database-jobs.ts';

/** Shared with the worker: whether the host wants the database for itself, and whether the worker has it open. */
export type ReadingGate = Int32Array<SharedArrayBuffer>;
export const IS_CLOSING = 0;
export const IS_READING = 1;

interface SearchedFile extends DatabaseFile {
  readonly gate: ReadingGate;
}

export interface SearchJobs {
  /** Reads the texts of all open cases, so that the first search needn't. */
  readonly readTexts: { readonly payload: SearchedFile; readonly result: undefined };
  /** The `GlobalSearchResult`, as the JSON of a `PackedAnswer`. */
  readonly search: {
    readonly payload: SearchedFile & { readonly query: string };
    readonly result: string;
  };
}

const LONGEST_WAIT_MS = 5000;

/** Kept with the texts that it has read, until the database closes. */
let search: { readonly worker: JobWorker<SearchJobs>; readonly gate: ReadingGate } | undefined;

function searching() {
  if (!search || search.worker.hasEnded()) {
    const gate = new Int32Array(new SharedArrayBuffer(2 * Int32Array.BYTES_PER_ELEMENT));
    search = { worker: startJobWorker<SearchJobs>('search-worker.js'), gate };
  }
  return search;
}

export function readSearchTexts(file: DatabaseFile): Promise<undefined> {
  const { worker, gate } = searching();
  return worker.run('readTexts', { ...file, gate });
}

export async function searchInWorker(file: DatabaseFile, query: string): Promise<string> {
  const running = searching();
  const { worker, gate } = running;
  try {
    return await worker.run('search', { ...file, gate, query });
  } catch (error) {
    if (running === search) throw error;
    throw new QelError('QEL_DB_CLOSED', 'The case database was closed during the search. Search again.');
  }
}

/**
 * Forgets all texts. Returns once the worker has closed its connection, which it does within one case's reading: the
 * database's file may be replaced right after, and the host can't await the worker's end before.
 */
export function endSearch(): void {
  if (!search) return;
  const { worker, gate } = search;
  search = undefined;
  Atomics.store(gate, IS_CLOSING, 1);
  if (Atomics.wait(gate, IS_READING, 1, LONGEST_WAIT_MS) === 'timed-out') {
    logFor('db').warn('The search still reads the database, which is about to close.');
  }
  void worker.close();
}
