import type { Database } from 'better-sqlite3-multiple-ciphers';
import {
  type CaseNumberingSettings,
  normalizeCaseNumberingSettings,
} from '../../../shared/settings/case-numbering.ts';
import { readRecord } from '../../../shared/values/read.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { keepGivenNumbers } from '../../given-numbers.ts';
import { readJsonValue } from '../../json-columns.ts';
import { openSqliteDatabase } from '../../sqlite-driver.ts';
import type { DatabaseFile } from '../database-jobs.ts';

/**
 * What a restored database knows of the numbers that were given after its backup. `damaged`: some can't be read, because
 * the replaced database is damaged or has itself taken a damaged one's place. `elsewhere`: the replaced one isn't what
 * became of the backed up one, as on a new computer.
 */
export type KnownNumbers = 'all' | 'damaged' | 'elsewhere';

/** No number of the workspace that a restore replaces may come back: it may stand on a paper or a bag. */
export function keepNumbersOfReplaced(restoredPath: string, { dbPath, key }: DatabaseFile): KnownNumbers {
  const db = openSqliteDatabase(restoredPath, { fileMustExist: true });
  let known: KnownNumbers = 'all';
  const attempt = (step: () => void): void => {
    try {
      step();
    } catch (error) {
      known = 'damaged';
      logFor('ipc').warn('Numbers of the replaced database could not be read.', error);
    }
  };
  try {
    attempt(() => {
      db.prepare('ATTACH ? AS replaced KEY ?').run(dbPath, key ?? '');
      attempt(() => raiseSequences(db, 'replaced'));
      keepGivenNumbers(db, { schema: 'replaced', attempt });
      attempt(() => keepNextCaseNumber(db));
      attempt(() => {
        if (db.prepare(UNKNOWN_RECOVERY).get()) known = 'damaged';
        else if (known === 'all' && !db.prepare(WENT_ON).get() && !db.prepare(SAME_WORKSPACE).get())
          known = 'elsewhere';
        db.exec(KEEP_WORKSPACE);
      });
    });
    return known;
  } finally {
    db.close();
  }
}

/** Finds a row if an empty database has taken a damaged one's place since the backup. */
const UNKNOWN_RECOVERY = `
  SELECT ts FROM replaced.logs WHERE message = 'Corrupt database recovery acknowledged'
  EXCEPT SELECT ts FROM main.logs WHERE message = 'Corrupt database recovery acknowledged'`;

/** Finds a row if the replaced database holds the backup's newest audit row, too, and so has gone on from there. */
const WENT_ON = `
  SELECT id FROM main.logs AS own JOIN replaced.logs AS theirs USING (id)
  WHERE id = (SELECT max(id) FROM main.logs) AND own.ts IS theirs.ts AND own.message IS theirs.message`;

/**
 * A workspace is known by the time of its first audit row, and keeps that when a backup from elsewhere replaces its
 * database. A purge deletes the audit rows of its case, never this one.
 */
const workspaceIn = (schema: string): string => `coalesce(
  (SELECT value FROM ${schema}.meta WHERE key = 'workspace_since'),
  (SELECT ts FROM ${schema}.logs WHERE case_id IS NULL ORDER BY id LIMIT 1))`;

/** Finds a row if the backup was made in this workspace: all numbers since then have been kept, whatever was restored. */
const SAME_WORKSPACE = `SELECT 1 WHERE ${workspaceIn('main')} = ${workspaceIn('replaced')}`;

const KEEP_WORKSPACE = `
  INSERT OR REPLACE INTO main.meta (key, value)
  SELECT 'workspace_since', since FROM (SELECT ${workspaceIn('replaced')} AS since) WHERE since IS NOT NULL`;

/** An administrator may have entered it after an earlier restore, because of papers that no database knows. */
function keepNextCaseNumber(db: Database): void {
  const read = (schema: string) => {
    const find = db.prepare<[], string>(`SELECT value FROM ${schema}.settings WHERE key = 'case_numbering'`);
    return readRecord(readJsonValue(find.pluck().get() ?? null));
  };
  const stored = read('main');
  const [own, replaced] = [stored, read('replaced')].map(normalizeCaseNumberingSettings) as [
    CaseNumberingSettings,
    CaseNumberingSettings,
  ];
  const [year, replacedYear] = [own.nextSeqYear ?? 0, replaced.nextSeqYear ?? 0];
  const isHigher =
    own.resetOnYear && year !== replacedYear ? replacedYear > year : replaced.nextSeq > own.nextSeq;
  if (!isHigher) return;
  const { nextSeq, nextSeqYear } = replaced;
  db.prepare("UPDATE main.settings SET value = ? WHERE key = 'case_numbering'").run(
    JSON.stringify({ ...stored, nextSeq, nextSeqYear }),
  );
}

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
