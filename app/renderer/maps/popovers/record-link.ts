import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import type { PixelPoint } from '../../../src/shared/maps/projection.ts';
import { el, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { configureMapEntityLink } from '../changes.ts';
import { openBundle } from '../state.ts';
import { getMapLinkGroups, type MapLinkOption } from './link-options.ts';
import { openPopover, shownItem } from './popover.ts';

const recordSelect = () => el<HTMLSelectElement>('maps-link-record-select');
const keyOf = (type: string, id: string): string => `${type}:${id}`;

let options: ReadonlyMap<string, MapLinkOption> = new Map();

/** The record of the case that a pin stands for. */
export const qelRecordLinkPopover = Object.freeze({
  init(): void {
    onMarkup('data-qel-input', { 'maps-link-record': offerSave });
    onMarkup('data-qel-action', {
      'maps-link-save': (button) => runOnce(button, () => link(options.get(recordSelect().value))),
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
  const groups = bundle ? getMapLinkGroups(bundle) : [];
  options = new Map(
    groups.flatMap((group) => group.options.map((option) => [keyOf(option.type, option.id), option])),
  );
  recordSelect().replaceChildren(
    make('option', { value: '' }, 'Choose a case record'),
    ...groups.map((group) =>
      make(
        'optgroup',
        { label: group.label },
        ...group.options.map(({ type, id, label, remark = '' }) =>
          make('option', { value: keyOf(type, id) }, remark + label),
        ),
      ),
    ),
  );
  const linked = keyOf(linkedEntityType, linkedEntityId);
  recordSelect().value = options.has(linked) ? linked : '';
  recordSelect().disabled = !groups.length;
  el('maps-link-current').textContent = linkedEntityLabel
    ? `Linked to ${linkedEntityLabel}`
    : 'No record linked';
  el('maps-link-unlink').hidden = !linkedEntityType;
  offerSave();
}

function offerSave(): void {
  el<HTMLButtonElement>('maps-link-save').disabled = !recordSelect().value;
}

async function link(option: MapLinkOption | null | undefined): Promise<void> {
  const pin = shownItem();
  if (!pin || option === undefined) return;
  if (!(await configureMapEntityLink(pin, option))) return;
  const changed = shownItem();
  if (changed) fill(changed);
}
