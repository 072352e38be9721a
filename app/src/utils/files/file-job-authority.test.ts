/*
 * Tests when file work may go on although the database, the session or the request around it has
 * changed. `authorityOf` builds the authority of a request, and `openWorkspace` plays a database
 * that can be bound, closed and reopened. The work of a request runs inside
 * `runWithFileJobAuthority`, and the checks find the authority from there without an argument. A
 * hand-over passes only in this order: bind, prepare, close, advance, reopen, bind again.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import {
  ownsFileJobRestoreRecovery,
  runWithFileJobRestoreRecovery,
} from '../../ipc/backup/restore-authority.ts';
import type { RestoreRecord } from '../../ipc/workspace/recovery/restore-recovery.ts';
import type { SessionRecord } from '../../shared/session.ts';
import {
  assertFileJobAuthority,
  assertFileJobResource,
  assertRegisteredFileJobResource,
  bindFileJobResource,
  canCancelFileJob,
  createFileJobAuthority,
  type FileJobAuthority,
  getFileJobAuthority,
  isFileJobAuthorityRefusal,
  markFileJobAuthorityRefusal,
  prepareFileJobResourceReplacement,
  revalidateFileJobAuthority,
  runWithFileJobAuthority,
  runWithFileJobMaintenanceRecovery,
} from './file-job-authority.ts';

const CHANGED = /The workspace changed during the file operation/;
const session = { userId: 1, username: 'ann' } as SessionRecord;
const window = {};

interface Facts {
  readonly channel?: string;
  readonly session?: SessionRecord | null;
  readonly request?: { readonly window: object; readonly frame: string };
  readonly assertCurrent?: () => { readonly actor: string };
}

function authorityOf(facts: Facts = {}): FileJobAuthority {
  const assertCurrent = facts.assertCurrent ?? (() => ({ actor: 'ann' }));
  const request = { window, frame: 'main' };
  return createFileJobAuthority({
    channel: 'db:restore',
    request,
    session,
    // Uses the same function as the synchronous check, so a test that replaces `assertCurrent`
    // changes both.
    revalidate: async () => assertCurrent(),
    ...facts,
    assertCurrent,
  });
}

/** A workspace whose one database can be opened and closed as the host does it. */
function openWorkspace(dataDir = '/data') {
  // The objects are empty, so only their identity can tell one opening of the database from the
  // next.
  let open: { wrapper: object; rawDb: object } | null = { wrapper: {}, rawDb: {} };
  const getCurrent = () => ({ wrapper: open?.wrapper ?? null, rawDb: open?.rawDb ?? null, dataDir });
  return {
    getCurrent,
    // Binds what is open now, and passes the getter along so that a later check can see what is
    // open by then.
    use: () => bindFileJobResource(getCurrent(), getCurrent),
    reopen: () => {
      open = { wrapper: {}, rawDb: {} };
    },
    /** Waits before it closes, so the hand-over happens below the caller that must notice it. */
    async closeForMaintenance() {
      // Must be prepared while the database is still open and advanced after it has closed. The
      // function is returned so that a test can try it a second time.
      const advance = prepareFileJobResourceReplacement({ dataDir, getCurrent });
      await turn();
      open = null;
      advance();
      return advance;
    },
  };
}

// With no request in force there is no actor to return, so the checks give null, and even a job
// that belongs to a request may be cancelled.
test('work without a request passes every check', async () => {
  assertFileJobResource();
  openWorkspace().use();
  assert.deepEqual([assertFileJobAuthority(), await revalidateFileJobAuthority()], [null, null]);
  assert.equal(canCancelFileJob(authorityOf()), true);
  assert.equal(await runWithFileJobMaintenanceRecovery(async () => 'done'), 'done');
});

test('a request is refused once another has replaced its database', async () => {
  const workspace = openWorkspace();
  // Under this channel a request may not replace its own database, as it may under the default
  // `db:restore`.
  await runWithFileJobAuthority(authorityOf({ channel: 'cases:list' }), async () => {
    workspace.use();
    // Binding the same database again is accepted; after `reopen`, the same call is refused
    // because the objects are new ones.
    workspace.use();
    assert.deepEqual(assertFileJobAuthority(), { actor: 'ann' });
    workspace.reopen();
    assert.throws(() => assertFileJobAuthority(), CHANGED);
    await assert.rejects(() => revalidateFileJobAuthority(), CHANGED);
    assert.throws(workspace.use, CHANGED);
    assert.throws(
      () => prepareFileJobResourceReplacement({ dataDir: '/data', getCurrent: workspace.getCurrent }),
      /cannot replace its workspace/,
    );
  });
});

describe('a maintenance request', () => {
  test('goes on with the database it has reopened; what it started before does not', async () => {
    const workspace = openWorkspace();
    await runWithFileJobAuthority(authorityOf(), async () => {
      workspace.use();
      // Taken before the hand-over, as a job that began then would hold it.
      const registered = getFileJobAuthority();
      assert.ok(registered);
      const advance = await workspace.closeForMaintenance();
      // No database is open now, but the request closed it through its own hand-over and so still
      // passes.
      assert.deepEqual(assertFileJobAuthority(), { actor: 'ann' });
      // `closeForMaintenance` has already called this once. It is refused now although the
      // database is still closed, so a hand-over can't be advanced twice.
      assert.throws(advance, /could not be verified/);

      workspace.reopen();
      assert.throws(() => assertFileJobAuthority(), CHANGED, 'opened, but not by this request');
      // These are the right objects under another data folder. The refusal leaves the request able
      // to bind its own workspace afterwards.
      const elsewhere = { ...workspace.getCurrent(), dataDir: '/other' };
      assert.throws(() => bindFileJobResource(elsewhere, () => elsewhere), /changed during maintenance/);
      workspace.use();
      assert.deepEqual(assertFileJobAuthority(), { actor: 'ann' });
      // The earlier authority passes this check but fails the next one, so neither can stand in
      // for the other.
      assertRegisteredFileJobResource(registered);
      assert.throws(() => assertFileJobAuthority(registered), CHANGED, 'as a job that began earlier has it');
    });
  });

  test('hands nothing over while its database is still open', () => {
    const { getCurrent, use } = openWorkspace();
    runWithFileJobAuthority(authorityOf(), () => {
      use();
      // Preparing is allowed with the database open. The refusal comes from advancing, which needs
      // `getCurrent` to show that it has closed.
      const advance = prepareFileJobResourceReplacement({ dataDir: '/data', getCurrent });
      assert.throws(advance, /could not be verified/);
    });
  });

  test('puts a failure right as the System, but only until that has ended', async () => {
    const workspace = openWorkspace();
    let isSignedIn = true;
    // Fails once `isSignedIn` is false, as if the session were lost halfway through the
    // maintenance.
    const assertCurrent = () => {
      if (!isSignedIn) throw markFileJobAuthorityRefusal(new Error('Not authenticated'));
      return { actor: 'ann' };
    };
    await runWithFileJobAuthority(authorityOf({ channel: 'db:reset', assertCurrent }), async () => {
      workspace.use();
      // The request has bound its database but handed nothing over yet, so there is no recovery to
      // continue.
      await assert.rejects(
        () => runWithFileJobMaintenanceRecovery(async () => {}),
        /recovery continuation is unavailable/,
      );
      await workspace.closeForMaintenance();
      workspace.reopen();
      workspace.use();
      // From here on the request's own check throws, so the actor `System` below can come only
      // from the recovery.
      isSignedIn = false;

      let release = () => {};
      // Holds the straggler back until the recovery is over.
      const released = new Promise<void>((resolve) => {
        release = resolve;
      });
      let straggler: Promise<unknown> | undefined;
      await runWithFileJobMaintenanceRecovery(async () => {
        await workspace.closeForMaintenance();
        workspace.reopen();
        workspace.use();
        assert.deepEqual(assertFileJobAuthority(), { actor: 'System' });
        // This callback is registered inside the recovery but runs after it. It still counts as
        // part of that continuation, and is refused because the continuation has ended.
        straggler = released.then(() => revalidateFileJobAuthority());
      });
      release();
      await assert.rejects(async () => straggler, /recovery continuation has ended/);
      // Outside the recovery, the request is back to its own check, which the lost session now
      // fails.
      assert.throws(() => assertFileJobAuthority(), /Not authenticated/);
    });
  });
});

describe('a restore', () => {
  // Each field has an accepted form here, so a test that changes one field knows what caused the
  // refusal.
  const record: RestoreRecord = {
    version: 1,
    id: '0f8fad5b-d9cb-469f-a165-70867728950e',
    createdAt: '2026-01-02T03:04:05.000Z',
    safetyPath: 'db_snapshot/db_restore/1',
    evidencePath: 'evidence',
    restoreAuthDb: false,
    manifestSha256: 'a'.repeat(64),
  };

  /** Runs the work in the restore scope of a request that has closed its database. */
  async function restore(
    work: (
      declare: (record: RestoreRecord) => void,
      workspace: ReturnType<typeof openWorkspace>,
    ) => Promise<void>,
  ) {
    const workspace = openWorkspace();
    await runWithFileJobAuthority(authorityOf(), async () => {
      workspace.use();
      await workspace.closeForMaintenance();
      await runWithFileJobRestoreRecovery({ dataDir: '/data' }, (declare) => work(declare, workspace));
      // Ownership ends with the callback: the same record is unknown afterwards, although the
      // request itself goes on.
      assert.equal(ownsFileJobRestoreRecovery('/data', record), false, 'after the restore');
    });
  }

  test('knows its own marker and no other', () =>
    restore(async (declare, workspace) => {
      assert.equal(ownsFileJobRestoreRecovery('/data', record), false);
      declare(record);
      // A copy is recognised as well, so the record is compared by its content and not as an
      // object.
      assert.equal(ownsFileJobRestoreRecovery('/data', { ...record }), true);
      assert.equal(ownsFileJobRestoreRecovery('/other', record), false);
      assert.equal(ownsFileJobRestoreRecovery('/data', null), false);
      // One different field is enough to make it the marker of another restore.
      const others = [{ createdAt: 'later' }, { restoreAuthDb: true }, { manifestSha256: 'b'.repeat(64) }];
      for (const other of others) {
        assert.equal(ownsFileJobRestoreRecovery('/data', { ...record, ...other }), false);
      }
      assert.throws(() => declare(record), /could not be declared/, 'a second time');

      // A further round of reopening, binding and closing must not lose the declaration.
      workspace.reopen();
      workspace.use();
      await workspace.closeForMaintenance();
      assert.equal(ownsFileJobRestoreRecovery('/data', record), true, 'after another hand-over');
    }));

  test('declares only a whole record, from its own continuation', () =>
    restore(async (declare) => {
      // A hash in capitals, an id that is no UUID and an empty path: each is refused on its own,
      // before anything has been declared.
      const broken = [{ manifestSha256: 'A'.repeat(64) }, { id: 'x' }, { evidencePath: '' }];
      for (const part of broken) {
        assert.throws(() => declare({ ...record, ...part }), /could not be declared/);
      }
      // The record is whole this time. It is refused because `declare` is called under another
      // request's authority, even though that one runs inside the restore.
      const elsewhere = () => runWithFileJobAuthority(authorityOf(), () => declare(record));
      assert.throws(elsewhere, /could not be declared/);
    }));

  // Nothing has been bound or closed here, so there is no hand-over for the restore to continue
  // from.
  test('needs the hand-over first', () =>
    runWithFileJobAuthority(authorityOf(), () =>
      assert.rejects(
        () => runWithFileJobRestoreRecovery({ dataDir: '/data' }, async () => {}),
        /restore continuation is unavailable/,
      ),
    ));
});

describe('a job may be cancelled', () => {
  // Each job is cancelled from a fresh default authority, and each refused row differs from that
  // in one respect. The first row shows that the authority objects needn't be the same. `{
  // ...session }` has equal content but is another object, so a session is compared by identity,
  // as a window is.
  const rows: [who: string, owner: FileJobAuthority | null, allowed: boolean][] = [
    ['by the request that began it', authorityOf(), true],
    ['not from another window', authorityOf({ request: { window: {}, frame: 'main' } }), false],
    ['not from another frame', authorityOf({ request: { window, frame: 'other' } }), false],
    ['not in another session', authorityOf({ session: { ...session } }), false],
    ['not when it began without a session', authorityOf({ session: null }), false],
    ['not when the host began it', null, false],
  ];
  for (const [who, owner, allowed] of rows) {
    test(who, () =>
      runWithFileJobAuthority(authorityOf(), () => assert.equal(canCancelFileJob(owner), allowed)),
    );
  }
});

test('a lost authority is recognised up to seven causes down', () => {
  let error: Error = markFileJobAuthorityRefusal('gone');
  // A thrown value that is no error gets wrapped in one, which keeps the value as its cause.
  assert.equal(error.cause, 'gone');
  // Runs seven times, which puts the marked error seven causes down, where it is still found. The
  // wrapper in the last line makes it eight, one too many.
  for (let depth = 1; depth < 8; depth++) error = new Error('outer', { cause: error });
  assert.equal(isFileJobAuthorityRefusal(error), true);
  assert.equal(isFileJobAuthorityRefusal(new Error('outermost', { cause: error })), false);
});
