/*
 * Drives the Database settings pane in a page whose host is replaced by a table of answers, one
 * function per channel. A test hands its own answers to the opener, works the pane by mouse and
 * keyboard, and then checks the texts, the focus, the toasts and the list of channels that the
 * page asked. Answers that are open promises hold a request in flight, so a test can act in the
 * middle of an operation and settle it later. The clock is moved by hand, which is why delays such
 * as the wait before a restart are passed explicitly.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { passTime, settled } from '../open-app.ts';
import { type FakeAnswers, openPageWith } from '../page/fake-host.ts';
import { openWorkspace, signedIn, UNENCRYPTED } from '../page/fake-workspace.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inBothThemes } from '../pictures.ts';
import { ADMIN, signIn } from '../signed-in.ts';
import { newestToast, openSettings, press, textsOf } from './open-settings.ts';

const focusedId = (page: Page) => page.evaluate('document.activeElement.id');
/**
 * The comparison runs inside the page, because an element can't be handed over to the test. It
 * suits selectors for elements that may lack an id.
 */
const hasFocus = (page: Page, selector: string) =>
  page.$eval(selector, (element) => element === document.activeElement);
/**
 * Joining the texts makes an equality check strict about the count as well: two matches give
 * "On|On", which differs from "On", and no match gives an empty string.
 */
const textOf = async (page: Page, selector: string) => (await textsOf(page, selector)).join('|');

/** The Database pane with a host that answers as the test says. */
async function openPane(t: TestContext, answers: FakeAnswers = {}) {
  // The test's answers are spread last, so they replace a default for the same channel. The pane
  // is opened only after the sign-in, and the returned host carries the page together with
  // whatever else a test needs, such as the asked channels and notify.
  const host = await openPageWith(
    t,
    openWorkspace({
      'settings:get': () => ({}),
      'app:relaunch': () => ({ ok: true }),
      'db:confirmRestoreNotes': () => ({ ok: true }),
      ...answers,
    }),
  );
  await host.page.setViewport({ width: 1100, height: 700 });
  await signIn(host.page, ADMIN);
  await openSettings(host.page, 'database');
  return host;
}

/**
 * Builds the status of an encrypted database. The first argument is merged into the defaults for
 * this device, while the second is spread over the whole status. A deviceRemember given in the
 * second would therefore replace the merged one entirely, whereas enabled: false just turns that
 * one field.
 */
const encrypted = (deviceRemember: object, more: object = {}) => ({
  ...UNENCRYPTED,
  supportsEncryption: true,
  enabled: true,
  deviceRemember: { available: true, configured: false, remembered: false, ...deviceRemember },
  ...more,
});

test('officers are not offered the pane', async (t) => {
  // The credentials typed below are those of the administrator, but the role comes from the answer
  // to the login, so the page treats this user as an officer.
  const { page } = await openPageWith(
    t,
    openWorkspace({ 'auth:login': () => signedIn({ role: 'officer' }) }),
  );
  await signIn(page, ADMIN);
  await page.click('#nav-settings');
  assert.equal(await page.$eval('#stt-nav-database', (tab) => tab.checkVisibility()), false);
  // A hidden tab alone doesn't prove that the buttons are withheld, so each button in the pane is
  // checked for its own role class as well. A failure lists the ids that lack it.
  const offered = await page.$$eval('#stt-pane-database button', (buttons) =>
    buttons.filter((button) => !button.classList.contains('qel-role-hidden')).map(({ id }) => id),
  );
  assert.deepEqual(offered, []);
});

test('this device remembers the passphrase and forgets it, and the keyboard stays in place', async (t) => {
  const REMEMBERED = encrypted({ configured: true, remembered: true });
  // The status channel keeps giving the first status. What the pane shows after a change must come
  // from the status inside the answer to that change.
  const { page, asked } = await openPane(t, {
    'db:getEncryptionStatus': () => encrypted({}, { recoveryWarning: 'It was interrupted.' }),
    'db:rememberUnlock': () => ({ ok: true, status: REMEMBERED }),
    'db:forgetRememberedUnlock': () => ({ ok: true, status: encrypted({}) }),
  });
  // Lists the buttons that can be used now, with the common parts of their ids cut off:
  // "db-encryption-remember-device-btn" becomes "remember-device".
  const enabled = () =>
    page.$$eval('#db-encryption-section button:enabled:not([hidden])', (buttons) =>
      buttons.map(({ id }) => id.replace(/^db-encryption-|-btn$/g, '')),
    );
  assert.equal(await textOf(page, '#db-encryption-status-note.tone-warning'), 'It was interrupted.');
  assert.deepEqual(await enabled(), ['disable', 'remember-device']);
  await inBothThemes(page, async () => assert.deepEqual(await findFlaws(page), []));

  await page.focus('#db-encryption-remember-device-btn');
  await page.keyboard.press('Enter');
  await settled(page);
  assert.deepEqual(await enabled(), ['disable', 'forget-device', 'require-passphrase']);
  // The button that was pressed has left the list of usable ones, so the focus must have been
  // moved to its counterpart. Otherwise the Tab below would start from somewhere else.
  assert.equal(await focusedId(page), 'db-encryption-forget-device-btn');
  // Tab leads from the forget button to the one that requires the passphrase, and Space presses
  // it. It ends in the same forget request, which is counted below.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');
  await settled(page);
  assert.match((await newestToast(page)) ?? '', /^This device is now set to require/);
  assert.equal(await focusedId(page), 'db-encryption-remember-device-btn');
  assert.equal(
    await textOf(page, '#stt-pane-database [aria-pressed="true"]'),
    'Require Passphrase Every Launch (Active)',
  );
  assert.equal(asked.filter((channel) => channel === 'db:forgetRememberedUnlock').length, 1);
});

test('a status that was asked for before a change does not replace the newer one', async (t) => {
  const slow = Promise.withResolvers<object>();
  const OFF = encrypted({}, { enabled: false });
  const answers: FakeAnswers = {
    'db:enableEncryption': () => ({ ok: true, status: encrypted({}), warning: 'A readable copy remains.' }),
  };
  // The queue hands out one status per request. Three requests are answered with "off" at once,
  // and the fourth stays open until the test resolves it. A further request would get undefined,
  // so the number of entries has to match the requests that the steps below cause.
  const statuses = [OFF, OFF, OFF, slow.promise];
  answers['db:getEncryptionStatus'] = () => statuses.shift();
  const { page } = await openPane(t, answers);
  await page.click('#stt-nav-database');
  await page.click('#db-encryption-enable-btn');
  await page.keyboard.type('correct horse');
  await page.keyboard.press('Tab');
  await page.keyboard.type('correct horse');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');
  await page.click('#db-modal-confirm');
  // The enabled status has to be on display before the old request is answered. Resolved any
  // earlier, the late answer would not be late and the test would prove nothing.
  await page.waitForSelector('#db-encryption-status-text.tone-success');
  slow.resolve(OFF);
  await settled(page);
  assert.equal(await textOf(page, '#db-encryption-status-text'), 'On');
  // The last two toasts are taken in order: the success first, then the warning that came with the
  // same answer.
  const toasts = (await textsOf(page, '.toast')).slice(-2);
  assert.deepEqual(toasts, [
    'Case database encryption enabled and remembered on this device.',
    'A readable copy remains.',
  ]);
});

/**
 * The label contains markup on purpose. The checks below expect the tags as literal characters,
 * which holds only if the page inserts the label as text. Being eligible for a first-observed
 * baseline is what gives this row its record button.
 */
const BLOCKED = {
  itemId: 'photo',
  kind: 'custody_photo',
  caseId: 3,
  caseNo: 'HO-3',
  evidenceId: 7,
  mediaRole: 'photo',
  retainedName: null,
  entityType: null,
  entityKey: null,
  label: '<b>door</b>.jpg',
  blocker: { reason: 'no_baseline', firstObservedEligible: true, message: '' },
};
/**
 * These counts stay fixed, even after the test shortens the list of blockers to one. The row
 * checks therefore rest on the list and not on the summary.
 */
const summary = { total: 2, ready: 0, blocked: 2, firstObservedEligible: 1, firstObservedBaselines: 0 };

test('an original without a baseline gets its first one, with a reason', async (t) => {
  // The second blocker is not eligible, so a single record button exists and the selector used
  // below is unambiguous. Its place is what the row names as the spot to put the file back.
  const missing = {
    ...BLOCKED,
    itemId: 'file',
    kind: 'evidence_primary',
    place: 'C:\\Data\\evidence\\HO-3\\door.jpg',
    blocker: { reason: 'missing_file', firstObservedEligible: false, message: '' },
  };
  const otherFiles = [
    {
      caseNo: 'HO-4',
      label: 'Yard, lock 2',
      problem: 'The snapshot is missing.',
      place: 'C:\\Data\\lock.png',
    },
  ];
  // The answer reads this variable at the time of each request, so assigning a new list changes
  // what the next check reports. The same goes for the promise that answers a recording.
  let blockers: readonly object[] = [BLOCKED, missing];
  const requests: unknown[] = [];
  let recording = Promise.withResolvers<object>();
  const { page, asked } = await openPane(t, {
    'db:backupReadiness': () => ({ ok: true, checkedAt: '', blockers, summary, otherFiles }),
    'db:backup': () => ({ ok: false, reason: 'stopped', files: otherFiles, isCancelled: true }),
    'integrity:recordFirstObservedBaseline': (request) => {
      requests.push(request);
      return recording.promise;
    },
  });
  // A double click must lead to one check, as the count of requests below shows.
  await page.click('#db-backup-readiness-btn', { count: 2 });
  await settled(page);
  assert.equal(asked.filter((channel) => channel === 'db:backupReadiness').length, 1);
  assert.deepEqual(await findFlaws(page), []);
  const [photo, file] = await textsOf(page, '[data-readiness-row]');
  // The parts of a row follow each other in its text without a blank, hence ".jpgCase" in the
  // pattern.
  assert.match(photo ?? '', /^Custody photo: <b>door<\/b>\.jpgCase HO-3\. No SHA-256 baseline/);
  assert.match(file ?? '', /file is missing\.Put the original back: it belongs at C:\\Data\\.*door\.jpg$/);
  // The first two list items are the blockers. The third is the other file, which appears in the
  // same list but isn't a readiness row.
  const [, , lock] = await textsOf(page, '#db-backup-readiness-list > [role="listitem"]');
  assert.match(lock ?? '', /^Yard, lock 2Case HO-4\. The snapshot is missing\.Put the original back: /);

  // This backup is answered as cancelled, yet it still carries files that stand in its way, and
  // the dialog must name them.
  await press(page, '#db-backup-btn');
  assert.deepEqual(await findFlaws(page), []);
  assert.deepEqual(await textsOf(page, '#db-modal .db-notes > li'), [
    'Case HO-4. Yard, lock 2. The snapshot is missing. It belongs at C:\\Data\\lock.png',
  ]);
  await page.click('#db-modal-confirm');

  const recordButton = '[data-qel-action="first-observed-open"]';
  await page.click(recordButton);
  assert.deepEqual(await findFlaws(page), []);
  // Blanks alone don't count as a reason: the error appears, no request goes out, and the focus
  // returns to the field.
  await page.keyboard.type('  ');
  await page.click('#first-observed-confirm');
  assert.equal(
    await textOf(page, '#first-observed-error'),
    'Enter a reason of up to 2,000 characters before recording.',
  );
  assert.deepEqual([requests, await focusedId(page)], [[], 'first-observed-reason']);

  await page.keyboard.type('Taken over from the old archive. ');
  await page.click('#first-observed-confirm');
  assert.equal(await textOf(page, '#db-backup-readiness-status'), 'Recording a first-observed baseline...');
  await page.keyboard.press('Escape'); // The request goes on.
  // The record button is disabled while its request runs and can't take the focus back, so the
  // focus goes to the check button instead.
  assert.ok(await hasFocus(page, '#db-backup-readiness-btn'));
  assert.ok(await page.$(`${recordButton}:disabled`));
  recording.resolve({ ok: false, code: 'file_missing', error: 'Nothing was recorded.' });
  await settled(page);
  // The dialog is closed by now, so the refusal has to arrive as a toast that says which original
  // it concerns.
  assert.match((await newestToast(page)) ?? '', /door<\/b>\.jpg was not recorded: Nothing was recorded\.$/);

  // The second attempt gets a promise that is settled beforehand, so its answer arrives without a
  // further step.
  recording = Promise.withResolvers();
  recording.resolve({ ok: true });
  await press(page, recordButton);
  await page.keyboard.type('Taken over from the old archive.');
  // The list is shortened before the confirmation, because a successful recording makes the pane
  // check again and that check must already find one blocker. The row and its button vanish with
  // it, which leaves the check button as the place for the focus.
  blockers = [missing];
  await press(page, '#first-observed-confirm');
  assert.equal((await textsOf(page, '[data-readiness-row]')).length, 1);
  assert.equal(await focusedId(page), 'db-backup-readiness-btn');
  // Index 0 holds the refused attempt. The request takes the identifying fields from the blocker
  // and leaves out its label, its retained name and its entity fields.
  assert.deepEqual(requests[1], {
    reason: 'Taken over from the old archive.',
    kind: 'custody_photo',
    caseId: 3,
    evidenceId: 7,
    mediaRole: 'photo',
    token: 'a token',
  });

  // Results don't outlive a visit to another tab: on return the pane is unchecked, and no old rows
  // remain.
  await page.click('#stt-nav-about');
  await openSettings(page, 'database');
  assert.match(await textOf(page, '#db-backup-readiness-status'), /^Not checked yet\./);
  assert.deepEqual(await textsOf(page, '[data-readiness-row]'), []);
});

test('a backup shows its steps, and one that fails says why', async (t) => {
  const running = Promise.withResolvers<object>();
  let operationId = '';
  const { page, notify } = await openPane(t, {
    'db:backup': (request) => {
      // The page makes up the id of the operation. The test has to catch it here, since the
      // progress messages sent below carry it to belong to this backup.
      operationId = String(request.operationId);
      return running.promise;
    },
  });
  await page.click('#db-backup-btn');
  assert.equal(await page.$('.operation-row'), null);
  // The current step comes first and the others follow in their usual order. For zipFiles that is
  // Copying, then Preparing and Saving.
  for (const [type, steps] of [
    ['database backup', ['Preparing backup', 'Copying database files', 'Saving backup']],
    ['zipFiles', ['Copying database files', 'Preparing backup', 'Saving backup']],
    ['verifyZippedFiles', ['Saving backup', 'Preparing backup', 'Copying database files']],
  ] as const) {
    await notify('file-job:progress', { jobId: '', type, operationId, kind: 'progress', progress: null });
    assert.deepEqual(await textsOf(page, '#operation-steps > li'), steps);
  }
  // As soon as files have failed, the backup can't succeed any more, so a single sentence with the
  // count replaces the steps. The cancel button must still be there.
  const found = { jobId: 'zipFiles-1', type: 'zipFiles', operationId, failedCount: 2 } as const;
  await notify('file-job:progress', { ...found, kind: 'progress', progress: 3 });
  assert.deepEqual(await textsOf(page, '#operation-steps > li'), [
    'No backup will be created: 2 files are missing or changed. Checking the others, to name them all. You can cancel.',
  ]);
  assert.ok(await page.$('[data-qel-action="operation-cancel"]:not([hidden])'));
  // The answer has a reason but no error text, so the toast falls back to the bare reason.
  running.resolve({ ok: false, reason: 'busy' });
  assert.equal(await newestToast(page), 'Creating the backup failed: busy');
  // A busy mark that stayed behind would leave the button announced as working after the failure.
  assert.equal(await page.$eval('#db-backup-btn', (button) => button.ariaBusy), null);
});

const KEPT = 'Safety note: The replaced workspace (2 KB) is kept in /old.';
const RESTORED = { ok: true, warnings: [KEPT], authDbRestored: false };
const NOTE = 'Row-count note: cases: expected 40, got 38';

test('an encrypted backup asks for its passphrase until it fits, and notes are read before the restart', async (t) => {
  const requests: Record<string, unknown>[] = [];
  // The answer names the backup file, so that the next attempt can send its path along instead of
  // having the file chosen again.
  const asking = (reason: string) => ({ ok: false, reason, error: '', zipPath: '/b.zip', fileName: 'b.zip' });
  // One answer per attempt: the passphrase is missing, then wrong, then right. The last one mixes
  // a message of success with two notes, and only the notes may appear in the list later.
  const answers = [
    asking('passphrase_required'),
    asking('invalid_passphrase'),
    { ...RESTORED, warnings: ['Restore checks passed: 40 cases, 2 evidence records.', NOTE, KEPT] },
  ];
  const { page, asked } = await openPane(t, {
    'db:restore': (request) => {
      requests.push(request);
      return answers.shift();
    },
  });
  await page.click('#db-restore-btn');
  await page.keyboard.press('Space'); // The user accounts, too.
  await page.click('#db-modal-confirm');
  await settled(page);
  assert.match(await textOf(page, '#db-modal-body'), /^This backup contains .*User accounts will also/);
  assert.deepEqual(await findFlaws(page), []);
  // Seven characters are turned down in the page itself, so the count of requests stays at one.
  // The next entry must replace them, or the passphrase sent would begin with "1234567".
  await page.keyboard.type('1234567\n');
  assert.equal(requests.length, 1);
  await page.keyboard.type('wrong horse\n');
  await settled(page);
  assert.equal(await textOf(page, '#db-modal-confirm'), 'Retry Restore');
  await page.keyboard.type('right horse\n');
  await settled(page);
  // The first request knows neither path nor passphrase. Both retries add them and keep the choice
  // about the user accounts that was made in the first dialog.
  assert.deepEqual(
    requests.map(({ restoreAuthDb, zipPath, passphrase }) => [restoreAuthDb, zipPath, passphrase]),
    [
      [true, undefined, undefined],
      [true, '/b.zip', 'wrong horse'],
      [true, '/b.zip', 'right horse'],
    ],
  );

  // Five seconds are far more than the delay before a restart. If the restart didn't wait for the
  // notes, it would have been asked for by now.
  await passTime(page, 5000);
  assert.deepEqual(await textsOf(page, '#db-modal-body li'), [NOTE, KEPT]);
  assert.ok(!asked.includes('app:relaunch'), 'nobody has read the note yet');
  await page.keyboard.press('Enter');
  await passTime(page, 900);
  // The order matters: the notes are confirmed before the restart is requested.
  assert.deepEqual(asked.slice(-2), ['db:confirmRestoreNotes', 'app:relaunch']);
});

test('what a restore tells waits for the next sign-in if the workstation is locked meanwhile', async (t) => {
  const restoring = Promise.withResolvers<object>();
  const { page, asked, notify } = await openPane(t, {
    'db:restore': () => restoring.promise,
    'auth:leave': () => ({ ok: true }),
  });
  await page.click('#db-restore-btn');
  await page.click('#db-modal-confirm');
  // The lock arrives while the restore is still open, and the test waits for the sign-in screen so
  // that the result is certain to come after it.
  await notify('auth:workstationLocked', undefined);
  await page.waitForSelector('#auth-screen-login:not([hidden])');
  restoring.resolve({ ...RESTORED, warnings: [NOTE, KEPT] });
  await passTime(page, 900);
  assert.equal(await page.$('#db-modal'), null); // Anyone may stand before the sign-in.
  assert.ok(asked.includes('app:relaunch'));
  // Nobody has seen the notes, so they must stay unconfirmed although the restart goes ahead.
  assert.ok(!asked.includes('db:confirmRestoreNotes'));
});

test('an administrator sees after the sign-in what a restore tells, and confirms it', async (t) => {
  const answers = openWorkspace({ 'db:confirmRestoreNotes': () => ({ ok: true }) });
  const bootstrap = answers['qel:bootstrap'];
  // Wraps the usual bootstrap answer and adds the notes to it, so the rest of the start runs as in
  // the other tests.
  const { page, asked } = await openPageWith(t, {
    ...answers,
    'qel:bootstrap': (payload) => ({ ...(bootstrap?.(payload) as object), restoreNotes: [NOTE, KEPT] }),
  });
  await page.type('#auth-login-user', ADMIN.username);
  await page.type('#auth-login-pass', `${ADMIN.password}\n`);
  // The notes come before the dashboard, so the test waits for the dialog first and for the
  // dashboard only after the confirmation.
  await page.waitForSelector('#db-modal');
  assert.deepEqual(await textsOf(page, '#db-modal-body li'), [NOTE, KEPT]);
  assert.deepEqual(await findFlaws(page), []);
  await press(page, '#db-modal-confirm');
  await page.waitForSelector('#view-dashboard.active');
  assert.ok(asked.includes('db:confirmRestoreNotes'));
});

/**
 * Each entry gives the end of the test's name, the host's answer and the toast that must be the
 * newest at the end. For the cancelled dialog that is still the toast from the start, which means
 * that cancelling adds none.
 */
const restores: [what: string, answer: object, toast: string][] = [
  [
    'a restart that fails',
    RESTORED,
    'Restore is complete, but QEL could not restart automatically. Close and reopen QEL manually.',
  ],
  ['another restore', { ok: false, reason: 'busy' }, 'A restore is already in progress.'],
  [
    'a refusal',
    { ok: false, reason: 'untrusted_path', error: 'Choose it first.' },
    'Restoring the backup failed: Choose it first.',
  ],
  ['a dialog that was cancelled', { ok: false, reason: 'cancelled' }, 'Restoring backup...'],
];
for (const [what, answer, toast] of restores) {
  test(`a restore ends with ${what}`, async (t) => {
    const { page } = await openPane(t, {
      'db:restore': () => answer,
      'app:relaunch': () => {
        throw new Error('Not now.');
      },
    });
    await page.click('#db-restore-btn');
    await page.click('#db-modal-confirm');
    await settled(page);
    if (answer === RESTORED) {
      // Confirming the note starts the delay before the restart. During it the restore still
      // counts as running, so another click is refused. Once the 900 milliseconds have passed, the
      // restart fails and the button must be usable again.
      await page.click('#db-modal-confirm');
      await openSettings(page, 'database'); // A tab switch doesn't free the button.
      await page.click('#db-restore-btn');
      assert.equal(await newestToast(page), 'A restore is already in progress.');
      await passTime(page, 900);
    }
    assert.equal(await newestToast(page), toast);
    assert.ok(await page.$('#db-restore-btn:not([aria-disabled="true"])'));
  });
}

test('a reset that leaves files behind names some of them', async (t) => {
  const running = Promise.withResolvers<object>();
  // Five leftovers exceed what the dialog lists: it names /q0 to /q2 and sums up the rest as "and
  // 2 more."
  const leftovers = Array.from({ length: 5 }, (_, place) => ({
    quarantinePath: `/q${place}`,
    error: 'Busy',
  }));
  const { page } = await openPane(t, {
    'qel:paths': () => ({ dataDir: '/data' }),
    'db:reset': () => running.promise,
    'app:reloadRenderer': () => ({ ok: true }),
  });
  await page.click('#db-reset-btn');
  await page.click('#db-modal-confirm');
  // The keyboard confirms the second question and starts the reset. Escape then comes while the
  // reset is running, and the dialog must stay open.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  assert.equal(await textOf(page, '#db-modal-title'), 'Final confirmation - Reset Database');
  running.resolve({ ok: true, cleanupIncomplete: true, cleanupErrors: leftovers });
  await settled(page);
  assert.deepEqual(await textsOf(page, '#db-modal-body li'), ['/q0: Busy', '/q1: Busy', '/q2: Busy']);
  assert.match(await textOf(page, '#db-modal-body'), /and 2 more\.$/);
  assert.deepEqual(await findFlaws(page), []);
});
