/*
 * Kills the publication of a folder at each step and checks that both of its files arrive together
 * or not at all.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { interruptEverywhere, SELECTED } from './interrupt-everywhere.ts';

test('a folder export killed at any moment leaves the whole package or none, and reports an unaudited one', async () => {
  const phases = new Set<string>();
  const whole = { 'Package/note.txt': Buffer.from('note'), 'Package/photo.jpg': SELECTED };
  await interruptEverywhere(
    'folder',
    () => {},
    ({ phase, pending, isAudited, outputs }) => {
      phases.add(phase);
      const named = (pattern: RegExp) => Object.entries(outputs).filter(([name]) => pattern.test(name));
      // The build folder's name starts with a dot, so this leaves only what a user would see as
      // the export.
      const published = named(/^[^.]/);
      if (published.length) assert.deepEqual(Object.fromEntries(published), whole, phase);
      if (isAudited) assert.ok(published.length, phase);
      const isUnregistered = published.length > 0 && ['prepared', 'published'].includes(phase);
      assert.equal(pending, Number(isUnregistered), phase);
      if (!pending) assert.deepEqual([named(/^\.Package/), isAudited], [[], published.length > 0], phase);
    },
  );
  // All six phases must have occurred, or some checks would have proved nothing.
  assert.equal(phases.size, 6);
});
