export const CHECKED_AT = '2026-03-05T09:00:00.000Z';
export const BASELINE = 'a'.repeat(64);

/** The entry of a primary file that is gone. */
export const MISSING = { observedHash: null, readOutcome: 'missing', comparison: 'not_checked' };

/** For tests: the observation of an item whose only original, the primary file, matched unless `primary` says otherwise. */
export function sampleObservation(primary: object = {}, requiresException = false) {
  const interval = { startedAt: CHECKED_AT, completedAt: CHECKED_AT };
  const absent = (role: string) => ({
    role,
    baselineHash: null,
    baselineOrigin: null,
    observedHash: null,
    ...interval,
    readOutcome: 'not_applicable',
    comparison: 'not_applicable',
    reasonCode: `${role}_not_applicable`,
    baselineStatus: 'absent',
  });
  const matched = {
    ...absent('primary'),
    baselineHash: BASELINE,
    baselineOrigin: 'verified_intake',
    observedHash: BASELINE,
    readOutcome: 'read',
    comparison: 'match',
    reasonCode: 'primary_match',
    baselineStatus: 'valid',
  };
  const observations = [{ ...matched, ...primary }, absent('attachment'), absent('photo')];
  return { version: 2, scope: 'current_originals', ...interval, observations, requiresException };
}
