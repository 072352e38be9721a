/*
 * Checks what reaches the host when a user leaves a field, is refused, reloads or closes the
 * window, and what the page says about the rest. In the first test the subtests run in order on
 * one page and hand on their state: the burglary is put on hold, while the fraud case is archived,
 * restored and at last purged. `stored` measures what was saved, and the number of log entries
 * shows how often. The second test closes its page and reads the result through another one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { passTime } from '../page-clock.ts';
import { settled } from '../settled.ts';
import { openSignedIn, shareApp, signIn } from '../signed-in.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

const open = shareApp();

test('a case page saves what its user asks for, and says what is not saved', async (t) => {
  const { page, user } = await open();
  const { burglary, fraud, accident } = await addSampleCases(page);
  // Waits for the page before it reads, since the read could otherwise overtake a save. A missing
  // case fails here, so callers can use the bundle without a check.
  const stored = async (caseId: number) => {
    await settled(page);
    const bundle = await page.evaluate((id) => qelApi.caseGetBundle(id), caseId);
    assert.ok(bundle);
    return bundle;
  };
  // Waits after each key, so whatever a key sets off is finished before the next one. A save that
  // comes too early therefore shows up as an extra log entry.
  const press = async (...keys: Parameters<typeof page.keyboard.press>[0][]) => {
    for (const key of keys) {
      await page.keyboard.press(key);
      await settled(page);
    }
  };
  const isShown = (selector: string) => page.$eval(selector, (one) => one.checkVisibility());
  // Holds all three keys at once, which `press` cannot do, as it releases each key before the
  // next. It also does not wait, because a dialog or a new page may follow.
  const pressReload = async () => {
    for (const key of ['Control', 'Shift', 'R'] as const) await page.keyboard.down(key);
    for (const key of ['R', 'Shift', 'Control'] as const) await page.keyboard.up(key);
  };
  const toasts = () => page.$$eval('.toast', (all) => all.map(({ textContent }) => textContent));
  // Goes straight to the host, past the page's own controls, so a case can be archived while the
  // page still has it open.
  const archive = (caseId: number) =>
    page.evaluate(async (id) => {
      await qelApi.notesUpdate(id, { conclusion: 'Solved.' });
      await qelApi.caseUpdate(id, { status: 'Closed' });
      await qelApi.caseArchive(id);
    }, caseId);

  await t.test('a keyboard choice counts on Enter or on leaving the field', async () => {
    await openCase(page, 'Forklift');
    const status = async () => (await stored(accident)).case.status;
    const { logs } = await stored(accident);
    await page.focus('#case-status-select');
    await press('l', 'Escape'); // "Legal Hold", by its first letter.
    assert.equal(await page.$eval('select#case-status-select', ({ value }) => value), 'intake');
    await press('ArrowUp', 'ArrowUp', 'ArrowUp', 'ArrowUp'); // The first may only open the list.
    // Read before Enter: the letter and the arrows have changed only what the field shows.
    assert.equal(await status(), 'Intake');
    await press('Enter');
    assert.equal(await status(), 'Active');
    // One more entry than before means that the options passed on the way to "Active" were not
    // stored.
    assert.equal((await stored(accident)).logs.length, logs.length + 1);
    await press('l', 'Tab');
    assert.equal(await status(), 'Legal Hold');
  });

  await t.test('a year is not stored digit by digit', async () => {
    await openCase(page, 'Warehouse');
    await page.click('#case-facts summary');
    const { logs } = await stored(burglary);
    await page.focus('#case-reported-date');
    // The arrows lead to the year, the third part of the date. While 2024 is being typed, the
    // field holds the years 2, 20 and 202 in turn, each of them a valid date. One new log entry
    // shows that none of these was saved.
    await press('ArrowRight', 'ArrowRight', '2', '0', '2', '4', 'Enter');
    const after = await stored(burglary);
    assert.deepEqual([after.case.reportedAt.slice(0, 4), after.logs.length], ['2024', logs.length + 1]);
    // Leaving the date and coming back starts it at its first part again, so two arrows lead to
    // the year once more. A year left at "28" is stored as 2028.
    await page.focus('#case-reported-time');
    await page.focus('#case-reported-date');
    await press('ArrowRight', 'ArrowRight', '2', '8', 'Tab');
    const later = await stored(burglary);
    assert.deepEqual([later.case.reportedAt.slice(0, 4), later.logs.length], ['2028', logs.length + 2]);
  });

  await t.test('a refused change of a reference keeps nobody in the case', async () => {
    // With the case on hold, removing the complaint number is refused with a warning. The number
    // must still be stored, and the failed change must not stop the user from opening another
    // case.
    await page.select('#case-status-select', 'hold');
    await settled(page);
    await page.click('#ref-complaint-chips .tag-remove');
    await page.waitForSelector('.toast.warning');
    await openCase(page, 'Invoice');
    assert.equal((await stored(burglary)).case.refs.complaint, 'C-5531');
  });

  await t.test('a refused note stays marked, holds the window, and is saved by itself later', async () => {
    await openCase(page, 'Invoice');
    // The editor gets the focus while the case can still be edited, and the case is archived
    // behind the page afterwards. What is typed next is then refused by the host.
    await page.focus('#intake-editor');
    await archive(fraud);
    await page.keyboard.type('Late. ');
    // The first second lets the page try to save, the following thirty let it try again. None of
    // this may raise a toast; only the two marks show that something is unsaved.
    await passTime(page, 1000);
    await passTime(page, 30_000);
    assert.deepEqual(
      [await toasts(), await isShown('#notes-not-saved'), await isShown('#not-saved')],
      [[], true, true],
    );

    const question = async () => {
      const dialog = await page.waitForSelector('#db-modal');
      return String(await dialog?.evaluate(({ textContent }) => textContent));
    };
    // With runBeforeUnload the page is asked before it closes. Without it, puppeteer closes the
    // page at once and no question appears.
    await page.close({ runBeforeUnload: true });
    assert.match(await question(), /^Close QEL\?.* lost if you close now: notes/);
    await page.click('#db-modal .btn-ghost');
    await pressReload();
    assert.match(await question(), /^Reload QEL\?.* lost if you reload now: notes/);
    await page.click('#db-modal .btn-ghost');

    await page.evaluate((id) => qelApi.caseRestore(id), fraud);
    // Nothing is pressed after the case is restored, so the note can only have been stored by the
    // page's own next attempt.
    await passTime(page, 15_000);
    assert.match((await stored(fraud)).notes.intake, /Late\. /);
    assert.deepEqual([await isShown('#notes-not-saved'), await isShown('#not-saved')], [false, false]);
  });

  await t.test('text in an open dialog holds the window, and stays there', async () => {
    await page.click('[data-qel-action="open-edit-case-details"]');
    await page.type('#ecd-desc', ' (night)');
    await page.close({ runBeforeUnload: true });
    const dialog = await page.waitForSelector('#db-modal');
    assert.match(
      String(await dialog?.evaluate(({ textContent }) => textContent)),
      /typed in the open dialog/,
    );
    await page.click('#db-modal .btn-ghost');
    // Declining to close must leave the dialog open with the typed text in it.
    assert.match(await page.$eval('input#ecd-desc', ({ value }) => value), /\(night\)/);
    await page.click('[data-qel-action="ecd-close"]');
  });

  await t.test('a finding that was not added is lost with a reload only after a question', async () => {
    await page.click('#nav-findings');
    await page.click('#finding-compose-toggle');
    await page.keyboard.type('Two vans');
    await pressReload();
    // The wait starts before the click, because the reload could otherwise be over before anyone
    // waits for it.
    const reloaded = page.waitForNavigation();
    await page.click('#db-modal-confirm');
    await reloaded;
    await signIn(page, user);
    await openCase(page, 'Invoice');
    assert.equal(await page.$eval('input#finding-compose-title', ({ value }) => value), '');
  });

  await t.test('a case purged elsewhere is named as gone, and All Cases is shown', async () => {
    // The fraud case was restored earlier, so it is archived again before the purge. The page
    // still shows it, and learns that it is gone only from its next change.
    await archive(fraud);
    await page.evaluate((id) => qelApi.casePurge(id), fraud);
    await page.select('#case-status-select', 'hold');
    await page.waitForSelector('#view-all-cases.active');
    assert.deepEqual(await toasts(), ['This case no longer exists.']);
  });
});

test('a closing page keeps the tags and references that another user has added', async (t) => {
  const app = await open();
  const { page } = app;
  const { accident } = await addSampleCases(page);
  await openCase(page, 'Forklift');
  await page.click('#case-facts summary');
  // These changes go directly to the host and stand for those of another user; the page opened the
  // case before they were made.
  await page.evaluate(async (id) => {
    await qelApi.caseTagsSet(id, ['theirs']);
    await qelApi.caseUpdate(id, { refs: { police: 'Theirs' } });
  }, accident);
  // The comma completes the tag, but the reference is left in its field without Enter. The app
  // closes right after, so the closing page has to store it, and add to the other user's entries
  // instead of replacing them.
  await page.type('#tag-input', 'mine,');
  await page.type('#ref-police-add', 'Mine');
  await app.close();

  // Passing on `app` opens the same data again, now for a viewer.
  const { page: next } = await openSignedIn(t, { ...app, role: 'viewer' });
  const record = (await next.evaluate((id) => qelApi.caseGetBundle(id), accident))?.case;
  assert.deepEqual([record?.tags, record?.refs.police], [['mine', 'theirs'], 'Theirs, Mine']);

  await t.test("and a viewer's case title is no tab stop", async () => {
    await openCase(next, 'Forklift');
    assert.equal(await next.$eval('span#case-title-display', ({ tabIndex }) => tabIndex), -1);
  });
});
