/*
 * Draws people on a page with a fake host and checks which photos are asked for and which end up
 * as images. An unfinished photo is a `div`, a finished one an `img`. The host's answers wait
 * behind a gate, so that the state between request and answer can be examined.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openPageScript } from '../page/open-page-modules.ts';
import type { PhotoModules } from '../page/photo-modules.ts';
import { settled } from '../settled.ts';
import { waitFor } from '../wait-for.ts';

declare const photoModules: PhotoModules;

const SVG_PERSON = 3;

test('thumbnails load when they come into view, two at a time, and only for the open case', async (t) => {
  const asked: unknown[] = [];
  // The handler reads this variable at each request. A resolved gate lets later requests straight
  // through, so the second part needs a new one.
  let gate = Promise.withResolvers<void>();
  const page = await openPageScript(t, 'photo-modules', {
    async 'caseEntityPhoto:get'({ entityKey }) {
      asked.push(entityKey);
      await gate.promise;
      return { dataUri: `data:image/${entityKey === SVG_PERSON ? 'svg+xml' : 'png'};base64,AAAA` };
    },
  });
  const draw = (...ids: number[]) => page.evaluate((all) => photoModules.drawPeople(all), ids);
  const drawn = () => page.$$eval('.pa-photo', (all) => all.map(({ localName }) => localName).join(' '));

  await draw(1, 2, SVG_PERSON, 4);
  await waitFor('two requests', () => asked.length >= 2);
  assert.equal(await drawn(), 'div div div div');
  assert.deepEqual(asked, [1, 2]);
  gate.resolve();
  await settled(page);
  // Person 3 was asked for once a slot was free, but an SVG answer isn't drawn. Person 4 is out of
  // view and never asked for.
  assert.deepEqual([await drawn(), asked], ['img img div div', [1, 2, SVG_PERSON]]);

  // The first photo comes from the cache; the case changes while the host is asked for the second.
  gate = Promise.withResolvers();
  await draw(1, 5, 4);
  await waitFor('the request for the new person', () => asked.includes(5));
  await page.evaluate(() => Object.assign(photoModules.state, { activeCaseId: 2 }).activeCaseId);
  gate.resolve();
  await settled(page);
  assert.deepEqual([await drawn(), asked], ['img div div', [1, 2, SVG_PERSON, 5]]);
});
