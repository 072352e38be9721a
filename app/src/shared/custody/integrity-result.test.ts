/*
 * Checks how the facts about one original turn into a result, and what a custody event and a photo
 * preview then take from it. READ_A describes a primary file that was read and matched, and many
 * rows replace parts of it by spreading. The tables pair such facts with the codes, error or
 * preview they should give, so a new case is usually one more row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  createIntegrityResult,
  custodyScalarFromResult,
  type IntegrityFacts,
  photoPreviewFromResult,
  type RecordedBaseline,
} from './integrity-result.ts';

const [A, B] = ['a'.repeat(64), 'b'.repeat(64)];
const READ_A = {
  identity: { role: 'primary', sourceLocator: '/private/a' },
  baseline: { hash: A },
  read: { outcome: 'read', hash: A },
} as const;

test('only a baseline that the whole history agrees on can match', () => {
  // The first row passes because case and outer spaces don't count and an empty history entry is
  // ignored. The fifth shows that conflicting hashes outrank the issue the caller reports.
  const rows: [RecordedBaseline, reasonCode: string, comparison: string][] = [
    [{ hash: `${A.toUpperCase()} `, recordedHashes: [A, ''] }, 'baseline_valid', 'match'],
    [{ hash: B }, 'baseline_valid', 'mismatch'],
    [{}, 'baseline_absent', 'baseline_absent'],
    [{ hash: A, recordedHashes: ['a'.repeat(40)] }, 'baseline_invalid', 'baseline_invalid'],
    [{ hash: A, recordedHashes: [B], issue: 'unavailable' }, 'baseline_conflicting', 'baseline_conflicting'],
    [{ hash: '', recordedHashes: [A] }, 'baseline_reconciliation_required', 'not_checked'],
    [{ hash: A, issue: 'unavailable' }, 'baseline_history_unavailable', 'not_checked'],
  ];
  for (const [baseline, reasonCode, comparison] of rows) {
    const result = createIntegrityResult({ ...READ_A, baseline });
    assert.deepEqual([result.baseline.reasonCode, result.comparison], [reasonCode, comparison]);
  }
  const excluded = createIntegrityResult({ ...READ_A, selection: { kind: 'excluded' } });
  assert.deepEqual([excluded.comparison, custodyScalarFromResult(excluded)], ['not_checked', null]);
});

test('facts that contradict each other are refused', () => {
  // The last row has the right length but no hexadecimal digits, so length alone is not enough.
  const rows: [IntegrityFacts, RegExp][] = [
    [{ ...READ_A, applicable: false }, /located source/],
    [{ applicable: false }, /cannot contain a file read/],
    [{ read: { outcome: 'not_applicable' } }, /explicit source-free/],
    [{ read: READ_A.read }, /identified source and role/],
    [{ ...READ_A, read: { outcome: 'read', hash: 'x'.repeat(64) } }, /valid observed SHA-256/],
  ];
  for (const [facts, message] of rows) assert.throws(() => createIntegrityResult(facts), message);
});

test('a photo is shown only as an image of bytes that matched, and its path stays out of the answer', () => {
  const jpeg = 'data:image/jpeg;base64,AA';
  // Rows with two problems fix which one is reported: a timed-out read comes before an absent
  // baseline.
  const rows: [IntegrityFacts, dataUri: string, status: string][] = [
    [{}, jpeg, 'match'],
    [{}, 'data:application/pdf;base64,AA', 'unrenderable'],
    [{ baseline: { hash: B } }, jpeg, 'mismatch'],
    [{ baseline: {} }, jpeg, 'no_baseline'],
    [{ baseline: {}, read: { outcome: 'timed_out' } }, jpeg, 'unrenderable'],
    [{ read: { outcome: 'missing', hash: A } }, jpeg, 'missing'],
  ];
  for (const [facts, dataUri, status] of rows) {
    const result = createIntegrityResult({ ...READ_A, derivative: { outcome: 'created' }, ...facts });
    // Spreading copies only enumerable members. Were `integrityResult` to become enumerable, the
    // private path would come along and this comparison would fail.
    assert.deepEqual(
      { ...photoPreviewFromResult(result, dataUri) },
      { status, dataUri: status === 'match' ? jpeg : '' },
    );
  }
});
