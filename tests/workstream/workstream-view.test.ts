/*
 * Tests the Workstream view with its tasks, findings and comments, including what happens when two
 * users change the same entry. The other user is played by SQL statements that go straight to the
 * database while an editor is open, so the page still holds the older values when it saves. What
 * was stored is then read back through qelApi, and the toasts show what the user was told. The
 * subtests share one sign-in and run in order: entries, texts and the status of the case are left
 * for later ones. The last one locks the workstation and signs in again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { addSampleCases, openCase } from '../cases/sample-cases.ts';
import { inDatabase } from '../evidence/stored-items.ts';
import { lockableWorkstation } from '../lockable-workstation.ts';
import { catchUpWithHost, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inBothThemes } from '../pictures.ts';
import { openSignedIn } from '../signed-in.ts';
import { storeManyEntries } from './many-entries.ts';

declare const qelApi: QelApi;

/**
 * Drawn as markup, this title would become an image that fails to load and runs its script. The
 * list must show it letter for letter.
 */
const HOSTILE = '<img src=x onerror=alert(1)>';
const action = (name: string) => `#view-workstream [data-bridge-action="${name}"]`;
const pill = (group: string, value: string) =>
  `[data-workstream-filter-group="${group}"][data-workstream-filter="${value}"]`;

test('the Workstream view', async (t) => {
  const { environment, lock } = lockableWorkstation();
  const { page, workspace, user } = await openSignedIn(t, { environment });
  const { burglary, accident } = await addSampleCases(page);

  const texts = (selector: string) => page.$$eval(selector, (all) => all.map((one) => one.textContent));
  // Goes past the application, so the page learns of the change only when it next asks the host.
  const sql = (statement: string) => inDatabase(workspace, (db) => db.exec(statement));
  // Reads the burglary case anew on each call and fails the test if there is none, so callers need
  // no check for null.
  const stored = async () =>
    (await page.evaluate((id) => qelApi.caseGetBundle(id), burglary)) ?? assert.fail();
  const press = async (selector: string, count = 1) => {
    await page.click(selector, { count });
    await settled(page);
  };
  // Lets the toasts run out after reading them, so that the next call sees only newer ones.
  const takeToasts = async () => {
    const shown = await texts('.toast');
    await passTime(page, 8000);
    return shown;
  };
  const assertFlawless = () => inBothThemes(page, async () => assert.deepEqual(await findFlaws(page), []));

  await t.test("the overdue list leads to the tasks of the task's case", async () => {
    // Another case is open at first, so following the task has to change the case as well as the
    // view.
    await openCase(page, 'Invoice');
    await press('#topbar-overdue-btn');
    assert.deepEqual(await texts('#overdue-popout-title'), ['2 Overdue Tasks']);
    // A row's name is a sentence that holds the texts of all its cells, in another order.
    const flaws = (await findFlaws(page)).filter(
      (flaw) => !flaw.startsWith('label-content-name-mismatch: .overdue-row'),
    );
    assert.deepEqual(flaws, []);
    await page.keyboard.press('Escape');
    assert.ok(await page.$('#topbar-overdue-btn[aria-expanded="false"]:focus'));
    // The first Enter opens the list again from the button that got the focus back; the second
    // follows the row that is focused in it.
    await page.keyboard.press('Enter');
    await page.keyboard.press('Enter');
    await page.waitForSelector('#wkst-pane-tasks.active');
    await settled(page);
    assert.equal(await page.title(), 'Tasks | Kestrune');
    assert.ok((await page.$('#nav-tasks.active')) && (await page.$('#overdue-popout[hidden]')));
    assert.deepEqual(await texts('#wkst-nav-sub-tasks'), ['3 open · 2 overdue']);
  });

  await t.test('an overdue task is completed after a question, and reopened by a double click', async () => {
    await press('#wkst-tasks .task-check');
    await press('#db-modal-confirm');
    // The count in the top bar precedes the groups in the page, so it is the first text. It falls
    // from 2 to 1, and the double click brings it back and leaves the Completed group empty and
    // therefore absent.
    assert.deepEqual(await texts('.wkst-group, #topbar-overdue-count'), [
      '1',
      'Overdue',
      'Open',
      'Completed',
    ]);
    await press('.wkst-task.done .wkst-task-body', 2);
    assert.deepEqual(await texts('.wkst-group, #topbar-overdue-count'), ['2', 'Overdue', 'Open']);
  });

  await t.test('a task is added once, edited and deleted', async () => {
    await press('#task-compose-toggle');
    await page.keyboard.press('Tab');
    await press('#task-compose-toggle'); // It stands open after each entry, and many press this before each.
    await page.keyboard.type(HOSTILE);
    // Both clicks run before any answer can arrive, so the second meets an entry that is still
    // being added.
    await page.$eval('#task-compose button.btn-primary', (add) => [add.click(), add.click()]);
    await settled(page);
    assert.equal((await texts('#wkst-tasks .wkst-title')).filter((title) => title === HOSTILE).length, 1);

    await press('#wkst-tasks .wkst-task-body');
    // Sets the field without any input event, so saving must read its present value. An empty date
    // is stored as an empty string, and the untouched priority stays.
    await page.$eval('.wkst-editor input[type="date"]', (field) => Object.assign(field, { value: '' }));
    await assertFlawless();
    await press(action('save-task'));
    const edited = (await stored()).tasks.find(({ title }) => title.startsWith('Request'));
    assert.deepEqual([edited?.dueDate, edited?.priority], ['', 'HIGH']);

    await press('.wkst-task:last-child .wkst-task-body');
    await press(action('delete-task'));
    await press('#db-modal-confirm');
    assert.equal((await stored()).tasks.length, 3);
    // The focused row is gone after the deletion. The focus must move to the task that is now
    // last, not fall back to the body of the page.
    assert.equal(
      await page.evaluate(() => document.activeElement?.closest('.wkst-task')?.matches(':last-child')),
      true,
    );
    assert.deepEqual(await takeToasts(), ['Task updated', 'Task deleted']);
  });

  await t.test('a renamed task is stored once its user knows what another has changed', async () => {
    // Each refusal names one change that the user has not seen. In the second case both the title
    // and the priority differ, so two saves are refused and the third is stored.
    const changes: readonly (readonly [theirs: string, mine: string, refusals: readonly RegExp[]])[] = [
      ["title = 'Ask for ANPR data'", 'Low', [/is now “Ask for ANPR data”\. Nothing/]],
      [
        "title = 'Get ANPR data', priority = 'Critical'",
        'Medium',
        [/is now “Get ANPR data”\. Nothing/, /priority is now “Critical”/],
      ],
    ];
    for (const [theirs, mine, refusals] of changes) {
      await press('#wkst-tasks .wkst-task-body ::-p-text(ANPR)');
      await page.select('.wkst-task-editor [name="priority"]', mine);
      // Must come after the editor was opened, or the editor would start with the new values and
      // there would be no conflict.
      sql(`UPDATE tasks SET ${theirs} WHERE title LIKE '%ANPR%'`);
      for (const refusal of refusals) {
        await press(action('save-task'));
        assert.match((await takeToasts()).join(), refusal);
      }
      await press(action('save-task')); // Decided again.
      // Finding the task by the other user's title also proves that saving the priority did not
      // bring the older title back.
      const task = (await stored()).tasks.find(({ title }) => theirs.includes(title));
      assert.equal(task?.priority, mine);
      await takeToasts();
    }
  });

  await t.test(
    'an added task comes into view behind many older ones, which are drawn as they scroll',
    async () => {
      // Within the statement the array turns into its items joined by commas, which makes one
      // INSERT of 120 rows.
      const old = Array(120).fill(`(${burglary}, 'Old', '2020-01-01')`);
      sql(`INSERT INTO tasks (case_id, title, created_at) VALUES ${old}`);
      await catchUpWithHost(page); // The added task is the newest.
      await press('#nav-tasks');
      await page.focus('#task-compose-title');
      await page.keyboard.type('Call the lab');
      await press('#task-compose button.btn-primary');
      assert.ok(await (await page.$('.wkst-task ::-p-text(Call the lab)'))?.isIntersectingViewport());
      assert.ok((await texts('.wkst-task')).length < 120);
      // Each poll scrolls up again, because older tasks are added above only as the list nears its
      // top. More than 120 means that the old ones are drawn beside the others.
      await page.waitForFunction(() => {
        document.getElementById('wkst-tasks')?.scrollBy(0, -10_000);
        return document.querySelectorAll('.wkst-task').length > 120;
      });
      // Typed without focusing the field again: neither the added task nor the scrolling may take
      // the focus away.
      await page.keyboard.type('Call the owner\nCall the bank\n');
      await settled(page);
      const titles = (await stored()).tasks.map(({ title }) => title);
      assert.equal(titles.filter((title) => /^Call the (owner|bank)$/.test(title)).length, 2);
      // Clears the list for the subtests that follow.
      sql("DELETE FROM tasks WHERE title = 'Old' OR title LIKE 'Call%'");
    },
  );

  await t.test("a finding's notes outlast a redraw and a refusal, and overwrite nothing", async () => {
    sql("UPDATE findings SET severity = 'Med', status = 'In Review' WHERE title LIKE 'Footwear%'");
    await press('#nav-findings');
    await press('.wkst-finding');
    assert.deepEqual(await texts('.wkst-finding-editor option:checked'), ['Med', 'In Review']);
    await page.keyboard.type('Size 44');
    // The other user's change has to come first, since the trigger then refuses each update of a
    // finding, this one included. The save fails, but the count of open findings already reflects
    // the closed one.
    sql(`UPDATE findings SET status = 'Closed' WHERE title LIKE 'Footwear%';
      CREATE TRIGGER refuse BEFORE UPDATE ON findings BEGIN SELECT RAISE(ABORT, 'Disk full'); END`);
    await press(action('save-finding'));
    assert.match((await takeToasts()).join(), /^Saving the finding failed/);
    assert.deepEqual(await texts('#wkst-pane-count-findings'), ['2 open']);
    await assertFlawless();
    sql('DROP TRIGGER refuse');
    await press(action('save-finding'));
    // The default is evaluated only if the list is empty, and then fails the test.
    const [{ description, severity, status } = assert.fail()] = (await stored()).findings;
    // The status was not touched in the editor, so the other user's "Closed" stands beside the new
    // notes.
    assert.deepEqual([description, severity, status], ['Size 44', 'Med', 'Closed']);

    await press('.wkst-finding');
    await page.keyboard.type(', left');
    // Both users go on from "Size 44": one appends ", left" to that line, the other adds a second
    // line. The changes don't overlap, so both are merged without a refusal.
    sql("UPDATE findings SET description = 'Size 44\nMuddy' WHERE title LIKE 'Footwear%'");
    await press(action('save-finding'));
    assert.equal((await stored()).findings[0]?.description, 'Size 44, left\nMuddy');
    await takeToasts();

    await press('.wkst-finding');
    await page.select('.wkst-finding-editor [name="status"]', 'Open');
    // Here both users changed the same field to different values. That can't be merged, so the
    // first save is refused with the other value named, and the second puts "Open" through.
    sql("UPDATE findings SET status = 'Resolved' WHERE title LIKE 'Footwear%'");
    await press(action('save-finding'));
    assert.match((await takeToasts()).join(), /^Footwear impression .*: status is now “Resolved”\. Nothing/);
    await press(action('save-finding')); // Decided again.
    assert.equal((await stored()).findings[0]?.status, 'Open');
    await takeToasts();
  });

  await t.test('notes on a finding that another user has deleted stay in sight', async () => {
    await press('.wkst-finding');
    await page.keyboard.type(', worn heel');
    // A second press on the finding would close its editor, so a question comes up about the
    // unsaved notes. Declining it keeps the editor open.
    await press('.wkst-finding');
    await press('#db-modal .btn-ghost');
    sql("DELETE FROM findings WHERE title LIKE 'Footwear%'");
    await press(action('save-finding'));
    assert.match((await takeToasts()).join(), /^Saving the finding failed/);
    const notes = () => page.$$eval('.wkst-finding-editor textarea', (all) => all.map(({ value }) => value));
    assert.deepEqual(await notes(), ['Size 44, left\nMuddy, worn heel']);
    assert.match(
      (await texts('.wkst-finding-editor .banner')).join(),
      /^Another user has deleted this finding/,
    );
    // There is nothing left to save to, so the button is gone and the text can only be read or
    // copied until the editor is closed.
    assert.equal(await page.$(action('save-finding')), null);
    await assertFlawless();
    await press(action('close-finding'));
    assert.deepEqual(await notes(), []);
  });

  await t.test('a case under review refuses findings and keeps their text', async () => {
    // The case stays under review for the later subtests, which add just comments and tasks to it.
    await page.evaluate((id) => qelApi.caseUpdate(id, { status: 'In Review' }), burglary);
    await press('#nav-findings');
    await press('#finding-compose-toggle');
    await page.keyboard.type('Second van\n');
    assert.deepEqual(await takeToasts(), [
      'Case is locked (Under Review). Change the status before editing.',
    ]);
    assert.equal(await page.$eval('input#finding-compose-title', ({ value }) => value), 'Second van');
  });

  await t.test('a reply written under "Mine" keeps its focus and joins the whole thread', async () => {
    // Takes the comments that start a thread away from the signed-in user, so "Mine" is left with
    // a reply, and the new reply is written under that one.
    sql("UPDATE comments SET author = 'R. Duarte' WHERE reply_to IS NULL");
    await press('#nav-comments');
    await press(pill('comments', 'mine'));
    await press(action('write-reply'));
    await page.keyboard.type('And a ');
    // Draws the list anew in the middle of a sentence. A click made by script doesn't move the
    // focus itself, so the rest of the text arrives only if the redraw keeps it.
    await page.$eval(pill('comments', 'mine'), (redraw) => (redraw as HTMLElement).click());
    await page.keyboard.type('spare.');
    // The double click must send the reply once.
    await press(action('send-reply'), 2);
    await press(pill('comments', 'all'));
    assert.deepEqual((await texts('.wkst-comment.reply > p')).slice(1), ['And a spare.']);
    // A comment that starts a thread counts by its own id, a reply by the id it answers. A single
    // value means that the new reply hangs on the start of the thread, not on the reply it was
    // written under.
    assert.equal(new Set((await stored()).comments.map(({ id, replyTo }) => replyTo ?? id)).size, 1);
    await assertFlawless();
    const spoken = await page.$$eval('.wkst-comment:last-of-type > button', (buttons) =>
      buttons.map(({ ariaLabel }) => ariaLabel),
    );
    assert.deepEqual(spoken, ['Delete comment by ada: "And a spare."', 'Reply to ada: "And a spare."']);

    await press(action('delete-comment'));
    // The first delete button belongs to the start of the thread, so both replies go with it. The
    // s flag lets the dots match across line breaks.
    assert.match(
      (await texts('#db-modal-body')).join(),
      /Its 2 replies are deleted with it:.*: "And a spare\."/s,
    );
    await press('#db-modal-confirm');
    assert.deepEqual(await texts('#wkst-comments'), ['No comments yet.']);
    await takeToasts();
  });

  await t.test('a reply to a comment that another user has deleted stays in sight', async () => {
    await page.evaluate((id) => qelApi.commentsAdd(id, { body: 'Which door?' }), burglary);
    await openCase(page, 'Warehouse');
    await press('#nav-comments');
    await press(action('write-reply'));
    await page.keyboard.type('The one to the yard');
    sql('DELETE FROM comments');
    await press(action('send-reply'));
    assert.match((await takeToasts()).join(), /^Adding the reply failed/);
    const replies = () => page.$$eval('#wkst-comments textarea', (all) => all.map(({ value }) => value));
    assert.deepEqual(await replies(), ['The one to the yard']);
    assert.match((await texts('#wkst-comments .banner')).join(), /^Another user has deleted this comment/);
    await assertFlawless();
    await press(action('close-comment'));
    assert.deepEqual(await texts('#wkst-comments'), ['No comments yet.']);
  });

  await t.test('a task that was saved is not reported as failed when the reload fails', async () => {
    await press('#nav-tasks');
    // Adding a task doesn't need this table, but reading the case does, so the save succeeds and
    // the reload after it fails.
    sql('ALTER TABLE findings RENAME TO unreadable');
    await page.focus('#task-compose-title');
    await page.keyboard.type('Call the locksmith\n');
    await settled(page);
    assert.deepEqual(await takeToasts(), [
      'Task saved, but the view could not refresh. Reload the view to see it.',
    ]);
    await press('#nav-tasks');
    assert.ok(await page.$('#wkst-failure:not([hidden])'));
    // The table must be back before the retry is pressed, and the task saved in between then
    // appears.
    sql('ALTER TABLE unreadable RENAME TO findings');
    await press('#wkst-failure .btn');
    assert.ok(await page.$('#wkst-failure[hidden]'));
    assert.ok((await texts('#wkst-tasks .wkst-title')).includes('Call the locksmith'));
  });

  await t.test('long lists are drawn as they scroll, and the thread opens at its end', async () => {
    // Stored before the case is opened, so that opening it reads the new entries.
    storeManyEntries(workspace, accident, 120);
    await openCase(page, 'Forklift');
    await press('#nav-comments');
    assert.ok(
      await (await page.$('.wkst-comment:last-child ::-p-text(Comment 120)'))?.isIntersectingViewport(),
    );
    await press('#wkst-nav-findings');
    assert.ok((await texts('.wkst-finding')).length < 120);
    // Findings are drawn from the top, so this scrolls down on each poll until the last of the 120
    // is there.
    await page.waitForFunction(() => {
      document.getElementById('wkst-findings')?.scrollBy(0, 10_000);
      return document.querySelectorAll('.wkst-finding').length === 120;
    });
  });

  await t.test("the session's end hides the overdue tasks and resets the filters", async () => {
    // None of the stored findings is resolved, so a filter that outlived the session would show an
    // empty list after the next sign-in.
    await press(pill('findings', 'resolved'));
    assert.deepEqual(await texts('#wkst-findings'), ['No findings match the current filter.']);
    await press('#topbar-overdue-btn');
    lock();
    await page.waitForSelector('#auth-error', { visible: true });
    // Checked before signing in again, while the login screen covers the view: the texts must be
    // gone from the page, not merely hidden.
    assert.deepEqual(await texts('#topbar-overdue-count, #overdue-rows, #wkst-tasks'), ['', '', '']);
    await page.type('#auth-login-pass', `${user.password}\n`);
    await page.waitForSelector('#topbar-overdue-btn', { visible: true });
    await settled(page);
    await press('#nav-findings');
    assert.ok((await page.$(`${pill('findings', 'all')}.active`)) && (await page.$('.wkst-finding')));
  });
});
