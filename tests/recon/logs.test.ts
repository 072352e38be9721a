import assert from 'node:assert/strict';
import { test } from 'node:test';
import { settled } from '../open-app.ts';
import { newestToast } from '../settings/open-settings.ts';
import { ADMIN, signIn } from '../signed-in.ts';
import { openRecon } from './open-recon.ts';

const DOORS = 'Time,Door,Message\n2026-03-04 22:14:55,Gate,Granted\n2026-03-04 22:16:02,Dock,Denied\n';
/** Its clock is five minutes slow, and its dates can be read in two ways. */
const TILL = 'Timestamp,Till,Action\n03/04/2026 22:11:02,Till 2,Opened\nend of journal,Till 2,\n';

/** Runs in the page. Returns where the drawer's body scrolls something over the button that parses the log. */
function findCoveredPlaces(): readonly number[] {
  const [body, button] = ['#recon-drawer-body', '#recon-drawer .btn-primary'].map((selector) =>
    document.querySelector(selector),
  );
  if (!body || !button) throw new Error('The drawer is closed.');
  const covered: number[] = [];
  for (let top = 0; top <= body.scrollHeight - body.clientHeight; top += 10) {
    body.scrollTop = top;
    const { x, y, width, height } = button.getBoundingClientRect();
    if (!button.contains(document.elementFromPoint(x + width / 2, y + height / 2))) covered.push(top);
  }
  return covered;
}

test('logs and their sessions', async (t) => {
  const { page, notify, db, refusals, holds, choose } = await openRecon(t, {
    log: DOORS,
    prepare: (given) => void given.createCase({ caseNo: 'HO-2', title: 'Stolen van' }),
  });
  const textOf = (selector: string) => page.$eval(selector, ({ textContent }) => textContent ?? '');
  const isShown = (selector: string) => page.$eval(selector, (one) => one.checkVisibility());
  async function press(selector: string): Promise<void> {
    await page.click(selector);
    await settled(page);
  }
  async function type(selector: string, text: string): Promise<void> {
    await page.click(selector, { count: 3 });
    await page.keyboard.type(text);
  }
  const OFFSET = '#recon-align-list > :last-child .recon-offset-input';

  await t.test('a log whose dates can be read in two ways waits for the user', async () => {
    await press('#recon-tab-sources');
    choose('till.csv', TILL);
    await press('.recon-tile[data-cat="pos"]');
    const badges = () =>
      page.$$eval('#recon-drawer tr > td .chip', (all) => all.map((one) => one.textContent));
    assert.deepEqual(await badges(), ['Confident', 'Confident', 'Unmapped']);
    await page.select('[aria-label="Field for Action"]', 'event_type');
    await page.select('[aria-label="Field for Till"]', '');
    assert.deepEqual(await badges(), ['Confident', 'Unmapped', 'Chosen']);
    await page.focus('[aria-label="Field for Till"]');
    for (const key of ['Space', 'Escape', 'Space', 'l', 'Enter'] as const) await page.keyboard.press(key);
    const field = await page.evaluate(() => (document.activeElement as HTMLSelectElement).value);
    assert.equal(field, 'location', 'Escape closes only the open list, in which a letter chooses.');
    await page.keyboard.press('Escape');
    assert.equal(await textOf('#db-modal-title'), 'Discard what you typed?', 'The drawer stays open.');
    await press('.db-modal-footer .btn-ghost');
    await page.select('[aria-label="Field for Till"]', 'device');
    await press('#recon-drawer .btn-primary');
    assert.equal(await page.evaluate(() => document.activeElement?.id), 'recon-date-order');
    for (const [order, time] of [
      ['dmy', 'Apr 03, 2026, 22:11:02 UTC'],
      ['mdy', 'Mar 04, 2026, 22:11:02 UTC'],
    ] as const) {
      await page.select('#recon-date-order', order);
      await settled(page);
      assert.ok((await textOf('#recon-ts-preview')).includes(`Parsed:${time}`));
    }
    await page.setViewport({ width: 1100, height: 500 });
    assert.deepEqual(await page.evaluate(findCoveredPlaces), []);
    await page.setViewport({ width: 1360, height: 900 });
    await press('#recon-drawer .btn-primary');
    assert.match(
      String(await newestToast(page)),
      /Parsed 2 events, at Mar 04, 2026, 22:11:02 .+\. ⚠ 1 rows had unreadable timestamps./,
    );
    assert.equal(await isShown('#recon-drawer'), false);
    assert.equal(await textOf('#recon-badge-sources'), '2/2');
  });

  await t.test('a wrong clock is put right, but not by what the host refuses', async () => {
    await press('#recon-tab-align');
    await type(OFFSET, '300');
    await page.keyboard.press('Tab');
    await settled(page);
    assert.match(await textOf('#recon-align-list > :last-child'), /22:11:02[\s\S]+22:16:02/);
    assert.equal(await textOf('#recon-stat-conflicts'), '2 conflicts');
    db.updateReconSource(2, { timeOffsetSeconds: 120 }, 'Ben');
    await type(OFFSET, '7');
    await page.keyboard.press('Enter');
    await settled(page);
    assert.match(String(await newestToast(page)), /is now 120 seconds \(Ben, /);
    await type(OFFSET, '300');
    await page.keyboard.press('Enter');
    await settled(page);
    refusals.sourceUpdate = 'The case is archived.';
    await type(OFFSET, '7');
    await page.keyboard.press('Enter');
    await settled(page);
    assert.match(String(await newestToast(page)), /The case is archived\./);
    const offset = () => page.$eval(OFFSET, (field) => (field as HTMLInputElement).value);
    assert.equal(await offset(), '300');
    delete refusals.sourceUpdate;
    await type(OFFSET, '-');
    await page.keyboard.press('Enter');
    await settled(page);
    assert.match(String(await newestToast(page)), /Enter a number\./);
    assert.equal(await offset(), '300');
  });

  await t.test('a window hides events and says how many', async () => {
    await press('#recon-tab-trim');
    // As the date picker does it: its keys depend on the browser's language.
    await page.$eval('#recon-incident-window [name="start"]', (field) => {
      (field as HTMLInputElement).value = '2026-03-04T22:15';
      field.dispatchEvent(new Event('change', { bubbles: true }));
    });
    await settled(page);
    assert.equal(await textOf('#recon-trim-hidden-count'), '1 event hidden by Trim Time.');
    assert.equal(await textOf('#recon-stat-events'), '3 / 4 events');
  });

  await t.test('a session that another user has deleted makes room for the next one', async () => {
    await press('#topbar-actions [data-qel-action="recon-new-session"]');
    await page.keyboard.type('Second look'); // The next step is a name.
    await page.keyboard.press('Enter');
    await settled(page);
    assert.equal(db.getReconSession(2)?.title, 'Second look');
    db.deleteReconSession(1, 'Bo');
    await press('#recon-session-menu-btn');
    await press('#recon-session-dd [data-session-id="1"]');
    assert.match(String(await newestToast(page)), /Another user has deleted this reconstruction\./);
    assert.equal(await textOf('#recon-session-title'), 'Second look');
    assert.doesNotMatch(await textOf('#recon-session-dd'), /Night/);
  });

  await t.test('keys belong to the control that has the focus, and to commands', async () => {
    await press('#recon-tab-playback');
    const speed = () => textOf('#recon-transport-bar [data-speed][aria-pressed="true"]');
    await page.keyboard.press('k');
    assert.equal(await speed(), '2x');
    await page.keyboard.down('Control');
    await page.keyboard.press('k');
    await page.keyboard.up('Control');
    await page.keyboard.press('Escape');
    assert.equal(await speed(), '2x');
    await page.keyboard.press('Tab');
    await page.focus('#recon-tab-align');
    await page.keyboard.press('Space');
    assert.equal(await isShown('#recon-align-panel'), true);
  });

  await t.test(
    'a lock of the workstation hides the session, and loses nothing that was being typed',
    async () => {
      await press('#recon-tab-sources');
      choose('till.csv', TILL);
      await press('.recon-tile[data-cat="pos"]');
      db.updateReconSession(2, { notes: 'Dog barks' }, 'Ben');
      await page.type('#recon-session-notes', 'Till clock is slow');
      await page.type('#recon-tpl-name', 'Tills');
      await settled(page);
      assert.equal(db.getReconSession(2)?.notes, 'Dog barks\nTill clock is slow');
      await page.type('#recon-session-notes', ' by 5 min');
      await notify('auth:workstationLocked', undefined);
      await page.waitForSelector('#auth-error:not([hidden])');
      assert.equal(db.getReconSession(2)?.notes, 'Dog barks\nTill clock is slow by 5 min');
      assert.equal(await isShown('#recon-workspace'), false);
      assert.doesNotMatch(await textOf('#view-recon'), /Second look|till\.csv/);
      await signIn(page, ADMIN);
      for (const step of ['#nav-cases', '#allcases-tbody [data-case-id="1"]', '#nav-recon'])
        await press(step);
      assert.equal(await textOf('#recon-session-title'), 'Second look');
      const typed = () => page.$eval('#recon-tpl-name', (field) => (field as HTMLInputElement).value);
      assert.equal(await typed(), 'Tills');

      // Nor does an import that ends meanwhile.
      choose('yard.csv', DOORS);
      await page.$eval('.recon-tile[data-cat="access"]', (tile) => (tile as HTMLElement).click());
      await settled(page);
      assert.match(await textOf('#recon-source-list'), /yard\.csv/);
      assert.equal(await typed(), 'Tills');
    },
  );

  await t.test('a log shows that came in while its user looked at another session', async () => {
    db.createReconSession(1, { title: 'Third look' }, 'Ben');
    for (const step of ['#nav-case', '#nav-recon']) await press(step);
    let answer = () => {};
    holds.sourceAdd = new Promise((resolve) => {
      answer = resolve;
    });
    choose('lift.csv', DOORS);
    await page.click('.recon-tile[data-cat="access"]');
    for (const title of ['Third look', 'Second look']) {
      await page.click('#recon-session-menu-btn');
      await page.click(`#recon-session-dd ::-p-text(${title})`);
      await page.waitForSelector(`#recon-session-title ::-p-text(${title})`);
    }
    answer();
    await page.waitForSelector('#recon-source-list ::-p-text(lift.csv)');
  });

  await t.test('another case, opened from here, shows its own sessions', async () => {
    await page.keyboard.down('Control');
    await page.keyboard.press('k');
    await page.keyboard.up('Control');
    await page.keyboard.type('Stolen van');
    await settled(page);
    await page.keyboard.press('Enter');
    await settled(page);
    assert.equal(await textOf('#recon-session-title'), 'No Session');
    assert.equal(await isShown('#recon-no-session'), true);
  });
});
