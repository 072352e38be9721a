/*
 * Fills a fresh database with a year of audit rows and times how fast the first timeline page of a
 * case is read. `openTimeline` runs once, and all three measurements share its result. `firstPage`
 * takes the median of nine reads for a small case, a small case with a filter, and the busy case.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { prepareCaseDatabase } from '../app/src/db/case-database.ts';
import { openSqliteDatabase } from '../app/src/db/sqlite-driver.ts';
import { createCaseTimeline } from '../app/src/db/workstream/case-timeline.ts';
import { median, report, timed } from './measure.ts';

const CASES = 10_000;
const AUDIT_ROWS = 1_000_000;
/** The case that every hundredth row belongs to; the others have some 100 rows each. */
const BUSY_CASE = 1;
const YEAR_MS = 365 * 86_400_000;
const ROUNDS = 9;

function openTimeline() {
  const dbPath = join(mkdtempSync(join(tmpdir(), 'timeline-')), 'qel.sqlite');
  const { unit } = prepareCaseDatabase(openSqliteDatabase(dbPath));
  const { db, statements } = unit;
  const insertCase = db.prepare("INSERT INTO cases (case_no, status) VALUES (?, 'Active')");
  const start = Date.now() - YEAR_MS;
  // One transaction for all rows spares a commit for each of the million inserts.
  db.transaction(() => {
    for (let number = 1; number <= CASES; number++) insertCase.run(`CASE-${number}`);
    for (let number = 0; number < AUDIT_ROWS; number++) {
      // Rows are spread evenly over the year and dealt out by number: row 200 goes to case 1, row
      // 12,345 to 2 + 2,346 = case 2,348. This relies on case ids that run from 1 to `CASES`.
      statements.stmtInsertLog.run({
        ts: new Date(start + (number / AUDIT_ROWS) * YEAR_MS).toISOString(),
        level: 'Audit',
        category: number % 3 ? 'Workstream' : 'Evidence',
        case_id: number % 100 ? 2 + (number % (CASES - 1)) : BUSY_CASE,
        actor: 'Ana',
        message: 'Task added: Ask the neighbours',
        meta_json: JSON.stringify({ title: 'Ask the neighbours', priority: 'High', number }),
      });
    }
  })();
  return createCaseTimeline(unit);
}

const timeline = openTimeline();

async function firstPage(what: string, caseOf: (round: number) => number, options: object): Promise<void> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    times.push(await timed(() => timeline.listLogsForCase(caseOf(round), options)));
  }
  report(`the first timeline page, ${what}`, median(times), 20, `ms, ${AUDIT_ROWS} audit rows in all`);
}

// Each round reads another case, here 5,000 to 5,008, and the next measurement starts at 6,000, so
// no small case is read twice.
await firstPage('a case of 100 rows, all dates', (round) => 5_000 + round, { range: 'all' });
await firstPage('the same, one type', (round) => 6_000 + round, { range: 'all', filter: 'tasks' });
await firstPage('a case of 10,000 rows, 30 days', () => BUSY_CASE, {});
