/*
 * Runs the whole store against real folders: loading packages, switching modes, answering requests
 * and recovering from damaged records. Each test gets a store in a temporary folder of its own,
 * plus helpers that look at or spoil its files from outside. The tests follow state across steps,
 * so the order of calls within a test matters: what is loaded or removed first decides which later
 * load is refused.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { emptyMap, TEST_KEYS, writeMapPackage } from '../../../tests/maps/map-package.ts';
import { waitFor } from '../../../tests/wait-for.ts';
import { vouchNotNamedByPage } from '../utils/files/index.ts';
import { initializeOfflineMaps } from './offline-map-store.ts';

const rules = { keys: TEST_KEYS, appVersion: '1.0.0' };

/** A store of its own in a new folder, with packages beside it. */
function newStore() {
  // The packages to import and the control folder lie beside the store's root, not in it, so they
  // don't show up when the root is listed.
  const folder = mkdtempSync(join(tmpdir(), 'maps-'));
  const root = join(folder, 'offline-maps');
  // Called again, this opens a second store over the same files, as a restart would. The lock is
  // replaced by one that runs the work at once.
  const open = () =>
    initializeOfflineMaps({ root, ...rules, withLock: (_folder, _operation, work) => work() });
  const store = open();
  // Each load overwrites the same package file, so loads must be awaited one after another.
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
    // Relies on the root existing already: opening the store creates it synchronously.
    write: (name: string, record: unknown) => writeFileSync(join(root, name), JSON.stringify(record)),
    read: (name: string) => JSON.parse(readFileSync(join(root, name), 'utf8')),
    // Installation folders are told from the records beside them by their names, which are 36
    // characters long.
    installations: () => readdirSync(root).filter((name) => name.length === 36),
    hidden: () => readdirSync(root).filter((name) => name.startsWith('.')),
  };
}

const MIB = 1024 ** 2;
const HASH = 'a'.repeat(64);
const ID = '0'.repeat(36);

test('a package is loaded, chosen, left and removed, and the accepted generation stays', async () => {
  const { store, load, read, installations, hidden } = newStore();
  assert.deepEqual(store.configuration(), { enabled: false, digest: null, map: null });
  const empty = await store.status();
  // An empty store is not a failure, so `ok` is true although nothing is ready.
  assert.deepEqual([empty.ok, empty.ready, empty.enabled], [true, false, false]);

  const loaded = await load(5);
  const { digest } = loaded;
  assert.deepEqual(
    [loaded.ok, loaded.ready, loaded.enabled, loaded.map?.name],
    [true, true, false, 'Test world'],
  );
  assert.deepEqual(loaded.change, { previousDigest: null, digest, generation: 5, enabled: false });
  // Null hands the request on to the online maps: loading a package doesn't choose it.
  assert.equal(await store.respond(new Request('qel-map://online/sprites/v4/light.json')), null);

  const chosen = await store.setEnabled(true);
  assert.deepEqual(chosen.change, { previousEnabled: false, enabled: true, digest, generation: 5 });
  assert.equal(store.configuration().installationId, chosen.installationId);
  // The attribution goes first, then each licence under its bare file name, without the
  // `licenses/` folder.
  assert.equal(await store.notices(), `Made for tests\n\nOutlines.txt\n${emptyMap['licenses/Outlines.txt']}`);

  // Generation 5 is now the floor. Generation 4 lies below it, and a second generation 5 with
  // another name has a different manifest, so each is refused for its own reason.
  for (const [generation, name, code] of [
    [4, 'Test world', 'map_generation_rollback'],
    [5, 'Other world', 'map_generation_conflict'],
  ] as const) {
    await assert.rejects(load(generation, { name }), { code });
  }
  // A refused load must leave nothing behind, neither a second installation nor a hidden entry.
  assert.deepEqual([installations().length, hidden()], [1, []]);
  // Generation 5 may be loaded again because it is the very same manifest; 6 and 7 raise the
  // floor. Although three generations have been loaded, just two folders remain.
  for (const generation of [5, 6, 7]) assert.equal((await load(generation)).ready, true);
  assert.equal(installations().length, 2);
  assert.equal((await store.status()).enabled, true);

  const removed = await store.remove();
  const floor = read('accepted.json');
  // Removal clears the package and the mode but not the floor. That is why 6 is refused below
  // while 7, with the same manifest as before, is welcome.
  assert.equal(floor.generation, 7);
  assert.deepEqual(removed.change, { enabled: false, preservedGeneration: 7, acceptedDigest: floor.digest });
  assert.deepEqual([removed.ok, removed.enabled, removed.map, installations()], [true, false, null, []]);
  await assert.rejects(load(6), { code: 'map_generation_rollback' });
  assert.equal((await load(7)).ready, true);
  await store.close();
});

test('requests are answered from the chosen package only, and from its verified bytes', async () => {
  const { root, store, load } = newStore();
  // The padding makes the file larger than 16 MiB, the longest range that one request may get, so
  // that both sides of that limit can be tried.
  const tiles = Buffer.concat([emptyMap['ranges/world.pmtiles'] as Buffer, Buffer.alloc(17 * MIB)]);
  await load(1, { files: { ...emptyMap, 'ranges/world.pmtiles': tiles } });
  const { installationId } = await store.setEnabled(true);
  // The cast leaves out null, which holds because offline maps have just been chosen.
  const ask = (address: string, range?: string, method = 'GET') =>
    store.respond(
      new Request(`qel-map://${address}`, { method, headers: range ? { Range: range } : {} }),
    ) as Promise<Response>;
  const offline = `offline/${installationId}`;
  const world = `${offline}/ranges/world.pmtiles`;
  const size = tiles.length;

  const part = await ask(world, 'bytes=7-106');
  // Both ends of an HTTP range are included, so 7-106 is 100 bytes, while the end of `subarray` is
  // not, hence 107.
  assert.deepEqual(Buffer.from(await part.arrayBuffer()), tiles.subarray(7, 107));
  // Comparing the full set makes an unexpected header fail too. The ETag is the hash of the whole
  // file, not of the part sent.
  assert.deepEqual(Object.fromEntries(part.headers), {
    'accept-ranges': 'bytes',
    'cache-control': 'no-store',
    'content-length': '100',
    'content-range': `bytes 7-106/${size}`,
    'content-type': 'application/octet-stream',
    etag: `"${createHash('sha256').update(tiles).digest('hex')}"`,
  });
  const sprite = await ask(`${offline}/sprites/v4/light.json`);
  assert.deepEqual(
    [sprite.status, sprite.headers.get('Content-Type'), await sprite.text()],
    [200, 'application/json', '{}'],
  );

  // A range past the end is cut short, not refused. 0 to 16 MiB - 1 is exactly 16 MiB and passes;
  // one byte more gets 416, even for HEAD. Without a range, GET would have to send the whole file
  // and is refused, but HEAD sends no body and succeeds. Ranges that are reversed, open at one
  // end, multiple or start at the file's size are refused. A licence gets 404 although it is
  // installed, and another installation's address gets 409.
  const cases: [address: string, range: string | undefined, method: string, status: number][] = [
    [world, `bytes=${size - 5}-${size + 99}`, 'GET', 206],
    [world, `bytes=0-${16 * MIB - 1}`, 'GET', 206],
    [world, `bytes=0-${16 * MIB}`, 'GET', 416],
    [world, `bytes=0-${16 * MIB}`, 'HEAD', 416],
    [world, undefined, 'GET', 416],
    [world, undefined, 'HEAD', 200],
    ...['bytes=10-5', 'bytes=-100', 'bytes=100-', 'bytes=0-1,5-9', `bytes=${size}-${size}`].map(
      (range): [string, string, string, number] => [world, range, 'GET', 416],
    ),
    [`${offline}/glyphs/Noto%20Sans%20Regular/0-255.pbf`, undefined, 'GET', 200],
    [`${offline}/glyphs/Noto%20Sans%20Regular/256-511.pbf`, undefined, 'GET', 404],
    [`${offline}/licenses/Outlines.txt`, undefined, 'GET', 404],
    [`${world}?x`, undefined, 'GET', 403],
    [world, undefined, 'POST', 403],
    ['online/sprites/v4/light.json', undefined, 'GET', 403],
    [`offline/${'0'.repeat(36)}/sprites/v4/light.json`, undefined, 'GET', 409],
  ];
  for (const [address, range, method, status] of cases) {
    assert.equal((await ask(address, range, method)).status, status, `${method} ${address} ${range}`);
  }

  // An installed file is stored under the SHA-256 of its content, which is how the test finds it.
  const folder = join(root, installationId ?? '');
  const file = join(folder, createHash('sha256').update(tiles).digest('hex'));
  // Only the last byte differs and the length stays the same, yet a request for the first ten
  // bytes must fail: the check covers more than the part asked for.
  const changed = Buffer.from(tiles).fill(1, size - 1);
  writeFileSync(file, changed);
  await assert.rejects(ask(world, 'bytes=0-9'), { code: 'map_content_integrity' });
  const { ok, ready, code } = await store.status();
  assert.deepEqual([ok, ready, code], [false, false, 'map_content_integrity']);
  // Once the right bytes are back, the package works again without a new import.
  writeFileSync(file, tiles);
  assert.equal((await ask(world, 'bytes=0-9')).status, 206);
  await store.close();
});

test('damaged records stop the maps, never turn them online, and can be reset', async () => {
  const floor = { generation: 5, digest: HASH };
  // A sound record, from which the cases below depart in one point each.
  const state = { enabled: false, digest: HASH, installationId: ID, generation: 5 };
  // The last element is the code with which a reset is refused; without it the reset must succeed.
  // The first case has a package folder but no accepted generation, and its reset fails for that.
  // The linked choice gets a second hard link, so its content is intact and only the link count is
  // wrong.
  const cases: [
    name: string,
    damage: (store: ReturnType<typeof newStore>) => void,
    code: string,
    afterReset?: string,
  ][] = [
    [
      'no state beside a package',
      ({ root }) => mkdirSync(join(root, ID)),
      'map_state_invalid',
      'map_acceptance_unavailable',
    ],
    ['no state beside a floor', ({ write }) => write('accepted.json', floor), 'map_state_invalid'],
    [
      'a broken state',
      ({ write }) => {
        write('state.json', { ...state, digest: 'x' });
        write('accepted.json', floor);
      },
      'map_state_invalid',
    ],
    [
      'a huge state',
      ({ write }) => {
        // The usual fields are all valid here, so the extra 5000 characters alone must cause the
        // refusal.
        write('state.json', { ...state, more: 'x'.repeat(5000) });
        write('accepted.json', floor);
      },
      'map_state_invalid',
    ],
    ['a broken choice', ({ choice }) => writeFileSync(choice, '{'), 'map_operation_failed'],
    ['a huge choice', ({ choice }) => writeFileSync(choice, ' '.repeat(5000)), 'map_operation_failed'],
    ['no choice', ({ choice }) => rmSync(choice), 'map_operation_failed'],
    ['a linked choice', ({ choice }) => linkSync(choice, `${choice}.2`), 'map_operation_failed'],
  ];
  for (const [name, damage, code, resetCode] of cases) {
    const damaged = newStore();
    const { store } = damaged;
    // The name of a case steers its setup: one that ends in 'choice' needs a choice on disk before
    // it can be spoilt.
    if (name.endsWith('choice')) await store.setEnabled(false);
    damage(damaged);
    const found = await store.status();
    // The mode reads as offline even where the spoilt record or the choice made before said
    // online.
    assert.deepEqual([found.enabled, found.recoveryNeeded, found.code], [true, true, code], name);
    // Null would send the request online, so an unknown mode must give an answer of its own.
    assert.equal((await store.respond(new Request('qel-map://online/x')))?.status, 503, name);
    assert.equal(store.configuration().enabled, true, name);
    if (resetCode) await assert.rejects(store.recover(), { code: resetCode }, name);
    else assert.equal((await store.recover()).ok, true, name);
  }
});

test('the choice of an earlier version stays in force, and is kept apart from then on', async () => {
  const { open, root, choice, write } = newStore();
  // Written before the second store is opened, which then finds a mode in the state but no choice
  // made through `setEnabled`.
  write('state.json', { enabled: true, digest: null, installationId: null, generation: 0 });
  const store = open();
  assert.equal(store.configuration().enabled, true);
  // Opening starts the copy without waiting for it, so the test has to poll for the file.
  await waitFor('the choice to be copied', () => existsSync(choice));
  // With the old record gone, the mode can come only from the copy.
  rmSync(join(root, 'state.json'));
  assert.equal(store.configuration().enabled, true);
});
