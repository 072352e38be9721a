/*
 * Creates a case over the bridge, without the page's forms, gives it a person, an asset, a place,
 * vehicles and a task, and checks what the host then returns. All calls run one after another
 * inside a single evaluation in the page, since later ones need the ids from earlier ones. Only
 * plain results come back, and the assertions run in the test process.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { openSignedIn } from '../signed-in.ts';

declare const qelApi: QelApi;

test('a case is created, gets its parties, and opens with them', async (t) => {
  const { page, user } = await openSignedIn(t, { role: 'investigator' });
  const { created, bundle, listed, stale } = await page.evaluate(async () => {
    const created = await qelApi.caseCreate({ autoCaseNumber: true, title: 'Burglary', status: 'Intake' });
    const { caseId } = created;
    const { id } = await qelApi.casePersonAdd(caseId, { firstName: 'Bob', role: 'Witness' });
    await qelApi.casePersonUpdate(caseId, id, { lastName: 'Ray' });
    await qelApi.caseAssetAdd(caseId, { name: 'Safe', value: '250' });
    const { id: placeId } = await qelApi.casePlaceAdd(caseId, { city: 'Here' });
    await qelApi.casePlaceRemove(caseId, placeId);
    const before = await qelApi.caseGetBundle(caseId);
    // Both saves send the revision read before either of them. The first is accepted and changes
    // it, so the second is out of date and must fail instead of replacing plate A 1 with B 2.
    const save = (plate: string) =>
      qelApi.caseUpdate(caseId, {
        vehicles: [{ plate }],
        expectedVehiclesRevision: before?.case.vehiclesRevision ?? '',
      });
    await save('A 1');
    // The refusal is turned into text within the page, so that the evaluation goes on and can
    // return it with the other results.
    const stale = await save('B 2').catch((error) => String(error));
    await qelApi.tasksAdd(caseId, { title: 'Call Bob' });
    return {
      created,
      stale,
      bundle: await qelApi.caseGetBundle(caseId),
      listed: await qelApi.casesList(),
    };
  });

  assert.match(created.caseNo, /^CASE-\d{4}-0001$/);
  assert.equal(created.renumbered, false);
  assert.deepEqual(created.refreshHints.slice(0, 4), ['cases', 'dashboard', 'allCases', 'activeCase']);
  const { people, assets, places, vehicles, lossImpact } = bundle?.case ?? {};
  assert.deepEqual(
    [people?.[0]?.firstName, people?.[0]?.lastName, people?.[0]?.role],
    ['Bob', 'Ray', 'Witness'],
  );
  // The value was given as the text "250" but comes back as a number and is added up in the loss
  // figures. The place was added and removed again, so its list is empty.
  assert.deepEqual([assets?.[0]?.value, lossImpact?.assetCalc, places], [250, 250, []]);
  assert.match(String(stale), /Vehicle details changed\. Reload the case before saving\./);
  assert.deepEqual([vehicles?.length, vehicles?.[0]?.plate], [1, 'A 1']);
  assert.equal(bundle?.tasks[0]?.title, 'Call Bob');
  assert.deepEqual(
    listed.map(({ caseNo, openTasksCount }) => [caseNo, openTasksCount]),
    [[created.caseNo, 1]],
  );
  const changes = bundle?.logs.filter(
    ({ category, message }) => category === 'Case' && !message?.startsWith('Case created'),
  );
  // One name must remain once duplicates are dropped. The check also fails if no entry was logged
  // at all, as the list would then be empty.
  assert.deepEqual([...new Set(changes?.map(({ actor }) => actor))], [user.username]);
});
