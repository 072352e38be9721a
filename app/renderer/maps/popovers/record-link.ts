/*
 * Links a pin to a record of the open case, or unlinks it, through a popover with a grouped select
 * and a search. Opening it fills the controls from the pin and keeps the options in `groups`,
 * which listing, searching and saving all read. The select holds only keys, from which saving
 * finds the option again. After a successful change the controls are filled anew from the item
 * then shown.
 */
import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import type { PixelPoint } from '../../../src/shared/maps/projection.ts';
import { el, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { createRowSearch } from '../../page/row-search.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { configureMapEntityLink } from '../changes.ts';
import { openBundle } from '../state.ts';
import { getMapLinkGroups, type MapLinkGroup, type MapLinkOption } from './link-options.ts';
import { openPopover, shownItem } from './popover.ts';

/** A case can have thousands of files: too many to build at each opening, and to scroll through. */
const MAX_LISTED = 100;

const recordSelect = () => el<HTMLSelectElement>('maps-link-record-select');
const search = () => el<HTMLInputElement>('maps-link-search');
/**
 * The type keeps records with equal ids apart: `person:7` is not `asset:7`.
 */
const keyOf = ({ type, id }: { readonly type: string; readonly id: string }): string => `${type}:${id}`;
const textOf = ({ remark = '', label }: MapLinkOption): string => remark + label;
const findRecords = createRowSearch(textOf);

let groups: readonly MapLinkGroup[] = [];

/** The record of the case that a pin stands for. */
export const qelRecordLinkPopover = Object.freeze({
  init(): void {
    onMarkup('data-qel-input', { 'maps-link-record': offerSave, 'maps-link-search': listFound });
    onMarkup('data-qel-action', {
      'maps-link-save': (button) => runOnce(button, () => link(chosenRecord())),
      'maps-link-unlink': (button) => runOnce(button, () => link(null)),
    });
  },
});

export function openMapLinkPopover(pin: MapItem, at?: PixelPoint): void {
  fill(pin);
  openPopover('maps-link-popover', pin, at);
}

function fill({ linkedEntityType, linkedEntityId, linkedEntityLabel }: MapItem): void {
  const bundle = openBundle();
  groups = bundle ? getMapLinkGroups(bundle) : [];
  // Has to be cleared before the listing, which reads it.
  search().value = '';
  // The limit counts for each group: two groups of 80 need no search, one of 101 does.
  el('maps-link-search-field').hidden = groups.every(({ options }) => options.length <= MAX_LISTED);
  listRecords(linkedEntityType && keyOf({ type: linkedEntityType, id: linkedEntityId }));
  recordSelect().disabled = !groups.length;
  el('maps-link-current').textContent = linkedEntityLabel
    ? `Linked to ${linkedEntityLabel}`
    : 'No record linked';
  el('maps-link-unlink').hidden = !linkedEntityType;
  // Comes last, since it reads the choice that the new list has set.
  offerSave();
}

/** Offers the first records of each group that the search finds, and the chosen one. */
function listRecords(chosen: string): void {
  const listed = groups.flatMap(({ label, options }) => {
    const found = findRecords(options, search().value);
    // The chosen record stays even beyond the limit. With 250 found and the 180th chosen, 101 are
    // listed and the last row announces 149 more.
    const shown = found.filter((record, index) => index < MAX_LISTED || keyOf(record) === chosen);
    const rows = shown.map((record) =>
      make('option', { value: keyOf(record), selected: keyOf(record) === chosen }, textOf(record)),
    );
    const others = found.length - shown.length;
    if (others)
      rows.push(make('option', { disabled: true }, `${others.toLocaleString('en-US')} more: use the search`));
    return rows.length ? make('optgroup', { label }, ...rows) : [];
  });
  recordSelect().replaceChildren(make('option', { value: '' }, 'Choose a case record'), ...listed);
}

/** Chooses the first record found, so that the user sees at once whether it is the right one. */
function listFound(): void {
  listRecords('');
  // The placeholder stands outside the groups and is passed over. With a blank search it stays
  // chosen, and saving is disabled.
  const first = recordSelect().querySelector<HTMLOptionElement>('optgroup > option');
  if (first && search().value.trim()) first.selected = true;
  offerSave();
}

/**
 * Looks through all options, not just the listed ones; the placeholder matches none.
 */
const chosenRecord = (): MapLinkOption | undefined =>
  groups.flatMap(({ options }) => options).find((record) => keyOf(record) === recordSelect().value);

function offerSave(): void {
  el<HTMLButtonElement>('maps-link-save').disabled = !recordSelect().value;
}

/**
 * `null` unlinks, whereas `undefined` means that nothing is chosen and ends without a change.
 */
async function link(option: MapLinkOption | null | undefined): Promise<void> {
  const pin = shownItem();
  if (!pin || option === undefined) return;
  if (!(await configureMapEntityLink(pin, option))) return;
  // Asked again after the wait, as the popover may have closed or turned to another item.
  const changed = shownItem();
  if (changed) fill(changed);
}
