/*
 * Takes one valid intake proof and checks that it comes back unchanged, while a copy with one
 * member altered or added, or a value that is no record, gives null.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readVerifiedIntake } from './verified-intake.ts';

test('only a whole proof about the very original counts', () => {
  const sha256 = 'ab'.repeat(32);
  const proof = {
    version: 1,
    sha256,
    sizeBytes: 5,
    startedAt: '2026-01-02T03:04:05.006Z',
    completedAt: '2026-01-02T03:04:05.006Z',
    operationId: 'e2c0a3f4-0000-4000-8000-000000000000',
    sourceKind: 'received_upload_bytes',
  };
  // The original's hash is in capitals here: it is lowered before comparing, while capitals in the
  // proof itself are refused.
  const read = (value: unknown) =>
    readVerifiedIntake(value, {
      sha256: sha256.toUpperCase(),
      sizeBytes: 5,
      sourceKind: 'received_upload_bytes',
    });
  assert.deepEqual(read(proof), proof);
  // An undefined `completedAt` still counts as a key, so the check of the time must catch it;
  // `note` makes eight keys instead of seven.
  const faults: object[] = [
    { version: 2 },
    { sha256: sha256.toUpperCase() },
    { sha256: 'cd'.repeat(32) },
    { sizeBytes: 6 },
    { sizeBytes: '5' },
    { startedAt: '2026-01-02T03:04:05Z' },
    { startedAt: '2026-01-02T03:04:05.007Z' },
    { completedAt: undefined },
    { operationId: '../evidence' },
    { sourceKind: 'selected_source_file' },
    { note: 'more' },
  ];
  for (const fault of faults) assert.equal(read({ ...proof, ...fault }), null, JSON.stringify(fault));
  for (const nothing of [null, [], 'proof']) assert.equal(read(nothing), null);
});
