import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { evidenceChannels } from '../../src/shared/channels/evidence.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { icon, make } from '../page/elements.ts';
import { gateOf } from '../page/role-gates.ts';
import type { PageState } from '../page/state.ts';
import { evidenceFlagTone, integrityMarkOf } from './evidence-marks.ts';

/** The button that shows the result of an item's last integrity check and starts the next one. */
export function integrityShield(
  item: EvidenceItem,
  { evidenceHashPending }: Pick<PageState, 'evidenceHashPending'>,
  idPrefix: 'hash-btn' | 'intake-hash-btn',
): HTMLElement {
  const isPending = evidenceHashPending?.evidenceId === item.id;
  const mark = integrityMarkOf(item, isPending);
  const attributes = {
    type: 'button',
    class: `icon-btn ${mark.tone}`.trim(),
    id: `${idPrefix}-${item.id}`,
    title: mark.title,
    'aria-label': `${mark.title}: ${showHiddenControls(item.originalName)}`,
    disabled: isPending,
    'data-bridge-action': 'evidence-verify-hash',
    'data-evidence-id': item.id,
    ...gateOf(evidenceChannels.evidenceHash),
  };
  return make('button', attributes, isPending ? make('span', { class: 'spinner' }) : icon(mark.icon));
}

/** For everyone who sees the item, also where the role can't start a check: its last one has failed. */
export function failedCheckChip(item: EvidenceItem): HTMLElement[] {
  const { state, tone, title, icon: glyph } = integrityMarkOf(item, false);
  if (state !== 'mismatch' && state !== 'missing') return [];
  const text = state === 'missing' ? 'Missing' : 'Mismatch';
  return [make('span', { class: `chip chip-plain ${tone}`, title }, icon(glyph), text)];
}

/** For an item under custody whose latest event was recorded with a reason, because its check did not pass. */
export const exceptionMark = (reason: string | null | undefined): HTMLElement | '' =>
  reason
    ? make('i', {
        class: 'fa-solid fa-triangle-exclamation tone-warning tone-text',
        role: 'img',
        title: `Recorded with a failed check: ${reason}`,
      })
    : '';

/** One chip for each flag, in the flag's colour. */
export const flagChips = (flags: EvidenceItem['flags'], look: 'chip' | 'chip chip-plain'): HTMLElement[] =>
  flags
    .map(String)
    .map((flag) =>
      make(
        'span',
        { class: `${look} ${evidenceFlagTone(flag)}`, title: flag },
        icon('flag'),
        make('span', { class: 'truncate' }, flag),
      ),
    );
