/*
 * Checks the thumbnail cache through load alone: a hit never runs the request callback, so the
 * recorded requests show what was kept and what was dropped. Each test makes its own caches, so no
 * entry carries over.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createPhotoCache } from './photo-cache.ts';

const MIB = 1024 * 1024;
const first24 = [...'abcdefghijklmnopqrstuvwx'];

test('the cache drops the least recently used thumbnail, by count and by size', async () => {
  // In the first case 'a' is used again before 'y' comes, so 'y' pushes out 'b' and only 'b' is
  // requested twice.
  const cases = [
    { name: 'the 25th', bytes: 2, loads: [...first24, 'a', 'y', 'a', 'b'], requests: [...first24, 'y', 'b'] },
    { name: 'over 8 MiB together', bytes: 3 * MIB, loads: [...'abcba'], requests: [...'abca'] },
    { name: 'over 8 MiB alone', bytes: 8 * MIB + 2, loads: [...'aa'], requests: [...'aa'] },
    { name: 'no photo', bytes: 0, loads: [...'aa'], requests: [...'aa'] },
  ];
  for (const { name, bytes, loads, requests } of cases) {
    const cache = createPhotoCache();
    // The cache counts two bytes per character.
    const image = 'x'.repeat(bytes / 2);
    const requested: string[] = [];
    for (const key of loads) {
      const loaded = await cache.load(key, async () => {
        requested.push(key);
        return image;
      });
      assert.equal(loaded.length, image.length, name);
    }
    assert.deepEqual(requested, requests, name);
  }
});

test('loads of one key share a request, and a failed one is asked again', async () => {
  const cache = createPhotoCache();
  const failing = cache.load('a', () => Promise.reject(new Error('Refused')));
  // Joins the pending load, so its own callback never runs.
  const sharing = cache.load('a', async () => 'second request');
  await Promise.all([assert.rejects(failing, /Refused/), assert.rejects(sharing, /Refused/)]);
  assert.equal(await cache.load('a', async () => 'image'), 'image');
});
