/*
 * Drives the System Logs through the page of a running application, with log rows written straight
 * into its database. The subtests share one page, one workspace and one CSV path, and they build
 * on each other in order. The category and search text set for the exports still filter the list
 * in the subtests after it, which is why the last one starts from two rows. That one locks the
 * workstation, so it has to stay last.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { inDatabase } from '../evidence/stored-items.ts';
import { lockableWorkstation } from '../lockable-workstation.ts';
import { newFolder, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inBothThemes } from '../pictures.ts';
import { openSignedIn } from '../signed-in.ts';
import { daysAgo, storeLogs } from './stored-logs.ts';

test('the System Logs', async (t) => {
  const csv = join(newFolder('out'), 'logs.csv');
  const workstation = lockableWorkstation();
  const { page, workspace, answerDialogs } = await openSignedIn(t, {
    dialogs: [csv, csv],
    environment: workstation.environment,
  });
  // The bulk rows share one time, so their order rests on something other than the date. The row
  // from 60 days ago is too old for the list but belongs in the full export, and "custody" differs
  // from "Custody" only in its capital.
  storeLogs(workspace, [
    ...Array.from({ length: 2500 }, (_, number) => ({ ts: daysAgo(5), message: `Bulk ${number}` })),
    { ts: daysAgo(60), category: 'Custody', actor: 'Örjan', message: 'Long ago' },
    { ts: daysAgo(3), category: 'custody', actor: 'Örjan', level: 'Warn', message: '=1+1' },
    { ts: daysAgo(2), category: 'Custody', actor: 'Örjan', level: 'Error', message: '<b>Bold</b>' },
  ]);

  const texts = (selector: string) => page.$$eval(selector, (all) => all.map((one) => one.textContent));
  const press = async (selector: string) => {
    await page.click(selector);
    await settled(page);
  };
  // Drops the header and takes the sixth field of each line. Splitting at the quotes between
  // fields leaves no quote on a field in the middle, but this holds only while no value contains a
  // line break.
  const savedMessages = () =>
    readFileSync(csv, 'utf8')
      .trim()
      .split('\r\n')
      .slice(1)
      .map((line) => line.split('","')[5]);

  await t.test('a failed load is shown, and can be retried', async () => {
    // Without its table the query fails. The name is put back before the retry, which then has to
    // fill the filters as well.
    inDatabase(workspace, (db) => db.exec('ALTER TABLE logs RENAME TO away'));
    await press('#nav-syslogs');
    inDatabase(workspace, (db) => db.exec('ALTER TABLE away RENAME TO logs'));
    await press('#sl-failure button');
    assert.ok(await page.$('#sl-failure[hidden]'));
    assert.deepEqual((await texts('#sl-level option')).slice(0, 2), ['All Levels', 'Error']);
  });

  await t.test('what has happened since is there when the view is opened again', async () => {
    await press('#nav-dashboard');
    storeLogs(workspace, [{ message: 'Purge switched on' }]);
    await press('#nav-syslogs');
    assert.equal((await texts('.sl-message'))[0], 'Purge switched on');
  });

  await t.test('a search is paged by thousands, and a new filter returns to the first page', async () => {
    // The spaces and capitals must not matter, as the stored messages read "Bulk 0" to "Bulk
    // 2499". Newest first, the third page skips 2,000 of them and begins with 2499 - 2000 = 499.
    await page.type('#syslogs-search', ' BULK ');
    await passTime(page, 225);
    await press('.sl-page-btn[title="Entries 2001-2500"]');
    assert.deepEqual(await texts('.sl-page-note'), ['Showing 2001-2500 of 2,500']);
    assert.equal((await texts('.sl-message'))[0], 'Bulk 499');
    // The bulk rows have "ana" as their default actor, so the total stays at 2,500 and the page is
    // what changes.
    await page.select('#sl-user', 'ana');
    await passTime(page, 225);
    assert.deepEqual(await texts('.sl-page-note'), ['Showing 1-1000 of 2,500']);
    await press('#syslogs-clear-btn');
  });

  await t.test('both exports use the filters as typed, with every spelling of a category', async () => {
    await page.select('#sl-category', 'Custody');
    await page.type('#syslogs-search', 'örjan');
    await page.$eval('#syslogs-export-btn', (button) => {
      for (const _click of ['first', 'second']) (button as HTMLElement).click(); // A second save dialog has no answer.
    });
    await settled(page);
    assert.deepEqual(await texts('.sl-message'), ['<b>Bold</b>', '=1+1']);
    // The apostrophe keeps a spreadsheet from reading the message as a formula; the list itself
    // shows the message unchanged.
    assert.deepEqual(savedMessages(), ['<b>Bold</b>', "'=1+1"]);
    await press('#syslogs-export-full-btn');
    assert.deepEqual(savedMessages(), ['<b>Bold</b>', "'=1+1", 'Long ago']);
    // No row matches "örjanx". The exports follow at once, without time passed for the list, so
    // they must read the field itself.
    await page.type('#syslogs-search', 'x');
    await press('#syslogs-export-btn');
    await press('#syslogs-export-full-btn');
    assert.deepEqual(await texts('.toast > span'), [
      'Exported current view (2 system log entries)',
      'Exported full results (3 system log entries)',
      'No log entries to export',
      'Full system log export failed: No rows to export',
    ]);
    await page.focus('#syslogs-search');
    await page.keyboard.press('Backspace');
    await passTime(page, 10_000);
    await inBothThemes(page, async () => assert.deepEqual(await findFlaws(page), []));
  });

  await t.test('the question before a sign-out names an export that it would end', async () => {
    answerDialogs(null);
    const question = () => page.$eval('#db-modal', (dialog) => dialog.textContent);
    // Both clicks fall into one task of the page, so the export is still under way when the
    // sign-out asks its question. Once it has ended, the second question no longer mentions it.
    await page.evaluate(() => {
      for (const id of ['syslogs-export-full-btn', 'nav-logout']) document.getElementById(id)?.click();
    });
    await settled(page);
    assert.match(await question(), /will be lost: the export of the system logs\./);
    await page.keyboard.press('Escape');
    await press('#nav-logout');
    assert.doesNotMatch(await question(), /will be lost/);
    await page.keyboard.press('Escape');
  });

  await t.test('the end of the session leaves no row in the page', async () => {
    assert.equal((await texts('.sl-row')).length, 2);
    await workstation.lock();
    await page.waitForSelector('#auth-screen-login', { visible: true });
    assert.deepEqual([await texts('.sl-row'), await texts('#sl-user option')], [[], ['All Users']]);
  });
});
