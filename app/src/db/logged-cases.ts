import type { Database } from 'better-sqlite3-multiple-ciphers';

/** Tells which cases have new audit rows, for those who keep in memory what they have read of every case. */
export function prepareLoggedCases(db: Database) {
  const newestLogId = db.prepare<[], number>('SELECT coalesce(max(id), 0) FROM logs').pluck();
  const loggedSince = db
    .prepare<[logId: number], number>(
      // Without `NOT INDEXED`, SQLite reads the whole index of cases.
      'SELECT DISTINCT case_id FROM logs NOT INDEXED WHERE id > ? AND case_id IS NOT NULL',
    )
    .pluck();
  return {
    readNewestLogId: (): number => newestLogId.get() ?? 0,
    readLoggedSince: (logId: number): number[] => loggedSince.all(logId),
  };
}
