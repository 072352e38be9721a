/*
 * Runs the recovery against a scripted sweep and a stub database scan, so that no files are
 * involved. `recover` fills in whatever a sweep leaves out, runs once and returns the outcome with
 * the log details. The tests check when a sweep is repeated or deferred, what is logged, and how
 * database answers are passed on.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { QelError } from '../../../shared/errors.ts';
import { createIntegrityStagingRecovery } from './staging-recovery.ts';
import type {
  IntegrityStaging,
  PublicationJournalRecord,
  StagingAnswer,
  StagingSweepOptions,
  StagingSweepResult,
} from './staging-types.ts';

const NOTHING: StagingSweepResult = {
  inspected: 0,
  removed: 0,
  preserved: 0,
  pendingPublications: 0,
  bytesRemoved: 0,
  more: false,
  failures: [],
};
/**
 * The counts that a log line carries; `unresolved` is the number of failures.
 */
const COUNTS = { removed: 0, preserved: 0, pendingPublications: 0, bytesRemoved: 0, unresolved: 0 };
const OPEN = { db: {}, dataDir: '/data' };

/** Runs one recovery over the given sweep, and returns what it has logged. */
async function recover(
  sweep: (options: StagingSweepOptions) => Partial<StagingSweepResult> | Promise<Partial<StagingSweepResult>>,
  getContext: () => typeof OPEN | null = () => OPEN,
) {
  const lines: unknown[] = [];
  const staging = {
    sweep: async (options: StagingSweepOptions) => ({ ...NOTHING, ...(await sweep(options)) }),
  };
  const { run } = createIntegrityStagingRecovery({
    getContext,
    // Finds nothing registered for either workspace and returns its third argument as `isCurrent`,
    // so differing answers must come from the recovery.
    scanReferences: async (_db, _question, isSameWorkspace): Promise<StagingAnswer> => ({
      isReferenced: false,
      registration: 'missing',
      isCurrent: isSameWorkspace,
    }),
    getStaging: () => staging as IntegrityStaging,
    log: {
      // Messages are dropped and only details kept, so the tests don't depend on wording.
      info: (_message, detail) => lines.push(['info', detail]),
      warn: (_message, detail) => lines.push(['warn', detail]),
    },
  });
  return { outcome: await run(), lines };
}

describe('a recovery', () => {
  const noSweep = () => assert.fail('It began a sweep.');
  const failed = (reason: string) => ({ operationId: 'x', reason });
  test('says nothing when there was nothing to do', async () => {
    assert.deepEqual((await recover(() => ({}))).lines, []);
  });

  test('tells what it has done, and of publications without a record', async () => {
    const { lines } = await recover(() => ({ removed: 2 }));
    assert.deepEqual(lines, [['info', { ...COUNTS, removed: 2 }]]);
    // A pending publication is worth a line even when nothing was removed.
    assert.equal((await recover(() => ({ pendingPublications: 1 }))).lines.length, 1);
  });

  test('tells up to eight reasons of what it couldn’t do, and no private text', async () => {
    // Ten failures with nine distinct reasons. The one with a path is replaced by a general code,
    // the second `EBUSY` is merged, and the limit of eight cuts off `7`; `unresolved` still counts
    // all ten.
    const failures = ['a path /x', 'EBUSY', 'EBUSY', '1', '2', '3', '4', '5', '6', '7'].map(failed);
    const { lines } = await recover(() => ({ failures }));
    const reasons = ['cleanup_unresolved', 'EBUSY', '1', '2', '3', '4', '5', '6'];
    assert.deepEqual(lines, [['warn', { ...COUNTS, unresolved: 10, reasons }]]);
  });

  test('sweeps again at once, but only while it removes something and there is more', async () => {
    // Removed bytes alone count as progress, so the second pass leads to a third. That one removes
    // nothing and ends the run although there is more.
    const passes = [
      { removed: 8, more: true },
      { bytesRemoved: 1, more: true },
      { more: true },
      { removed: 1 },
    ];
    await recover(() => passes.shift() ?? assert.fail());
    // The fourth pass must be left over; a missing one would mean that the run went on without
    // progress.
    assert.deepEqual(passes, [{ removed: 1 }]);
  });

  test('waits for an open workspace that lets it in', async () => {
    // Without a context there is nothing to warn about, so the run is deferred silently.
    const closed = await recover(noSweep, () => null);
    assert.deepEqual(closed, { outcome: { deferred: true, reason: 'workspace_unavailable' }, lines: [] });
    // A refusal by the workspace is deferred too, but its code is logged, without the message.
    const maintained = await recover(noSweep, () => {
      throw new QelError('QEL_WORKSPACE_MAINTENANCE_ACTIVE', 'Wait.');
    });
    assert.deepEqual(maintained.outcome, { deferred: true, reason: 'recovery_unavailable' });
    assert.deepEqual(maintained.lines, [['warn', { code: 'QEL_WORKSPACE_MAINTENANCE_ACTIVE' }]]);
  });

  test('doesn’t take another workspace’s intake for unregistered', async () => {
    const answers: string[] = [];
    await recover(async ({ askDatabase }) => {
      // `/data` is the open workspace's folder. The scan says `missing` both times, but for
      // `/other` that proves nothing, so the answer has to become `unknown`.
      for (const workspaceId of ['/data', '/other']) {
        const journal = { context: { workspaceId } } as PublicationJournalRecord;
        const { registration } = await askDatabase({ directory: '/x', candidates: [], journal });
        answers.push(registration);
      }
      return {};
    });
    assert.deepEqual(answers, ['missing', 'unknown']);
  });
});
