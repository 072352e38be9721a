/*
 * Sends requests through the registered channels, as a page would, and checks three things: the
 * exact answer, the audit rows, and the raw rows left in the user database. An ordinary refusal is
 * an answer with ok false and a sentence. A request stopped by the sender check, a held session or
 * a held workspace is rejected with an error instead. Many tests are sequences on one host, where
 * each request relies on the state that the earlier ones left, so their order matters.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { accessChannels } from '../../shared/channels/access.ts';
import { QelError } from '../../shared/errors.ts';
import { openHost, openStaffedHost, PASSWORD } from './test-host.ts';

/**
 * Taken from the shared channel definitions, so a newly defined channel joins the loops below by
 * itself.
 */
const CHANNELS = Object.values(accessChannels).map(({ name }) => name);
/**
 * Without a session these channels ask for admin access, where the others say "Not authenticated."
 * A new administration channel has to be listed here, or the loop below expects the wrong
 * sentence.
 */
const ADMINISTRATION = [
  'auth:listUsers',
  'auth:createUser',
  'auth:updateUser',
  'auth:deleteUser',
  'auth:adminResetPassword',
  'auth:getDbPath',
];

/** Every credential in the user database. */
function credentials(dataDir: string): unknown {
  // A separate read-only connection sees what is really stored, in whole rows, so a change to any
  // column shows up in the comparison.
  const db = new Database(`${dataDir}/qel-auth.sqlite`, { readonly: true });
  try {
    return ['users', 'recovery_codes', 'retired_usernames'].map((table) =>
      db.prepare(`SELECT * FROM ${table}`).all(),
    );
  } finally {
    db.close();
  }
}

const refused = (error: string) => ({ ok: false, error });

test('a workspace begins with one administrator, who is signed in and gets recovery codes', async () => {
  const { ask, audit } = openHost();
  assert.deepEqual(await ask('auth:status'), { state: 'first_run' });
  // Each payload breaks one rule. The long password has 73 bytes, one more than allowed, and " ad
  // " has only two characters left once it is trimmed. "SYSTEM" shows that letter case does not
  // get round the reserved name.
  const rows: [payload: object, error: string][] = [
    [{ username: 'ada', displayName: 'Ada' }, 'All fields are required.'],
    [
      { username: 'ada', displayName: 'Ada', password: 'a'.repeat(73) },
      'Password must be 72 UTF-8 bytes or fewer.',
    ],
    [{ username: ' ad ', displayName: 'Ada', password: PASSWORD }, 'Username must be at least 3 characters.'],
    [
      { username: 'a'.repeat(1001), displayName: 'Ada', password: PASSWORD },
      'Username must be at most 1000 characters.',
    ],
    [{ username: 'ada', displayName: ' ', password: PASSWORD }, 'Display name is required.'],
    [
      { username: 'ada', displayName: 'a'.repeat(1001), password: PASSWORD },
      'Display name must be at most 1000 characters.',
    ],
    [
      { username: 'SYSTEM', displayName: 'Ada', password: PASSWORD },
      'Username "System" is reserved for QEL itself.',
    ],
    [
      { username: 'ada', displayName: 'Sys\u200btem', password: PASSWORD },
      'Display name must not contain invisible characters.',
    ],
  ];
  // The workspace must still be empty for each row. If one were accepted, the following rows would
  // get "Setup already completed." instead.
  for (const [payload, error] of rows) assert.deepEqual(await ask('auth:setup', payload), refused(error));

  const account = { username: ' Ada ', displayName: ' Ada L ', password: PASSWORD };
  // Both requests are sent before either is answered, so the second one must be refused even
  // though no user existed when it was sent.
  const [first, second] = await Promise.all([ask('auth:setup', account), ask('auth:setup', account)]);
  assert.deepEqual(second, refused('Setup already completed.'));
  assert.equal(first.recoveryCodes.length, 5);
  // The expiry depends on the clock, so it is taken out here and compared below with a later
  // look-up, which must not have moved it.
  const { idleExpiresAt, ...session } = first.session;
  assert.deepEqual(session, {
    username: 'ada',
    displayName: 'Ada L',
    role: 'admin',
    isFirstLogin: false,
    requirePasswordChange: false,
    requireRecoveryRenewal: false,
    initialSetup: { userId: 1, username: 'ada', displayName: 'Ada L' },
  });
  assert.equal((await ask('auth:getSession', { token: first.token })).session.idleExpiresAt, idleExpiresAt);
  // The state describes the workspace and not the caller, so it asks for a sign-in although a
  // session is open.
  assert.deepEqual(await ask('auth:status'), { state: 'needs_login' });
  // None of the refused setups has left a row. The audit row keeps the capital of the typed name,
  // while the session has it in lower case.
  assert.deepEqual(audit(), ['Audit Ada: Initial administrator account created']);
});

test('a request is answered while a password is being checked', async () => {
  const { ask } = await openStaffedHost();
  const order: string[] = [];
  // An unknown name takes the full cost.
  const login = ask('auth:login', { username: 'nobody', password: PASSWORD }).then(() => order.push('login'));
  // Gives the sign-in a turn to begin its password check. If that check blocked the event loop,
  // "status" could not come first.
  await new Promise(setImmediate);
  await ask('auth:status').then(() => order.push('status'));
  await login;
  assert.deepEqual(order, ['status', 'login']);
});

test('an administrator manages accounts, and every change stands in the audit log', async () => {
  const { ask, ada: token, signIn, audit, auditText, olafId } = await openStaffedHost();
  // Rows that exist before this test's own changes, so that they can be cut off below.
  const known = audit().length;
  const eve = { token, username: ' Eve ', displayName: 'Eve', role: ' Viewer ', password: 'a first secret' };
  const { userId } = await ask('auth:createUser', eve);
  // The rows build on each other. The deleted name stays unavailable, even in other letter case.
  // Ada cannot give up her role while she is the only administrator, but can once Olaf has become
  // one. The last row shows that her open session loses its rights at the next request.
  const rows: [channel: string, payload: object, answer: object][] = [
    ['auth:createUser', { ...eve, username: 'EVE' }, refused('Username is unavailable.')],
    ['auth:createUser', { ...eve, username: '' }, refused('Username is required.')],
    ['auth:createUser', { ...eve, role: 'root' }, refused('Invalid role: root')],
    ['auth:createUser', { ...eve, password: undefined }, refused('Password is required.')],
    ['auth:updateUser', { userId, patch: { role: 'investigator', password_hash: 'x' } }, { ok: true }],
    ['auth:updateUser', { userId, patch: { password_hash: 'x' } }, refused('Nothing to update.')],
    ['auth:updateUser', { userId, patch: { displayName: ' ' } }, refused('Display name is required.')],
    [
      'auth:updateUser',
      { userId: 1, patch: { isActive: false } },
      refused('You cannot deactivate your own account.'),
    ],
    [
      'auth:updateUser',
      { userId: 1, patch: { role: 'officer' } },
      refused('At least one active administrator account is required.'),
    ],
    ['auth:adminResetPassword', { userId, newPassword: 'a second secret' }, { ok: true }],
    [
      'auth:adminResetPassword',
      { userId: 1, newPassword: PASSWORD },
      refused('Use Change Password to change your own password.'),
    ],
    ['auth:adminResetPassword', { userId: 99, newPassword: PASSWORD }, refused('User not found.')],
    ['auth:deleteUser', { userId: 1 }, refused('You cannot delete your own account.')],
    ['auth:deleteUser', { userId }, { ok: true, displayName: 'Eve' }],
    ['auth:createUser', { ...eve, username: 'eVe' }, refused('Username is unavailable.')],
    ['auth:updateUser', { userId: olafId, patch: { role: 'admin' } }, { ok: true }],
    ['auth:updateUser', { userId: 1, patch: { role: 'officer' } }, { ok: true }],
    ['auth:listUsers', {}, refused('Admin access required.')],
  ];
  // Of the two patches with password_hash, the first also has a role and succeeds. The second has
  // nothing else and is refused, so the unknown field is passed over and does not count as a
  // change.
  for (const [channel, payload, answer] of rows) {
    assert.deepEqual(await ask(channel, { token, ...payload }), answer, JSON.stringify([channel, payload]));
  }
  // Six requests succeeded and six rows stand here: refusals add none.
  assert.deepEqual(audit().slice(known), [
    'Audit ada: User account created: Eve',
    'Audit ada: User account updated: eve',
    'Audit ada: User password reset by administrator: eve',
    'Audit ada: User account deleted: eve',
    'Audit ada: User account updated: olaf',
    'Audit ada: User account updated: ada',
  ]);
  assert.equal((await ask('auth:listUsers', { token: await signIn('olaf') })).users.length, 2);
  // Both of Eve's passwords contain "secret", and bcrypt hashes begin with $2b$, so neither
  // passwords nor hashes may reach the log.
  assert.doesNotMatch(auditText(), /secret|\$2b\$/);
});

describe('a page that was taken over', () => {
  // These work without a session, so the loop leaves them out. Setup is asked separately at the
  // end, where it must refuse because users exist.
  const SIGN_IN = ['auth:status', 'auth:setup', 'auth:login', 'auth:verifyRecovery', 'auth:logout'];

  test('gets nowhere without a session of this host', async (t) => {
    t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
    const { ask, ada, signIn, olafId, dataDir } = await openStaffedHost();
    // A token that is good on another host, to show that sessions do not carry over.
    const foreign = (await openStaffedHost()).ada;
    const expired = await signIn('ada');
    t.mock.timers.tick(60 * 60_000);
    assert.deepEqual(await ask('auth:getSession', { token: ada }), { ok: false, reason: 'inactive' });
    const before = credentials(dataDir);

    // Besides absent and outdated tokens there are values that only look right: an array that
    // turns into the token when made a string, an object with a fitting length, and a name that
    // every plain object inherits.
    const tokens = [
      undefined,
      null,
      '',
      expired,
      foreign,
      'f'.repeat(64),
      [expired],
      { length: 64 },
      '__proto__',
      1,
    ];
    // Fills in the fields that the channels read, so that the missing session is what stops a
    // request and not a missing field.
    const body = {
      userId: olafId,
      patch: { role: 'admin' },
      newPassword: 'another one',
      username: 'mallory',
      displayName: 'M',
      role: 'admin',
      password: 'another one',
      generation: 'f'.repeat(64),
    };
    const sent = [undefined, null, 'text', 7, [], ...tokens.map((token) => ({ ...body, token }))];
    for (const channel of CHANNELS.filter((name) => !SIGN_IN.includes(name))) {
      const answer = ADMINISTRATION.includes(channel)
        ? refused('Admin access required.')
        : channel === 'auth:getSession'
          ? { ok: false }
          : refused('Not authenticated.');
      for (const payload of sent) {
        // Only some of the tokens give a reason, so it is dropped to let one expected answer serve
        // all payloads.
        const { reason: _whyItHasExpired, ...given } = await ask(channel, payload);
        assert.deepEqual(given, answer, channel);
      }
    }
    assert.deepEqual(await ask('auth:setup', body), refused('Setup already completed.'));
    assert.deepEqual(credentials(dataDir), before);
  });

  test('changes nothing with values of the wrong kind, even as an administrator', async () => {
    const { ask, ada: token, dataDir } = await openStaffedHost();
    const before = credentials(dataDir);
    // A refusal must start like one of the known sentences. The text of a type error or an SQL
    // error would not match, so this also catches values that slip past the checks and fail later.
    const SENTENCE =
      /^(Username and|Username must be|Username is required|Display name is|Invalid (role|user id|username or)|Password (is|must)|Current |Nothing to|All fields|Setup already|User not|You cannot)/;
    const valid: Record<string, unknown> = {
      userId: 1,
      username: 'ada',
      displayName: 'M',
      role: 'viewer',
    };
    const fields = ['username', 'displayName', 'role', 'userId', 'patch', 'password', 'newPassword'];
    // Includes an object whose toString is not a function, which throws when it is turned into a
    // string.
    const strange: unknown[] = [null, {}, [], [1], -1.5, '', '\0', { toString: 1 }, "'; --", true];
    // The loop demands a refusal for each payload, so channels that need not refuse odd fields are
    // left out.
    const harmless = [
      'auth:status',
      'auth:getSession',
      'auth:touch',
      'auth:recoveryCodeCount',
      'auth:listUsers',
      'auth:getDbPath',
      'auth:leave',
      'auth:logout',
    ];
    for (const channel of CHANNELS.filter((name) => !harmless.includes(name))) {
      for (const value of strange) {
        const wrong = Object.fromEntries(fields.map((field) => [field, value]));
        const others = { oldPassword: value, currentPassword: value, code: value, generation: value };
        // The second payload puts good values over the bad ones, so that checks which come after
        // the name, role and user id are reached too. The order of the spreads matters: valid has
        // to come last.
        for (const payload of [
          { ...wrong, ...others },
          { ...wrong, ...others, ...valid },
        ]) {
          const answer = await ask(channel, { ...payload, token });
          assert.equal(answer.ok, false, JSON.stringify([channel, payload]));
          assert.match(answer.error, SENTENCE, JSON.stringify([channel, payload]));
        }
      }
    }
    assert.deepEqual(credentials(dataDir), before);
  });

  test('writes no more than a name into the audit log', async () => {
    const { ask, auditText } = await openStaffedHost();
    // The name has a million characters and is tried twice, yet the whole log must stay under
    // 10,000, so the name has to be shortened before it is written.
    const attempt = { username: 'x'.repeat(1e6), password: PASSWORD, code: PASSWORD };
    for (const channel of ['auth:login', 'auth:verifyRecovery']) await ask(channel, attempt);
    assert.ok(auditText().length < 10_000);
  });

  test('has to be the own page', async () => {
    const { ask } = openHost();
    for (const channel of CHANNELS) {
      // The third argument is the address of the asking page. Even the channels that need no
      // session reject a foreign one.
      await assert.rejects(ask(channel, {}, 'https://example.org/'), { code: 'UNTRUSTED_SENDER' });
    }
  });
});

describe('a session that is held', () => {
  // Has to stay in alphabetical order, because it is compared directly with the sorted result of
  // openTo.
  const OWN = ['auth:changePassword', 'auth:getSession', 'auth:logout'];
  const RENEWAL = [
    'auth:touch',
    'auth:generateRecoveryCodes',
    'auth:recoveryCodeCount',
    'auth:acknowledgeRecovery',
  ];

  /** The channels that accept a token. */
  async function openTo(
    ask: (channel: string, payload: object) => Promise<unknown>,
    token: string,
    code: string,
  ) {
    const open: string[] = [];
    for (const channel of CHANNELS.filter((name) => name !== 'auth:logout')) {
      // A channel counts as open once it answers at all, even with a refusal, since the payload
      // has only a token. A closed one rejects, and with the expected code.
      const isOpen = await ask(channel, { token }).then(
        () => true,
        (error) => {
          assert.equal(error.code, code);
          return false;
        },
      );
      if (isOpen) open.push(channel);
    }
    // Logout is added without being asked, because the token is still needed after this.
    return [...open, 'auth:logout'].sort();
  }

  test('first changes its password, then renews its recovery codes', async () => {
    const { ask, recoveryCodes, audit } = await openStaffedHost();
    const [spent] = recoveryCodes;
    let token = '';
    for (const code of recoveryCodes) {
      // Lower case and spaces in place of hyphens must be accepted as the same code.
      const typed = code.toLowerCase().replaceAll('-', ' ');
      const answer = await ask('auth:verifyRecovery', { username: 'ADA', code: typed });
      // Only the use of the last code, when none is left, asks for new ones.
      assert.equal(answer.session.requireRecoveryRenewal, code === recoveryCodes.at(-1));
      token = answer.token;
    }
    const again = await ask('auth:verifyRecovery', { username: 'ada', code: spent });
    assert.deepEqual(again, refused('Invalid username or recovery code.'));
    assert.equal(audit().at(-1), 'Warning ada: Account recovery code rejected');

    assert.deepEqual(await openTo(ask, token, 'PASSWORD_CHANGE_REQUIRED'), OWN);
    const newPassword = 'a new password';
    const wrongOld = await ask('auth:changePassword', { token, newPassword, oldPassword: 'x' });
    assert.deepEqual(wrongOld, refused('Current password is incorrect.'));
    // After a sign-in by recovery code the old password may be left out. If it is sent, it has to
    // be right, as the request before this one shows.
    assert.deepEqual(
      await ask('auth:changePassword', { token, newPassword: PASSWORD }),
      refused('Choose a password that differs from the current one.'),
    );
    assert.deepEqual(await ask('auth:changePassword', { token, newPassword }), { ok: true });
    assert.deepEqual(await openTo(ask, token, 'RECOVERY_RENEWAL_REQUIRED'), [...OWN, ...RENEWAL].sort());

    const renew = () => ask('auth:generateRecoveryCodes', { token, currentPassword: newPassword });
    // The second set replaces the first, so only the newer generation can be acknowledged. The
    // awaits in the array run one after the other, which makes the first one the stale one.
    const [stale, current] = [await renew(), await renew()];
    const acknowledge = (generation: unknown) => ask('auth:acknowledgeRecovery', { token, generation });
    for (const generation of [stale.generation, '', null, undefined]) {
      assert.deepEqual(
        await acknowledge(generation),
        refused('Current recovery codes must be acknowledged.'),
      );
    }
    const { madeAt, ...unused } = await ask('auth:recoveryCodeCount', { token });
    // All five codes exist, but the renewal is still required until they are acknowledged.
    assert.deepEqual(unused, { ok: true, count: 5, required: true });
    assert.ok(Date.now() - Date.parse(madeAt) < 60_000);
    assert.deepEqual(await acknowledge(current.generation), { ok: true });
    assert.equal((await ask('auth:listUsers', { token })).ok, true);
    // Nothing is left to acknowledge once the session is free, so a further set comes without a
    // generation.
    assert.equal('generation' in (await renew()), false);
  });

  test('a code of the new set that was used before it was acknowledged asks for yet another set', async () => {
    const { ask, recoveryCodes } = await openStaffedHost();
    let token = '';
    // Signs in with a code and makes that code the new password, which lifts the first hold. The
    // code can then be given as the current password.
    const use = async (code: string) => {
      token = (await ask('auth:verifyRecovery', { username: 'ada', code })).token;
      await ask('auth:changePassword', { token, newPassword: code });
    };
    // Spends four of the five codes, so that the next use takes the last one and the session has
    // to renew them.
    for (const code of recoveryCodes.slice(0, 4)) await ask('auth:verifyRecovery', { username: 'ada', code });
    await use(recoveryCodes[4] as string);
    const { codes, generation } = await ask('auth:generateRecoveryCodes', {
      token,
      currentPassword: recoveryCodes[4],
    });
    // Uses one of the five new codes before they are acknowledged. The generation from before then
    // no longer counts, even for the newest session.
    await use(codes[0]);
    const answer = await ask('auth:acknowledgeRecovery', { token, generation });
    assert.deepEqual(answer, refused('Current recovery codes must be acknowledged.'));
  });
});

test('a workspace that is held back refuses before it looks at anybody', async () => {
  const held = new QelError('QEL_RESTORE_RECOVERY_REQUIRED', 'Held.');
  const { ask } = openHost({
    assertCorruptDbRecoveryIpcAccess: (channel) => {
      if (channel !== 'auth:status') throw held;
    },
  });
  assert.deepEqual(await ask('auth:status'), { state: 'first_run' });
  // Without a token this would otherwise be answered with "Not authenticated." The rejection shows
  // that the hold is checked before the session.
  await assert.rejects(ask('auth:touch', {}), held);
});

test('without a user database the page is told so', async () => {
  // No folder can be made below /dev/null, so opening the database fails. The channels are
  // registered all the same and can report the error.
  const { ask, audit } = openHost({ dataDir: '/dev/null/nowhere' });
  const error = 'Auth DB not initialized';
  assert.deepEqual(await ask('auth:status'), { state: 'error', error });
  const account = { username: 'ada', displayName: 'Ada', password: PASSWORD, code: 'x' };
  for (const channel of ['auth:setup', 'auth:login', 'auth:verifyRecovery']) {
    assert.deepEqual(await ask(channel, account), refused(error));
  }
  // The first row comes from the sign-in, so the failed setup before it wrote none.
  assert.equal(audit()[0], 'Info ada: Invalid username or password');
});
