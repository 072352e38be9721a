/*
 * Builds the elements that show how an item's originals stood at their last integrity check. The
 * latest custody event is asked first: a check with several observations gives a line for each of
 * them, and another check that can be described gives one paragraph. Failing both, a digital file
 * shows its own hash and last verification. No state is kept here, so the lines have to be built
 * again when the item or its latest event changes.
 */
import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import type { CustodyEvent } from '../../src/shared/custody/custody-event.ts';
import {
  type CustodyObservation,
  type CustodyRole,
  describeCustodyObservation,
  isCustodyMultiObservation,
  needsException,
  ROLE_NAMES,
  rolePhrase,
} from '../../src/shared/custody/custody-observation.ts';
import { intervalText } from '../../src/shared/custody/custody-record-format.ts';
import { fmtBytes } from '../../src/shared/text.ts';
import { formatEvidenceDateTime } from '../evidence/file-display.ts';
import { icon, make } from '../page/elements.ts';
import { fact } from './custody-display.ts';

/**
 * The keys are lower case because the lookup lowers the stored result first.
 */
const LAST_CHECKS = new Map([
  ['match', ['tone-success tone-text', 'Last check matched the recorded baseline']],
  ['mismatch', ['tone-danger tone-text', 'Last check differed from the recorded baseline']],
  ['missing', ['tone-danger tone-text', 'The last check did not find the original']],
]);

/** The check of the latest event; without one, a digital file's own baseline. Empty for an unchecked physical item. */
export function integrityLines(item: EvidenceItem, latestEvent: CustodyEvent | undefined): HTMLElement[] {
  const integrity = latestEvent?.integrity;
  const newer = latestEvent?.newerOriginals;
  // This answer is final even for an empty list of observations: the result is then no lines, not
  // the file's own baseline.
  if (isCustodyMultiObservation(integrity)) {
    return integrity.observations.map((entry, index) => originalLine(entry, index, newer));
  }
  const olderCheck = describeCustodyObservation(integrity, formatEvidenceDateTime);
  if (olderCheck) return [make('p', {}, olderCheck)];
  return item.itemType === 'evidence_file' ? primaryFileLines(item) : [];
}

/**
 * The name shown comes from the position, not from entry.role, so the observations must be in the
 * order of ROLE_NAMES.
 */
function originalLine(
  entry: CustodyObservation['observations'][number],
  index: number,
  newer: readonly CustodyRole[] = [],
): HTMLElement {
  // Comes before the comparison is read, since the latest event says nothing about an original
  // attached after it.
  if (newer.some((role) => role === entry.role)) {
    return make(
      'p',
      { class: 'coc-check muted' },
      icon('minus'),
      `${ROLE_NAMES[index]}: attached after the latest event, not checked yet.`,
    );
  }
  const finding = `${ROLE_NAMES[index]}: ${rolePhrase(entry)}.`;
  // Returns before the interval is built, so an original without a comparison shows no times.
  if (entry.comparison === 'not_applicable')
    return make('p', { class: 'coc-check muted' }, icon('minus'), finding);
  const [tone, iconName] = needsException(entry.comparison)
    ? ['tone-danger', 'triangle-exclamation']
    : ['tone-success', 'circle-check'];
  const interval = intervalText(entry.startedAt ?? '', entry.completedAt ?? '', formatEvidenceDateTime);
  return make(
    'p',
    { class: 'coc-check' },
    make('span', { class: `${tone} tone-text` }, icon(iconName)),
    make('span', {}, finding, ' ', make('span', { class: 'muted block' }, `${interval}.`)),
  );
}

function primaryFileLines(item: EvidenceItem): HTMLElement[] {
  const name = item.storedName || item.originalName || 'Managed digital file';
  // A stored 'MATCH' finds the entry 'match'. A missing or unknown result falls back to 'Not yet
  // verified' in the muted look.
  const [look, lastCheck] = LAST_CHECKS.get(item.lastVerifyResult?.toLowerCase() ?? '') ?? [
    'muted',
    'Not yet verified',
  ];
  const hash = make(
    'span',
    { class: item.sha256Hash && 'hash', title: 'SHA-256' },
    item.sha256Hash || 'Hash unavailable',
  );
  return [
    make(
      'dl',
      { class: 'facts facts-stacked' },
      ...fact('Primary Digital File', make('bdi', {}, name), ` · ${fmtBytes(item.sizeBytes)}`),
      ...fact('SHA-256 Integrity', hash),
    ),
    make(
      'p',
      { class: look },
      `${lastCheck}${item.verifiedAt ? ` · ${formatEvidenceDateTime(item.verifiedAt)}` : ''}`,
    ),
  ];
}
