/*
 * Searches in the running application while a second connection to the same database, opened by
 * `withColleague`, adds, changes and purges data behind its back. `search` replaces the text in
 * the field and waits for the hits, which tests then open in panes, pin, filter or follow to the
 * case. Every test creates its own cases before it searches. Hits are addressed by section and
 * place, such as `tasks-0`, so the expectations depend on the order of the hits as well as on the
 * data.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { openQelDb, type QelDb } from '../../app/src/db/qel-db.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inBothThemes } from '../pictures.ts';
import { newestToast, openSettings, press, textsOf } from '../settings/open-settings.ts';
import { shareApp, signIn, signOut } from '../signed-in.ts';

declare const qelApi: QelApi;

const openApp = shareApp();

/** A colleague works on the same workspace. */
function withColleague<Result>(workspace: string, work: (db: QelDb) => Result): Result {
  // The connection is closed as soon as `work` returns, also when it throws. `work` must therefore
  // be synchronous: a promise would go on with a closed database.
  const db = openQelDb({ dbPath: join(workspace, 'qel-data', 'qel.sqlite') });
  try {
    return work(db);
  } finally {
    db.db.close();
  }
}

async function search(page: Page, text: string): Promise<void> {
  // Typing alone would add to the text of the last search. Selecting and deleting it first also
  // makes an empty `text` work, which just clears the field.
  await page.$eval('#gs-query', (field) => (field as HTMLInputElement).select());
  await page.keyboard.press('Backspace');
  await page.type('#gs-query', text);
  // Time passes first, so that a search that waits for a pause in typing has begun before
  // `settled` waits for its end.
  await passTime(page, 300);
  await settled(page);
}

test('a person is found by half a phone number, also in the case to which a colleague adds it', async () => {
  const { page, workspace } = await openApp();
  // Only the first case gets the person. The id of the second is kept for the note that is added
  // later.
  const second = withColleague(workspace, (db) => {
    const ids = ['C-1', 'C-2'].map((caseNo) => db.createCase({ caseNo, title: '<b>Harbour</b>' }));
    db.addCasePerson(ids[0] as number, { firstName: 'علي', lastName: 'Lee', phone: '0170 5551234' }, 'ann');
    return ids[1] as number;
  });
  await press(page, '#nav-global-search');
  await search(page, '55512');
  // The tags in the title are compared as text, so a title that was taken for markup would fail
  // here.
  assert.deepEqual(await textsOf(page, '.gs-card'), ['علي Lee0170 5551234C-1 · <b>Harbour</b>']);
  assert.deepEqual(await textsOf(page, '.gs-card mark'), ['55512']);

  // Both 5551234 and 5551299 contain 55512, so the same search now has one hit more, in the other
  // case.
  withColleague(workspace, (db) => db.updateNotes(second, { actor: 'ann', intake: '<i>Call 5551299</i>' }));
  await search(page, '55512');
  assert.deepEqual(await textsOf(page, '#gs-filter-bar > *'), ['All2', 'People1', 'Notes1']);
  await search(page, '');
  assert.ok(await page.$('#gs-start:not([hidden])'));
  // The field was emptied before, yet this filter has to show the note's hit for 55512, without
  // the person's.
  await press(page, '[data-filter="notes"]');
  assert.deepEqual(await textsOf(page, '.gs-card mark'), ['55512']);
  await search(page, 'nobody <i>');
  assert.equal((await textsOf(page, '#gs-none h2'))[0], 'No results for “nobody <i>”');
  assert.equal(await page.$('#gs-filter-bar:not([hidden])'), null);
});

test('four hits are compared, survive a reload, and are gone with the session', async () => {
  const { page, workspace, user } = await openApp();
  withColleague(workspace, (db) => {
    const id = db.createCase({ caseNo: 'C-1', title: 'Harbour' });
    // Seven tasks, because the list first shows five hits, and a hit is needed beyond the four
    // that fill the panes.
    for (let number = 1; number <= 7; number++) db.addTask(id, { title: `Call ${number}` }, 'ann');
  });
  await press(page, '#nav-global-search');
  await search(page, 'call');
  assert.equal((await textsOf(page, '.gs-card')).length, 5);
  // Shows the remaining hits, without which place 5 couldn't be pressed below.
  await press(page, '.list-row.link');
  const open = (place: number) => press(page, `[data-gs-key="tasks-${place}"]`);
  const titles = () => textsOf(page, '.gs-pane-title');
  // An unpinned pane is a preview: the second hit takes the place of the first, so only one title
  // is left.
  await open(0);
  await open(1);
  assert.deepEqual(await titles(), ['Call 6']);
  // The newest task comes first, so place 1 is "Call 6" and places 1 to 4 pin Call 6, 5, 4 and 3.
  // Without the pin, each would replace the one before.
  for (const place of [1, 2, 3, 4]) {
    await open(place);
    await press(page, '.gs-pane.active [title="Pin"]');
  }
  await open(5);
  assert.equal(
    await newestToast(page),
    'All 4 panes are pinned. Clear or unpin one to preview another result.',
  );
  await page.setViewport({ width: 1100, height: 700 });
  await inBothThemes(page, async () => assert.deepEqual(await findFlaws(page), []));

  // Empties the pane of "Call 5". The others keep their order.
  await press(page, '.gs-pane:nth-child(2) [title="Clear"]');
  assert.deepEqual(await titles(), ['Call 6', 'Call 4', 'Call 3']);
  // A reload asks for the sign-in again but keeps the panes, whereas signing out below has to
  // remove them, even for the same user.
  await page.reload();
  await signIn(page, user);
  await press(page, '#nav-global-search');
  assert.deepEqual(await titles(), ['Call 6', 'Call 4', 'Call 3']);
  await signOut(page);
  await signIn(page, user);
  await press(page, '#nav-global-search');
  assert.deepEqual(await titles(), []);
});

test('each kind of hit is opened where it belongs, with its row in sight', async () => {
  const { page, workspace } = await openApp();
  const purged = withColleague(workspace, (db) => {
    const actor = 'ann';
    const id = db.createCase({ caseNo: 'C-1', title: 'Zebra case' });
    for (let number = 0; number < 100; number++) {
      // The one match is far down in lists of a hundred, so its row is in sight only if the view
      // scrolls to it.
      const name = number === 65 ? 'Zebra' : `No ${number}`;
      db.addCasePerson(id, { firstName: name }, actor);
      db.addTask(id, { title: name }, actor);
      db.addFinding(id, { title: name }, actor);
      db.addComment(id, { body: name }, actor);
      db.addEvidence(id, { originalName: name, path: `/${number}` });
      db.addPhysicalEvidence(id, { originalName: name, actor });
    }
    db.updateCase(id, { actor, vehicles: [{ make: 'Zebra' }], orgs: [{ name: 'Zebra' }] });
    db.updateNotes(id, { actor, conclusion: 'Zebra' });
    db.createStatementDraft(id, { actor, title: 'Zebra', takenAt: '2026-12-23T11:00+13:00' });
    // Makes sure that hits have to be opened in a case other than the one created after it.
    db.createCase({ caseNo: 'C-2', title: 'The active case' });
    return db.createCase({ caseNo: 'C-3', title: 'Zebra purged' });
  });
  // Pairs a section of the hits with the element that has to be marked and visible after its case
  // was opened.
  const rows: [section: string, shown: string][] = [
    ['people', '#pa-content > .active'],
    ['vehicles', '#pa-content > .active'],
    ['orgs', '#pa-content > .active'],
    ['notes', '#npane-conclusion'],
    ['statements', '#npane-statements .list-row.active'],
    ['files', '#ev-list .list-row.active'],
    ['physical', '#coc-item-list .active'],
    ['tasks', '#wkst-tasks > .active'],
    ['findings', '#wkst-findings > .active'],
    ['comments', '#wkst-comments > .active'],
  ];
  for (const [section, shown] of rows) {
    await press(page, '#nav-global-search');
    await settled(page);
    await search(page, 'zebra');
    await press(page, `.gs-card[data-gs-key="${section}-0"]`);
    await press(page, '.gs-pane.active [data-qel-action="gs-open-case"]');
    const row = await page.$(shown);
    // Takes two points in the middle of the row, 2 pixels inside its upper and lower edges.
    // Outside the window elementFromPoint gives null, which no element contains, so a row that is
    // scrolled away fails just like one that is covered.
    const isSeen = await row?.evaluate((element) => {
      const { left, right, top, bottom } = element.getBoundingClientRect();
      const places = [top + 2, bottom - 2].map((y) => document.elementFromPoint((left + right) / 2, y));
      return places.every((place) => element.contains(place));
    });
    assert.ok(isSeen, `${section}: nothing covers the row`);
    // A statement's row may show its number instead of its title.
    assert.match(String(await row?.evaluate(({ textContent }) => textContent)), /Zebra|STM-001/, section);
  }

  // The last round's search for "zebra" is still there, so its hits can be opened without a new
  // one.
  await press(page, '#nav-global-search');
  await settled(page);
  await press(page, '.gs-card[data-gs-key="statements-0"]');
  // 11:00 at +13:00 is 22:00 UTC on the day before. The pane has to keep the entered time and
  // offset instead of converting them.
  const [statement] = await textsOf(page, '.gs-pane.active');
  assert.match(String(statement), /TakenDec 23, 2026, 11:00:00 UTC\+13:00/, 'as it was entered');
  await press(page, '.gs-card[data-gs-key="cases-0"]');
  // The hit stays open in its pane while its case is purged, so the button below leads to a case
  // that has gone.
  withColleague(workspace, (db) => {
    db.updateNotes(purged, { actor: 'ann', conclusion: 'Nothing was taken.' });
    db.updateCase(purged, { actor: 'ann', status: 'Closed' });
    db.archiveCase(purged, 'ann');
    db.purgeCase(purged, 'ann');
  });
  await press(page, '.gs-pane.active [data-qel-action="gs-open-case"]');
  assert.equal(await newestToast(page), 'This case no longer exists.');
  // The pane of the purged case has to close as well, and not only report the failure.
  assert.deepEqual(await textsOf(page, '.gs-pane-title'), []);
});

test('nothing of an encrypted database is left in the browser', async () => {
  const { page, workspace } = await openApp();
  withColleague(workspace, (db) => db.createCase({ caseNo: 'C-1', title: 'Harbour' }));
  const storedText = () => page.evaluate(() => JSON.stringify(sessionStorage));
  await press(page, '#nav-global-search');
  await search(page, 'harbour');
  await press(page, '.gs-card');
  // Shows that hits are stored as long as the database isn't encrypted. Without this, the empty
  // storage below would prove nothing.
  assert.match(await storedText(), /Harbour/);

  await page.evaluate(() => qelApi.dbEnableEncryption('correct horse battery'));
  await openSettings(page, 'database');
  await press(page, '#nav-global-search');
  // Pinning changes the panes, which would be an occasion to store them again.
  await press(page, '.gs-pane [title="Pin"]');
  assert.equal(await storedText(), '{}');
  // The view itself still has its hits. Only the copy in the browser's storage is gone.
  assert.deepEqual(await textsOf(page, '.gs-card mark'), ['Harbour']);
});
