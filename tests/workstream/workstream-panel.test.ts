/*
 * Tests the panel beside a case: its lists of findings, tasks and comments, the short forms that
 * add to them, and the ways from it into the Workstream view. Entries are made through the page or
 * through qelApi, and the bundle of the case shows what was stored. The subtests share one page
 * and run in order, so drafts, entries and the status of the case carry over from one to the next.
 * Two of them stop the application's process for a while, to see what the page does with input
 * that has no answer yet.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { addSampleCases, openCase } from '../cases/sample-cases.ts';
import { settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { openSignedIn } from '../signed-in.ts';

/**
 * Exists in the page alone, so it may be used only inside functions that page.evaluate runs there.
 */
declare const qelApi: QelApi;

/**
 * The texts of a row's elements follow each other without a space, which is why a title runs
 * straight into its priority in the expected values.
 */
const rowsOf = (page: Page, tab: string) =>
  page.$$eval(`#ws-${tab} .ws-list > *`, (rows) => rows.map(({ textContent }) => textContent));

test('the panel beside a case', async (t) => {
  const { page, process: app } = await openSignedIn(t);
  await page.setViewport({ width: 1600, height: 900 }); // At this width the panel is open.
  const { burglary } = await addSampleCases(page);
  // The description is one character longer than the 140 that the panel shows: it is cut to 137
  // and three dots. Completing the first task takes it off the list of what is still to be done.
  await page.evaluate(async (id) => {
    await qelApi.findingsAdd(id, { title: 'Tracks', description: 'x'.repeat(141), severity: 'Low' });
    const [task] = (await qelApi.caseGetBundle(id))?.tasks ?? [];
    if (task) await qelApi.tasksUpdate(id, task.id, { completedAt: new Date().toISOString() });
  }, burglary);
  await openCase(page, 'Warehouse');

  await t.test('lists the findings and what is still to be done', async () => {
    const findings = await rowsOf(page, 'findings');
    assert.equal(findings.length, 4);
    assert.ok(findings.includes(`Tracks${'x'.repeat(137)}...LOW · Open`));
    await page.click('#ws-tab-tasks');
    // The due dates are replaced by a fixed word, so that the expected texts don't depend on them:
    // "Due Mar 4 · R. Duarte" would become "Due day · R. Duarte".
    assert.deepEqual(
      (await rowsOf(page, 'tasks')).map((row) => row?.replace(/\w+ \d+ ·/, 'day ·')),
      [
        'Collect second statement from night guardMED · Due day · A. Okafor · Overdue',
        'Compare pry marks with bolt cutterLOW · Due day · R. Duarte',
      ],
    );
  });

  await t.test('keeps a reply until it is sent, whatever happens around it', async () => {
    await page.click('#ws-tab-comments');
    await page.click('[data-bridge-action="write-reply"]');
    await page.keyboard.type('I ask him');
    await page.click('#nav-logout');
    const signOutDialog = await page.waitForSelector('#db-modal-body');
    assert.match(
      (await signOutDialog?.evaluate(({ textContent }) => textContent)) ?? '',
      /login screen\. These are not saved and will be lost: replies\.$/,
    );
    await page.keyboard.press('Escape');
    // The new comment, the redraw by the status and the visit to another case each rebuild the
    // panel around the unsent reply.
    await page.evaluate((id) => qelApi.commentsAdd(id, { body: 'Any news?' }), burglary);
    await page.select('#case-status-select', 'review'); // Draws everything anew.
    await page.waitForFunction(() => document.querySelectorAll('.comment-item').length === 2);
    await openCase(page, 'Invoice');
    await openCase(page, 'Warehouse');
    await page.click('#ws-tab-comments');
    await page.focus('.ws-reply textarea');
    await page.keyboard.press('End');
    await page.keyboard.type(' on Monday.');
    await page.click('[data-bridge-action="send-reply"]');
    await page.waitForFunction(() => document.querySelectorAll('.comment').length === 4);
    assert.equal(await page.$('.ws-reply'), null);
    const comments = await page.evaluate(async (id) => (await qelApi.caseGetBundle(id))?.comments, burglary);
    const question = comments?.find(({ body }) => body.startsWith('Has anyone'));
    const reply = comments?.find(({ body }) => body === 'I ask him on Monday.');
    // The reply must point to the question it was written under and take over that question's
    // context.
    assert.deepEqual([reply?.replyTo, reply?.context], [question?.id, question?.context]);
  });

  await t.test('adds and completes entries, and keeps a draft with its case', async () => {
    const badge = () => page.$eval('#ws-badge-tasks', ({ textContent }) => textContent);
    await page.click('#ws-tab-tasks');
    await page.type('#ws-quick-task-title', 'Call the');
    await openCase(page, 'Invoice');
    await page.click('#ws-tab-tasks');
    // The line break is typed as Enter, which adds the task. With nothing else chosen it gets
    // medium priority and no due date.
    await page.type('#ws-quick-task-title', 'Freeze the account\n');
    await settled(page);
    assert.ok((await rowsOf(page, 'tasks')).includes('Freeze the accountMED · Due —'));
    assert.equal(await badge(), '2');
    await page.click('#ws-tasks .task-check');
    await settled(page);
    assert.equal(await badge(), '1');
    assert.deepEqual(await findFlaws(page), []);

    await openCase(page, 'Warehouse');
    // The draft begun in this case is back, although another task was typed and added in the other
    // case meanwhile.
    assert.equal(await page.$eval('input#ws-quick-task-title', ({ value }) => value), 'Call the');
    await page.click('#ws-tab-comments');
    await page.type('#ws-quick-comment-body', 'Monday is fine.');
    await page.click('#ws-quick-comment .btn');
    await settled(page);
    assert.match((await rowsOf(page, 'comments'))[0] ?? '', /Monday is fine/);
  });

  await t.test('takes the next entries while the host is still storing the first', async () => {
    const entries = ['Lock forced', 'Glass outside', 'Rain since 21:00'];
    const fields = { findings: 'finding-title', tasks: 'task-title', comments: 'comment-body' } as const;
    // An earlier subtest put this case under review, a state in which findings are refused.
    await page.select('#case-status-select', 'active');
    await settled(page);
    // The stopped process answers nothing, while the page goes on taking input. Whatever is sent
    // now stays pending until SIGCONT.
    app.kill('SIGSTOP');
    for (const [tab, field] of Object.entries(fields)) {
      await page.click(`#ws-tab-${tab}`);
      await page.click(`#ws-quick-${field}`, { count: 3 }); // Selects what is left of an earlier draft.
      for (const entry of entries) {
        await page.keyboard.type(entry);
        // Titles are sent by Enter, except the second, which goes by the button like each comment.
        // The next entry is typed without another click, so the focus has to be back in the field
        // by then.
        if (tab === 'comments' || entry === entries[1]) await page.click(`#ws-${tab} .ws-compose .btn`);
        else await page.keyboard.press('Enter');
      }
      // Typed while three entries are pending; their answers must not clear it.
      await page.keyboard.type('Half');
    }
    app.kill('SIGCONT');
    await settled(page);
    const bundle = await page.evaluate((id) => qelApi.caseGetBundle(id), burglary);
    // Findings and comments come newest first in the bundle. Tasks come in another order, so they
    // are sorted by descending id before the comparison with the reversed entries.
    for (const texts of [
      bundle?.findings.map(({ title }) => title),
      bundle?.tasks.toSorted((one, other) => other.id - one.id).map(({ title }) => title),
      bundle?.comments.map(({ body }) => body),
    ]) {
      assert.deepEqual(texts?.slice(0, 3), entries.toReversed());
    }
    for (const field of Object.values(fields)) {
      const left = await page.$eval(`#ws-quick-${field}`, (one) => (one as HTMLInputElement).value);
      assert.equal(left, 'Half');
    }
  });

  await t.test('gives back what could not be stored', async () => {
    const tooLong = 'x'.repeat(1001);
    await page.click('#ws-tab-findings');
    await page.click('#ws-quick-finding-title', { count: 3 });
    // Inserts the whole text in one step instead of a thousand key presses.
    await page.keyboard.sendCharacter(tooLong);
    app.kill('SIGSTOP');
    await page.keyboard.press('Enter');
    await page.keyboard.type('Next');
    app.kill('SIGCONT');
    await page.waitForSelector('.toast.error');
    // The refused title returns in front of what was typed since, joined by a comma, so neither
    // text is lost.
    assert.equal(await page.$eval('input#ws-quick-finding-title', ({ value }) => value), `${tooLong}, Next`);
  });

  await t.test('leads to all of them', async () => {
    await page.click('#ws-tab-comments');
    await page.click('.comment-item');
    await page.waitForSelector('#view-workstream.active');
    assert.ok(await page.$('#nav-comments.active'));
  });

  await t.test('a task chosen in the command palette is shown on the Tasks tab', async () => {
    // Starts on another tab, so that the palette itself has to bring up the tasks.
    await page.click('#nav-findings');
    await page.keyboard.down('Control');
    await page.keyboard.press('k');
    await page.keyboard.up('Control');
    await page.keyboard.type('pry marks with bolt');
    await page.keyboard.press('Enter');
    await settled(page);
    assert.equal(await page.$eval('#wkst-pane-tasks', (pane) => pane.checkVisibility()), true);
  });
});
