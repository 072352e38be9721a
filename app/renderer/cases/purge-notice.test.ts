/*
 * Checks the whole text of the purge notice, once for each of the three reasons it can give for
 * files left behind.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { describePurge } from './purge-notice.ts';

test('the notice of a purge counts what was left behind, and says why', () => {
  const outside = { reason: 'outside_managed_storage' };
  // Two warnings beside one file test the plural and the singular in one sentence.
  assert.equal(
    describePurge('C-1', { cleanupWarnings: [{}, {}], preservedArtifacts: [outside] }),
    'Case C-1 purged with 2 cleanup warnings. 1 file was not removed because it is outside managed storage; see the audit record.',
  );
  // One differing reason is enough to bring the general wording.
  assert.equal(
    describePurge('C-1', { cleanupWarnings: [], preservedArtifacts: [outside, { reason: 'other' }] }),
    "Case C-1 purged. 2 files were not removed because QEL could not confirm they are in this case's managed storage; see the audit record.",
  );
  // Matches by the ending `_package`.
  assert.equal(
    describePurge('C-1', { cleanupWarnings: [], preservedArtifacts: [{ reason: 'unproven_package' }] }),
    'Case C-1 purged. 1 file was not removed because QEL could not prove that it is what was exported; see the audit record.',
  );
});
