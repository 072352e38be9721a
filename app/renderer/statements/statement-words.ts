/*
 * Turns statuses and provider names into the words and chips that the list and the sheet share.
 */
import type { StatementRecord } from '../../src/shared/statements/statement-record.ts';
import { make } from '../page/elements.ts';

/**
 * Without 'none', a caller has to fall back to the revision's own status for an unsigned one.
 */
type Status = StatementRecord['status'] | Exclude<StatementRecord['signatureStatus'], 'none'>;

/**
 * The Record type makes a status without a tone a compile error.
 */
const TONES: Readonly<Record<Status, string>> = {
  draft: 'info',
  finalized: 'success',
  voided: 'neutral',
  acknowledged: 'success',
  pending_wet: 'warning',
  signed_external: 'success',
  signed_wet: 'success',
  declined: 'neutral',
  unavailable: 'neutral',
};

/** "pending_wet" reads "Pending Wet". */
export const displayStatus = (status: Status): string =>
  status.replaceAll('_', ' ').replace(/\b\w/g, (letter) => letter.toUpperCase());

export const statusChip = (status: Status): HTMLElement =>
  make(
    'span',
    { class: `chip tone-${TONES[status]}` },
    make('span', { class: 'dot' }),
    displayStatus(status),
  );

export const providerLabel = (name: string): string => name.trim() || 'Provider not recorded';
