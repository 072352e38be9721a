import { findingOf } from '../../src/shared/custody/custody-observation.ts';
import type { CustodyCheckResult } from '../../src/shared/custody/custody-recording.ts';

const LABELS: Readonly<Record<string, string>> = {
  match: 'Matches recorded hash',
  mismatch: 'Does not match recorded hash',
  baseline_absent: 'No recorded hash',
  baseline_invalid: 'Recorded hash is invalid',
  baseline_conflicting: 'Recorded hashes conflict',
  baseline_unavailable: 'Recorded hash unavailable',
  not_checked: 'Check incomplete',
  timed_out: 'Check timed out',
  missing: 'File missing',
  unreadable: 'File could not be read',
  changed_during_read: 'File changed during its check',
  not_applicable: 'No associated file',
};

/** The host reads no original that it can't place in managed storage. By the end of the reason code. */
const LOCATION_NOTES = [
  ['_outside_managed_storage', 'Not checked: stored outside managed storage'],
  ['_unverified_location', 'Not checked: storage location could not be verified'],
] as const;

/** What the check of one original found, in the words of the review dialog. */
export function checkOutcomeText(
  result: Pick<CustodyCheckResult, 'readOutcome' | 'comparison' | 'baselineStatus' | 'reasonCode'>,
): string {
  const { readOutcome, baselineStatus, reasonCode } = result;
  const note =
    readOutcome === 'not_checked' && LOCATION_NOTES.find(([ending]) => reasonCode.endsWith(ending));
  if (note) return note[1];
  const status =
    readOutcome === 'read' && baselineStatus === 'unavailable' ? 'baseline_unavailable' : findingOf(result);
  return LABELS[status] ?? 'Check unavailable';
}
