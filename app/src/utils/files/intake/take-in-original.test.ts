/*
 * Takes originals through the whole intake with a real test database, staging folder and files,
 * then compares the outcome with what is left behind. `openWorkspace` supplies an intake that
 * succeeds; each case overrides the part that should go wrong. `remains` then counts rows, stored
 * files and staging entries, which shows whether the intake cleaned up or left its file for
 * recovery. Batches and a full disk have tests of their own, built on the same workspace.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import { createIntakeTransaction } from '../../../db/intake-transaction.ts';
import { openTestDatabase } from '../../../db/test-database.ts';
import { codeOf } from '../../../shared/errors.ts';
import { readVerifiedIntake } from '../../../shared/evidence/verified-intake.ts';
import { vouchNotNamedByPage } from '../picked-path.ts';
import { createIntegrityStaging } from '../staging/integrity-staging.ts';
import type { IntakeStep, OriginalIntake } from './intake-types.ts';
import { takeInOriginal, takeInOriginals } from './take-in-original.ts';

type Intake = OriginalIntake<unknown>;

function openWorkspace() {
  const dataDir = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'take-in-')));
  fs.writeFileSync(join(dataDir, 'selected'), 'photo');
  const { unit } = openTestDatabase({});
  const staging = createIntegrityStaging({ root: join(dataDir, 'staging') });
  const cancel = new AbortController();
  // Returns the statement's result object, which is truthy, so callers can chain the next step
  // with `&&`.
  const addRow = (path: string) =>
    unit.db.prepare('INSERT INTO evidence (case_id, path) VALUES (1, ?)').run(path);
  const intake: Intake = {
    kind: 'file-intake',
    db: createIntakeTransaction(unit),
    dataDir,
    caseId: 1,
    source: { path: vouchNotNamedByPage(join(dataDir, 'selected')) },
    finalPath: join(dataDir, 'evidence', 'photo.jpg'),
    staging,
    signal: cancel.signal,
    async revalidate() {},
    assertCurrent() {},
    // Writes both the row and an audit row that carries `verifiedIntake`. For this kind the audit
    // row is what proves the registration: without it the transaction is rolled back.
    register({ path, verifiedIntake }) {
      addRow(path);
      unit.addLog({ category: 'Intake', caseId: 1, meta: { verifiedIntake } });
    },
    receiptId: () => 'evidence:1',
  };
  // `readdirSync` throws for a missing folder, so even a case that expects no files needs the
  // evidence folder to have been created.
  const remains = () => ({
    rows: unit.db.prepare('SELECT count(*) FROM evidence').pluck().get(),
    files: fs.readdirSync(join(dataDir, 'evidence')).length,
    journals: fs.readdirSync(staging.root).length,
  });
  return { intake, unit, cancel, addRow, remains };
}

/**
 * Returns a function that throws, so it can stand in for a callback; call the result to throw at
 * once.
 */
const failWith = (code: string) => () => {
  throw Object.assign(new Error(code), { code });
};
const atStep = (step: IntakeStep, act: () => void): Partial<Intake> => ({
  reportProgress: ({ currentStep }) => currentStep === step && act(),
});

test('an original is registered in a durable transaction, with a record that readers accept', async () => {
  const { intake, unit, remains } = openWorkspace();
  const outcome = await takeInOriginal({
    ...intake,
    // Both values are read while the transaction is open. A `synchronous` of 2 is SQLite's FULL,
    // which makes the commit durable.
    register(original) {
      intake.register(original);
      return [unit.db.inTransaction, unit.db.pragma('synchronous', { simple: true })];
    },
  });
  assert.equal(outcome.status, 'registered');
  assert.deepEqual(outcome.result, [true, 2]);
  const { verifiedIntake, sha256 } = outcome.original;
  assert.ok(readVerifiedIntake(verifiedIntake, { sha256, sizeBytes: 5, sourceKind: 'selected_source_file' }));
  assert.deepEqual(remains(), { rows: 1, files: 1, journals: 0 });
});

describe('the outcome of an intake', () => {
  // The journal count is also the expected `cleanupIncomplete`: whatever stays in staging must be
  // reported to the caller.
  const NOTHING = { rows: 0, files: 0, journals: 0 };
  const FOR_RECOVERY = { rows: 0, files: 1, journals: 1 };
  const REGISTERED = { rows: 1, files: 1, journals: 0 };
  type Workspace = ReturnType<typeof openWorkspace>;
  // `end` is the status, followed by the error's code if there is one. The first case declines
  // because the copy has exactly 5 bytes, so `sizeBytes !== 5` is false.
  const rows: [
    when: string,
    change: (workspace: Workspace) => Partial<Intake>,
    end: string,
    left: typeof NOTHING,
  ][] = [
    [
      'that the caller declines',
      () => ({ accept: async ({ sizeBytes }) => sizeBytes !== 5 }),
      'declined',
      NOTHING,
    ],
    [
      'whose source gets a new change time during the copy, as in a cloud folder',
      ({ intake }) => {
        // Sets the same modification time each time, so after the first call only the change time
        // moves. Size and content stay as they were, and the copy must still be accepted.
        const touch = () => fs.utimesSync(join(intake.dataDir, 'selected'), 1_000_000, 1_000_000);
        touch();
        return { revalidate: async () => touch() };
      },
      'registered',
      REGISTERED,
    ],
    [
      'canceled before publication',
      ({ cancel }) => atStep('Publishing original', () => cancel.abort()),
      'failed FILE_JOB_CANCELED',
      NOTHING,
    ],
    [
      'whose target changes after publication',
      ({ intake }) => ({ assertCurrent: () => fs.existsSync(intake.finalPath) && failWith('CHANGED')() }),
      'failed CHANGED',
      FOR_RECOVERY,
    ],
    [
      'whose audit row is forgotten',
      ({ addRow }) => ({ register: ({ path }) => addRow(path) }),
      'failed QEL_INTAKE_UNRECORDED',
      FOR_RECOVERY,
    ],
    [
      'that is found by its path',
      ({ addRow, unit }) => ({
        kind: 'statement-original',
        // This kind is recognized by the path in its row, so an audit row without `verifiedIntake`
        // is enough.
        register: ({ path }) => addRow(path) && unit.addLog({}),
      }),
      'registered',
      REGISTERED,
    ],
    [
      'that records another path',
      ({ addRow }) => ({ kind: 'statement-original', register: () => addRow('other') }),
      'failed QEL_INTAKE_UNRECORDED',
      FOR_RECOVERY,
    ],
    [
      'that fills the database’s disk',
      () => ({ register: failWith('SQLITE_FULL') }),
      'failed ENOSPC',
      FOR_RECOVERY,
    ],
    [
      'whose commit can’t be flushed',
      ({ unit }) => ({
        db: {
          // Fails inside the transaction once the work has run, as a failed flush would. The row
          // is rolled back here, but the intake can't know that, so it must answer "unknown" and
          // keep the file.
          runIntakeTransaction: (_intake, work) =>
            unit.runTransaction(() => work() && failWith('SQLITE_IOERR_FSYNC')()),
        },
      }),
      'unknown FILE_REGISTRATION_OUTCOME_UNKNOWN',
      FOR_RECOVERY,
    ],
    [
      'that fails after its commit',
      () => ({ receiptId: failWith('LATE') }),
      'registered',
      { ...REGISTERED, journals: 1 },
    ],
  ];
  for (const [when, change, end, left] of rows) {
    test(when, async () => {
      const workspace = openWorkspace();
      // `change` runs before the intake starts and gets the same workspace, so it can prepare
      // files as well as replace callbacks.
      const outcome = await takeInOriginal({ ...workspace.intake, ...change(workspace) });
      assert.equal('error' in outcome ? `${outcome.status} ${codeOf(outcome.error)}` : outcome.status, end);
      assert.deepEqual(workspace.remains(), left);
      assert.equal(outcome.cleanupIncomplete, left.journals > 0);
    });
  }
});

describe('a batch of originals', () => {
  const rows: [when: string, recorded: number, end: string, left: object][] = [
    ['is registered whole', 3, 'registered', { rows: 3, files: 3, journals: 0 }],
    ['is not registered in part', 2, 'failed', { rows: 0, files: 3, journals: 3 }],
  ];
  for (const [what, recorded, end, left] of rows) {
    test(what, async () => {
      const { intake, unit, addRow, remains } = openWorkspace();
      const batch = takeInOriginals({ ...intake, kind: 'recon-original' });
      const add = (name: string) =>
        batch.add({ source: intake.source, finalPath: join(intake.dataDir, 'evidence', name) });
      // The second "a" finds its final path taken and offers no `anotherPath`, so it fails alone.
      // The batch goes on with a, b and c, at indexes 0 to 2.
      const added = [await add('a'), await add('b'), await add('a'), await add('c')];
      assert.deepEqual(
        added.map(({ status }) => status),
        ['added', 'added', 'failed', 'added'],
      );
      // `push` returns the new length, so the entry before it is the receipt just added: the first
      // push gives 1, and index 0 is read back.
      const receipts: string[] = [];
      const { status } = await batch.register(
        (originals) => {
          // With `recorded` at 2, c has no row. The whole transaction must then fail: no rows
          // stay, while all three files and their journals wait for recovery.
          for (const { path } of originals.slice(0, recorded)) addRow(path);
          return unit.addLog({});
        },
        (_row, index) => receipts[receipts.push(`clip:${index}`) - 1] ?? '',
      );
      assert.equal(status, end);
      assert.deepEqual(remains(), left);
      // A failed batch must not ask for receipts, since there are no records to name.
      assert.deepEqual(receipts, end === 'registered' ? ['clip:0', 'clip:1', 'clip:2'] : []);
    });
  }
});

test('a disk that fills up under the journal is named', async (t) => {
  const { intake } = openWorkspace();
  // The second call is needed too: restoring the mock changes only the `fs` object, not the named
  // imports of it.
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  // Modules that import `writeFileSync` by name see the mock only after the sync. It's installed
  // at the publishing step, so that the earlier steps can still write.
  const fillDisk = () => {
    t.mock.method(fs, 'writeFileSync', failWith('ENOSPC'));
    syncBuiltinESMExports();
  };
  const outcome = await takeInOriginal({ ...intake, ...atStep('Publishing original', fillDisk) });
  assert.equal(outcome.status, 'failed');
  assert.match(outcome.error.message, /The disk is full/);
});
