/*
 * Drives the application through its screens and its request channels to check what users meet
 * when the case database is encrypted: enabling, unlocking after a sign-in, decrypting, resetting,
 * a missing file and a damaged one. Each test has a workspace of its own, and its later steps
 * build on the files that the earlier ones left there. The helpers work the sign-in and passphrase
 * screens by keyboard, while page.evaluate and askOne send requests directly where the screen
 * isn't the subject.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { isPlainDatabase } from '../../app/src/db/first-page.ts';
import { openSqliteDatabase } from '../../app/src/db/sqlite-driver.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { readRecord } from '../../app/src/shared/values/read.ts';
import { ADMIN as ANN, askHost, askOne, setUp } from '../access/ask-host.ts';
import { openApp, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { ADMIN, openSignedIn, signOut } from '../signed-in.ts';

/**
 * Exists only in the page. Callbacks given to page.evaluate run there and can name it, but they
 * can't see this module's variables, which is why the passphrase is passed as an argument.
 */
declare const qelApi: QelApi;

const PASSPHRASE = 'correct horse battery';

/** Every file below the folders that holds the text. */
const filesWith = (text: string, folders: readonly string[]): string[] =>
  folders.flatMap((folder) =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name))
      .filter((file) => readFileSync(file).includes(text)),
  );

/**
 * Returns right after Enter, without waiting for an answer, because the screen that follows
 * differs: it may ask for a passphrase or say that the database is missing.
 */
async function typeSignIn(page: Page): Promise<void> {
  await page.waitForSelector('#auth-screen-login:not([hidden])');
  await page.type('#auth-login-user', ADMIN.username);
  await page.type('#auth-login-pass', ADMIN.password);
  await page.keyboard.press('Enter');
}

/**
 * page.type adds to what the field already holds, so a second attempt on the same screen may need
 * the field emptied first. If a confirmation is wanted too, it has to be typed before this call,
 * because Enter submits the form.
 */
async function enterPassphrase(page: Page, passphrase: string): Promise<void> {
  await page.waitForSelector('#auth-screen-dbunlock:not([hidden])');
  await page.type('#auth-dbunlock-pass', passphrase);
  await page.keyboard.press('Enter');
  await settled(page);
}

test('whoever signs in without the encrypted database reads that it is missing, and begins no other by a slip', async (t) => {
  const { page, workspace } = await openSignedIn(t);
  const dbPath = join(workspace, 'qel-data', 'qel.sqlite');
  const titles = () => page.evaluate(async () => (await qelApi.casesList()).map(({ title }) => title));
  // Waits for the text and not just for the element, since the same title element serves both the
  // missing and the locked database.
  const screenTitle = (title: string) => page.waitForSelector(`#auth-dbunlock-title ::-p-text(${title})`);
  await page.evaluate(() => qelApi.caseCreate({ caseNo: 'C-1', title: 'Stolen boat' }));
  await page.evaluate((text) => qelApi.dbEnableEncryption(text), PASSPHRASE);

  await signOut(page);
  renameSync(dbPath, `${dbPath}.moved`);
  await typeSignIn(page);
  await screenTitle('Case Database Missing');
  assert.deepEqual(await findFlaws(page), []);
  // The file comes back while the form for a missing database is still shown. A passphrase with a
  // slip, even one confirmed with the same slip, must now lead to the unlock screen and not to a
  // new database in place of the old one.
  renameSync(`${dbPath}.moved`, dbPath);
  await page.type('#auth-dbunlock-confirm', 'corect horse battery');
  await enterPassphrase(page, 'corect horse battery');
  await screenTitle('Unlock Case Database');
  await enterPassphrase(page, PASSPHRASE);
  await page.waitForSelector('#view-dashboard.active');
  assert.deepEqual(await titles(), ['Stolen boat']);

  await signOut(page);
  rmSync(dbPath);
  await typeSignIn(page);
  await screenTitle('Case Database Missing');
  // Without a confirmation nothing may be created. The passphrase stays in its field after this
  // refusal, so only the confirmation is typed before the next Enter.
  await enterPassphrase(page, PASSPHRASE);
  const error = await page.waitForSelector('#auth-error', { visible: true });
  assert.equal(await error?.evaluate((shown) => shown.textContent), 'Database passphrases do not match.');
  await page.type('#auth-dbunlock-confirm', PASSPHRASE);
  await page.keyboard.press('Enter');
  await page.waitForSelector('#db-modal-title ::-p-text(The case database was missing)');
  await page.click('#db-modal-confirm');
  await page.waitForSelector('#view-dashboard.active');
  // The empty list shows that a new database was begun, as the one with the stolen boat was
  // deleted.
  assert.deepEqual(await titles(), []);
});

test('an administrator encrypts the case database, unlocks it after a sign-in, decrypts it and resets it', async (t) => {
  const { page, workspace, local, output } = await openSignedIn(t);
  const dataDir = join(workspace, 'qel-data');
  const dbPath = join(dataDir, 'qel.sqlite');
  const listTitles = () => page.evaluate(async () => (await qelApi.casesList()).map(({ title }) => title));
  await page.evaluate(() => qelApi.caseCreate({ caseNo: 'C-1', title: 'Stolen boat' }));

  const enabled = await page.evaluate((text) => qelApi.dbEnableEncryption(text), PASSPHRASE);
  assert.ok(enabled.ok, JSON.stringify(enabled));
  // Whoever enables the encryption can work on at once: the database is already unlocked, and the
  // case created before is still listed.
  assert.deepEqual([enabled.status.enabled, enabled.status.unlocked, enabled.warning], [true, true, null]);
  // Looks at the file itself, because the status only shows what the application reports.
  assert.equal(isPlainDatabase(dbPath), false);
  assert.deepEqual(await listTitles(), ['Stolen boat']);

  await signOut(page);
  await typeSignIn(page);
  await enterPassphrase(page, 'wrong horse battery');
  const error = await page.waitForSelector('#auth-error', { visible: true });
  assert.equal(await error?.evaluate((shown) => shown.textContent), 'The database passphrase is incorrect.');
  // Without this, page.type could leave 'wrong horse batterycorrect horse battery' in the field.
  await page.$eval('#auth-dbunlock-pass', (field) => ((field as HTMLInputElement).value = ''));
  await enterPassphrase(page, PASSPHRASE);
  await page.waitForSelector('#view-dashboard.active');
  // Written after the unlocking, so that the decryption below has to carry over a case from before
  // the encryption and one from after it.
  await page.evaluate(() => qelApi.caseCreate({ caseNo: 'C-2', title: 'Found boat' }));

  const refused = await page.evaluate(() => qelApi.dbDisableEncryption('wrong horse battery'));
  assert.deepEqual(refused, { ok: false, enabled: true, error: 'The database passphrase is incorrect.' });
  const disabled = await page.evaluate((text) => qelApi.dbDisableEncryption(text), PASSPHRASE);
  assert.ok(disabled.ok, JSON.stringify(disabled));
  assert.equal(disabled.status.enabled, false);
  assert.equal(isPlainDatabase(dbPath), true);
  assert.deepEqual((await listTitles()).sort(), ['Found boat', 'Stolen boat']);

  // A second connection that is given no passphrase, so it can read the file only because the
  // decryption has already happened.
  const db = openSqliteDatabase(dbPath, { readonly: true });
  const changes = "SELECT actor || ': ' || message FROM logs WHERE message LIKE 'Case database%' ORDER BY id";
  // The refused attempt with the wrong passphrase leaves no row that begins like this, so two
  // remain.
  assert.deepEqual(db.prepare(changes).pluck().all(), [
    'ada: Case database encryption enabled',
    'ada: Case database encryption disabled',
  ]);
  db.close();
  // A mistyped passphrase is nearly as telling as the right one, so neither may be left in a file
  // or in the output. The files are searched as bytes, which covers the database too.
  for (const secret of [PASSPHRASE, 'wrong horse battery']) {
    assert.deepEqual(filesWith(secret, [dataDir, local]), []);
    assert.equal(output().includes(secret), false);
  }

  assert.equal((await page.evaluate(() => qelApi.dbReset())).ok, true);
  assert.deepEqual(await listTitles(), []);
});

test('a colleague at work holds off every change of the whole database, but not the forgetting of its passphrase', async (t) => {
  const here = await openApp(t);
  const token = await setUp(here.page);
  const ask = (channel: string, payload = {}) => askOne(here.page, channel, { token, ...payload });
  await ask('qel:bootstrap');
  assert.equal((await ask('db:enableEncryption', { passphrase: PASSPHRASE })).ok, true);

  // A second instance on the same workspace folder. It finds the database locked although the
  // first instance has it open, so each instance needs the passphrase for itself.
  const there = await openApp(t, { workspace: here.workspace });
  const { token: colleague } = await askOne(there.page, 'auth:login', ANN);
  const locked = await askOne(there.page, 'qel:bootstrap', { token: colleague });
  assert.equal(locked.dbLocked, true);
  await askOne(there.page, 'db:unlockEncryption', { token: colleague, passphrase: PASSPHRASE });
  assert.deepEqual((await askOne(there.page, 'qel:bootstrap', { token: colleague })).cases, []);

  // A refusal has to come before any file is created or moved, so the names in the folder must be
  // the same after all three attempts.
  const before = readdirSync(join(here.workspace, 'qel-data')).sort();
  for (const channel of ['db:reset', 'db:enableEncryption', 'db:disableEncryption']) {
    const [outcome] = await askHost(here.page, [{ channel, payload: { token, passphrase: PASSPHRASE } }]);
    // A request that went through would have no refusal, and the empty text then fails the match.
    assert.match(outcome?.refusal ?? '', /Close QEL for every other Windows user/, channel);
  }
  assert.deepEqual(readdirSync(join(here.workspace, 'qel-data')).sort(), before);
  const { activeInstances } = await ask('db:getMaintenanceStatus');
  assert.equal((activeInstances as unknown[]).length, 2);

  // Locking drops the passphrase of this instance and leaves the file alone, so it is allowed
  // while the colleague is at work.
  const { ok, status } = await ask('db:lockEncryptionSession');
  assert.deepEqual([ok, readRecord(status).unlocked], [true, false]);
  assert.equal((await ask('qel:bootstrap')).dbLocked, true);
});

test('a damaged database that is encrypted is set aside, and the one in its place is encrypted too', async (t) => {
  const first = await openSignedIn(t);
  const { workspace, local } = first;
  await first.page.evaluate((passphrase) => qelApi.dbEnableEncryption(passphrase), PASSPHRASE);
  await first.close();
  const dataDir = join(workspace, 'qel-data');
  const dbPath = join(dataDir, 'qel.sqlite');
  // Bytes 0 to 4095 stay as they were and everything after them becomes 7. The passphrase is still
  // accepted, and the damage shows only after it. The same buffer later serves to check the file
  // that was set aside.
  const damaged = readFileSync(dbPath).fill(7, 4096);
  writeFileSync(dbPath, damaged);

  const second = await openApp(t, { workspace, local });
  await typeSignIn(second.page);
  await enterPassphrase(second.page, PASSPHRASE);
  await second.page.waitForSelector('#db-modal-confirm', { visible: true });
  // Closed without an answer to the dialog, so the next start has to take up the unfinished
  // recovery.
  await second.close();

  // After a restart nobody knows the passphrase of a database that doesn't exist yet.
  const third = await openApp(t, { workspace, local });
  await typeSignIn(third.page);
  await third.page.waitForSelector('#auth-dbunlock-confirm', { visible: true });
  // Typed before the passphrase itself, because enterPassphrase ends with Enter.
  await third.page.type('#auth-dbunlock-confirm', 'a new passphrase');
  await enterPassphrase(third.page, 'a new passphrase');
  const openEmpty = await third.page.waitForSelector('#db-modal-confirm', { visible: true });
  await openEmpty?.click();
  await third.page.waitForSelector('#view-dashboard.active');
  assert.equal(isPlainDatabase(dbPath), false);
  // If nothing had been set aside, the name would be empty and the read below would fail on a path
  // that doesn't exist.
  const [quarantine = ''] = readdirSync(join(dataDir, '_corrupt_db'));
  assert.deepEqual(readFileSync(join(dataDir, '_corrupt_db', quarantine, 'qel.sqlite')), damaged);
  await third.close();

  // Only a fresh process shows that the new passphrase really opens the file, as the third one
  // still had it in memory.
  const fourth = await openApp(t, { workspace, local });
  await typeSignIn(fourth.page);
  await enterPassphrase(fourth.page, 'a new passphrase');
  await fourth.page.waitForSelector('#view-dashboard.active');
});
