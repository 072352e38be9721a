/*
 * Builds the DOM of one intake row from an evidence item, the name to show for it and the page
 * state. No listener is attached here: the row and its buttons carry an action name and the item's
 * id as data attributes, and a handler finds the item again from that id. The flag chips and the
 * flag icon share one set of attributes, so both open the same editor for the same item.
 */
import type { EvidenceItem } from '../../../src/shared/cases/evidence-item.ts';
import { evidenceChannels } from '../../../src/shared/channels/evidence.ts';
import { splitSourceName } from '../../../src/shared/evidence/proposed-name.ts';
import { showHiddenControls } from '../../../src/shared/reports/html.ts';
import { icon, make, outlineIcon } from '../../page/elements.ts';
import { gateOf } from '../../page/role-gates.ts';
import type { PageState } from '../../page/state.ts';
import { failedCheckChip, flagChips, integrityShield } from '../badges.ts';

/** One file of the intake list: its original name over the name that it has or would get. */
export function intakeRow(item: EvidenceItem, name: string, state: PageState): HTMLElement {
  const { id, originalName, lockedAt } = item;
  const isSelected = id === state.intake.selectedEvidenceId;
  // The id leaves as text through the dataset, so the view's select handler turns it back into a
  // number before it compares ids.
  const attributes = {
    class: `list-row intake-row${isSelected ? ' active' : ''}${lockedAt ? ' locked' : ''}`,
    id: `intakef-${id}`,
    role: 'listitem',
    tabindex: 0,
    'aria-current': isSelected && 'true',
    'data-qel-action': 'intake-select-file',
    'data-qel-activatable': 'true',
    'data-evidence-id': id,
  };
  // The same text serves as title and tooltip, so a name cut short by the truncation can still be
  // read in full.
  const shownName = showHiddenControls(originalName);
  const title = make('span', { class: 'list-row-title truncate', title: shownName, dir: 'auto' }, shownName);
  return make(
    'div',
    attributes,
    make(
      'span',
      { class: 'intake-type mono truncate' },
      splitSourceName(item).extension.toUpperCase() || 'FILE',
    ),
    make(
      'div',
      { class: 'list-row-body' },
      make(
        'div',
        { class: 'line' },
        title,
        ...failedCheckChip(item),
        ...flagButtons(item, 'chip chip-plain'),
      ),
      make('span', { class: 'list-row-meta mono', title: name }, name),
    ),
    lockedAt
      ? make('span', { class: 'chip intake-state tone-neutral' }, icon('lock'), 'Locked')
      : make('span', { class: 'chip intake-state tone-success' }, icon('check'), 'Ready'),
    make(
      'span',
      { class: 'row-actions', 'data-bridge-stop-prop': true },
      integrityShield(item, state, 'intake-hash-btn'),
      flagsButton(item),
      downloadButton(item, state.bundle?.case.id),
      removeButton(item),
    ),
  );
}

/**
 * Holds no element id, because an item with three flags gets three chip buttons from these
 * attributes and an id must be unique on the page. Callers spread it first, then add their own
 * members.
 */
const opensFlagEditor = ({ id }: EvidenceItem) => ({
  type: 'button',
  title: 'View flags',
  'data-bridge-action': 'intake-open-flag-popup',
  ...gateOf(evidenceChannels.evidenceSetFlags),
  'data-evidence-id': id,
});

/** The item's flags; each opens the flag editor. */
export const flagButtons = (item: EvidenceItem, look: Parameters<typeof flagChips>[1]): HTMLElement[] =>
  flagChips(item.flags, look).map((chip) =>
    make('button', { ...opensFlagEditor(item), class: 'flag-button', 'data-qel-role-display': true }, chip),
  );

function flagsButton(item: EvidenceItem): HTMLElement {
  // Decides tone and icon together: one flag or more gives the warning tone with icon(), none
  // gives outlineIcon().
  const hasFlags = item.flags.length > 0;
  return make(
    'button',
    {
      ...opensFlagEditor(item),
      id: `intake-file-flag-${item.id}`,
      class: `icon-btn${hasFlags ? ' tone-warning' : ''}`,
      'aria-label': `View flags: ${showHiddenControls(item.originalName)}`,
    },
    (hasFlags ? icon : outlineIcon)('flag'),
  );
}

function downloadButton(
  { id, path, storedName, originalName }: EvidenceItem,
  caseId: number | undefined,
): HTMLElement {
  // Uses || so that an empty stored name also falls back: '' with 'clip 1.mp4' downloads as 'clip
  // 1.mp4'.
  const name = storedName || originalName;
  const attributes = {
    type: 'button',
    id: `intake-download-${id}`,
    class: 'icon-btn',
    title: `Download as ${name}`,
    'data-bridge-action': 'intake-download-file',
    'data-file-path': path,
    'data-file-name': name,
    'data-evidence-id': id,
    'data-case-id': caseId,
    ...gateOf(evidenceChannels.evidenceSaveAs),
  };
  return make('button', attributes, icon('download'));
}

function removeButton({ id, originalName }: EvidenceItem): HTMLElement {
  // The title is the same on every row, so the label adds the file's name to tell the buttons
  // apart.
  const attributes = {
    type: 'button',
    class: 'icon-btn danger',
    title: 'Remove file',
    'aria-label': `Remove file ${showHiddenControls(originalName)}`,
    'data-bridge-action': 'intake-remove-file',
    'data-evidence-id': id,
    ...gateOf(evidenceChannels.evidenceRemove),
  };
  return make('button', attributes, outlineIcon('trash-can'));
}
