/*
 * Checks what becomes of running file work when its user is idle, locks the screen or signs out.
 * Each test starts an import that ends only on command, then drives the sign-in channels of a
 * staffed host around it. Requests run under an authority tied to the user's token, so they are
 * refused as soon as that token has no usable session.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { dialogsThrough } from '../../shell/dialogs/system-dialogs.ts';
import {
  createFileJobAuthority,
  type FileOperation,
  runAbortableFileOperation,
  runRequest,
} from '../../utils/files/index.ts';
import { openStaffedHost, PASSWORD } from './test-host.ts';

const MINUTE = 60_000;
const NO_LIMIT = { noOverallDeadline: true };

/** A user whose import runs until the test ends it. */
async function openImport(lockCaseDatabaseForLogout = () => {}) {
  const host = await openStaffedHost({ lockCaseDatabaseForLogout });
  const { authDb, ada: token } = host;
  const session = authDb.requireSession(token);
  // Looks the token up at every check, so the authority follows the session through leaving,
  // returning and signing out.
  const assertCurrent = () => ({ actor: authDb.requireSession(token).username });
  /** Runs a request of the user, as the door does. */
  const request = <Result>(handler: () => Promise<Result>) =>
    runRequest(
      createFileJobAuthority({
        channel: 'evidence:add',
        request: { window: {}, frame: '' },
        session,
        assertCurrent,
        revalidate: async () => assertCurrent(),
      }),
      handler,
    );
  // The test holds both ends of this promise: end() completes the import, and an abort rejects it
  // with the signal's reason.
  const end = Promise.withResolvers<object>();
  const work = ({ signal }: FileOperation) => {
    signal.addEventListener('abort', () => end.reject(signal.reason));
    return end.promise;
  };
  const importing = request(() => runAbortableFileOperation('evidenceIntake', work, NO_LIMIT));
  // Keeps Node from reporting an unhandled rejection when a test cancels the import without
  // awaiting it. A test that does await it still sees the failure.
  importing.catch(() => {});
  return { ...host, session, request, importing, end: () => end.resolve({}) };
}

/** Dialogs that stay open until they are closed from outside. */
const dialogs = dialogsThrough({
  pressButton: (_box, signal) => new Promise((_, reject) => signal.addEventListener('abort', reject)),
  chooseTarget: (_dialog, signal) => new Promise((_, reject) => signal.addEventListener('abort', reject)),
  showText: async () => {},
  choosePaths: async () => assert.fail('Nobody is there to choose.'),
});

test('a file job keeps its session alive, but not while it waits for its user', async (t) => {
  // Only the date is mocked, so setImmediate and the promises run as usual while hours pass on the
  // clock.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const { authDb, ada, request, importing, end } = await openImport();
  // Moves the clock on, then tells whether the session is still alive.
  const pass = (minutes: number) => {
    t.mock.timers.tick(minutes * MINUTE);
    return authDb.getSession(ada) !== null;
  };
  // Five hours go by without a touch, and the running import alone keeps the session.
  assert.equal(pass(300), true);
  end();
  await importing;
  // The idle time counts from the end of the import, so 59 minutes later the session still lives.
  assert.equal(pass(59), true);
  authDb.touchSession(ada);
  const asking = request(() =>
    runAbortableFileOperation('fullCaseExport', async () => dialogs.showSaveDialog({}), NO_LIMIT),
  );
  await turn();
  // Counted from the touch, minute 59 passes and minute 60 ends the session. The open dialog
  // didn't extend it, and neither did the lookup made at minute 59.
  assert.deepEqual([pass(59), pass(1)], [true, false]);
  void asking;
});

test('work under way outlives a lock, and its user returns to it', async () => {
  const { ask, ada: token, session, authDb, request, importing, end } = await openImport();
  const question = request(() => dialogs.showSaveDialog({}));
  await turn();
  let hasAnswered = false;
  // Not awaited here: leaving answers only when the work is done or the user is back, and the flag
  // shows that it is still waiting.
  const left = ask('auth:leave', { token }).then((answer) => {
    hasAnswered = true;
    return answer;
  });
  // Leaving closes an open dialog as if the user had canceled it, so the request behind it gets an
  // ordinary answer.
  assert.deepEqual(await question, { canceled: true, filePath: '' });
  await assert.rejects(
    request(async () => 'something new'),
    { code: 'UNAUTHENTICATED' },
  );
  assert.equal(hasAnswered, false);

  const other = await ask('auth:login', { username: 'olaf', password: PASSWORD });
  // Another user's sign-in must not take over the session that was left.
  assert.equal(other.hasReturned, undefined);
  const back = await ask('auth:login', { username: 'ada', password: PASSWORD });
  assert.equal(back.hasReturned, true);
  assert.deepEqual(await left, { ok: true });
  // The very same session object comes back under a new token, which is what lets running requests
  // pass their identity check. The old token works again too, as the next request shows.
  assert.equal(authDb.getSession(back.token), session);
  assert.equal(await request(async () => 'something new'), 'something new');
  end();
  await importing;

  // With the import finished there is nothing to wait for, so leaving answers without a return.
  const leftAgain = ask('auth:leave', { token: back.token });
  assert.deepEqual(await leftAgain, { ok: true });
  await ask('auth:logout', { token: back.token });
  assert.equal(authDb.getSession(token), null, 'the earlier token ends with it');
});

test('a sign-out cancels file work, and closes the database only when it has recorded its end', async () => {
  const steps: string[] = [];
  const { ask, ada: token, request, end, audit } = await openImport(() => steps.push('closed'));
  // Drops whatever the setup has recorded, so that only the sign-out's steps are compared.
  steps.length = 0;
  const exporting = request(() =>
    runAbortableFileOperation(
      'fullCaseExport',
      ({ signal }) => new Promise<never>((_, reject) => signal.addEventListener('abort', reject)),
      NO_LIMIT,
    ).catch(async ({ code }) => {
      // The extra turn delays the recording. A sign-out that didn't wait for it would put 'closed'
      // first.
      await turn();
      steps.push(code);
    }),
  );
  await ask('auth:logout', { token });
  assert.deepEqual(steps, ['FILE_JOB_CANCELED', 'closed']);
  // The warning is the entry before the last one. It names both jobs that were running, the import
  // and the export.
  assert.equal(
    audit().at(-2),
    'Warning ada: File work ended by a sign-out: Copying files, Exporting the case package',
  );
  await exporting;
  end();
});
