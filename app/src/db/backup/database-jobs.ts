import { jobRunner } from '../../utils/job-worker.ts';
import type { HeatMapContent, HeatMapRequest } from '../maps/heat-map.ts';
import type { SqliteSnapshotResult } from '../sqlite-snapshot.ts';
import type { Readiness } from './readiness/readiness-view.ts';

/** A case database file, and its passphrase if it is encrypted. The passphrase is never logged. */
export interface DatabaseFile {
  readonly dbPath: string;
  readonly key: string | null;
}

/** Work on a whole database file. It takes as long as the file is large, so it never runs on the host's thread. */
export interface DatabaseJobs {
  /** A consistent copy of a database that may be in use. The copy of an encrypted one opens with the same passphrase. */
  readonly copyDatabase: {
    readonly payload: DatabaseFile & { readonly destination: string };
    readonly result: SqliteSnapshotResult;
  };
  /** Opens and closes a database: proves its passphrase, and rolls back what a crash left unfinished in the file. */
  readonly openDatabase: { readonly payload: DatabaseFile; readonly result: undefined };
  /** Encrypts, re-encrypts or, with an empty new passphrase, decrypts a database that nobody has open. */
  readonly rekeyDatabase: {
    readonly payload: DatabaseFile & { readonly newKey: string };
    readonly result: undefined;
  };
  /** Whether every original is ready for a backup. The database is only read. */
  readonly checkReadiness: {
    readonly payload: DatabaseFile & { readonly evidenceRoot: string; readonly dataRoot: string };
    readonly result: Readiness;
  };
  /** The map items of all cases, as the JSON of a `PackedAnswer`. */
  readonly listHeatItems: { readonly payload: DatabaseFile; readonly result: string };
  /** What the heat map of all cases shows in one view; null without any point. */
  readonly readHeatMap: {
    readonly payload: DatabaseFile & HeatMapRequest;
    readonly result: HeatMapContent | null;
  };
}

/** Runs the job in a worker with a connection of its own. */
export const runDatabaseJob = jobRunner<DatabaseJobs>('database-job-worker.js');
