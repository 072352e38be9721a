import type { Database } from 'better-sqlite3-multiple-ciphers';
import { logFor } from '../../../utils/rolling-log.ts';
import { keepGivenNumbers } from '../../given-numbers.ts';
import { openSqliteDatabase } from '../../sqlite-driver.ts';
import type { DatabaseFile } from '../database-jobs.ts';

/**
 * No number of the workspace that a restore replaces may come back: it may stand on a paper or a bag. Returns false if
 * some numbers can't be read, because the replaced database is damaged or has itself taken a damaged one's place.
 */
export function keepNumbersOfReplaced(restoredPath: string, { dbPath, key }: DatabaseFile): boolean {
  const db = openSqliteDatabase(restoredPath, { fileMustExist: true });
  let isComplete = true;
  const attempt = (step: () => void): void => {
    try {
      step();
    } catch (error) {
      isComplete = false;
      logFor('ipc').warn('Numbers of the replaced database could not be read.', error);
    }
  };
  try {
    attempt(() => {
      db.prepare('ATTACH ? AS replaced KEY ?').run(dbPath, key ?? '');
      attempt(() => raiseSequences(db, 'replaced'));
      keepGivenNumbers(db, { schema: 'replaced', attempt });
      attempt(() => {
        if (db.prepare(UNKNOWN_RECOVERY).get()) isComplete = false;
      });
    });
    return isComplete;
  } finally {
    db.close();
  }
}

/** Finds a row if an empty database has taken a damaged one's place since the backup. */
const UNKNOWN_RECOVERY = `
  SELECT ts FROM replaced.logs WHERE message = 'Corrupt database recovery acknowledged'
  EXCEPT SELECT ts FROM main.logs WHERE message = 'Corrupt database recovery acknowledged'`;

/** No id that the attached database ever gave may come back for a new row, not even that of a deleted one. */
export function raiseSequences(db: Database, schema: string): void {
  db.exec(`
    UPDATE main.sqlite_sequence AS own SET seq = max(seq, coalesce(
      (SELECT max(CAST(seq AS INTEGER)) FROM ${schema}.sqlite_sequence AS given WHERE given.name = own.name), 0));
    INSERT INTO main.sqlite_sequence (name, seq)
    SELECT name, max(CAST(seq AS INTEGER)) FROM ${schema}.sqlite_sequence
    WHERE name IN (SELECT name FROM main.sqlite_master) AND name NOT IN (SELECT name FROM main.sqlite_sequence)
    GROUP BY name`);
}
