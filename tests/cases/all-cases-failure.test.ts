import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openPageTools } from '../page/open-page-tools.ts';
import { settled } from '../settled.ts';

test('after a failed load, a filter of All Cases loads again and never claims that nothing matches', async (t) => {
  let isBusy = true;
  const { page, signInAs } = await openPageTools(t, {
    'case:countArchived': () => 0,
    'cases:list'() {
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
  await signInAs('viewer');
  await page.evaluate(() => tools.switchView('all-cases'));
  await settled(page);
  assert.equal(await countAfterTyping('f'), 'Unable to load cases. Try again.');
  isBusy = false;
  assert.equal(await countAfterTyping('r'), '1 current case · 0 archived excluded');
});
