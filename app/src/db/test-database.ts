import Database from 'better-sqlite3-multiple-ciphers';
import { prepareCaseDatabase } from './case-database.ts';
import type { CaseRow } from './cases/case-statements.ts';

/** An empty database, made once: to create the schema takes longer than most tests. */
let template: Buffer | undefined;

/** For tests: a new case database in memory with the given cases, whose ids count from 1. */
export function openTestDatabase(...cases: readonly Partial<CaseRow>[]) {
  template ??= prepareCaseDatabase(new Database(':memory:')).unit.db.serialize();
  const { unit } = prepareCaseDatabase(new Database(template));
  const { db, statements } = unit;
  for (const [index, given] of cases.entries()) {
    const row = { case_no: `CASE-${index + 1}`, status: 'Active', ...given };
    const columns = Object.keys(row);
    db.prepare(`INSERT INTO cases (${columns}) VALUES (${columns.map((column) => `:${column}`)})`).run(row);
  }
  /** The messages of the audit log, oldest first. */
  const audit = () => db.prepare('SELECT message FROM logs ORDER BY id').pluck().all();
  return { db, unit, statements, audit };
}
