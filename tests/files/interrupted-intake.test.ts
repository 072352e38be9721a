/*
 * Kills an intake at each step; the destination must hold the complete file exactly when recovery
 * finds an evidence row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { interruptEverywhere, SELECTED } from './interrupt-everywhere.ts';

test('an intake killed at any moment leaves the original whole and registered, or nothing', () =>
  interruptEverywhere(
    'intake',
    () => {},
    ({ pending, registered, outputs }) => {
      assert.equal(pending, 0);
      assert.deepEqual(outputs, registered.length ? { 'photo.jpg': SELECTED } : {});
    },
  ));
