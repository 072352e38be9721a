/*
 * Runs the custody handlers against a test item with real files and a database. Prepare checks the
 * originals and gives out an operation token, Commit spends that token to record the event, and
 * Cancel gives it up. The tests change files, rows, sessions or windows between these steps and
 * look at the refusal and at what was written. Each test opens its own item, because the steps
 * leave state behind.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { NewCustodyEvent } from '../../db/evidence/custody-events.ts';
import { openQelDb, type QelDb } from '../../db/qel-db.ts';
import type { SessionRecord } from '../../shared/session.ts';
import type { AttachHandlers, Call } from '../access/call.ts';
import { createSessionHooks } from '../access/session-hooks.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { registerCustodyProtocolHandlers } from './custody-handlers.ts';
import { openCustodyItem, sha256Of } from './test-custody.ts';

/**
 * Registers the handlers with an `attach` that just collects them by name, so that a test can call
 * them directly. The session hooks and the quit callback are kept as well, to be fired by hand.
 */
function openCustody(t: TestContext) {
  const item = openCustodyItem(t);
  const handlers: Record<string, (payload: object, call: Call) => unknown> = {};
  const sessionHooks = createSessionHooks();
  const stops: (() => Promise<unknown>)[] = [];
  registerCustodyProtocolHandlers({
    ...(item.context as IpcHandlerContext),
    attach: ((_table: object, given: object) => Object.assign(handlers, given)) as AttachHandlers,
    sessionHooks,
    beforeQuit: (stop) => void stops.push(stop),
  });
  // Being async, it turns a thrown error into a rejection. `Object` makes an absent answer an
  // empty object, so that destructuring it doesn't fail.
  const ask = async (verb: string, payload: object, call = item.call) =>
    Object(await handlers[`evidence:custody${verb}`]?.(payload, call));
  // A valid request for the one item; `given` overrides single fields to make it a bad one.
  const request = { caseId: 1, evidenceId: 1, requestId: 'first' };
  const prepare = (given: object = {}, call = item.call) =>
    ask('Prepare', { ...request, facts: { eventType: 'received' }, ...given }, call);
  // The other window is a copy with the same content, so it can be told apart by identity alone.
  const { request: own } = item.call;
  return {
    ...item,
    ask,
    prepare,
    checks: sessionHooks.pendingChecks[0],
    quit: () => stops[0]?.(),
    otherWindow: { ...item.call, request: { ...own, window: { ...own.window } } },
    /** The metadata of the custody events' audit rows. */
    audited: () =>
      item.db.db
        .prepare<[], string>(
          "SELECT meta_json FROM logs WHERE message LIKE 'Custody event [%] recorded: Phone'",
        )
        .pluck()
        .all()
        .map((json) => JSON.parse(json)),
  };
}

type Custody = ReturnType<typeof openCustody>;

/**
 * Writes an event past the handlers, with whatever date and actor a test needs. `audited` doesn't
 * find such events, so it shows just what the handlers recorded.
 */
const addEvent = (db: QelDb, event: NewCustodyEvent) =>
  db.unaudited('test', () => db.addCustodyEvent(1, event));

test('a file that is found gone or changed is noted, even if no event is recorded', async (t) => {
  const { ask, prepare, paths, db } = openCustody(t);
  // The order matters, since both changes hit the same file: it is overwritten first and then
  // removed.
  const findings: readonly [() => void, result: string, message: string][] = [
    [() => fs.writeFileSync(paths.primary, 'tampered'), 'mismatch', 'Hash mismatch detected: Phone'],
    [() => fs.rmSync(paths.primary), 'missing', 'Original not found: Phone'],
  ];
  for (const [change, result, message] of findings) {
    change();
    const { operationToken } = await prepare();
    // No commit follows, so the noted result must come from Prepare. The log message is the newest
    // row even after the cancellation.
    await ask('Cancel', { operationToken });
    assert.equal(db.listEvidence(1)[0]?.lastVerifyResult, result);
    assert.equal(db.db.prepare('SELECT message FROM logs ORDER BY id DESC').pluck().get(), message);
  }
});

test('events are recorded with their check, and one that did not pass needs an acknowledged reason', async (t) => {
  const { ask, prepare, paths, audited, context, set } = openCustody(t);
  const first = await prepare({ facts: { eventType: 'received', toLocation: 'Locker', notes: 'Sealed' } });
  assert.equal(first.requiresException, false);
  // The answer goes to the page, which must not learn where the data lies on disk.
  assert.ok(!JSON.stringify(first).includes(context.dataDir));
  const { operationToken } = first;
  assert.equal((await ask('Commit', { operationToken })).integrityWarning, null);
  // A token is good for one commit.
  await assert.rejects(ask('Commit', { operationToken }), /no longer available/);

  fs.writeFileSync(paths.primary, 'tampered');
  const transfer = { facts: { eventType: 'transfer', toCustodian: 'Lab' } };
  const exception = { acknowledgeException: true, exceptionReason: ' Altered ' };
  // Missing, blank, with a control character, and one over the limit: “a” and 2000 spaces, which
  // shows that the length counts before trimming.
  const badReasons = [undefined, ' ', 'a\u0000', 'a'.padEnd(2001)].map((exceptionReason) => ({
    exceptionReason,
  }));
  // The acknowledgment must be the boolean `true`; the text “true” isn't enough.
  for (const flaw of [{ acknowledgeException: 'true' }, ...badReasons]) {
    const { operationToken } = await prepare(transfer);
    await assert.rejects(ask('Commit', { operationToken, ...exception, ...flaw }), {
      code: 'CUSTODY_EXCEPTION_REQUIRED',
    });
    // A refused commit spends the token too, even if the right answer follows. That is why the
    // loop prepares anew each time.
    await assert.rejects(ask('Commit', { operationToken, ...exception }), /no longer available/);
  }
  const second = await prepare(transfer);
  assert.deepEqual(
    [second.results[0].displayName, second.results[0].comparison],
    ['Primary original', 'mismatch'],
  );
  const recorded = await ask('Commit', { operationToken: second.operationToken, ...exception });
  assert.match(recorded.integrityWarning, /acknowledged verification exception/);

  const [received, transferred] = await ask('List', { evidenceId: 1 });
  assert.deepEqual(
    [received.notes, received.verifiedHash, received.integrity.requiresException],
    ['Sealed', sha256Of('primary'), false],
  );
  // The event keeps the hash of the file as it was found, not the one that was expected.
  assert.deepEqual(
    [transferred.integrity, transferred.verifiedHash],
    [recorded.integrity, sha256Of('tampered')],
  );
  // The first event named no custodian, so whoever recorded it counts as the previous one here.
  const [, { priorState, fromCustodian, fromLocation, integrityException, reason }] = audited();
  assert.deepEqual([priorState, fromCustodian, fromLocation], ['in_custody', 'Ana', 'Locker']);
  assert.deepEqual([integrityException.reason, integrityException.userId, reason], ['Altered', 7, 'Altered']);
  set('attachment_hash', 'f'.repeat(64)); // Replaced since.
  const [{ newerOriginals }] = await ask('List', { evidenceId: 1 });
  // The event was checked against the earlier hash, so the list points out that this original has
  // been replaced.
  assert.deepEqual(newerOriginals, ['attachment']);
  // The place is null although the item was in the locker: a transfer without a new location
  // leaves the old one behind.
  assert.deepEqual(await ask('States', { caseId: 1 }), {
    1: {
      resultingState: 'checked_out',
      toCustodian: 'Lab',
      toLocation: null,
      createdAt: transferred.createdAt,
      exceptionReason: 'Altered',
    },
  });
});

test('an item in custody without a custodian is with whoever recorded that, and a case without events has no states', async (t) => {
  const { ask, db } = openCustody(t);
  // Has no custodian, so the answer has to fall back to the actor.
  addEvent(db, { createdAt: '2026-03-02', actor: 'Bo' });
  assert.deepEqual(await ask('States', { caseId: 1 }), {
    1: {
      resultingState: 'in_custody',
      toCustodian: 'Bo',
      toLocation: null,
      createdAt: '2026-03-02',
      exceptionReason: null,
    },
  });
  // An evidence ID that is no number gives an empty list, not an error.
  assert.deepEqual([await ask('States', { caseId: 2 }), await ask('List', { evidenceId: 'abc' })], [{}, []]);
});

test('after an event with a date ahead, later events keep their own time, their place and the state', async (t) => {
  const { ask, prepare, db, audited } = openCustody(t);
  // Sorted by date, this event would stay the latest for good and hide the two transfers.
  addEvent(db, { createdAt: '2999-01-01T00:00:00.000Z', toCustodian: 'Bo' });
  for (const toCustodian of ['Lab', 'Court']) {
    const { operationToken } = await prepare({ facts: { eventType: 'transfer', toCustodian } });
    await ask('Commit', { operationToken });
  }
  const events = db.listCustodyEvents(1);
  // The order is that of recording, although the first event has the latest date.
  assert.deepEqual(
    events.map(({ toCustodian }) => toCustodian),
    ['Bo', 'Lab', 'Court'],
  );
  // ISO times in UTC have a fixed width, so comparing them as text compares the times.
  assert.ok(events.slice(1).every(({ createdAt }) => createdAt <= new Date().toISOString()));
  // Each transfer starts from the event recorded just before it, not from the one with the latest
  // date.
  assert.deepEqual(
    audited().map(({ fromCustodian }) => fromCustodian),
    ['Bo', 'Lab'],
  );
  assert.equal((await ask('States', { caseId: 1 }))[1].toCustodian, 'Court');
});

test("bad requests and other windows are refused, and leave the owner's check ready", async (t) => {
  const { ask, prepare, otherWindow, call } = openCustody(t);
  const { operationToken } = await prepare();
  // The copied session has the same content as the owner's but is another object, and that is
  // enough to be refused.
  const cases: [() => Promise<unknown>, RegExp][] = [
    [() => prepare({ actor: 'Eve' }), /only the permitted facts/],
    [() => prepare({ caseId: '1' }), /Invalid custody case or evidence identity/],
    [() => prepare({ evidenceId: 2 }), /Evidence not found for this case/],
    [() => prepare({ requestId: 'a b' }), /Invalid custody preparation request/],
    [() => prepare({ facts: { eventType: 'received', actor: 'Eve' } }), /owned by QEL/],
    [() => prepare({ facts: { eventType: 'transfer' } }), /receiving custodian/],
    [() => ask('Commit', { operationToken, evidenceId: 2 }), /only the permitted facts/],
    [() => ask('Commit', { operationToken }, otherWindow), /no longer available/],
    [
      () => ask('Commit', { operationToken }, { ...call, session: { ...call.session } as SessionRecord }),
      /no longer available/,
    ],
    [() => ask('Cancel', { operationToken, requestId: 'first' }), /Cancel one custody token/],
  ];
  for (const [request, refusal] of cases) await assert.rejects(request, refusal);
  // Canceling someone else's token is no error, but it changes nothing.
  assert.deepEqual(await ask('Cancel', { operationToken }, otherWindow), { ok: true, canceled: false });
  // This refusal proves that the token is still live: a spent or canceled one would be “no longer
  // available”.
  await assert.rejects(
    ask('Commit', { operationToken, acknowledgeException: false }),
    /does not require an exception/,
  );
});

test('nothing is recorded after a change between check and commit', async (t) => {
  const sql = (text: string) => (custody: Custody) => custody.db.db.exec(text);
  // The changes touch, in turn, the files, the evidence and case rows, the latest event, the
  // workspace, the caller's rights, the audit log and the token itself. The added event is dated
  // 2000 and must still be noticed, so dates can't decide what is new. The trigger makes the audit
  // row fail, and the event has to be undone with it.
  const cases: [(custody: Custody) => unknown, RegExp][] = [
    [({ paths }) => fs.appendFileSync(paths.photo, '!'), /original or its recorded authority changed/],
    [({ paths }) => fs.writeFileSync(paths.attachment, 'back'), /original or its recorded authority changed/],
    [({ set }) => set('stored_name', 'Tablet'), /custody evidence changed/],
    [sql("UPDATE cases SET case_no = 'C-2'"), /custody evidence changed/],
    [({ db }) => addEvent(db, { createdAt: '2000-01-01' }), /custody is now “In Custody, Unknown”/],
    [sql("UPDATE cases SET archived = 1, status = 'Archived'"), /before recording custody/],
    [
      ({ state }) => Object.assign(state, { evidenceRoot: join(state.evidenceRoot, 'new') }),
      /workspace changed/,
    ],
    [({ context }) => Object.assign(context.caseDb, { ensureDb: () => ({}) }), /workspace changed/],
    [({ call }) => Object.assign(call, { actor: 'Ana B.' }), /custody authority changed/],
    [({ call }) => Object.assign(call.session ?? {}, { role: 'admin' }), /custody authority changed/],
    [
      sql("CREATE TRIGGER full BEFORE INSERT ON logs BEGIN SELECT RAISE(ABORT, 'disk full'); END"),
      /disk full/,
    ],
    [({ ask }) => ask('Cancel', { requestId: 'first' }), /no longer available/],
    [({ closeWindow }) => closeWindow(), /no longer available/],
    [({ checks, call }) => checks?.cancelSession(call.session as SessionRecord), /no longer available/],
    [({ checks }) => checks?.cancelUser(7), /no longer available/],
    [({ quit }) => quit(), /no longer available/],
  ];
  for (const [change, refusal] of cases) {
    const custody = openCustody(t);
    addEvent(custody.db, { actor: 'Bo' });
    // The check now finds a missing file, so the commit needs a reason. It also lets one case put
    // the file back, which is a change like any other.
    fs.rmSync(custody.paths.attachment);
    const { operationToken } = await custody.prepare();
    await change(custody);
    const commit = { operationToken, exceptionReason: 'Attachment lost', acknowledgeException: true };
    await assert.rejects(custody.ask('Commit', commit), refusal);
    // Both halves are checked: no audit row, and no event by the caller among those the test added
    // itself.
    assert.deepEqual(custody.audited(), []);
    assert.ok(custody.db.listCustodyEvents(1).every(({ actor }) => actor !== 'Ana'));
  }
});

test('of two users who record for one item at once, the second is refused and learns what is so now', async (t) => {
  const { ask, prepare, otherWindow, db, context, audited } = openCustody(t);
  // Both checks are finished before either commit, so both users start from an item without
  // events.
  const [one, other] = [await prepare(), await prepare({}, otherWindow)];
  // Not awaited yet, so that the second commit starts while this one is under way.
  const winner = ask('Commit', { operationToken: one.operationToken });
  const overtakenBy = {
    code: 'QEL_CHANGED_MEANWHILE',
    message:
      /^The item's custody is now “In Custody, Ana” \(Ana, .*: Custody event \[received\] recorded: Phone\)/,
  };
  await assert.rejects(ask('Commit', { operationToken: other.operationToken }, otherWindow), overtakenBy);
  assert.equal((await winner).custodyEventId, 1);
  // `null` says that the page saw no events. There is one by now, so Prepare refuses before any
  // commit; with the ID of that event it goes through.
  await assert.rejects(prepare({ expected: { latestEventId: null } }), overtakenBy);
  await ask('Cancel', { operationToken: (await prepare({ expected: { latestEventId: 1 } })).operationToken });

  // Another process gets the write lock just before this one does.
  const otherProcess = openQelDb({ dbPath: db.dbPath });
  t.after(() => otherProcess.db.close());
  const overtaken = {
    ...db,
    // The event slips in after the earlier checks and before the transaction, so only a check
    // inside the transaction can see it.
    runDurableTransaction(work: () => unknown) {
      addEvent(otherProcess, {});
      return db.runDurableTransaction(work);
    },
  };
  // Swapped before Prepare, since another database between check and commit would be refused as a
  // changed workspace.
  Object.assign(context.caseDb, { ensureDb: () => overtaken });
  await assert.rejects(
    ask('Commit', { operationToken: (await prepare()).operationToken }),
    /custody is now “In Custody, Unknown”/,
  );
  // The one row is the winner's; neither overtaken commit left any.
  assert.equal(audited().length, 1);
});
