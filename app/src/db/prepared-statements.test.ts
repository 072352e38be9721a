/*
 * Checks single SQL statements with a table of rules. A rule has SQL that sets up its rows, a
 * function that runs the statements, and the value this function must return. The loop at the end
 * opens a new database for each rule, so no rule sees the rows of another.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { localDateOf, startOfLocalDate } from '../shared/values/local-date.ts';
import type { Statements } from './prepared-statements.ts';
import { openTestDatabase } from './test-database.ts';

/** A calendar date of this machine, some days from today. */
const localDate = (days: number): string => localDateOf(startOfLocalDate(localDateOf(new Date()), days));

/** A row as the values of an update that gives nothing. */
const nothingOf = <Row extends object>(row: Row) =>
  Object.fromEntries(Object.keys(row).map((column) => [column, null])) as { [Column in keyof Row]: null };

/**
 * Fails unless there is exactly one row, so a check can't go on with nothing or quietly take the
 * first of several.
 */
const only = <Row>(rows: readonly Row[]): Row => {
  assert.equal(rows.length, 1);
  return rows[0] as Row;
};

/**
 * The rows are run as plain SQL before read is called, and read gets only the prepared statements.
 * A read that does its own assertions returns nothing, so its rule expects undefined.
 */
interface Rule {
  readonly rule: string;
  readonly rows: string;
  readonly read: (db: Statements) => unknown;
  readonly expected: unknown;
}

const RULES: readonly Rule[] = [
  {
    rule: 'a case update keeps what it is not given',
    rows: `UPDATE cases SET title = 'Kept', vehicles_json = '[]' WHERE id = 1`,
    // Everything goes in as null except the id and the new time. All other columns, title and
    // vehicles_json among them, must come back as they were.
    read(db) {
      const before = only([db.stmtGetCase.get(1)].filter((row) => row !== undefined));
      db.stmtUpdateCase.run({ ...nothingOf(before), id: 1, updated_at: 'now' });
      assert.deepEqual(db.stmtGetCase.get(1), { ...before, updated_at: 'now' });
    },
    expected: undefined,
  },
  {
    rule: 'revisions of one statement count once',
    rows: `
      INSERT INTO case_statements
        (case_id, statement_number, revision_number, recorded_at, created_by, created_at, updated_at)
      VALUES (1, 1, 1, '', '', '', ''), (1, 1, 2, '', '', '', ''), (1, 2, 1, '', '', '', '')`,
    // Statement 1 has two revisions and statement 2 has one, so three rows count as 2.
    read: (db) => db.stmtGetCase.get(1)?.statement_count,
    expected: 2,
  },
  {
    rule: 'a party is out of reach through another case',
    rows: `INSERT INTO case_people (id, case_id, first_name) VALUES (1, 1, 'Ana')`,
    // The person belongs to case 1. Reading, updating and deleting through case 2 must find
    // nothing. The last update, through the right case, shows that the row is still there.
    read(db) {
      const person = only(db.stmtListCasePeople.all(1));
      return [
        db.stmtGetCasePerson.get(1, 2),
        db.stmtUpdateCasePerson.run({ ...person, case_id: 2, first_name: 'Eve' }).changes,
        db.stmtDeleteCasePerson.run(1, 2).changes,
        db.stmtUpdateCasePerson.run({ ...person, first_name: 'Eva' }).changes,
      ];
    },
    expected: [undefined, 0, 0, 1],
  },
  {
    rule: 'a list without photos tells whether there is one',
    rows: `
      INSERT INTO case_assets (case_id, photo, photo_original_path)
      VALUES (1, 'data:', NULL), (1, '', 'car.png'), (1, '', NULL)`,
    // The first asset has an embedded photo, the second only the path of an original, and the
    // third neither. The photo column itself must be absent from each row.
    read: (db) =>
      db.stmtListCaseAssetsWithoutPhotos.all(1).map((asset) => [asset.has_photo, 'photo' in asset]),
    expected: [
      [1, false],
      [1, false],
      [0, false],
    ],
  },
  {
    rule: 'the latest alarm comes first, one without a time last',
    rows: `INSERT INTO case_alarms (case_id, event_at) VALUES (1, NULL), (1, '2026-01'), (1, '2026-02'), (1, '2026-02')`,
    // Rows 3 and 4 share a time, so the higher id goes first. Row 1 has no time and ends the list.
    read: (db) => db.stmtListCaseAlarms.all(1).map((alarm) => alarm.id),
    expected: [4, 3, 2, 1],
  },
  {
    rule: 'open tasks come first, by their due date',
    rows: `
      INSERT INTO tasks (case_id, title, due_date, completed_at)
      VALUES (1, 'A', '2026-01-01', 'x'), (1, 'B', '2026-01-03', NULL), (1, 'C', NULL, NULL), (1, 'D', '2026-01-02', NULL)`,
    // D is due before B, and C is open but has no date. A is completed, which puts it last
    // although its due date is the earliest.
    read: (db) => db.stmtListTasks.all(1).map((task) => task.title),
    expected: ['D', 'B', 'C', 'A'],
  },
  {
    rule: 'only open tasks of open cases whose day is over are overdue',
    rows: `
      UPDATE cases SET archived = 1, status = 'Archived' WHERE id = 2;
      INSERT INTO tasks (case_id, title, due_date, completed_at) VALUES
        (1, 'yesterday', '${localDate(-1)}', NULL), (1, 'today', '${localDate(0)}', NULL),
        (1, 'done', '${localDate(-1)}', 'x'), (1, 'none', NULL, NULL), (1, 'no date', 'soon', NULL),
        (2, 'archived', '${localDate(-1)}', NULL)`,
    // A task due today isn't overdue yet, 'soon' is no date, and case 2 is archived, which leaves
    // one task. The count must agree with the list. The dates are worked out from the current day,
    // so the rule doesn't age.
    read: (db) => [db.stmtOverdueTasks.all(9).map((task) => task.title), db.stmtCountOverdueTasks.get()?.n],
    expected: [['yesterday'], 1],
  },
  {
    rule: 'events at one time conflict, unless they are excluded or have no time',
    rows: `
      INSERT INTO recon_sessions (id, case_id) VALUES (1, 1);
      INSERT INTO recon_sources (id, session_id) VALUES (1, 1);
      INSERT INTO recon_events (session_id, source_id, recon_ts, is_excluded) VALUES
        (1, 1, 'a', 0), (1, 1, 'a', 0), (1, 1, 'a', 1), (1, 1, 'b', 0), (1, 1, 'b', 1), (1, 1, ' ', 0), (1, 1, ' ', 0)`,
    // Time 'a' has two events that count, ids 1 and 2, and an excluded third. Time 'b' has only
    // one that isn't excluded, and a time of one space counts as no time.
    read(db) {
      // Stores the flags that the list then returns, so it has to run first.
      db.stmtMarkConflicts.run({ session_id: 1 });
      const marked = db.stmtListAllReconEvents.all(1).filter((event) => event.conflict_flag);
      return marked.map((event) => event.id);
    },
    expected: [1, 2],
  },
  {
    rule: 'a template that is saved again keeps its first time',
    rows: '',
    // The second save has the same name but another category and created_at. The category is
    // replaced, the first created_at stays, and the single row shows that the name identifies a
    // template.
    read(db) {
      const template = { name: 'T', mapped_headers_json: '{}', date_order: 'auto', updated_at: '' };
      db.stmtUpsertMappingTemplate.run({ ...template, category: 'access', created_at: 'first' });
      db.stmtUpsertMappingTemplate.run({ ...template, category: 'alarm', created_at: 'second' });
      return db.stmtListMappingTemplates.all().map((row) => [row.category, row.created_at]);
    },
    expected: [['alarm', 'first']],
  },
];

describe('the statements', () => {
  for (const { rule, rows, read, expected } of RULES) {
    test(rule, () => {
      // Some rules expect ids counted from 1, which holds only in a database that no other rule
      // has used.
      const { db, statements } = openTestDatabase({}, {});
      db.exec(rows);
      assert.deepEqual(read(statements), expected);
    });
  }
});
