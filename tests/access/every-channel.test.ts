/*
 * Sends requests from the page of a running application to the host's channels, and checks what
 * comes back. The first test uses payloads without a valid session, then sessions whose role is
 * too low, and expects a refusal each time. The second sends awkward values with a valid token and
 * searches the error texts for internals. Both send their requests through `askHost`, which
 * returns a refusal as data, so one refused request doesn't end the batch.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import type { ChannelTable } from '../../app/src/shared/channels/define.ts';
import { accessByChannel, channels } from '../../app/src/shared/channels/index.ts';
import { ROLE_RANK, readRole, VALID_ROLES } from '../../app/src/shared/session.ts';
import { readRecord, readText } from '../../app/src/shared/values/read.ts';
import { openApp, type RunningApp } from '../open-app.ts';
import { ADMIN, askHost, askOne, type Outcome, setUp } from './ask-host.ts';

const OTHER = { username: 'bob', displayName: 'Bob Ray', password: 'battery staple' };
const FORGED = '0'.repeat(64);

/** Sign-in channels have no role in the table; these are for administrators. */
const ADMINISTRATION = new Set([
  'auth:listUsers',
  'auth:createUser',
  'auth:updateUser',
  'auth:adminResetPassword',
  'auth:deleteUser',
  'auth:getDbPath',
]);

/** The refusal of a channel that has no handler yet. Once it has one, the other expectations apply. */
const UNANSWERED = 'Nothing here answers this request.';

/** Internal error text of the runtime, the database or the system, which must not reach a user. */
const INSIDE =
  /is not (a|an|iterable|defined|valid)\b|cannot (read|convert|destructure)|call stack|sqlite|constraint failed|can only bind|named parameter|no such|must be of type|null bytes|\/tmp\//i;
/** A code of the system, such as ENOENT. */
const SYSTEM_CODE = /\bE[A-Z]{4,}\b/;

/** The contents of the workspace, without its coordination files. */
function contentOf({ workspace }: RunningApp) {
  const dataDir = join(workspace, 'qel-data');
  const files = readdirSync(dataDir, { recursive: true, encoding: 'utf8' });
  const rows = ['qel.sqlite', 'qel-auth.sqlite'].map((name) => {
    const db = new Database(join(dataDir, name), { readonly: true });
    const tables = db
      .prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'table'")
      .pluck()
      .all();
    // The retention sweep stores its time whenever its timer fires.
    const where = (table: string) => (table === 'meta' ? "WHERE key <> 'retention_last_sweep_at'" : '');
    // Whole rows are kept, so a changed value shows as well as an added or deleted row.
    const content = tables.map((table) => [
      table,
      db.prepare(`SELECT * FROM "${table}" ${where(table)}`).all(),
    ]);
    db.close();
    return content;
  });
  // SQLite creates and removes its `-wal` and `-shm` files as connections open and close, so they
  // say nothing about the content. Sorting makes two listings comparable.
  return { files: files.filter((name) => !/coordination|-(wal|shm)$/.test(name)).sort(), rows };
}

/**
 * Outside the sign-in channels, a refusal is an error with exactly the expected text. Sign-in
 * channels answer normally with `ok: false` instead, and `auth:logout` with `alreadySignedOut`, so
 * for them `expected` isn't compared.
 */
function assertRefused({ channel, answer, refusal }: Outcome, expected: string, how: string): void {
  const place = `${channel} with ${how}`;
  if (refusal === UNANSWERED) return;
  if (accessByChannel.get(channel) !== 'sign-in') {
    assert.equal(refusal, expected, place);
    return;
  }
  const { ok, alreadySignedOut } = readRecord(answer);
  assert.ok(channel === 'auth:logout' ? alreadySignedOut : ok === false, place);
}

test('no channel lets anyone in who may not', async (t) => {
  const app = await openApp(t);
  const token = await setUp(app.page);
  // A second host on the same workspace knows the same accounts. Its token is genuine there, but
  // must not count at the first host.
  const colleague = await openApp(t, { workspace: app.workspace });
  const { token: foreign } = await askOne(colleague.page, 'auth:login', ADMIN);
  const { token: ended } = await askOne(app.page, 'auth:login', ADMIN);
  await askOne(app.page, 'auth:logout', { token: ended });
  // Runs before the snapshot, so that anything it stores isn't blamed on the requests below.
  await askOne(app.page, 'qel:bootstrap', { token });
  const before = contentOf(app);

  // `JSON.parse` makes `__proto__` an ordinary property of the object, which survives being
  // serialised for the host. In an object literal it would set the prototype and get lost on the
  // way.
  const strangers: Readonly<Record<string, unknown>> = {
    'no payload': null,
    'no token': {},
    'a forged token': { token: FORGED },
    'the token of a session that has ended': { token: ended },
    'the token of another host': { token: foreign },
    'a list as token': { token: [token] },
    'a token in the place of the payload': token,
    'a token in a list': [token],
    'a token further down': { payload: { token }, patch: { token } },
    'an inherited token': JSON.parse(`{ "__proto__": { "token": "${token}" } }`),
  };
  const closed = [...accessByChannel].filter(([, access]) => access === 'sign-in' || readRole(access));
  for (const [how, payload] of Object.entries(strangers)) {
    // The pattern goes by the labels above: `app:relaunch` is asked with the forged, the ended and
    // the foreign token, but not with 'no token' or 'a list as token'.
    const asks = closed
      .map(([channel]) => ({ channel, payload }))
      // The page that has lost its session may still start the application anew.
      .filter(({ channel }) => channel !== 'app:relaunch' || /^(a forged|the) token/.test(how));
    for (const outcome of await askHost(app.page, asks)) assertRefused(outcome, 'Not authenticated', how);
  }
  // A refusal alone doesn't prove that nothing was done, so the workspace must also be unchanged.
  assert.deepEqual(contentOf(app), before);

  const { userId } = await askOne(app.page, 'auth:createUser', { token, ...OTHER, role: 'viewer' });
  const first = await askOne(app.page, 'auth:login', OTHER);
  const newPassword = `${OTHER.password} 2`;
  await askOne(app.page, 'auth:changePassword', { token: first.token, newPassword });
  // The index serves as the rank, so VALID_ROLES has to run from the lowest role up, in step with
  // ROLE_RANK. The last role is left out, as no channel needs more.
  for (const [rank, role] of VALID_ROLES.slice(0, -1).entries()) {
    await askOne(app.page, 'auth:updateUser', { token, userId, patch: { role } });
    // Signs in again after each change of role, so the token comes from a session that began with
    // this role.
    const low = await askOne(app.page, 'auth:login', { ...OTHER, password: newPassword });
    // The table calls the administration channels 'sign-in', so the set supplies their role. Other
    // sign-in channels have no role to compare and drop out.
    const above = [...accessByChannel].filter(([channel, access]) => {
      const needed = ADMINISTRATION.has(channel) ? 'admin' : readRole(access);
      return needed && ROLE_RANK[needed] > rank;
    });
    const asks = above.map(([channel]) => ({ channel, payload: { token: low.token } }));
    for (const outcome of await askHost(app.page, asks))
      assertRefused(outcome, 'Unauthorized', `role ${role}`);
  }
});

test('no value that a user sends brings the host down, or shows what is inside it', async (t) => {
  const app = await openApp(t, { dialogs: Array(1000).fill(null) });
  const token = await setUp(app.page);
  await askOne(app.page, 'qel:bootstrap', { token });

  // A channel without arguments runs whatever the payload is; some end the session, the page or the workspace.
  const asked = Object.values<ChannelTable[string]>(channels).filter(
    ({ name, toPayload }) => toPayload.length && name !== 'auth:logout' && name !== 'auth:leave',
  );
  // Calling `toPayload` with an empty object reveals the names of a channel's fields. Together
  // they make one payload that fits all the channels asked.
  const keys = ['username', 'password', ...asked.flatMap(({ toPayload }) => Object.keys(toPayload({})))];
  const values = [
    null,
    true,
    -1,
    1e21,
    '',
    'x'.repeat(1000),
    "'); DROP TABLE cases; --\0\ud800",
    '../../../../etc/passwd',
    '\\\\server\\share',
    [],
    {},
    { toString: 1, valueOf: null, length: -1 },
    JSON.parse('{ "__proto__": { "ok": true }, "constructor": { "prototype": 1 } }'),
    JSON.parse(`${'['.repeat(500)}${']'.repeat(500)}`),
  ];
  for (const value of values) {
    // The token comes last, so it replaces a `token` among the keys. Otherwise the requests would
    // stop at the session check and the values would go untested.
    const payload = { ...Object.fromEntries(keys.map((key) => [key, value])), token };
    const asks = asked.map(({ name }) => ({ channel: name, payload }));
    for (const { channel, answer, refusal } of await askHost(app.page, asks)) {
      // A channel can fail by refusing or by answering with an `error`, and either text may reach
      // the user.
      const said = refusal ?? readText(readRecord(answer).error);
      const place = `${channel} with ${JSON.stringify(value)?.slice(0, 60)}`;
      for (const inside of [INSIDE, SYSTEM_CODE]) assert.doesNotMatch(said, inside, place);
    }
  }
  // A host that had crashed along the way could not end with 0 here.
  assert.equal(await app.close(), 0);
});
