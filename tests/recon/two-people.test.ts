/*
 * Runs one long scenario in which two signed-in pages work on the same case: "page" has the
 * reconstruction open, while "colleague" changes the same records directly through qelApi. Most
 * subtests let the user begin something, have the colleague store a change, and then check what
 * the page shows, what it keeps of the user's input and which message it gives. The subtests are
 * awaited in turn and build on each other's records, text and open views, so they can't be
 * reordered or run alone. The literal ids 1 and 2 also depend on that order.
 */
import assert from 'node:assert/strict';
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { hear, newFolder } from '../open-app.ts';
import { newestToast, press } from '../settings/open-settings.ts';
import { openForTwo } from '../signed-in.ts';

declare const qelApi: QelApi;

test('an open reconstruction hears of what a colleague does', async (t) => {
  const log = join(newFolder('logs'), 'doors.csv');
  writeFileSync(
    log,
    'Event Time,Event Type\n2026-03-04T20:00:00Z,Door opened\n2026-03-04T21:00:00Z,Door closed',
  );
  const many = join(newFolder('logs'), 'cards.csv');
  // Date.UTC counts months from zero, so 2 is March, and minutes above 59 carry over: at(299) is
  // 2026-03-05T00:59:00.000Z. The 300 cards are therefore one minute apart and in ascending order.
  const at = (minute: number) => new Date(Date.UTC(2026, 2, 4, 20, minute)).toISOString();
  const cards = Array.from({ length: 300 }, (_, minute) => `${at(minute)},Card ${minute}`);
  writeFileSync(many, ['Event Time,Event Type', ...cards].join('\n'));
  // One entry for each reconSourceAdd call of the whole scenario, in the order of the calls: the
  // door log here, the cards and then the door log in importLog, and the door log for the last
  // subtest. A call added in between needs its own entry at the right position.
  const { page, colleague, workspace } = await openForTwo(t, { dialogs: [[log], [many], [log], [log]] });
  await page.evaluate(async () => {
    const { caseId } = await qelApi.caseCreate({ title: 'Night', autoCaseNumber: true });
    const { id } = await qelApi.reconSessionCreate(caseId, { title: 'First draft' });
    const added = await qelApi.reconSourceAdd(id, 'access');
    // The result has a sourceId only if a log was added, so the check also narrows the type. The
    // subtests below address this session and this source as 1, so nothing may be created before
    // them.
    if ('sourceId' in added) await qelApi.reconParseSource(id, added.sourceId);
  });
  for (const control of ['#nav-cases', '[data-case-id="1"]', '#nav-recon']) await press(page, control);
  // $eval throws if nothing matches the selector, so a missing element fails the test instead of
  // passing as null.
  const textOf = (selector: string) => page.$eval(selector, ({ textContent }) => textContent);

  await t.test('while the user types', async () => {
    await page.type('#recon-session-notes', 'Seen at');
    await colleague.evaluate(() => qelApi.reconSessionUpdate(1, { title: 'Night of 4 March' }));
    await hear(page);
    assert.equal(await textOf('#recon-session-title'), 'Night of 4 March');
    // Goes to whatever has the focus, without clicking the box again. If showing the new title had
    // taken the focus or replaced the text box, " noon" would be lost and the notes would not read
    // "Seen at noon".
    await page.keyboard.type(' noon');
    const notes = await page.$eval('#recon-session-notes', (box) => (box as HTMLTextAreaElement).value);
    assert.equal(notes, 'Seen at noon');
  });

  await t.test('and keeps the name that they have just given it', async () => {
    const rename = (title: string) =>
      colleague.evaluate((name) => qelApi.reconSessionUpdate(1, { title: name }), title);
    // Focus alone is not an edit: when the title is left, its old text must not be stored over the
    // name that arrived meanwhile.
    await page.focus('#recon-session-title');
    await rename('Night shift');
    await hear(page);
    await press(page, '#recon-session-notes'); // Leaves the title, in which nothing was typed.
    assert.equal(await textOf('#recon-session-title'), 'Night shift');
    await page.click('#recon-session-rename-btn');
    await page.keyboard.type('Break-in');
    // This time there is no hear() before the title is left, so the page may still show the old
    // name when it stores "Break-in". The conflict has to be noticed on storing: the toast tells
    // the colleague's name for it, and that name stays.
    await rename('Night of 4 March');
    await press(page, '#recon-session-notes');
    assert.match(String(await newestToast(page)), /name is now “Night of 4 March” \(ben, /);
    await hear(page);
    assert.equal(await textOf('#recon-session-title'), 'Night of 4 March');
  });

  await t.test('while a log is mapped, and does not replace their mapping unseen', async () => {
    await press(page, '[data-qel-action="recon-open-mapping"]');
    // Session 1, source 1: the same log whose mapping the user has open in the drawer, now read
    // with another mapping.
    await colleague.evaluate(() =>
      qelApi.reconParseSource(1, 1, { mappedHeaders: { 'Event Time': 'timestamp' }, dateOrder: 'auto' }),
    );
    // The first press only reports that the log has changed. The second, made with that knowledge,
    // reads the log with the user's mapping and finds its two events.
    await press(page, '#recon-drawer .btn-primary');
    assert.match(String(await newestToast(page)), /^“doors\.csv” is now read in another way \(ben, /i);
    await press(page, '#recon-drawer .btn-primary');
    assert.match(String(await newestToast(page)), /^Parsed 2 events/);
  });

  await t.test('while it plays, without leaving the time that is watched', async () => {
    await press(page, '#recon-tab-playback');
    await press(page, '#recon-play-btn');
    // Only the hour is compared, because playback goes on between the two readings and moves the
    // minutes and seconds.
    const hour = async () => (await textOf('#recon-playhead-time'))?.slice(0, 2);
    const before = await hour();
    // 7200 seconds are two hours, so "Door opened" moves from 20:00 to 22:00 UTC. The feed has to
    // show the new time while the playhead stays in its hour and the button still offers "Pause".
    await colleague.evaluate(() => qelApi.reconSourceUpdate(1, { timeOffsetSeconds: 7200 }));
    await hear(page);
    // toTimeString gives the wall clock of the time zone the test runs in, so the expected text is
    // not tied to UTC.
    const corrected = new Date('2026-03-04T22:00:00Z').toTimeString().slice(0, 8);
    assert.ok((await textOf('#recon-feed'))?.includes(corrected));
    assert.equal(await page.$eval('#recon-play-btn', (button) => (button as HTMLElement).title), 'Pause');
    assert.equal(await hour(), before);
  });

  await t.test('while an event is corrected, and replaces no word of theirs unseen', async () => {
    const textIn = (id: string) =>
      page.$eval(`#recon-edit-${id}`, (field) => (field as HTMLInputElement).value);
    const save = () => press(page, '#recon-drawer .btn-primary');
    // The selector matches rows that follow another row, so its first match is the second event,
    // the one that the colleague picks below with index 1.
    await press(page, '.recon-feed-row + .recon-feed-row button');
    await page.type('#recon-edit-note', 'By the guard');
    const eventId = await colleague.evaluate(async () => {
      const events = await qelApi.reconEventList(1);
      // A packed answer counts as an empty list here. The id then falls back to 0, which also
      // satisfies the type.
      const { id = 0 } = ('packed' in events ? [] : events)[1] ?? {};
      await qelApi.reconEventUpdate(id, { device: 'Dock', reviewNote: 'On film' });
      return id;
    });
    await hear(page);
    // The device, which the user has not touched, takes the colleague's value. The note, which
    // both have written, keeps both texts, the colleague's first and the typed one on a new line.
    assert.deepEqual([await textIn('device'), await textIn('note')], ['Dock', 'On film\nBy the guard']);
    await page.type('#recon-edit-person', 'Kim');
    await colleague.evaluate((id) => qelApi.reconEventUpdate(id, { person: 'Lee' }), eventId);
    await hear(page);
    // As with the mapping, the first press only tells that the person was changed meanwhile, and
    // the second stores the user's own entry.
    await save();
    assert.match(String(await newestToast(page)), /^This event: person is now “Lee” \(ben, /);
    await save();
    assert.match(String(await newestToast(page)), /^Event correction saved/);
    // Read back through the colleague's page, so that the stored event is checked and not what the
    // user's drawer still holds.
    const [event] = await colleague.evaluate(async (id) => {
      const events = await qelApi.reconEventList(1, true, { eventId: id });
      return 'packed' in events ? [] : events;
    }, eventId);
    assert.deepEqual(
      [event?.person, event?.device, event?.reviewNote],
      ['Kim', 'Dock', 'On film\nBy the guard'],
    );

    await press(page, '.recon-feed-row + .recon-feed-row button');
    // Continues the stored note, so the user's version is "On film", then "By the guard, twice",
    // while the colleague's ends in "By the guard, once". Merged, the shared first line stands
    // once and the two differing lines follow each other, the colleague's first.
    await page.type('#recon-edit-note', ', twice');
    await colleague.evaluate(
      (id) => qelApi.reconEventUpdate(id, { reviewNote: 'On film\nBy the guard, once' }),
      eventId,
    );
    // Both clicks happen in one synchronous loop, so the page can't handle the answer to the save
    // before the view is left. Two separate press() calls would leave time for it.
    await page.evaluate(() => {
      // Its user goes elsewhere before it is stored.
      for (const control of ['#recon-drawer .btn-primary', '#nav-cases'])
        document.querySelector<HTMLElement>(control)?.click();
    });
    await page.waitForSelector('.toast.warning ::-p-text(Both versions are kept)');
    await press(page, '#nav-recon');
    // Coming back must not reopen the drawer; the merged note is read after opening the event
    // anew.
    assert.equal(await page.$('#recon-edit-note'), null);
    await press(page, '#recon-tab-playback');
    await press(page, '.recon-feed-row + .recon-feed-row button');
    assert.equal(await textIn('note'), 'On film\nBy the guard, once\nBy the guard, twice');
    await press(page, '[data-qel-action="recon-drawer-close"]');
  });

  await t.test('and gives back the correction of an event whose log is removed', async () => {
    await press(page, '.recon-feed-row button');
    await page.type('#recon-edit-note', 'By the guard');
    await colleague.evaluate(() => qelApi.reconSourceRemove(1));
    await hear(page);
    assert.equal(await textOf('#db-modal-title'), 'This event is no longer in the log.');
    // Only the field that the user has filled in is given back, with its label before the typed
    // words.
    assert.equal(await textOf('#db-modal-body textarea'), 'Review Note: By the guard');
    await press(page, '#db-modal-confirm');
  });

  await t.test('while other events are read than those at the playhead', async () => {
    // Imports through qelApi instead of the page's own buttons. The colleague's rename comes last,
    // so the events are already parsed when the page hears of it.
    const importLog = async () => {
      await page.evaluate(async () => {
        const added = await qelApi.reconSourceAdd(1, 'access');
        if ('sourceId' in added) await qelApi.reconParseSource(1, added.sourceId);
      });
      await colleague.evaluate(() => qelApi.reconSessionUpdate(1, { title: 'Night' }));
      await hear(page);
    };
    await press(page, '#recon-tab-align');
    await importLog();
    const nextFrame = () => page.evaluate(() => new Promise((done) => requestAnimationFrame(done)));
    // A requestAnimationFrame callback runs before its frame is painted, so the second wait ends
    // after the first frame has been drawn. The row is then found by position, 60 pixels right and
    // 20 below the feed's corner, which tells what is visible there whatever its index.
    const topRow = async () => {
      await nextFrame();
      await nextFrame();
      return page.$eval('#recon-feed', (feed) => {
        const { left, top } = feed.getBoundingClientRect();
        return document.elementFromPoint(left + 60, top + 20)?.closest('.recon-feed-row')?.textContent;
      });
    };
    // An instant scroll is finished at once; a smooth one could still be moving when the row is
    // read.
    await page.$eval('#recon-feed', (feed) => feed.scrollTo({ top: 8000, behavior: 'instant' }));
    const before = await topRow();
    // Without this check, finding no row both times would compare undefined with undefined and
    // pass.
    assert.ok(before);
    // The door events fall on minutes 0 and 60 of the 300 cards, so rows are inserted near the
    // start of the list. The row that is being read must not move for it.
    await importLog();
    assert.equal(await topRow(), before);
  });

  await t.test('and gets back what it can’t store any more', async () => {
    await press(page, '#recon-tab-sources');
    await page.type('#recon-session-notes', ', by two');
    await colleague.evaluate(() => qelApi.reconSessionDelete(1));
    await hear(page);
    assert.equal(await textOf('#db-modal-title'), 'Another user has deleted this reconstruction.');
    // The box holds the whole notes, from the first subtest's "Seen at noon" to the words typed
    // just before the deletion.
    assert.equal(await textOf('#db-modal-body textarea'), 'Seen at noon, by two');
    await press(page, '#db-modal-confirm');
  });

  await t.test('also after having been elsewhere', async () => {
    // "Day" is created first because the next subtest addresses it as session 2. "Evening", the
    // one opened on return, is deleted by its returned id.
    await page.evaluate(() => qelApi.reconSessionCreate(1, { title: 'Day' }));
    const { id } = await page.evaluate(() => qelApi.reconSessionCreate(1, { title: 'Evening' }));
    await press(page, '#nav-recon');
    assert.equal(await textOf('#recon-session-title'), 'Evening');
    await press(page, '#nav-cases');
    await colleague.evaluate((sessionId) => qelApi.reconSessionDelete(sessionId), id);
    await press(page, '#nav-recon');
    assert.equal(await textOf('#recon-session-title'), 'Day');
    assert.match(String(await newestToast(page)), /Another user has deleted this reconstruction\./);
  });

  await t.test('and deletes only the originals that the question has named', async () => {
    const originals = () =>
      readdirSync(join(workspace, 'qel-data/recon-assets'), { recursive: true }).filter((name) =>
        /csv$/.test(String(name)),
      );
    await page.evaluate(() => qelApi.reconSourceAdd(2, 'access'));
    // Exactly one file also shows that the logs of the first reconstruction have left the
    // workspace, both the removed one and those deleted with their session.
    assert.equal(originals().length, 1);
    const askToDelete = async () => {
      await press(page, '#recon-session-menu-btn');
      await press(page, '[data-qel-action="recon-delete-session"]');
    };
    await askToDelete();
    assert.match(
      String(await textOf('#db-modal-body')),
      /originals are deleted from the workspace, too: 1 log\./,
    );
    // Takes the log away while the question is still open, so what the user is about to confirm no
    // longer matches what it named. The confirmation is then turned down with a toast.
    await colleague.evaluate(async () => {
      const [source] = await qelApi.reconSourceList(2);
      if (source) await qelApi.reconSourceRemove(source.id);
    });
    await press(page, '#db-modal-confirm');
    assert.match(
      String(await newestToast(page)),
      /^“Day” has other logs or videos now \(ben, .*source removed\)/,
    );
    assert.deepEqual(originals(), []);
    // Asked again, the question is about the present contents, so this confirmation goes through
    // and no session is left.
    await askToDelete();
    await press(page, '#db-modal-confirm');
    assert.equal(await textOf('#recon-session-title'), 'No Session');
  });
});
