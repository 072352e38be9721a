/*
 * Runs the user database and its sessions on real SQLite files. Several tests open two hosts on
 * one data folder, change something through the first, and judge it by what the second answers
 * next. Tests about time mock only Date and step it by minutes, so hashing and promises run as
 * usual. They switch the mock on before opening the host, so that sessions start on the same clock
 * that later moves.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, type TestContext, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { createAuthDb } from './auth-db.ts';
import { openHost, openStaffedHost, PASSWORD } from './test-host.ts';

const MINUTE = 60_000;
const refused = (error: string) => ({ ok: false, error });

describe('what one host changes reaches the sessions of another at their next request', () => {
  type Host = Awaited<ReturnType<typeof openStaffedHost>>;
  const setRole = ({ ask, ada: token, olafId: userId }: Host) =>
    ask('auth:updateUser', { token, userId, patch: { role: 'viewer', displayName: 'Olaf V' } });
  // The last member says whether the other host's session must be gone after the change. Only the
  // role row has false: there the session lives on and has to show the new values.
  const rows: [what: string, change: (host: Host) => Promise<unknown>, ends: boolean][] = [
    ['a role', setRole, false],
    [
      'a deactivation',
      ({ ask, ada: token, olafId: userId }) =>
        ask('auth:updateUser', { token, userId, patch: { isActive: false } }),
      true,
    ],
    ['a deletion', ({ ask, ada: token, olafId: userId }) => ask('auth:deleteUser', { token, userId }), true],
    [
      'a reset password',
      ({ ask, ada: token, olafId: userId }) =>
        ask('auth:adminResetPassword', { token, userId, newPassword: PASSWORD }),
      true,
    ],
    [
      "the user's own new password",
      async ({ ask, signIn }) => {
        const token = await signIn('olaf');
        const change = { token, oldPassword: PASSWORD, newPassword: 'a newer secret' };
        const answer = await ask('auth:changePassword', change);
        // The session that changed its own password goes on. This is checked here because the
        // shared test body looks only at the session on the other host, which does end.
        assert.equal((await ask('auth:getSession', { token })).ok, true);
        return answer;
      },
      true,
    ],
  ];
  for (const [what, change, ends] of rows) {
    test(what, async () => {
      const here = await openStaffedHost();
      // The second host shares the file but has its own sessions, so it can learn of the change
      // only through the database.
      const there = openHost({ dataDir: here.dataDir });
      const token = await there.signIn('olaf');
      const session = there.authDb.getSession(token);
      assert.deepEqual(await change(here), {
        ok: true,
        ...(what === 'a deletion' && { displayName: 'Olaf' }),
      });
      const after = there.authDb.getSession(token);
      // assert.equal compares identity here. After a role change the very same session object must
      // come back, now carrying the new role and display name.
      assert.equal(after, ends ? null : session);
      if (after) assert.deepEqual([after.role, after.displayName], ['viewer', 'Olaf V']);
    });
  }
});

test('a recovery code opens one session, however many hosts are asked at once', async () => {
  const here = await openStaffedHost();
  const there = openHost({ dataDir: here.dataDir });
  const attempt = { username: 'ada', code: here.recoveryCodes[0] };
  // Each host is asked twice, so requests compete within one host as well as between two
  // connections to the same file.
  const hosts = [here, there, here, there];
  const answers = await Promise.all(hosts.map(({ ask }) => ask('auth:verifyRecovery', attempt)));
  assert.equal(answers.filter(({ ok }) => ok).length, 1);
});

test('a password that is reset while an old one is being checked ends the sign-in', async () => {
  const here = await openStaffedHost();
  const there = openHost({ dataDir: here.dataDir });
  // An unknown name takes the full cost, and the next one waits behind it.
  const signIns = ['nobody', 'olaf'].map((username) =>
    there.ask('auth:login', { username, password: PASSWORD }),
  );
  // One turn of the event loop lets both sign-ins start before the row changes underneath them.
  await new Promise(setImmediate);
  const db = new Database(join(here.dataDir, 'qel-auth.sqlite'));
  // Only the version rises and the hash stays, so Olaf's password still matches. His refusal can
  // come only from the changed version.
  db.exec('UPDATE users SET credential_version = credential_version + 1');
  db.close();
  for (const signIn of signIns) assert.deepEqual(await signIn, refused('Invalid username or password.'));
});

test('a password changes three times an hour', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const { ask, ada: token } = await openStaffedHost();
  const change = async (oldPassword = PASSWORD) => {
    // The wrong try falls at minute 1, the three changes at 2, 3 and 4, and the refusal at 5.
    // After 50 and 6 more minutes the next change comes at minute 62, exactly an hour after the
    // first one. Neither the wrong try nor the refused one uses up a change.
    t.mock.timers.tick(MINUTE);
    return ask('auth:changePassword', { token, oldPassword, newPassword: PASSWORD });
  };
  assert.deepEqual(await change('wrong'), refused('Current password is incorrect.'));
  for (let count = 0; count < 3; count++) assert.deepEqual(await change(), { ok: true });
  const tooMany = refused('Too many password changes. Please try again later.');
  assert.deepEqual(await change(), tooMany);
  for (const minutes of [50, 6]) {
    t.mock.timers.tick(minutes * MINUTE);
    // Keeps the session from reaching an hour without activity while the test waits.
    await ask('auth:touch', { token });
  }
  assert.deepEqual(await change(), { ok: true });
  assert.deepEqual(await change(), { ok: true });
  assert.deepEqual(await change(), { ok: true });
  assert.deepEqual(await change(), tooMany);
});

describe('a session', () => {
  async function open(t: TestContext) {
    t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
    const { authDb, ada } = await openStaffedHost();
    return { authDb, ada, pass: (minutes: number) => t.mock.timers.tick(minutes * MINUTE) };
  }

  test('ends after an hour without activity, and a look-up is none', async (t) => {
    const { authDb, ada, pass } = await open(t);
    pass(59);
    assert.ok(authDb.getSession(ada));
    // The touch at minute 59 moves the end to minute 119. The look-up at 118 still succeeds but
    // moves nothing, so the session is gone at 119, the exact minute of its limit.
    assert.equal(authDb.touchSession(ada)?.idleExpiresAt, Date.now() + 60 * MINUTE);
    pass(59);
    assert.ok(authDb.getSession(ada));
    pass(1);
    assert.equal(authDb.getSession(ada), null);
  });

  test('outlasts the restore that it runs, which has closed the user database', async (t) => {
    const { authDb, ada, pass } = await open(t);
    const session = authDb.getSession(ada);
    assert.ok(session);
    await authDb.keepSessionAwake(session, async () => {
      authDb.closeAuthDb({ keepSessions: true });
      pass(120);
      // Two hours have passed and the file is closed, yet the same session object is returned,
      // while listing users fails for want of a database.
      assert.equal(authDb.getSession(ada), session);
      assert.throws(() => authDb.listUsers(), { message: 'Auth DB not initialized' });
    });
    // Another 59 minutes are allowed after the two hours of work, so the idle time counts from the
    // end of that work.
    pass(59);
    assert.equal(authDb.getSession(ada), session);
    authDb.closeAuthDb();
    assert.equal(authDb.getSession(ada), null);
  });
});

test('a user database of an earlier version gains its columns and keeps its users', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'users-'));
  const db = new Database(join(dataDir, 'qel-auth.sqlite'));
  // The table has no credential_version column, and the file has no table for recovery codes.
  // Opening it must add both without losing user 4.
  db.exec(`
    CREATE TABLE users (
      id INTEGER PRIMARY KEY AUTOINCREMENT, username TEXT NOT NULL UNIQUE COLLATE NOCASE,
      display_name TEXT NOT NULL, role TEXT NOT NULL DEFAULT 'officer', password_hash TEXT NOT NULL,
      is_active INTEGER NOT NULL DEFAULT 1, is_first_login INTEGER NOT NULL DEFAULT 0,
      created_at TEXT NOT NULL, updated_at TEXT NOT NULL, last_login_at TEXT);
    INSERT INTO users VALUES (4, 'Ada', 'Ada', 'admin', '$2b$04$TuzklHTQHqCeHm6quJufhe58HgG86A1NDBc8t40UaLNt6IeOHLoXW', 1, 0, '', '', NULL);`);
  db.close();
  const authDb = createAuthDb();
  authDb.initAuthDb(dataDir);
  assert.equal((await authDb.verifyLogin('ada', PASSWORD)).ok, true);
  const { codes } = await authDb.generateRecoveryCodesForUser(4, 1);
  assert.equal(codes.length, 5);
});
