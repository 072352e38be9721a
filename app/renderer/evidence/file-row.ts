/*
 * Turns an evidence item and the page state into one list row, put together from an export tick
 * box, a lock mark, the names and the action buttons. Data flows one way: the parts read the item
 * and return elements, so a change shows once the row is built again. No listeners are attached
 * here. Clicks reach handlers registered under the names in the data attributes, such as
 * `evidence-open`. Controls that change the file also take the attributes that `gateOf` gives for
 * their channel.
 */
import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { evidenceChannels } from '../../src/shared/channels/evidence.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { fmtBytes } from '../../src/shared/text.ts';
import { formatLocalDateLabel } from '../../src/shared/values/local-date.ts';
import { icon, make, outlineIcon } from '../page/elements.ts';
import { gateOf } from '../page/role-gates.ts';
import type { PageState } from '../page/state.ts';
import { failedCheckChip, flagChips, integrityShield } from './badges.ts';

/** One row of the Files tab. Its controls carry only the file's id, which their handlers look up again. */
export function buildEvidenceRow(item: EvidenceItem, state: PageState): HTMLElement {
  const isOpen = state.caseWorkspace.selectedEvidenceId === item.id;
  // The displayed name goes through `showHiddenControls` once and is then handed to the parts, so
  // that titles and labels show the same text as the row.
  const name = showHiddenControls(item.originalName);
  const attributes = {
    class: isOpen ? 'list-row active' : 'list-row',
    role: 'listitem',
    tabindex: 0,
    'aria-current': isOpen && 'true',
    'data-qel-activatable': 'true',
    'data-qel-action': 'evidence-open',
    'data-evidence-id': item.id,
  };
  return make(
    'div',
    attributes,
    exportCheckbox(item, name),
    lockMark(item),
    names(item, name),
    actions(item, name, state),
  );
}

/**
 * The tick follows the stored `exportSelected`, a number of which 1 alone counts as ticked. ARIA
 * needs the words "true" or "false", hence `String`.
 */
const exportCheckbox = ({ id, exportSelected }: EvidenceItem, name: string): HTMLElement =>
  make('button', {
    type: 'button',
    class: 'checkbox',
    role: 'checkbox',
    'aria-checked': String(exportSelected === 1),
    'aria-label': `Select ${name} for export`,
    'data-bridge-action': 'evidence-toggle-export',
    'data-evidence-id': id,
    ...gateOf(evidenceChannels.evidenceUpdate),
  });

const lockMark = ({ lockedAt }: EvidenceItem): HTMLElement =>
  make('i', {
    class: `fa-solid lock-mark ${lockedAt ? 'fa-lock tone-warning tone-text' : 'fa-lock-open muted'}`,
    role: 'img',
    title: lockedAt ? 'Locked — filename frozen' : 'Unlocked — filename editable',
  });

function names(item: EvidenceItem, name: string) {
  const { storedName, sizeBytes, eventAt, createdAt, flags } = item;
  // An empty `eventAt` falls back to `createdAt`. Empty parts are dropped before joining, so no
  // separator is left hanging beside a missing size or date.
  const meta = [fmtBytes(sizeBytes), formatLocalDateLabel(eventAt || createdAt)].filter(Boolean).join(' · ');
  return make(
    'div',
    { class: 'list-row-body ev-names' },
    make('span', { class: 'list-row-title truncate', title: name, dir: 'auto' }, name),
    make('span', { class: 'mono truncate', title: storedName }, storedName),
    make(
      'span',
      { class: 'list-row-meta' },
      flags.length ? `${meta} ·` : meta,
      ...failedCheckChip(item),
      ...flagChips(flags, 'chip chip-plain'),
    ),
  );
}

function actions(item: EvidenceItem, name: string, state: PageState): HTMLElement {
  // The label adds the file's name to the title, as in "Remove: scan.pdf", because the same
  // buttons recur in other rows. `attributes` is spread last and would win over a common attribute
  // of the same name.
  const button = (title: string, look: string, glyph: HTMLElement, attributes: Record<string, string>) => {
    const common = { type: 'button', title, 'aria-label': `${title}: ${name}`, 'data-evidence-id': item.id };
    return make('button', { ...common, class: `icon-btn ${look}`, ...attributes }, glyph);
  };
  // Shared by both looks of the flag button, so a file without flags can open the editor too.
  const openFlags = {
    'data-bridge-action': 'intake-open-flag-popup',
    ...gateOf(evidenceChannels.evidenceSetFlags),
  };
  // A note of nothing but spaces trims to an empty string, which takes the button's place among
  // the children.
  return make(
    'span',
    { class: 'row-actions row-slots' },
    integrityShield(item, state, 'hash-btn'),
    item.note.trim() &&
      button('View note', 'ev-note', outlineIcon('comment-dots'), {
        'data-bridge-action': 'evidence-view-note',
      }),
    item.flags.length
      ? button('View flags', 'tone-warning', icon('flag'), openFlags)
      : button('View flags', 'on-hover', outlineIcon('flag'), openFlags),
    button('Remove', 'danger on-hover', outlineIcon('trash-can'), {
      'data-bridge-action': 'evidence-remove',
      ...gateOf(evidenceChannels.evidenceRemove),
    }),
  );
}
