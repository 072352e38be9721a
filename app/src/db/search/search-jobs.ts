import type { DatabaseFile } from '../backup/database-jobs.ts';
import { createDatabaseReader } from '../database-reader.ts';

export interface SearchJobs {
  /** Reads the texts of all open cases, so that the first search needn't. */
  readonly readTexts: { readonly payload: DatabaseFile; readonly result: undefined };
  /** The `GlobalSearchResult`, as the JSON of a `PackedAnswer`. */
  readonly search: {
    readonly payload: DatabaseFile & { readonly query: string };
    readonly result: string;
  };
}

/** Its worker keeps the texts that it has read, until the database closes. */
const reader = createDatabaseReader<SearchJobs>('search-worker.js');

export const readSearchTexts = (file: DatabaseFile): Promise<undefined> => reader.run('readTexts', file);

export const searchInWorker = (file: DatabaseFile, query: string): Promise<string> =>
  reader.run('search', { ...file, query });

/** Forgets all texts. */
export const endSearch = reader.end;
