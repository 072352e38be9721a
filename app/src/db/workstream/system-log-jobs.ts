import type { DatabaseFile } from '../backup/database-jobs.ts';
import { createDatabaseReader } from '../database-reader.ts';

/** `options` are those of `listLogsSystemFiltered`. */
interface Selection extends DatabaseFile {
  readonly options: unknown;
}

export interface SystemLogJobs {
  /** The id of the log's last row, or 0 if the options select no row. */
  readonly findLastId: { readonly payload: Selection; readonly result: number };
  /** Writes the selected rows up to `lastId` as CSV to a new file. */
  readonly writeCsv: {
    readonly payload: Selection & { readonly lastId: number; readonly path: string };
    readonly result: { readonly sha256: string; readonly sizeBytes: number; readonly count: number };
  };
}

export const systemLogReader = createDatabaseReader<SystemLogJobs>('system-log-worker.js');
