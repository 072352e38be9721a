/*
 * Runs the All Cases view on stubbed database handlers: the test switches a busy flag and a change
 * stamp by hand and counts the reads of the list. A filter must retry a failed load, while
 * entering the view again reads the list only if the stamp has moved.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openPageTools } from '../page/open-page-tools.ts';
import { settled } from '../settled.ts';

test('after a failed load, a filter of All Cases loads again and never claims that nothing matches', async (t) => {
  let isBusy = true;
  let stamp = '1';
  let reads = 0;
  const { page, signInAs } = await openPageTools(t, {
    'case:countArchived': () => 0,
    'case:getChangeStamp': () => stamp,
    'cases:list'() {
      reads += 1;
      if (isBusy) throw new Error('The database is busy.');
      return [
        { id: 1, caseNo: 'C-1', title: 'Fraud', type: '', priority: 'MED', status: 'Active', openedAt: '' },
      ];
    },
  });
  const countAfterTyping = async (text: string) => {
    await page.type('#allcases-search', text);
    await settled(page);
    return page.$eval('#allcases-count', ({ textContent }) => textContent);
  };
  const enter = async () => {
    await page.evaluate(() => tools.switchView('all-cases'));
    await settled(page);
  };
  await signInAs('viewer');
  await enter();
  assert.equal(await countAfterTyping('f'), 'Unable to load cases. Try again.');
  isBusy = false;
  // Typing adds to the field, so the search is now “fr”, which the title Fraud still matches.
  assert.equal(await countAfterTyping('r'), '1 current case · 0 archived excluded');

  // The loads above have raised the count already, so it starts again from zero.
  reads = 0;
  await enter();
  assert.equal(reads, 0); // Nothing in the database has changed.
  stamp = '2';
  await enter();
  assert.equal(reads, 1);
});
