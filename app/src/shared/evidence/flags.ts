/** With this flag, a file can't be removed. */
export const LEGAL_HOLD = 'Legal Hold';

/** The flags that a file can carry, in the order in which they are offered and stored. */
export const EVIDENCE_FLAGS: readonly string[] = [
  'Confidential',
  LEGAL_HOLD,
  'Privileged',
  'Sensitive',
  'Do Not Distribute',
  'Restricted',
];

/** Known flags first, in their order. */
export const inFlagOrder = (flags: readonly string[]): string[] => [
  ...EVIDENCE_FLAGS.filter((flag) => flags.includes(flag)),
  ...flags.filter((flag) => !EVIDENCE_FLAGS.includes(flag)),
];
