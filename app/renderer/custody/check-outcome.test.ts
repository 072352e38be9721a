/*
 * Checks which text `checkOutcomeText` gives when no comparison was made.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { checkOutcomeText } from './check-outcome.ts';

test('the review names why an original could not be compared', () => {
  const rows = [
    ['read', 'unavailable', 'photo_read', 'Recorded hash unavailable'],
    ['missing', 'unavailable', 'photo_missing', 'File missing'],
    [
      'not_checked',
      'valid',
      'attachment_outside_managed_storage',
      'Not checked: stored outside managed storage',
    ],
    ['not_checked', 'valid', 'photo_other', 'Check incomplete'],
  ] as const;
  // `comparison` is the same in all rows, so the differing texts come from the other three fields.
  // The last row shows that an unlisted reason code gets the general label.
  for (const [readOutcome, baselineStatus, reasonCode, text] of rows) {
    assert.equal(
      checkOutcomeText({ readOutcome, baselineStatus, reasonCode, comparison: 'not_checked' }),
      text,
    );
  }
});
