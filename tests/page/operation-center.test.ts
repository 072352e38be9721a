/*
 * Takes one long file import through the page's activity drawer, with the host's progress events
 * made up by the test. The subtests share one page and one operation and build on each other: the
 * import that begins before them is reported on, cancelled, completed and closed in turn, so their
 * order matters. Buttons are mostly pressed with the keyboard, and the element that then holds the
 * focus is checked, since a redrawn row could lose it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { FileJobProgressEvent } from '../../app/src/shared/channels/events.ts';
import { settled, tick } from '../open-app.ts';
import { inBothThemes } from '../pictures.ts';
import { findFlaws } from './find-flaws.ts';
import { openPageTools } from './open-page-tools.ts';

test('the user follows long work from anywhere in the page', async (t) => {
  const cancelled: unknown[] = [];
  const { page, signInAs } = await openPageTools(t, {
    'fileJob:cancel': ({ jobId }) => {
      cancelled.push(jobId);
      return { ok: true };
    },
  });
  await page.setViewport({ width: 1100, height: 700 });
  await signInAs('officer');
  await page.evaluate(() => tools.switchView('maps'));

  // The title holds markup, so a drawer that inserted it as HTML would fail the text comparisons
  // below. The returned id ties the job's events to this operation.
  const importing = await page.evaluate(() =>
    tools.qelOperations.begin({
      kind: 'file-import',
      title: 'Importing <b>files</b>',
      steps: ['Hash and verify', 'Register evidence'],
      waitForResult: true,
    }),
  );
  // The given fields are spread last and override the defaults, as the `cancelled` kind and the
  // empty `operationId` do further down.
  const tell = (more: Partial<FileJobProgressEvent>) => {
    const job = { jobId: 'job', type: 'copyFilesAndHash', operationId: importing, kind: 'progress' } as const;
    return page.evaluate((event) => tools.tellOfFileJob(event), { ...job, ...more });
  };
  const textOf = (selector: string) => page.$eval(selector, (element) => element.textContent);
  // Names the focused element by the first of id, label and text that is not empty. An element
  // with neither id nor label is named by its whole text.
  const focused = () =>
    page.evaluate(() => {
      const { id, ariaLabel, textContent } = document.activeElement as HTMLElement;
      return id || ariaLabel || textContent;
    });
  const pressWithKeys = async (selector: string) => {
    await page.focus(selector);
    await page.keyboard.press('Enter');
  };

  await t.test('the drawer tells how far the host is', async () => {
    // The repeats lengthen the name by 120 characters, and it holds markup too. The step line is
    // expected to start at `<i>CAM3`, without the `/store/` folder.
    const currentPath = `/store/<i>CAM3${' warehouse'.repeat(12)}.mp4`;
    await tell({ progress: 58, fileIndex: 7, fileCount: 12, currentPath });
    assert.equal(await textOf('.operation-select .list-row-title'), 'Importing <b>files</b>');
    assert.equal(await textOf('.operation-percent'), '58%');
    assert.match((await textOf('#operation-steps')) ?? '', /7 of 12 - <i>CAM3.*\.mp4Hash and verifyReg/);
    await inBothThemes(page, async (theme) => assert.deepEqual(await findFlaws(page), [], theme));
  });

  await t.test('a question about leaving the page names the work that would end', async () => {
    assert.deepEqual(await page.evaluate(() => tools.listUnsaved()), ['Importing <b>files</b>']);
  });

  await t.test('the drawer covers no button of the view, and no toast covers the drawer', async () => {
    await page.evaluate(() => tools.showToast('Saved', 'success'));
    const [top, ...bottoms] = await page.evaluate(() => {
      const place = (selector: string) => document.querySelector(selector)?.getBoundingClientRect();
      return [place('#operation-drawer')?.top, place('.view.active')?.bottom, place('.toast')?.bottom];
    });
    // A missing element gives `undefined`, which becomes NaN and fails the comparison, so the
    // check cannot pass because nothing was drawn.
    for (const bottom of bottoms) assert.ok(Number(bottom) <= Number(top), `${bottom} is below ${top}`);
  });

  await t.test('work that has run for a minute ends only after a question', async () => {
    await tick(page, 60_000);
    await pressWithKeys('[data-qel-action="operation-cancel"]');
    assert.match(
      (await textOf('#db-modal')) ?? '',
      /Cancel “Importing <b>files<\/b>”\?It has run for 1m 00s\./,
    );
    // The focus starts on the harmless answer, so the Enter that follows keeps the work running
    // and no cancel request reaches the host.
    assert.equal(await focused(), 'Keep running');
    await page.keyboard.press('Enter');
    assert.deepEqual(cancelled, []);
  });

  await t.test('the focus stays on a button while its row changes, and in the row when it goes', async () => {
    await pressWithKeys('[data-qel-action="operation-cancel"]');
    await page.click('#db-modal-confirm');
    // Progress that arrives right after the confirmation changes the row while its button has the
    // focus.
    await tell({ progress: 60 });
    assert.equal(await focused(), 'Cancel Importing <b>files</b>');
    await settled(page);
    // The host gets the job's own id, which the page knows from the progress events, and not the
    // operation's id.
    assert.deepEqual(cancelled, ['job']);
    await tell({ kind: 'cancelled' });
    const heightOf = () => page.$eval('#operation-drawer', (drawer) => drawer.clientHeight);
    const before = await heightOf();
    await page.evaluate((id) => tools.qelOperations.complete(id, '12 files imported'), importing);
    assert.equal(await focused(), 'Importing <b>files</b>12 files imported');
    assert.ok((await heightOf()) < 0.7 * before, 'only the outcome still takes room');
  });

  await t.test('the drawer hides behind a button that opens it again', async () => {
    await pressWithKeys('[aria-label="Minimize file activity drawer"]');
    assert.equal(await focused(), 'file-activity');
    assert.equal(await textOf('#file-activity-count'), '1 finished');
    await page.keyboard.press('Enter');
    assert.equal(await focused(), 'Minimize file activity drawer');
    await pressWithKeys('[data-qel-action="operation-close"]');
    assert.equal(await page.$eval('#operation-drawer', (drawer) => drawer.checkVisibility()), false);
    assert.equal(await focused(), 'nav-dashboard');
  });

  await t.test('the next user sees nothing of it', async () => {
    // Work begins and the session is forgotten in one step, so the operation is still running when
    // its user goes.
    await page.evaluate(() => {
      tools.qelOperations.begin({ title: 'Exporting case package' });
      tools.forgetSession();
    });
    // A late event without an operation arrives while nobody is signed in. It must not leave a row
    // for the viewer.
    await tell({ operationId: '' });
    await signInAs('viewer');
    assert.equal(await page.$('.operation-row'), null);
  });
});
