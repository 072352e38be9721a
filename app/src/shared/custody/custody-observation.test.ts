/*
 * Checks which custody observations are accepted and how accepted ones are put into words. Both
 * functions are tried on the same faulty values, because the description relies on the strict
 * check and must stay empty when that refuses.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { describeCustodyObservation, isCustodyMultiObservation } from './custody-observation.ts';
import { BASELINE, MISSING, sampleObservation } from './test-observation.ts';

test('an observation that is incomplete or contradicts itself is refused, and has no description', () => {
  const good = sampleObservation();
  assert.ok(isCustodyMultiObservation(good));
  // Each value departs from the good sample in one respect. Where the comparison isn't a match,
  // the exception flag is set too, so that the flag isn't what causes the refusal. The upper-case
  // hash is likewise marked as a mismatch, which leaves its spelling as the fault. A reason code
  // may have 96 characters, so 97 is the first length refused.
  const refused = {
    'no record': null,
    'an unknown member': { ...good, note: '' },
    'roles in another order': { ...good, observations: good.observations.toReversed() },
    'an entry with an unknown member': sampleObservation({ note: '' }),
    'a hash in upper case': sampleObservation(
      { observedHash: BASELINE.toUpperCase(), comparison: 'mismatch' },
      true,
    ),
    'a match of different hashes': sampleObservation({ observedHash: 'b'.repeat(64) }),
    'a baseline without an origin': sampleObservation({ baselineOrigin: null }),
    'a cancelled read': sampleObservation({ ...MISSING, readOutcome: 'cancelled' }, true),
    'a missing file without an exception': sampleObservation(MISSING),
    'a negative size': sampleObservation({ observedSize: -1 }),
    'a long reason': sampleObservation({ reasonCode: 'a'.repeat(97) }),
  };
  for (const [fault, value] of Object.entries(refused)) {
    // The fault's name is the assertion message, so a failure tells which entry caused it.
    assert.deepEqual(
      [isCustodyMultiObservation(value), describeCustodyObservation(value)],
      [false, ''],
      fault,
    );
  }
});

test('an observation is described by what each original showed', () => {
  // A file that was read but has no available baseline compares as 'not_checked'. The description
  // must still say that it was read.
  const unavailable = {
    baselineStatus: 'unavailable',
    baselineHash: null,
    baselineOrigin: null,
    comparison: 'not_checked',
  };
  assert.equal(
    describeCustodyObservation(sampleObservation(unavailable, true), () => 'T'),
    'Primary original: read; baseline authority unavailable. Checked T to T. Attached original: not applicable; no current original. Checked T to T. Photo original: not applicable; no current original. Checked T to T.',
  );
  // The version 1 phrases have none for conflicting baselines, so the wording falls back to 'check
  // unavailable'. There is no completion time either, which gives 'time unavailable'.
  const conflicting = { role: 'primary', readOutcome: 'read', comparison: 'baseline_conflicting' };
  assert.equal(
    describeCustodyObservation({ version: 1, scope: 'primary_only', observations: [conflicting] }),
    'Primary file: check unavailable. Checked time unavailable. Scope: primary only; attachment and photo originals not checked.',
  );
});
