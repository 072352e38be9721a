/** With this flag, a file can't be removed. */
export const LEGAL_HOLD = 'Legal Hold';

/** The refusals of the host, which the page gives before it asks whether to remove a file. */
export const HELD = `The file has the flag "${LEGAL_HOLD}". Take the flag off before removing the file.`;
export const lockedBefore = (action: 'renaming' | 'removing'): string =>
  `File is locked. Unlock it before ${action}.`;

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
