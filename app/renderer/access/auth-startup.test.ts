/*
 * Runs the startup sequence against a scripted host and checks the exact order of its steps.
 * `start` builds fake needs whose calls note their name in one shared list, `happened`, and answer
 * from the `Host` given. The table pairs each host with the steps it must lead to, and one loop
 * turns the rows into tests. A last test covers a failed opening and a session that ends during a
 * start.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { createAuthStartup, type LockedDatabase, type StartupNeeds } from './auth-startup.ts';

mock.method(console, 'info', () => {}); // Silences the timing line that a start logs.

/**
 * With one argument, a remembered passphrase is also available; `status(true, false)` is one that
 * is configured but can't be read.
 */
const status = (configured: boolean, available = configured) => ({
  enabled: true,
  unlocked: false,
  deviceRemember: { configured, available },
});
const OPENED = { settings: {}, recovery: null };
const LOCKED = { dbLocked: true, dbEncryption: status(true) };
const recovery = (passphraseMode: string) => ({
  recoveredFromCorruptDb: true,
  markerId: 'm',
  passphraseMode,
});

interface Host {
  readonly status?: unknown;
  readonly autoUnlock?: unknown;
  /** One answer for each time that the workspace is asked to open. */
  readonly opens: readonly unknown[];
}

/** Runs a start and returns what happened, in its order. */
function start({ status, autoUnlock, opens }: Host) {
  const happened: unknown[] = [];
  // A copy, because `shift` below takes one answer per opening and would otherwise empty the
  // table's own array.
  const answers = [...opens];
  const answer = async (what: string, value: unknown) => {
    happened.push(what);
    // A `Host` field left out counts as a refused call, so a row without `status` tests a status
    // that fails.
    if (value === undefined || value instanceof Error) throw value ?? new Error('Refused.');
    return value;
  };
  const startup = createAuthStartup({
    api: {
      dbEncryptionStatus: () => answer('status', status),
      dbAutoUnlockEncryption: () => answer('auto-unlock', autoUnlock),
    },
    state: { dbEncryption: null },
    bootstrap: () => answer('open', answers.shift()),
    setStartupPhase: () => {},
    showUnlockScreen: ({ recovery, error }: LockedDatabase) =>
      happened.push(['locked', recovery?.passphraseMode, error]),
    showRecoveryAcknowledgement: async () => void happened.push('acknowledged'),
    openDashboard: () => happened.push('dashboard'),
  } as unknown as StartupNeeds);
  return { startup, happened };
}

const GONE = 'The saved unlock is gone.';
const starts: [what: string, host: Host, happened: readonly unknown[]][] = [
  [
    'a plain workspace',
    { status: { ...status(false), enabled: false }, opens: [OPENED] },
    ['status', 'open', 'status', 'dashboard'],
  ],
  [
    'a passphrase that this device remembers',
    { status: status(true), autoUnlock: { ok: true }, opens: [OPENED] },
    ['status', 'auto-unlock', 'open', 'status', 'dashboard'],
  ],
  [
    'a status that fails, and a remembered passphrase',
    { autoUnlock: { ok: true }, opens: [LOCKED, OPENED] },
    ['status', 'open', 'auto-unlock', 'open', 'status', 'dashboard'],
  ],
  [
    'a remembered passphrase that the system no longer gives out',
    {
      status: status(true, false),
      autoUnlock: { ok: false, reason: 'saved_unlock_unavailable', error: GONE },
      opens: [LOCKED],
    },
    ['status', 'open', 'auto-unlock', 'status', ['locked', undefined, GONE]],
  ],
  [
    'a remembered passphrase that is wrong is tried once',
    {
      status: status(true),
      autoUnlock: { ok: false, reason: 'saved_unlock_invalid', error: GONE },
      opens: [LOCKED],
    },
    ['status', 'auto-unlock', 'open', 'status', ['locked', undefined, GONE]],
  ],
  [
    'a damaged database that was encrypted',
    { opens: [{ ...LOCKED, recovery: recovery('create') }] },
    ['status', 'open', 'auto-unlock', 'status', ['locked', 'create', '']],
  ],
  [
    'a damaged database',
    { opens: [{ dbLocked: false, recovery: recovery('none') }, OPENED] },
    ['status', 'open', 'acknowledged', 'open', 'status', 'dashboard'],
  ],
];
for (const [what, host, expected] of starts) {
  test(`the start leads on from ${what}`, async () => {
    const { startup, happened } = start(host);
    const outcome = await startup.continueIntoAppAfterAuth();
    // The last step tells the outcome: a row that ends in 'dashboard' must return 'opened', any
    // other 'locked'.
    assert.deepEqual([happened, outcome], [expected, expected.at(-1) === 'dashboard' ? 'opened' : 'locked']);
  });
}

test('a start says why it fails, unless the session has ended meanwhile', async () => {
  const host = { opens: [new Error('Under maintenance.'), new Error('Not authenticated')] };
  const { startup, happened } = start(host);
  await assert.rejects(startup.continueIntoAppAfterAuth(), /Under maintenance/);
  // Not awaited yet: the call runs as far as its status request, so the session ends while that
  // answer is still pending.
  const overtaken = startup.continueIntoAppAfterAuth();
  startup.invalidateSession();
  assert.equal(await overtaken, 'canceled');
  // The first run asks for the status and fails on opening; the second adds only its 'status',
  // which shows that it stopped before opening.
  assert.deepEqual(happened, ['status', 'open', 'status']);
});
