/*
 * Follows cases through closing, archiving, restoring, holds and purging, and checks the due
 * dates, audit entries and counts that result. The lifecycle works on a test database, while the
 * settings and the removal of playable copies are replaced by small functions in openCases. The
 * retention sweep gets its archive and purge functions from each test, so failures can be staged
 * for single cases. The clock stands still at NOW unless a test moves it, which makes due dates
 * exact to the millisecond.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, describe, mock, test } from 'node:test';
import { openTestDatabase } from '../test-database.ts';
import { createCaseLifecycle } from './case-lifecycle.ts';
import type { CaseRow } from './case-statements.ts';
import { createRetentionSweep } from './retention-sweep.ts';

/**
 * Counts local calendar days, just as the lifecycle does, so the expected dates hold in whatever
 * time zone the tests run.
 */
const daysFrom = (time: string, days: number) => {
  const date = new Date(time);
  date.setDate(date.getDate() + days);
  return date.toISOString();
};
const CLOSED_AT = '2026-03-20T10:00:00.000Z';
/**
 * Lies 21 days after the closing, less two hours, so a case closed at CLOSED_AT has not yet
 * reached its 30 days.
 */
const NOW = '2026-04-10T08:00:00.000Z';
const closed = { status: 'Closed', closed_at: CLOSED_AT };

/** Closed cases are archived after 30 days, archived ones purged after 90. */
function openCases(...cases: Partial<CaseRow>[]) {
  // Each argument becomes a case, with ids counting from 1. The `retention` object is returned as
  // well as read by getSetting, so a test changes a period by assigning to it. `uncached` collects
  // the ids of the cases whose playable copies were to be removed.
  const { db, unit, audit } = openTestDatabase(...cases);
  const retention = { closed_to_archive_days: 30, archived_to_purge_days: 90 };
  const uncached: number[] = [];
  const lifecycle = createCaseLifecycle(unit, {
    getSetting: () => retention,
    purgeCasePlaybackCache: (caseId) => void uncached.push(caseId),
  });
  const read = (id = 1) => db.prepare('SELECT * FROM cases WHERE id = ?').get(id) as CaseRow;
  // The archive date comes first, the purge date second.
  const due = (id = 1) => [read(id).archive_due_at, read(id).purge_due_at];
  return { db, unit, audit, retention, uncached, lifecycle, read, due };
}

describe('on a fixed day', () => {
  // Only Date is replaced, so real timers go on working. The reset after each test keeps a moved
  // clock from reaching the next one.
  beforeEach(() => mock.timers.enable({ apis: ['Date'], now: new Date(NOW) }));
  afterEach(() => mock.timers.reset());

  describe('the life of a closed case', () => {
    test('goes to the archive and back, with its due dates', () => {
      const { lifecycle, read, due, audit, uncached } = openCases(closed);
      lifecycle.updateRetentionDueDates(1);
      assert.deepEqual(due(), [daysFrom(CLOSED_AT, 30), null]);

      lifecycle.archiveCase(1, 'Ana');
      // The second call changes nothing: the case stays archived by Ana, and its playable copies
      // are removed once.
      lifecycle.archiveCase(1, 'Ben');
      const archived = read();
      assert.deepEqual([archived.status, archived.archived, archived.archived_by], ['Archived', 1, 'Ana']);
      // Archiving leaves the archive date in place and adds the purge date, 90 days after NOW,
      // which is 9 July.
      assert.deepEqual(due(), [daysFrom(CLOSED_AT, 30), daysFrom(NOW, 90)]);
      assert.deepEqual([lifecycle.countArchivedCases(), uncached], [1, [1]]);

      lifecycle.restoreCase(1, 'Ben');
      const restored = read();
      assert.deepEqual([restored.status, restored.archived, restored.archived_at], ['Closed', 0, null]);
      assert.deepEqual([restored.reopened_by, restored.closed_at], ['Ben', CLOSED_AT]);
      // The closing time is kept, but the period now runs from the later reopening: 30 days after
      // NOW is 10 May, not 19 April. Without an archive time there is no purge date.
      assert.deepEqual(due(), [daysFrom(NOW, 30), null]);
      assert.deepEqual(audit(), ['Case archived', 'Case restored from archive (status: Closed)']);
    });

    // Lifting the hold counts from the closing time again; the time spent on hold is not added.
    test('is suspended by a hold', () => {
      const { lifecycle, due, audit } = openCases(closed);
      lifecycle.setRetentionHold(1, true, 'Court order', 'Ana');
      assert.deepEqual(due(), [null, null]);
      lifecycle.setRetentionHold(1, false, '', 'Ana');
      assert.deepEqual(due(), [daysFrom(CLOSED_AT, 30), null]);
      assert.deepEqual(audit(), ['Retention hold applied: Court order', 'Retention hold removed']);
    });

    // 'soon' can't be parsed as a date, so case 1 gets no due dates. It comes first on purpose of
    // the check that the recalculation still goes on to case 2, whose date moves to 19 May.
    test('follows new retention periods, also in a case whose closing time is damaged', () => {
      const { lifecycle, retention, due } = openCases({ ...closed, closed_at: 'soon' }, closed);
      retention.closed_to_archive_days = 60;
      lifecycle.recalculateAllRetentionDueDates();
      assert.deepEqual(
        [due(1), due(2)],
        [
          [null, null],
          [daysFrom(CLOSED_AT, 60), null],
        ],
      );
    });
  });

  // The closing time is 11:00 in Berlin, still on winter time. Thirty days later 11:00 is summer
  // time and so 09:00 UTC, whereas adding 30 times 24 hours would give 10:00 UTC. The expected
  // date is written out because daysFrom uses the same arithmetic as the code under test.
  test('a due date keeps its local time of day when the clocks change', (t) => {
    const { TZ } = process.env;
    // An unset variable has to be deleted, since assigning undefined to process.env stores the
    // text 'undefined'.
    t.after(() => {
      if (TZ === undefined) delete process.env.TZ;
      else process.env.TZ = TZ;
    });
    process.env.TZ = 'Europe/Berlin';
    const { lifecycle, due } = openCases(closed);
    lifecycle.updateRetentionDueDates(1);
    assert.deepEqual(due(), ['2026-04-19T09:00:00.000Z', null]);
  });

  test('a case that can not be archived or restored stays as it was', () => {
    // Each row gives a case and the errors expected from archiving and restoring; null means that
    // the call must succeed. The last row contradicts itself, with the archived flag set but the
    // status Closed, and is refused both ways.
    const rows: [given: Partial<CaseRow>, archive: RegExp | null, restore: RegExp | null][] = [
      [{ status: 'Active' }, /Only closed cases can be archived/, /Only archived cases can be restored/],
      [{ status: ' CLOSED ' }, null, /Only archived cases can be restored/],
      [{ status: 'Closed', archived: 1 }, /state is inconsistent/, /state is inconsistent/],
    ];
    for (const [given, archive, restore] of rows) {
      const { lifecycle, read, audit } = openCases(given);
      const before = read();
      // Restoring is tried first, because archiving succeeds for the second row and would make
      // that case restorable.
      if (restore) assert.throws(() => lifecycle.restoreCase(1, 'Ana'), restore);
      if (archive) assert.throws(() => lifecycle.archiveCase(1, 'Ana'), archive);
      if (archive) assert.deepEqual([read(), audit()], [before, []]);
      else lifecycle.archiveCase(1, 'Ana');
    }
    assert.throws(() => openCases().lifecycle.setRetentionHold(1, true, '', 'Ana'), /Case not found/);
  });

  describe('the retention sweep', () => {
    // One millisecond before and after NOW. Case 5 below is due at NOW itself and is taken too, so
    // the limit is inclusive.
    const past = '2026-04-10T07:59:59.999Z';
    const future = '2026-04-10T08:00:00.001Z';
    const archived = { status: 'Archived', archived: 1, purge_due_at: past } as const;

    // Cases 1 and 5 are due for archiving, and 6, 8 and 10 for purging. The rest are passed over:
    // 2 and 7 are not due yet, 3 and 9 are on hold, and 4 is still active despite its past date.
    test('takes the cases that are due, and one that fails stops no other', () => {
      const { unit, lifecycle, read, db } = openCases(
        { ...closed, archive_due_at: past },
        { ...closed, archive_due_at: future },
        { ...closed, archive_due_at: past, retention_hold: 1 },
        { status: 'Active', archive_due_at: past },
        { ...closed, archive_due_at: NOW },
        archived,
        { ...archived, purge_due_at: future },
        archived,
        { ...archived, retention_hold: 1 },
        archived,
      );
      const purged: number[] = [];
      // Purging can fail in two ways, by returning ok: false as for case 8 or by throwing as for
      // case 10. Both have to count as failures, and case 10 also proves that the sweep went on
      // after case 8.
      const sweep = createRetentionSweep(unit, {
        archiveCase(caseId, actor) {
          if (caseId === 5) throw new Error('disk full');
          lifecycle.archiveCase(caseId, actor);
        },
        purgeCase(caseId) {
          purged.push(caseId);
          if (caseId === 8) return { ok: false, error: 'Case not found' };
          if (caseId === 10)
            throw Object.assign(new Error('busy'), { code: 'EBUSY', details: { failedPath: 'a.mp4' } });
          return {
            ok: true,
            cleanupWarnings: [{}, {}],
            preservedArtifacts: [{ targetPath: '', reason: '', note: '' }],
          };
        },
      });
      assert.equal(sweep.isRetentionSweepDue(), true);
      // Warnings and preserved files are reported as a total and per case; here both come from
      // case 6, the one purge that succeeded.
      assert.deepEqual(sweep.runRetentionSweep(), {
        archived: 1,
        purged: 1,
        archiveFailed: 1,
        purgeFailed: 2,
        purgeCleanupWarningCount: 2,
        purgeCleanupWarnings: [{ caseId: 6, warningCount: 2 }],
        purgePreservedArtifactCount: 1,
        purgePreservedArtifacts: [{ caseId: 6, preservedCount: 1 }],
      });
      assert.deepEqual([read(1).archived_by, purged], ['System', [6, 8, 10]]);
      const failures = db.prepare(
        "SELECT case_id, message, meta_json FROM logs WHERE level = 'Warn' ORDER BY id",
      );
      // A failed purge is logged with the same four keys each time, with null for what the error
      // doesn't tell. A failed archiving logs its message alone.
      assert.deepEqual(failures.raw().all(), [
        [5, 'Auto-archive failed', '{"error":"disk full"}'],
        [8, 'Auto-purge failed', '{"error":"Case not found","code":null,"reason":null,"failedPath":null}'],
        [10, 'Auto-purge failed', '{"error":"busy","code":"EBUSY","reason":null,"failedPath":"a.mp4"}'],
      ]);
    });

    // Counted from 2015, the case would be due for purging at once. The later closing time is used
    // instead, which gives 18 June 2026.
    test('counts the purge period from the closing time when the archive time lies before it', () => {
      const { lifecycle, due } = openCases({ ...closed, archived: 1, archived_at: '2015-01-01T00:00:00Z' });
      lifecycle.updateRetentionDueDates(1);
      assert.equal(due()[1], daysFrom(CLOSED_AT, 90));
    });

    test('purges nothing for seven days after a gap of more than thirty', () => {
      const { unit, lifecycle, audit } = openCases({ status: 'Archived', archived: 1, purge_due_at: '2020' });
      const sweep = createRetentionSweep(unit, {
        archiveCase: lifecycle.archiveCase,
        // Reports success but deletes nothing, so the same case is due again at each step.
        purgeCase: () => ({ ok: true, cleanupWarnings: [], preservedArtifacts: [] }),
      });
      // Day 60 comes 31 days after day 29, so purging pauses and one entry is logged; day 66 is
      // still within the seven days and day 68 is past them. The jump to day 3000 starts another
      // pause. Going back to day 69 neither purges nor logs again, and day 77, eight days later,
      // purges. The last column is the running number of audit entries.
      const steps: [day: number, purged: number, warnings: number][] = [
        [0, 1, 0],
        [29, 1, 0],
        [60, 0, 1],
        [66, 0, 1],
        [68, 1, 1],
        [3000, 0, 2], // The clock jumps ahead,
        [69, 0, 2], // and is put right.
        [77, 1, 2],
      ];
      for (const [day, purged, warnings] of steps) {
        mock.timers.setTime(Date.parse(daysFrom(NOW, day)));
        // The time is recorded after the clock has moved and before the sweep is asked, so that
        // each step already takes its own gap into account.
        sweep.recordRetentionSweepTime();
        assert.deepEqual(
          [sweep.isRetentionSweepDue(), sweep.runRetentionSweep().purged, audit().length],
          [purged > 0, purged, warnings],
          `day ${day}`,
        );
      }
    });

    test('without a case that is due does nothing', () => {
      const { unit, lifecycle, audit } = openCases({ ...closed, archive_due_at: future });
      const purgeCase = () => assert.fail();
      const sweep = createRetentionSweep(unit, { archiveCase: lifecycle.archiveCase, purgeCase });
      assert.equal(sweep.isRetentionSweepDue(), false);
      // The sweep may be run without asking first whether it is due; it then reports zero and
      // leaves no audit entry.
      assert.equal(sweep.runRetentionSweep().archived, 0);
      assert.deepEqual(audit(), []);
    });
  });
});
