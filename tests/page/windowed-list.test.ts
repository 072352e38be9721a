/*
 * Checks a list of thousands of rows that keeps just a few of them in the document. The test
 * builds the list in a page, hands it new rows again and again, and after each step compares the
 * number of drawn rows, the scroll position and the focus with what a full list would show.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WindowedList } from '../../app/renderer/page/windowed-list.ts';
import { openPageScript } from './open-page-modules.ts';

interface Row {
  readonly id: number;
  readonly text: string;
}

declare const list: WindowedList<Row>;

test('a windowed list holds only the rows in view, and keeps its place and the focus', async (t) => {
  const page = await openPageScript(t, 'view-modules');
  await page.evaluate(() => {
    const body = document.createElement('div');
    // At 300 pixels, ten rows of 30 fit into view. The list starts out hidden, so a row revealed
    // now can be scrolled to only later.
    Object.assign(body, { id: 'rows', className: 'list', hidden: true }).style.height = '300px';
    document.getElementById('view-all-cases')?.replaceChildren(body);
    viewModules.switchView('all-cases');
    const drawRow = ({ id, text }: Row) => {
      const row = Object.assign(document.createElement('div'), { id: `row-${id}`, tabIndex: 0 });
      row.style.height = '30px';
      row.append(text, Object.assign(document.createElement('button'), { title: 'Remove' }));
      return row;
    };
    Object.assign(globalThis, {
      list: viewModules.createWindowedList(body, { keyOf: ({ id }) => id, drawRow }),
    });
  });
  const show = (length: number, text: string) =>
    page.evaluate(
      (rows) => list.show(rows),
      Array.from({ length }, (_, id) => ({ id, text })),
    );
  // Fewer than 40 row elements count as windowed. `focus` names the row and the focused element,
  // which tells a row's button from the row itself.
  const look = () =>
    page.$eval('#rows', (body) => ({
      isWindowed: body.querySelectorAll('[id^="row-"]').length < 40,
      height: body.scrollHeight,
      top: body.scrollTop,
      focus: `${document.activeElement?.closest('[id^="row-"]')?.id} ${document.activeElement?.localName}`,
    }));

  // A hidden list scrolls to the row once it is shown.
  await show(5000, 'old');
  await page.evaluate(() => list.reveal(2000));
  await page.$eval('#rows', (body) => body.removeAttribute('hidden'));
  await (await page.waitForSelector('#row-2000 button'))?.focus();
  // 5000 rows of 30 pixels make 150,000, and row 2000 starts at 2000 × 30 = 60,000.
  const revealed = { isWindowed: true, height: 150_000, top: 60_000, focus: 'row-2000 button' };
  assert.deepEqual(await look(), revealed);

  await show(5000, 'new');
  assert.equal(await page.$eval('#row-2000', (row) => row.textContent), 'new');
  assert.deepEqual(await look(), revealed);

  await page.$eval('#rows', (body) => body.scrollTo(0, 0));
  await page.waitForSelector('#row-0');
  // Row 2000 is now far out of view, but has to stay in the document, or its button would lose the
  // focus.
  assert.deepEqual(await look(), { ...revealed, top: 0 });

  await page.focus('#row-0');
  await page.keyboard.press('End');
  await page.keyboard.press('ArrowUp');
  // The lowest scroll position is 150,000 - 300 = 149,700. Row 4998 is already in view there, so
  // the arrow key must not scroll.
  assert.deepEqual(await look(), { ...revealed, top: 149_700, focus: 'row-4998 div' });

  // The ids now end at 4997, so the focused row 4998 is gone.
  await show(4998, 'new');
  assert.match((await look()).focus, /^row-4997 div/, 'the neighbour of a removed row');

  await show(3, 'few');
  assert.equal(await page.$eval('#rows', (body) => body.textContent), 'fewfewfew');
});
