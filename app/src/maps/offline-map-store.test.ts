import assert from 'node:assert/strict';
import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { noFileLinks } from '../../../tests/lacking.ts';
import { emptyMap, TEST_KEYS, writeMapPackage } from '../../../tests/maps/map-package.ts';
import { vouchNotNamedByPage } from '../utils/files/index.ts';
import { initializeOfflineMaps } from './offline-map-store.ts';

const rules = { keys: TEST_KEYS, appVersion: '1.0.0' };

/** A store of its own in a new folder, with packages beside it. */
function newStore() {
  const folder = mkdtempSync(join(tmpdir(), 'maps-'));
  const root = join(folder, 'offline-maps');
  const open = () =>
    initializeOfflineMaps({ root, ...rules, withLock: (_folder, _operation, work) => work() });
  const store = open();
  async function load(generation = 1, change: Parameters<typeof writeMapPackage>[1] = {}) {
    const file = await writeMapPackage(join(folder, 'a.qelmap'), { generation, ...change });
    return store.importFile(vouchNotNamedByPage(file));
  }
  return {
    root,
    open,
    store,
    load,
    choice: join(`${root}-control`, 'choice/selection.json'),
    write: (name: string, record: unknown) => writeFileSync(join(root, name), JSON.stringify(record)),
    read: (name: string) => JSON.parse(readFileSync(join(root, name), 'utf8')),
    installations: () => readdirSync(root).filter((name) => name.length === 36),
    hidden: () => readdirSync(root).filter((name) => name.startsWith('.')),
  };
}

const hash = 'a'.repeat(64);
const id = '0'.repeat(36);

test('a package is loaded, chosen, left and removed, and the accepted generation stays', async () => {
  const { store, load, read, installations, hidden } = newStore();
  assert.deepEqual(store.configuration(), { enabled: false, digest: null, map: null });
  const empty = await store.status();
  assert.deepEqual([empty.ok, empty.ready, empty.enabled], [true, false, false]);

  const loaded = await load(5);
  const { digest } = loaded;
  assert.deepEqual(
    [loaded.ok, loaded.ready, loaded.enabled, loaded.map?.name],
    [true, true, false, 'Test world'],
  );
  assert.deepEqual(loaded.change, { previousDigest: null, digest, generation: 5, enabled: false });
  assert.equal(await store.respond(new Request('qel-map://online/sprites/v4/light.json')), null);

  const chosen = await store.setEnabled(true);
  assert.deepEqual(chosen.change, { previousEnabled: false, enabled: true, digest, generation: 5 });
  assert.equal(store.configuration().installationId, chosen.installationId);
  assert.equal(await store.notices(), `Made for tests\n\nOutlines.txt\n${emptyMap['licenses/Outlines.txt']}`);

  for (const [generation, name, code] of [
    [4, 'Test world', 'map_generation_rollback'],
    [5, 'Other world', 'map_generation_conflict'],
  ] as const) {
    await assert.rejects(load(generation, { name }), { code });
  }
  assert.deepEqual([installations().length, hidden()], [1, []]);
  for (const generation of [5, 6, 7]) assert.equal((await load(generation)).ready, true);
  assert.equal(installations().length, 2);
  assert.equal((await store.status()).enabled, true);

  const removed = await store.remove();
  const floor = read('accepted.json');
  assert.equal(floor.generation, 7);
  assert.deepEqual(removed.change, { enabled: false, preservedGeneration: 7, acceptedDigest: floor.digest });
  assert.deepEqual([removed.ok, removed.enabled, removed.map, installations()], [true, false, null, []]);
  await assert.rejects(load(6), { code: 'map_generation_rollback' });
  assert.equal((await load(7)).ready, true);
  await store.close();
});
