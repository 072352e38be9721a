/*
 * Translates what is stored about an item into what its badges show. `integrityMarkOf` derives
 * state, icon, colour class and title from the last check result, its time and the baseline hash;
 * `evidenceFlagTone` looks up the colour class of a flag. Both depend on their arguments alone.
 */
import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';

/** How far an item is known to be what it was when it came in. */
export interface IntegrityMark {
  readonly state: 'pending' | 'mismatch' | 'missing' | 'verified' | 'baseline' | 'none';
  /**
   * Passed to `icon` by the badges, except while pending, when `integrityShield` draws its own
   * spinner.
   */
  readonly icon: string;
  /** The class that gives it its colour; '' for one that says nothing yet. */
  readonly tone: string;
  readonly title: string;
}

type Checked = Pick<EvidenceItem, 'sha256Hash' | 'verifiedAt' | 'lastVerifyResult'>;

export function integrityMarkOf(
  { sha256Hash, verifiedAt, lastVerifyResult }: Checked,
  isBeingChecked: boolean,
): IntegrityMark {
  // Comes first, so that the previous verdict is not shown while a new check is running.
  if (isBeingChecked) {
    return { state: 'pending', icon: 'spinner', tone: '', title: 'Checking file integrity' };
  }
  // Without a stored time this stays empty, and each title below falls back to its wording without
  // a date.
  const time = verifiedAt && QelTimeFormat.formatLocalDateTime(verifiedAt);
  // ' Mismatch' is read as 'mismatch'. A null result gives `undefined`, which matches no case.
  switch (lastVerifyResult?.trim().toLowerCase()) {
    case 'mismatch':
      return {
        state: 'mismatch',
        icon: 'triangle-exclamation',
        tone: 'tone-danger',
        title: time
          ? `Hash mismatch detected on ${time}`
          : 'Hash mismatch detected — file may have been altered',
      };
    case 'missing':
      return {
        state: 'missing',
        icon: 'triangle-exclamation',
        tone: 'tone-danger',
        title: time ? `Original not found on ${time}` : 'Original not found at the last check',
      };
    case 'match':
      return {
        state: 'verified',
        icon: 'shield-halved',
        tone: 'tone-success',
        title: time
          ? `Last check matched the recorded baseline on ${time}`
          : 'Historical check matched the recorded baseline; check time unavailable',
      };
  }
  // Also reached by a result that no case knows: a stored hash alone makes an item a baseline,
  // never verified.
  return sha256Hash
    ? { state: 'baseline', icon: 'shield', tone: '', title: 'Baseline hash stored — not yet verified' }
    : { state: 'none', icon: 'shield', tone: '', title: 'No baseline hash stored yet' };
}

const FLAG_TONES: Readonly<Record<string, string>> = {
  Confidential: 'tone-danger',
  'Legal Hold': 'tone-info',
  Privileged: 'tone-court',
  Sensitive: 'tone-warning',
  'Do Not Distribute': 'tone-danger',
  Restricted: 'tone-disposal',
};

/**
 * Outer spaces are ignored but capitals count: ' Legal Hold ' gives 'tone-info', 'legal hold' the
 * neutral tone.
 */
export const evidenceFlagTone = (flag: string): string => FLAG_TONES[flag.trim()] ?? 'tone-neutral';
