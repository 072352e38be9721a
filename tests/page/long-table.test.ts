/*
 * Fills a table in a browser with 1000 rows and checks that few have content at first, that
 * scrolling to the end brings in the rest, and that the height stays the same meanwhile. A short
 * refill then has to replace the long one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openPageScript } from './open-page-modules.ts';

test('a long table draws the rows that the user comes near to, and is as high as all of them', async (t) => {
  const page = await openPageScript(t, 'view-modules');
  await page.evaluate(() => {
    const view = document.getElementById('view-all-cases');
    if (view) view.innerHTML = '<table class="table"><tbody id="rows"></tbody></table>';
    viewModules.switchView('all-cases');
  });
  const fill = (count: number) =>
    page.evaluate((length) => {
      const rows = document.getElementById('rows');
      const drawRow = (index: number) => {
        const row = document.createElement('tr');
        row.insertCell().textContent = `row ${index}`;
        return row;
      };
      if (rows) viewModules.fillTable(rows, [...Array(length).keys()], drawRow);
    }, count);
  const look = () =>
    page.evaluate(() => {
      // A row counts as drawn once it has text, so empty rows that only hold space are not
      // counted.
      const rows = [...(document.getElementById('rows')?.children ?? [])];
      return {
        drawn: rows.filter((row) => row.textContent).length,
        last: rows.filter((row) => row.textContent).at(-1)?.textContent,
        height: document.getElementById('rows')?.getBoundingClientRect().height ?? 0,
      };
    });

  await fill(1000);
  const first = await look();
  assert.ok(first.drawn < 200, `${first.drawn} rows at first`);

  await page.$eval('#view-all-cases', (view) => view.scrollTo(0, view.scrollHeight));
  // Rows are awaited, since they need not be there as soon as the scroll call returns.
  await page.waitForFunction(
    () => document.getElementById('rows')?.lastElementChild?.textContent === 'row 999',
  );
  const whole = await look();
  assert.equal(whole.drawn, 1000);
  assert.ok(Math.abs(whole.height - first.height) < 2, `${first.height} px became ${whole.height}`);

  await fill(3);
  // Setting the height to 0 on both sides leaves it out of the comparison.
  assert.deepEqual({ ...(await look()), height: 0 }, { drawn: 3, last: 'row 2', height: 0 });
});
