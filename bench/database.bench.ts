import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { prepareCaseDatabase } from '../app/src/db/case-database.ts';
import { openQelDb } from '../app/src/db/qel-db.ts';
import { openSqliteDatabase } from '../app/src/db/sqlite-driver.ts';
import { type Comparison, measure, median, report, timed } from './measure.ts';

const CASES = 10_000;
const ROUNDS = 9;
const CHANGES = 5_000;
const AUDIT_ROWS = 100_000;

const newPath = () => join(mkdtempSync(join(tmpdir(), 'database-')), 'qel.sqlite');

function openCases(count: number) {
  const dbPath = newPath();
  const { unit } = prepareCaseDatabase(openSqliteDatabase(dbPath));
  const { db } = unit;
  const insert = db.prepare("INSERT INTO cases (case_no, title, status) VALUES (?, 'Case', 'Active')");
  db.transaction(() => {
    for (let number = 1; number <= count; number++) insert.run(`CASE-${number}`);
  })();
  return { dbPath, db, unit };
}

async function opening(): Promise<void> {
  const { dbPath, db } = openCases(CASES);
  db.close();
  const differences: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const bare = await timed(() => openSqliteDatabase(dbPath).close());
    const ours = await timed(() => openQelDb({ dbPath }).db.close());
    differences.push(ours - bare);
  }
  report('opening a case database', median(differences), 50, `ms over the bare open, ${CASES} cases`);
}

/** One change with its checks, time and audit row, against the same statements by hand. */
async function auditedChange(): Promise<Comparison> {
  const { db, unit } = openCases(1);
  const rename = db.prepare('UPDATE cases SET title = ? WHERE id = ?');
  const ours = await timed(() => {
    for (let number = 0; number < CHANGES; number++) {
      const title = `Title ${number}`;
      unit.changeCase(1, 'Ana', { category: 'Case' }, () => {
        rename.run(title, 1);
        return { result: true, message: 'Case renamed', meta: { title } };
      });
    }
  });

  const begin = db.prepare('BEGIN IMMEDIATE');
  const commit = db.prepare('COMMIT');
  const read = db.prepare('SELECT status, archived FROM cases WHERE id = ?');
  const touch = db.prepare('UPDATE cases SET updated_at = ? WHERE id = ?');
  const log = insertLog(db);
  const reference = await timed(() => {
    for (let number = 0; number < CHANGES; number++) {
      const title = `Title ${number}`;
      begin.run();
      read.get(1);
      rename.run(title, 1);
      const now = new Date().toISOString();
      touch.run(now, 1);
      log.run(now, 'Audit', 'Case', 1, 'Ana', 'Case renamed', JSON.stringify({ title }));
      commit.run();
    }
  });
  db.close();
  return { ours, reference };
}

async function auditRows(): Promise<Comparison> {
  const write = async (insert: (open: ReturnType<typeof openCases>) => (number: number) => unknown) => {
    const open = openCases(1);
    const insertOne = insert(open);
    const time = await timed(() =>
      open.unit.runImmediateTransaction(() => {
        for (let number = 0; number < AUDIT_ROWS; number++) insertOne(number);
      }),
    );
    open.db.close();
    return time;
  };
  return {
    ours: await write(
      ({ unit }) =>
        (number) =>
          unit.addLog({ level: 'Audit', category: 'Case', caseId: 1, message: 'Row', meta: { number } }),
    ),
    reference: await write(({ db }) => {
      const log = insertLog(db);
      return (number) =>
        log.run(new Date().toISOString(), 'Audit', 'Case', 1, 'System', 'Row', JSON.stringify({ number }));
    }),
  };
}

const insertLog = (db: ReturnType<typeof openSqliteDatabase>) =>
  db.prepare(`
    INSERT INTO logs (ts, level, category, case_id, actor, message, meta_json) VALUES (?, ?, ?, ?, ?, ?, ?)`);

await opening();
await measure('an audited change', { reference: 'times its bare SQL', limit: 1.5 }, auditedChange);
await measure('100,000 audit rows', { reference: 'times the bare inserts', limit: 1.5 }, auditRows);
