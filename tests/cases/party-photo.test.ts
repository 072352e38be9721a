/*
 * Gives a person and a vehicle the same picture through the host's API, and checks the answer, the
 * bundle and the thumbnail. It then removes both and checks on the disk that their original
 * pictures went with them. The paths are taken from the bundle before the removal, since
 * afterwards no record is left to name them.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { openSignedIn } from '../signed-in.ts';
import { RED } from './photos.ts';

declare const qelApi: QelApi;

test('a person and a vehicle get a photo, show it, and take it along when they go', async (t) => {
  const { page } = await openSignedIn(t, { role: 'investigator' });
  // The function runs in the page, so the picture comes in as an argument and all that the checks
  // need goes back in one object.
  const { caseId, changed, shown, person, vehicle } = await page.evaluate(async (originalDataUrl) => {
    const { caseId } = await qelApi.caseCreate({ autoCaseNumber: true });
    const { id } = await qelApi.casePersonAdd(caseId, { firstName: 'Bob' });
    const { vehicles = [] } = await qelApi.caseUpdate(caseId, { vehicles: [{ plate: 'A 1' }] });
    const owner = { caseId, entityType: 'person' as const, entityKey: id };
    const photo = { originalDataUrl, originalName: 'photo.png' };
    const changed = await qelApi.caseEntityPhotoSet({ ...owner, ...photo });
    // A person is addressed by the id from casePersonAdd, a vehicle by the key in the list that
    // caseUpdate returns.
    const entityKey = vehicles[0]?._qelEntityId ?? '';
    await qelApi.caseEntityPhotoSet({ caseId, entityType: 'vehicle', entityKey, ...photo });
    const bundle = await qelApi.caseGetBundle(caseId);
    const shown = await qelApi.caseEntityPhotoGet(owner);
    return { caseId, changed, shown, person: bundle?.case.people[0], vehicle: bundle?.case.vehicles[0] };
  }, RED);
  assert.deepEqual([changed.committed, changed.cleanupIncomplete, changed.removed], [true, false, []]);
  assert.equal(shown.dataUri, changed.thumbnailDataUrl);
  assert.deepEqual([person?.hasPhoto, person?.photo], [true, '']);
  assert.deepEqual([vehicle?.hasPhoto, vehicle?.photo], [true, undefined]);

  const originals = [person, vehicle].map((party) => String(party?.photoOriginalPath));
  // Shows that the paths lead to real files; otherwise their absence at the end would prove
  // nothing.
  assert.deepEqual(originals.map(existsSync), [true, true]);
  await page.evaluate(
    async (caseId, personId, vehicleId) => {
      await qelApi.casePersonRemove(caseId, personId);
      const expected = (await qelApi.caseGetBundle(caseId))?.case.vehicles[0] ?? {};
      await qelApi.caseUpdate(caseId, { vehicles: { remove: vehicleId, expected } });
    },
    caseId,
    person?.id ?? 0,
    vehicle?._qelEntityId ?? '',
  );
  assert.deepEqual(originals.map(existsSync), [false, false]);
});
