/*
 * Checks the gate that createIpcAuth builds, from the address of the asking page to the payload a
 * handler would receive. The tables go through the refusals by sender, channel, token, hold and
 * role; the later tests look at what an admitted request carries. Paths follow explicit posix or
 * win32 rules, so the results don't depend on the machine that runs the tests.
 */
import assert from 'node:assert/strict';
import nodePath from 'node:path';
import { describe, test } from 'node:test';
import type { SessionRecord } from '../../shared/session.ts';
import type { PageRequest } from '../../shell/shell.ts';
import { createIpcAuth } from './ipc-auth.ts';

const OWN_PAGE = 'file:///opt/app/renderer/index.html';

const ann: SessionRecord = {
  userId: 1,
  username: 'ann',
  displayName: 'Ann Lee',
  role: 'officer',
  requirePasswordChange: false,
  requireRecoveryRenewal: false,
};

/**
 * Resolving a request reads only its url, so the cast leaves out the window and the frame.
 */
const from = (url: string) => ({ url }) as PageRequest;

/** Resolves a request of the own page; `token` is the token of the given session. */
function ask(channel: string, sent: unknown, session: Partial<SessionRecord> = {}) {
  const auth = createIpcAuth({
    documentPath: '/opt/app/renderer/index.html',
    // Just one token is known. The given fields are laid over ann, so a row needs to name only
    // what differs from an ordinary officer.
    getSession: (token) => (token === 'token' ? { ...ann, ...session } : null),
    pathRules: nodePath.posix,
  });
  return auth.resolveAuthContext(channel, from(OWN_PAGE), sent);
}

describe('who may ask', () => {
  const linux = { documentPath: '/opt/app/renderer/index.html', pathRules: nodePath.posix };
  const windows = { documentPath: 'C:\\App\\renderer\\index.html', pathRules: nodePath.win32 };
  // A row without a third entry must be let in. The address is decoded before it is compared: %72
  // is the letter r, so that page matches, while %2F is an encoded slash, which fileURLToPath
  // rejects. A query or fragment isn't part of the path, so the own path behind a # doesn't help
  // /tmp/evil.html. Case matters under the posix rules but not under the Windows ones.
  const rows: [url: string, place: typeof linux, refusal?: string][] = [
    [OWN_PAGE, linux],
    [`${OWN_PAGE}?a=1#/cases`, linux],
    ['FILE:///opt/app/%72enderer/index.html', linux],
    ['file:///c:/app/Renderer/INDEX.html#x', windows],
    ['file:\\\\\\C:\\App\\renderer\\index.html', windows],
    ['file:///opt/app/renderer/INDEX.html', linux, 'unexpected renderer document'],
    ['file:///tmp/evil.html#/opt/app/renderer/index.html', linux, 'unexpected renderer document'],
    ['file:///tmp/renderer/index.html', linux, 'unexpected renderer document'],
    ['file:///opt/app/renderer/index.html.bak', linux, 'unexpected renderer document'],
    ['file:///opt/app%2Frenderer/index.html', linux, 'unexpected renderer document'],
    ['file:///opt/app/renderer/%ZZ', linux, 'unexpected renderer document'],
    ['file://server/App/renderer/index.html', windows, 'unexpected renderer document'],
    ['https://example.org/opt/app/renderer/index.html', linux, 'unexpected sender origin'],
    ['', linux, 'missing sender URL'],
  ];
  for (const [url, place, refusal] of rows) {
    test(`${url || 'no address'}: ${refusal ?? 'let in'}`, () => {
      const auth = createIpcAuth({ ...place, getSession: () => null });
      const call = () => auth.resolveAuthContext('qel:paths', from(url), undefined);
      // The channel is open, so an admitted request succeeds even though getSession finds nobody.
      if (!refusal) assert.equal(call().policy.auth, false);
      else {
        const message = `Blocked IPC call to qel:paths: ${refusal}`;
        assert.throws(call, { code: 'UNTRUSTED_SENDER', message });
      }
    });
  }
});

describe('what a request is refused for', () => {
  // Brackets nested 50,000 deep can be parsed, but turning the array into text would recurse once
  // per level and could exhaust the stack. The token must therefore be refused by its type,
  // without a conversion.
  const nested = '['.repeat(50_000) + ']'.repeat(50_000);
  const signedIn = { token: 'token' };
  // Several rows pin the order of the checks or a trap of the language. A viewer's session fails
  // on the role alone, while a held session gets the hold's code even on db:reset. The role
  // "constructor" is a name that plain objects inherit, so a careless table lookup would find it.
  // JSON.parse makes __proto__ an own key, so the token below it must not be found as if it were
  // inherited.
  const rows: [
    what: string,
    channel: string,
    sent: unknown,
    session: Partial<SessionRecord>,
    code: string,
  ][] = [
    ['a channel that nobody knows', 'cases:steal', signedIn, {}, 'POLICY_MISSING'],
    ['a channel with a door of its own', 'auth:listUsers', signedIn, {}, 'POLICY_MISSING'],
    ['no payload', 'cases:list', undefined, {}, 'UNAUTHENTICATED'],
    ['null', 'cases:list', null, {}, 'UNAUTHENTICATED'],
    ['a list', 'cases:list', ['token'], {}, 'UNAUTHENTICATED'],
    ['a text', 'cases:list', 'token', {}, 'UNAUTHENTICATED'],
    ['another token', 'cases:list', { token: 'old' }, {}, 'UNAUTHENTICATED'],
    ['a list as token', 'cases:list', { token: ['token'] }, {}, 'UNAUTHENTICATED'],
    ['an endless list as token', 'cases:list', { token: JSON.parse(nested) }, {}, 'UNAUTHENTICATED'],
    ['a token without a text form', 'cases:list', { token: { toString: 1 } }, {}, 'UNAUTHENTICATED'],
    [
      'an inherited token',
      'cases:list',
      JSON.parse('{"__proto__":{"token":"token"}}'),
      {},
      'UNAUTHENTICATED',
    ],
    ['an unknown role', 'cases:list', signedIn, { role: 'constructor' }, 'UNAUTHENTICATED'],
    ['an old password', 'cases:list', signedIn, { requirePasswordChange: true }, 'PASSWORD_CHANGE_REQUIRED'],
    ['old codes', 'cases:list', signedIn, { requireRecoveryRenewal: true }, 'RECOVERY_RENEWAL_REQUIRED'],
    ['too low a role', 'case:create', signedIn, { role: 'viewer' }, 'UNAUTHORIZED'],
    [
      'a hold before the role',
      'db:reset',
      signedIn,
      { requirePasswordChange: true },
      'PASSWORD_CHANGE_REQUIRED',
    ],
    ['a relaunch with an old token', 'app:relaunch', { token: 'old' }, {}, 'UNAUTHENTICATED'],
  ];
  for (const [what, channel, sent, session, code] of rows) {
    // Only the code is compared, so the wording of a refusal can change without breaking a row.
    test(what, () => assert.throws(() => ask(channel, sent, session), { code }));
  }
});

test('a page that has lost its session may still relaunch the application', () => {
  // The exception covers a missing token only: the row above with an old token is still refused.
  assert.deepEqual(ask('app:relaunch', {}).session, null);
});

test('an open channel gets a record, whatever the page sends', () => {
  // An open channel returns before the token is split off, so the token stays in this payload.
  // With null the handler still gets an object to read from.
  assert.deepEqual(ask('qel:paths', { token: 'token' }).payload, { token: 'token' });
  assert.deepEqual(ask('qel:paths', null).payload, {});
});

describe('the acting user', () => {
  test('stands wherever the page has named another', () => {
    // This has to be parsed from text, because __proto__ in an object literal would set the
    // prototype instead of creating a key. The spaces around the token check that it is trimmed.
    const sent = JSON.parse(`{
      "token": " token ", "actor": "Mallory", "caseId": 7,
      "patch": { "actor": "Mallory", "title": "A", "__proto__": { "actor": "Mallory" } },
      "payload": ["Mallory"], "signoff": { "actor": "Mallory", "jobTitle": "DI" }
    }`);
    // The upper-case role checks that roles are read regardless of case.
    const { actor, payload } = ask('case:create', sent, { role: 'OFFICER' });
    assert.equal(actor, 'ann');
    // The comparison as text also covers the own __proto__ key and the order of keys. The name
    // below __proto__ stays, since it is plain data one level deeper and doesn't become the
    // patch's actor. The list under payload is left alone, and signoff loses its actor without
    // getting a new one.
    assert.equal(
      JSON.stringify(payload),
      JSON.stringify({
        actor: 'ann',
        caseId: 7,
        patch: JSON.parse('{ "actor": "ann", "title": "A", "__proto__": { "actor": "Mallory" } }'),
        payload: ['Mallory'],
        signoff: { jobTitle: 'DI' },
      }),
    );
  });

  test('is not written into a custody payload', () => {
    const { actor, payload } = ask('evidence:custodyCommit', { token: 'token', note: 'x' });
    // The actor is still told beside the payload, so a custody handler can take it from there.
    assert.deepEqual([actor, payload], ['ann', { note: 'x' }]);
  });

  test('always has a name', () => {
    const name = (session: Partial<SessionRecord>) => ask('cases:list', { token: 'token' }, session).actor;
    // The first session falls back to the display name. The second has only blanks in both fields,
    // so the fixed word is left.
    assert.deepEqual([name({ username: '' }), name({ username: '', displayName: ' ' })], ['Ann Lee', 'User']);
  });
});
