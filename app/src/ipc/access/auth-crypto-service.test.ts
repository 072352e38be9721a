/*
 * Runs the hashing service with its real worker thread through overlong texts, failing requests, a
 * hang and closing. Most hashes use 4 rounds, the lowest cost bcrypt takes, to keep the tests
 * quick.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createAuthCryptoService } from './auth-crypto-service.ts';

const FAILED = { message: 'Authentication crypto operation failed.' };

test('a text is never cut to what bcrypt reads of it', async () => {
  const { hash, compare } = createAuthCryptoService();
  // Each é takes two bytes in UTF-8, so 36 of them fill the 72 bytes that bcrypt reads. It would
  // ignore the added "!" and call both texts equal.
  const longest = 'é'.repeat(36);
  const stored = await hash(longest, 4);
  assert.equal(await compare(longest, stored), true);
  assert.equal(await compare(`${longest}!`, stored), false);
  await assert.rejects(hash(`${longest}!`, 4), FAILED);
});

test('a request that fails says nothing of its secret and stops no other', async () => {
  const { hash, hashMany, compareMany } = createAuthCryptoService();
  const stored = await hash('', 4);
  const failing = [hash('secret', 3), hash('secret', 16), hashMany(new Array(33).fill('secret'), 4)];
  for (const request of failing) await assert.rejects(request, FAILED);
  // The malformed hash must answer false without failing the whole batch.
  const entries = [
    { value: 'x', hash: stored },
    { value: '', hash: stored },
    { value: '', hash: 'no hash' },
  ];
  assert.deepEqual(await compareMany(entries), [false, true, false]);
});

test('a thread that hangs is given up with all that waits for it, and the next request gets another', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { hash, hashMany, close } = createAuthCryptoService({ timeoutMs: 6000 });
  // The worker is unreferenced and a mocked timer keeps no process alive.
  const keepAlive = setInterval(() => {}, 1000);
  t.after(() => close().finally(() => clearInterval(keepAlive)));
  // Sixteen hashes at 15 rounds keep the thread busy while the mocked clock jumps ahead; the cheap
  // request queues behind them.
  const waiting = [hashMany(new Array(16).fill('a'), 15), hash('c', 4)];
  const timedOut = { message: 'Authentication crypto operation timed out.' };
  t.mock.timers.tick(6000);
  await Promise.all(waiting.map((request) => assert.rejects(request, timedOut)));
  assert.match(await hash('d', 4), /^\$2b\$04\$/);
});

test('closing refuses what is pending', async () => {
  const { hash, close } = createAuthCryptoService();
  const stopped = { message: 'Authentication crypto service stopped.' };
  // The rejection is awaited from before the closing, so it never counts as unhandled.
  const refused = assert.rejects(hash('a', 12), stopped);
  await close();
  await refused;
  assert.match(await hash('c', 4), /^\$2b\$04\$/);
});
