/*
 * Follows sessions from sign-in to their end and on to the next user, against a fake host whose
 * answers each test supplies. A test keeps the `answers` object and replaces entries while the
 * page is open, so the host can change its mind between two requests. Promises that the test
 * resolves itself hold a request open across a lock. What the page did is read from its visible
 * screens and from `asked`, the list of channels it has called.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { passTime, settled, tick } from '../open-app.ts';
import { signIn, ADMIN as USER } from '../signed-in.ts';
import { type FakeAnswers, type FakeHost, openPageWith } from './fake-host.ts';
import { openWorkspace, signedIn, UNENCRYPTED } from './fake-workspace.ts';

/**
 * Waits until the banner is visible and returns its text at that moment. It does not wait for a
 * particular message, so it suits a banner that was hidden before.
 */
const messageOn = async (page: Page): Promise<string> => {
  const banner = await page.waitForSelector('#auth-error:not([hidden])');
  return banner?.evaluate((element) => element.textContent ?? '') ?? '';
};

const HOUR = 3_600_000;
/** The fake host's clock. It starts before the page's, so an hour on the page's clock is enough for it too. */
let hostTime = Date.now();

/**
 * Also the message when the host says that there is no session and gives no reason, as two of the
 * rows below and a later test do.
 */
const INACTIVE = 'Your session ended after 60 minutes of inactivity. Sign in to continue.';
/**
 * Each row gives a way for a session to end, the message the user should then see, the host's
 * answers for it, and the action that brings it about. The loop below runs the same test on every
 * row.
 */
const ends: [
  what: string,
  message: string,
  answers: FakeAnswers,
  end: (host: FakeHost) => Promise<unknown>,
][] = [
  [
    'the workstation is locked',
    'QEL was locked with Windows. Sign in to continue.',
    {},
    ({ notify }) => notify('auth:workstationLocked', undefined),
  ],
  [
    'the host refuses a request as not authenticated',
    INACTIVE,
    {
      'cases:list': () => {
        // Two requests are refused at once in this row, yet the test expects a single
        // `auth:logout`.
        throw new Error('Not authenticated');
      },
    },
    ({ page }) => page.evaluate('void Promise.allSettled([qelApi.casesList(), qelApi.casesList()])'),
  ],
  [
    'an administrator changes its user’s role',
    'Your session ended because your role was changed. Sign in to continue with the new one.',
    {
      'cases:list': () => {
        // The refusal alone does not tell why. The page learns of the changed role from
        // `auth:getSession`, whose `reason` selects the message.
        throw new Error('Not authenticated');
      },
      'auth:getSession': () => ({ ok: false, reason: 'role_changed' }),
    },
    ({ page }) => page.evaluate('void qelApi.casesList().catch(() => {})'),
  ],
  [
    'nobody has worked for an hour',
    INACTIVE,
    {
      'auth:login': () => signedIn({ idleExpiresAt: hostTime + HOUR }),
      'auth:getSession': () => ({ ok: false }),
    },
    async ({ page }) => {
      // The host's clock has to move along, because the test signs in again at the end. The login
      // answer adds an hour to `hostTime`, and without this step the new session would already
      // have expired on the page's clock.
      hostTime += HOUR;
      await passTime(page, HOUR);
    },
  ],
];
for (const [what, message, answers, end] of ends) {
  test(`a session ends in place when ${what}, and the next one begins there`, async (t) => {
    const host = await openPageWith(t, openWorkspace(answers));
    const { page, asked } = host;
    await signIn(page, USER);
    await end(host);
    assert.equal(await messageOn(page), message);
    // Waits before counting, so that a second logout that was still on its way would be seen.
    await settled(page);
    assert.equal(asked.filter((channel) => channel === 'auth:logout').length, 1);
    assert.equal(await page.evaluate('document.activeElement.id'), 'auth-login-user');
    // Types without clicking first: the focus is already in the field, and a session that ends
    // late must not take it away or clear what was typed.
    await page.keyboard.type('bob');
    assert.equal(await page.$eval('#auth-login-user', (field) => (field as HTMLInputElement).value), 'bob');
    await page.type('#auth-login-pass', 'engine-1843');
    await page.keyboard.press('Enter');
    await page.waitForSelector('#auth-overlay.is-leaving');
  });
}

test('work under way ends only when someone else signs in after a question', async (t) => {
  // Stays open until the end of the test, so the host has not yet answered that the first user's
  // work is done.
  const work = Promise.withResolvers<object>();
  const logins = [
    { ok: false, error: 'Invalid username or password' },
    signedIn({ username: 'bob', displayName: 'Bob Ray' }),
  ];
  const answers = openWorkspace({ 'auth:leave': () => work.promise });
  const host = await openPageWith(t, answers);
  const { page, asked } = host;
  await signIn(page, USER);
  // Tells the page of an export under way, so that there is work to lose. The next test leaves
  // this out.
  await host.notify('file-job:progress', {
    jobId: '1',
    type: 'fullCaseExport',
    operationId: '',
    kind: 'progress',
  });
  // Replaced only now, because the first sign-in needs the usual answer.
  answers['auth:login'] = () => logins.shift();
  await host.notify('auth:workstationLocked', undefined);
  await messageOn(page);
  const typePassword = async () => {
    await page.type('#auth-login-pass', 'engine-1843');
    await page.keyboard.press('Enter');
  };
  // The banner is already visible with an earlier message, so waiting for it to appear would
  // return too soon. This waits for the text itself.
  const waitForError = (text: string) =>
    page.waitForFunction(
      (part) => document.getElementById('auth-error')?.textContent?.includes(part),
      {},
      text,
    );
  // The first attempt leaves the user name as it is and fails on the password, which must not
  // touch the work.
  await typePassword();
  await waitForError('Invalid');

  // Three clicks select the whole name, so that typing replaces it instead of adding to it.
  await page.click('#auth-login-user', { count: 3 });
  await page.keyboard.type('bob');
  await typePassword();
  await page.waitForSelector('#db-modal-confirm');
  assert.equal(
    await page.$eval('#db-modal-title', ({ textContent }) => textContent),
    'End the work of Ada Lovelace?',
  );
  // Escape declines. The work goes on, and no logout may have been asked for by then.
  await page.keyboard.press('Escape');
  await waitForError('The work of Ada Lovelace goes on.');
  assert.equal(asked.includes('auth:logout'), false);

  // Enter alone is enough to try again, so the focus and the typed password must have survived the
  // question.
  await page.keyboard.press('Enter');
  await page.waitForSelector('#db-modal-confirm');
  await page.click('#db-modal-confirm');
  // The overlay leaves while `auth:leave` is still open: the new user does not wait for the old
  // work. Its late answer must not cause a second logout.
  await page.waitForSelector('#auth-overlay.is-leaving');
  work.resolve({ ok: true });
  await settled(page);
  assert.equal(asked.filter((channel) => channel === 'auth:logout').length, 1);
});

test('long work that File activity does not list is not ended without a question either', async (t) => {
  const ended: unknown[] = [];
  // `auth:leave` never settles here, and no progress event names a job. The page can tell only
  // from the time that passes that something is still going on.
  const answers = openWorkspace({
    'auth:leave': () => new Promise(() => {}),
    'auth:logout': ({ endedWork }) => {
      ended.push(endedWork);
      return { ok: true };
    },
  });
  const { page, notify } = await openPageWith(t, answers);
  await signIn(page, USER);
  answers['auth:login'] = () => signedIn({ username: 'bob', displayName: 'Bob Ray' });
  await notify('auth:workstationLocked', undefined);
  await messageOn(page);
  await tick(page, 3000); // A save would have ended by then.
  await page.type('#auth-login-user', 'bob');
  await page.type('#auth-login-pass', 'engine-1843');
  await page.keyboard.press('Enter');
  await (await page.waitForSelector('#db-modal-confirm'))?.click();
  await page.waitForSelector('#auth-overlay.is-leaving');
  // The logout tells the host what was cut short and by whom. Work without a listed title goes by
  // a general name.
  assert.match(JSON.stringify(ended), /"A longer task".+"Ended early, because Bob Ray signed in/);
});

test('a session whose database does not close leaves only a restart', async (t) => {
  const host = await openPageWith(
    t,
    openWorkspace({
      'auth:logout': () => ({ ok: false, code: 'QEL_DB_CLOSE_FAILED', error: 'The database did not close.' }),
      'app:relaunch': (payload) => assert.deepEqual(payload, {}),
    }),
  );
  await signIn(host.page, USER);
  await host.notify('auth:workstationLocked', undefined);
  await host.page.waitForSelector('#db-modal-confirm', { visible: true });
  // Escape must not close this dialog. If it did, the click on the next line would find no button.
  await host.page.keyboard.press('Escape');
  await host.page.click('#db-modal-confirm');
  await settled(host.page);
  // The restart has to be the last request, with nothing asked of a host whose database is in an
  // unknown state.
  assert.equal(host.asked.at(-1), 'app:relaunch');
});

test('a start that fails says why, and the user can try again', async (t) => {
  const answers = openWorkspace();
  // Keeps the working answer, so that the host can recover later in the test.
  const open = answers['qel:bootstrap'] as FakeAnswers[string];
  answers['qel:bootstrap'] = () => {
    throw new Error('The workspace is under maintenance.');
  };
  const { page } = await openPageWith(t, answers);
  await page.type('#auth-login-user', USER.username);
  await page.type('#auth-login-pass', USER.password);
  await page.click('#auth-login-btn');
  const dialog = await page.waitForSelector('#db-modal', { visible: true });
  assert.match(
    (await dialog?.evaluate((element) => element.textContent ?? '')) ?? '',
    /failed\s*The workspace is under/,
  );
  // Enter closes the dialog, and the focus has to return to the form for the second attempt.
  await page.keyboard.press('Enter');
  assert.equal(await page.evaluate('document.activeElement.id'), 'auth-login-user');
  answers['qel:bootstrap'] = open;
  await page.type('#auth-login-pass', USER.password);
  await page.keyboard.press('Enter');
  await page.waitForSelector('#view-dashboard.active');
});

test('a locked database opens with its passphrase, and a start that then fails says so itself', async (t) => {
  const passphrases: unknown[] = [];
  const dbEncryption = {
    ...UNENCRYPTED,
    enabled: true,
    deviceRemember: { available: true, configured: false },
  };
  const answers = openWorkspace();
  // One answer for each start: locked, then failing, then the usual one. The usual answer is read
  // here, before `Object.assign` replaces it. A wrong passphrase uses up none of them, because the
  // page asks to start again only after an unlock.
  const openings = [
    () => ({ dbLocked: true, dbEncryption }),
    () => {
      throw new Error('The workspace is under maintenance.');
    },
    answers['qel:bootstrap'],
  ];
  Object.assign(answers, {
    'db:getEncryptionStatus': () => dbEncryption,
    'qel:bootstrap': () => openings.shift()?.({}),
    'db:unlockEncryption': ({ passphrase }) => {
      passphrases.push(passphrase);
      // The spaces belong to the passphrase, so a page that trimmed it would be refused.
      return passphrase === ' right '
        ? { ok: true, status: dbEncryption }
        : { ok: false, error: 'The database passphrase is incorrect.' };
    },
    'db:rememberUnlock': () => ({ ok: false, error: 'No place left.' }),
  } satisfies FakeAnswers);
  const { page } = await openPageWith(t, answers);
  await page.type('#auth-login-user', USER.username);
  await page.type('#auth-login-pass', USER.password);
  await page.keyboard.press('Enter');
  await page.waitForSelector('#auth-screen-dbunlock:not([hidden])');
  await page.keyboard.down('Control'); // The user is signed in, but the application is not open yet.
  // A shortcut that opened something now would take the focus, and `wrong` would not reach the
  // passphrase field.
  await page.keyboard.press('k');
  await page.keyboard.up('Control');
  await page.keyboard.type('wrong');
  await page.keyboard.press('Enter');
  assert.equal(await messageOn(page), 'The database passphrase is incorrect.');
  await page.click('#auth-dbunlock-remember');
  // The first pass unlocks the database but meets the failing start, and the second meets the
  // usual one. The empty string marks the pass that has no message to wait for.
  for (const message of ['The workspace is under maintenance.', '']) {
    await page.focus('#auth-dbunlock-pass');
    await page.keyboard.type(' right ');
    await page.keyboard.press('Enter');
    if (message)
      await page.waitForFunction(
        (text) => document.getElementById('auth-error')?.textContent === text,
        {},
        message,
      );
  }
  await page.waitForSelector('#view-dashboard.active');
  assert.deepEqual(passphrases, ['wrong', ' right ', ' right ']);
  // Failing to remember the passphrase does not keep the application closed. It only leaves a
  // warning.
  const toast = await page.waitForSelector('.toast.warning');
  assert.match(
    (await toast?.evaluate((element) => element.textContent ?? '')) ?? '',
    /on this device: No place left\.$/,
  );
});

test('a password that can no longer be changed leads back to the sign-in', async (t) => {
  // The host has dropped the session while the user was choosing a password, so the refusal must
  // lead to the sign-in and not stay on a form that can no longer succeed.
  const { page } = await openPageWith(
    t,
    openWorkspace({
      'auth:login': () => signedIn({ requirePasswordChange: true }),
      'auth:changePassword': () => ({ ok: false, error: 'Not authenticated.' }),
      'auth:getSession': () => ({ ok: false }),
    }),
  );
  await page.type('#auth-login-user', USER.username);
  await page.type('#auth-login-pass', USER.password);
  await page.keyboard.press('Enter');
  await page.waitForSelector('#auth-screen-changepw:not([hidden])');
  await page.type('#auth-cpw-new', 'difference');
  await page.type('#auth-cpw-confirm', 'difference');
  await page.keyboard.press('Enter');
  await page.waitForSelector('#auth-screen-login:not([hidden])');
  assert.equal(await messageOn(page), INACTIVE);
});

test('a lock closes the screen for a new password, and forgets what was typed', async (t) => {
  const answers = openWorkspace({ 'auth:login': () => signedIn({ requirePasswordChange: true }) });
  const { page, notify, asked } = await openPageWith(t, answers);
  // Holds the password change open, so that the lock comes between the request and its answer.
  const change = Promise.withResolvers<object>();
  answers['auth:changePassword'] = () => change.promise;
  const enter = async () => {
    await page.type('#auth-login-user', USER.username);
    await page.type('#auth-login-pass', USER.password);
    await page.keyboard.press('Enter');
    await page.waitForSelector('#auth-screen-changepw:not([hidden])');
  };
  await enter();
  await page.type('#auth-cpw-new', 'difference');
  await page.type('#auth-cpw-confirm', 'difference');
  await page.keyboard.press('Enter');
  await notify('auth:workstationLocked', undefined);
  await page.waitForSelector('#auth-screen-login:not([hidden])');
  // The change succeeds after the lock. Its answer belongs to a session that has ended and must
  // not start the application.
  change.resolve({ ok: true });
  await settled(page);
  assert.equal(asked.includes('qel:bootstrap'), false, 'the change that was under way opens nothing');
  assert.equal(await page.$eval('#auth-cpw-new', (field) => (field as HTMLInputElement).value), '');

  // A sign-in that is under way when the lock comes ends, too.
  const login = Promise.withResolvers<object>();
  answers['auth:login'] = () => login.promise;
  await page.type('#auth-login-pass', USER.password);
  await page.keyboard.press('Enter');
  await notify('auth:workstationLocked', undefined);
  login.resolve(signedIn());
  assert.match(await messageOn(page), /was locked with Windows/);
  // Lets the late login answer take effect first. Checked at once, the overlay would still be
  // there even if the page were about to open.
  await settled(page);
  assert.equal(
    await page.$eval('#auth-overlay', (overlay) => overlay.className.includes('is-leaving')),
    false,
  );
});

for (const isReplaced of [false, true]) {
  const end = isReplaced ? 'replaces them at another computer' : 'confirms them';
  test(`recovery codes that a lock has hidden are shown again until their user ${end}`, async (t) => {
    const codes = ['3F9A-0000-0000-0000'];
    // Read anew on each request for the count, so changing it later stands for codes made
    // elsewhere.
    let madeAt = '2026-01-01T00:00:00.000Z';
    const answers = openWorkspace({
      'auth:status': () => ({ state: 'first_run' }),
      'auth:setup': () => ({ ...signedIn(), recoveryCodes: codes }),
      'auth:recoveryCodeCount': () => ({ ok: true, count: codes.length, madeAt, required: false }),
    });
    const { page, notify, asked } = await openPageWith(t, answers);
    await page.waitForSelector('#auth-screen-setup:not([hidden])');
    await page.type('#auth-setup-user', USER.username);
    await page.type('#auth-setup-display', USER.displayName);
    await page.type('#auth-setup-pass', USER.password);
    await page.type('#auth-setup-confirm', USER.password);
    await page.keyboard.press('Enter');
    const shownCodes = async () => {
      await page.waitForSelector('#auth-screen-codes:not([hidden])');
      return page.$$eval('#auth-codes-grid li', (all) => all.map(({ textContent }) => textContent));
    };
    const comeAs = async (username: string) => {
      answers['auth:login'] = () => signedIn({ username });
      // While the sign-in screen is up, the codes must be gone from the document itself, not just
      // hidden, as anyone may be at the screen.
      assert.equal(await page.$('#auth-codes-grid li'), null);
      await page.click('#auth-login-user', { count: 3 });
      await page.keyboard.type(username);
      await page.type('#auth-login-pass', USER.password);
      await page.keyboard.press('Enter');
    };
    const lockAndReturn = async (username = USER.username) => {
      await notify('auth:workstationLocked', undefined);
      await messageOn(page);
      await comeAs(username);
    };
    assert.deepEqual(await shownCodes(), codes);
    // Another user goes straight in and never sees the codes, but the page has to keep them for
    // their owner.
    await lockAndReturn('bob');
    await page.waitForSelector('#auth-overlay.is-leaving');
    await passTime(page, 1000);
    await page.click('#nav-logout');
    await (await page.waitForSelector('#db-modal-confirm', { visible: true }))?.click();
    await page.waitForSelector('#auth-screen-login:not([hidden])');
    await settled(page);
    // The codes are held only in the page's memory, so this logout has to do without a reload.
    assert.equal(asked.includes('app:reloadRenderer'), false, 'the codes would be gone');
    await comeAs(USER.username);
    assert.deepEqual(await shownCodes(), codes);

    // The host now reports a set made later than the one the page holds, so the old codes are
    // worthless and must not be shown again. In the other case the user confirms them.
    if (isReplaced) madeAt = '9999-01-01T00:00:00.000Z';
    else {
      await page.click('#auth-codes-done');
      await page.waitForSelector('#auth-overlay.is-leaving');
    }
    // Either way the owner now gets in without passing the screen with the codes.
    await lockAndReturn();
    await page.waitForSelector('#auth-overlay.is-leaving');
  });
}

test('a password that is typed before the page is ready does not go on in the visible field', async (t) => {
  const { page } = await openPageWith(t, openWorkspace());
  // Runs in the new document before the page's own scripts, and plays a user who reaches the
  // password field as soon as it exists.
  await page.evaluateOnNewDocument(() => {
    new MutationObserver((_changes, observer) => {
      const password = document.getElementById('auth-login-pass');
      if (!password) return;
      // Focuses once only. Repeating it at later changes would cover up a page that moves the
      // focus away.
      observer.disconnect();
      password.focus();
    }).observe(document, { childList: true, subtree: true });
  });
  await page.reload();
  await settled(page);
  // Had the page moved the focus to the user name when it became ready, the rest of the password
  // would appear there in plain text.
  assert.equal(await page.evaluate(() => document.activeElement?.id), 'auth-login-pass');
});
