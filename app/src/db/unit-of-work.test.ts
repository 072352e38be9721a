/*
 * Tests the rules that guard every change of a case: which cases may change, that a write needs
 * its audit row, and how units nest, wait for the disk and purge. Each test opens its own database
 * in memory, so none sees another's rows. Most of them break a rule on purpose, then read the
 * title, the time or the audit log to prove that nothing was left behind.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { openTestDatabase } from './test-database.ts';

const ARCHIVED = /Archived cases are read-only/;
const VIEW_ONLY = /Case is view-only/;
const INCONSISTENT = { code: 'QEL_CASE_ARCHIVE_STATE_INCONSISTENT' };

describe('which cases may change', () => {
  // `change` is the refusal expected for any change, `edit` the one expected when the case must
  // also be editable; null means allowed. A hold or a review blocks only edits. Status and archive
  // flag must agree, or both are refused. ' LEGAL Hold ' shows that blanks and capitals in a
  // status don't matter.
  const rows: [
    status: string | null,
    archived: 0 | 1,
    change: RegExp | object | null,
    edit: RegExp | object | null,
  ][] = [
    ['Active', 0, null, null],
    [null, 0, null, null],
    [' LEGAL Hold ', 0, null, VIEW_ONLY],
    ['In Review', 0, null, VIEW_ONLY],
    ['Closed', 0, null, null],
    ['Archived', 1, ARCHIVED, ARCHIVED],
    ['Closed', 1, INCONSISTENT, INCONSISTENT],
    ['archived', 0, INCONSISTENT, INCONSISTENT],
  ];
  for (const [status, archived, change, edit] of rows) {
    test(`${status}, ${archived ? 'archived' : 'open'}`, () => {
      const { unit } = openTestDatabase({ status, archived });
      // Returns a function, because `assert.throws` has to make the call itself.
      const check = (requireEditable: boolean) => () => unit.assertCaseMutable(1, { requireEditable });
      for (const [requireEditable, refusal] of [
        [false, change],
        [true, edit],
      ] as const) {
        if (refusal) assert.throws(check(requireEditable), refusal);
        else assert.equal(check(requireEditable)().id, 1);
      }
    });
  }

  test('a record may change when its case may', () => {
    const { db, unit } = openTestDatabase({}, { status: 'Archived', archived: 1 });
    // Clip 2 reaches the archived case 2 only through its session, so the check has to follow both
    // steps.
    db.exec(`
      INSERT INTO recon_sessions (id, case_id) VALUES (1, 1), (2, 2);
      INSERT INTO recon_clips (id, session_id) VALUES (1, 1), (2, 2);`);
    assert.equal(unit.assertClipMutable(1).case_id, 1);
    assert.throws(() => unit.assertClipMutable(2), ARCHIVED);
    assert.throws(() => unit.assertClipMutable(3), /Reconstruction clip not found/);
  });
});

const rename = (title: string) => `UPDATE cases SET title = '${title}' WHERE id = 1`;

test('a transaction that writes without an audit row is undone, however it was opened', () => {
  const { db, unit, audit } = openTestDatabase({ title: 'Old' });
  const title = () => unit.statements.stmtGetCase.get(1)?.title;
  const write = () => void db.exec(rename('New'));
  // `addLog` runs first, as an argument, and then `assert.fail` throws. The audit row is undone
  // with the inner transaction while the outer write remains, so an audit row that was written but
  // lost must not count.
  const writeAndLoseAuditRow = () => {
    write();
    const fail = () => unit.runTransaction(() => assert.fail(String(unit.addLog({}))));
    assert.throws(fail);
  };
  // The last way nests `unaudited` in an ordinary transaction, which doesn't excuse the outer one
  // from its audit row.
  const waysToOpen: ((work: () => void) => void)[] = [
    unit.runTransaction,
    unit.runImmediateTransaction,
    unit.runDurableTransaction,
    unit.runPurgeTransaction,
    (work) => unit.changeCase(1, 'Ana', { category: 'Case' }, () => ({ result: work() })),
    (work) => unit.runTransaction(() => unit.unaudited('test', work)),
  ];
  for (const open of waysToOpen) {
    for (const work of [write, writeAndLoseAuditRow]) {
      assert.throws(() => open(work), /without an audit row/);
      assert.equal(title(), 'Old');
    }
  }
  // Opened on its own, `unaudited` does let the write stand, with the audit log still empty.
  unit.unaudited('test', write);
  assert.deepEqual([title(), audit()], ['New', []]);
});

describe('a change of a case', () => {
  test('is stored with its time and its audit row', () => {
    const { db, unit, audit } = openTestDatabase({});
    const result = unit.changeCase(1, 'Ana', { category: 'Case' }, () => {
      db.exec(rename('New'));
      return { result: 7, message: 'Renamed' };
    });
    const { title, updated_at } = unit.statements.stmtGetCase.get(1) ?? {};
    assert.deepEqual([result, title, audit()], [7, 'New', ['Renamed']]);
    assert.ok(updated_at);
  });

  test('leaves nothing behind when its audit row fails', () => {
    const { db, unit, audit } = openTestDatabase({ title: 'Old' });
    // An object that contains itself can't be turned into JSON, so the audit row fails after the
    // title has already been written.
    const cycle: { self?: object } = {};
    cycle.self = cycle;
    assert.throws(() =>
      unit.changeCase(1, 'Ana', { category: 'Case' }, () => {
        db.exec(rename('New'));
        return { result: true, message: 'Renamed', meta: cycle };
      }),
    );
    const { title, updated_at } = unit.statements.stmtGetCase.get(1) ?? {};
    assert.deepEqual([title, updated_at, audit()], ['Old', null, []]);
  });

  test('that found nothing to change moves neither the time nor the audit log', () => {
    const { unit, audit } = openTestDatabase({});
    // Without a message there is no audit row, which is accepted here because nothing was written.
    assert.equal(
      unit.changeCase(1, 'Ana', { category: 'Case' }, () => ({ result: false })),
      false,
    );
    assert.deepEqual([unit.statements.stmtGetCase.get(1)?.updated_at, audit()], [null, []]);
  });

  test('inside a larger unit falls with it, and alone when only it fails', () => {
    const { unit, audit } = openTestDatabase({});
    const note = (message: string) =>
      unit.changeCase(1, 'Ana', { category: 'Case' }, () => ({ result: true, message }));
    const noteAndFail = () => {
      note('lost');
      throw new Error('stop');
    };
    unit.runTransaction(() => {
      note('kept');
      // The error is caught inside the outer unit, so only the inner one is undone and 'kept'
      // survives. In the next call nothing catches it, and the whole unit falls.
      assert.throws(() => unit.runImmediateTransaction(noteAndFail), /stop/);
    });
    assert.throws(() => unit.runTransaction(noteAndFail), /stop/);
    assert.deepEqual(audit(), ['kept']);
  });
});

test('a durable unit waits for the disk, alone of all', () => {
  const { db, unit } = openTestDatabase({});
  // In SQLite, 2 is FULL: a commit waits until its data has been synced to the disk.
  const waits = () => db.pragma('synchronous', { simple: true }) === 2;
  assert.equal(unit.runDurableTransaction(waits), true);
  assert.throws(() =>
    unit.runDurableTransaction(() => {
      throw new Error('stop');
    }),
  );
  // The setting belongs to the connection, so it must be put back even after a unit that threw, or
  // all later writes would wait as well.
  assert.equal(waits(), false);
  // The outer unit would decide when its changes are on the disk.
  assert.throws(() => unit.runTransaction(() => unit.runDurableTransaction(waits)));
  assert.equal(waits(), false);
});

test('only a purge deletes from the audit log, and its leave ends with it', () => {
  const { db, unit, audit } = openTestDatabase({});
  const empty = () => db.exec('DELETE FROM logs');
  unit.addLog({ message: 'kept' });
  assert.throws(
    () =>
      unit.runPurgeTransaction(() => {
        empty();
        throw new Error('stop');
      }),
    /stop/,
  );
  // The failed purge above must not leave its permission behind, so a plain delete is still
  // refused.
  assert.throws(empty, /only by authorized case purge/);
  assert.throws(() => unit.runPurgeTransaction(empty), /without an audit row/);
  assert.deepEqual(audit(), ['kept']);
  // The purge's own audit row is written after the delete. Before it, the row would be deleted
  // with the rest.
  unit.runPurgeTransaction(() => {
    empty();
    unit.addLog({ message: 'purged' });
  });
  assert.deepEqual(audit(), ['purged']);
});
