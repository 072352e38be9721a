/*
 * Runs the system log's queries against a new database in a temporary folder for each test. Rows
 * are inserted by plain SQL, so their ids and times are known, and the ids or counts returned are
 * compared with those expected. A fixed end of the period keeps the results independent of today's
 * date.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { openQelDb } from '../qel-db.ts';

/**
 * The default period starts 30 days earlier, on 1 March at 12:00: row 102 lies exactly on that
 * start and is found, while row 101 is a millisecond too old.
 */
const END = '2020-03-31T12:00:00.000Z';

function openLog(t: TestContext) {
  const qel = openQelDb({ dbPath: join(mkdtempSync(join(tmpdir(), 'system-log-')), 'qel.sqlite') });
  t.after(() => qel.db.close());
  return qel;
}

test('the system log is selected by period, ids and filters', (t) => {
  const qel = openLog(t);
  qel.db.exec(`
    INSERT INTO cases (id, case_no, status) VALUES (1, 'CASE-2020-0001', 'Active');
    INSERT INTO logs (id, ts, level, category, case_id, actor, message, meta_json) VALUES
      (101, '2020-03-01T11:59:59.999Z', 'Audit', 'Export', NULL, 'ana', 'Too old', NULL),
      (102, '2020-03-01T12:00:00.000Z', 'Warn', 'settings', NULL, 'Ana', '100% of Örjan', NULL),
      (103, '${END}', 'Audit', 'Settings', 1, 'ana', 'Changed', NULL),
      (104, '${END}', 'Warning', 'Export', 9, NULL, NULL, '{"caseNo":"CASE-2020-0009"}')`);
  // A limit of 0.5 is rounded down to 0 and raised to 1, while -1 falls back to the default. Valid
  // ids win over filters, so row 102 is found despite the level "Audit"; without a valid id, the
  // filters apply. The 11,000 made-up ids use up the room for ids, which cuts off the 102 behind
  // them.
  const cases: readonly (readonly [options: object, ids: readonly number[]])[] = [
    [{}, [104, 103, 102]],
    [{ limit: 0.5 }, [104]],
    [{ limit: -1 }, [104, 103, 102]],
    [{ allHistory: true, limit: 1 }, [104, 103, 102, 101]],
    [{ startIso: END }, [104, 103]],
    [{ ids: [102, '102', 0, -3, 2.5, 101], filters: { level: 'Audit' } }, [102]],
    [{ ids: [0, 'x'], filters: { level: 'audit' } }, [103]],
    [{ ids: [...Array.from({ length: 11_000 }, (_, index) => 1000 + index), 102] }, []],
    [{ filters: { level: 'Warning' } }, [104]],
    [{ filters: { category: ' Settings ' } }, [103, 102]],
    [{ filters: { user: 'ana' } }, [103]],
    [{ filters: { actor: 'Ana' } }, [102]],
    [{ filters: { query: 'case-2020' } }, [104, 103]],
    [{ filters: { query: 'ÖRJAN' } }, [102]],
    [{ filters: { query: '%' } }, [102]],
    [{ filters: { query: "' OR 1 --" } }, []],
  ];
  for (const [options, ids] of cases) {
    // `options` comes last, so a case could replace `endIso`.
    const found = qel.listLogsSystemFiltered({ endIso: END, ...options }).map(({ id }) => id);
    assert.deepEqual(found, ids, JSON.stringify(options).slice(0, 80));
  }
  assert.deepEqual(
    qel.listLogsSystem({ endIso: END }).map(({ id, case_no }) => [id, case_no]),
    [
      [104, null],
      [103, 'CASE-2020-0001'],
      [102, null],
    ],
  );
  // From a computer whose clock runs ahead.
  qel.db.exec(
    "INSERT INTO logs (id, ts, level, category) VALUES (105, '2999-01-01T00:00:00.000Z', 'Info', 'Case')",
  );
  // Without `endIso` the period isn't cut off at the present, so a row from the future is listed
  // first.
  assert.equal(qel.listLogsSystem()[0]?.id, 105);
  assert.throws(() => qel.listLogsSystem({ endIso: 'soon' }), /period is invalid/);
});

test('only the full history has no limit', (t) => {
  const qel = openLog(t);
  // The recursion still adds a row at n = 50000, which makes 50,001 rows, one more than the
  // highest limit.
  qel.db.exec(`
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n <= 50000)
    INSERT INTO logs (ts, level, category) SELECT '${END}', 'Info', 'System' FROM numbers`);
  const count = (options: object) => qel.listLogsSystemFiltered({ endIso: END, ...options }).length;
  assert.equal(qel.listLogsSystem({ endIso: END, limit: -1 }).length, 400);
  // 0 falls back to the default of 11,000, 100,000 is lowered to 50,000, and the full history
  // returns every row.
  assert.deepEqual(
    [count({ limit: 0 }), count({ limit: 1e5 }), count({ allHistory: true })],
    [11_000, 50_000, 50_001],
  );
});
