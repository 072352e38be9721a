/*
 * Edits the angle of one field of view in a small popover. Opening fills the input and passes the
 * item to the shared popover, which keeps its id; saving looks the item up again by that id, so
 * the change applies to its present state.
 */
import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import type { PixelPoint } from '../../../src/shared/maps/projection.ts';
import { clampFovAngle } from '../../../src/shared/maps/shapes.ts';
import { el } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { changeMapItem } from '../changes.ts';
import { closePopover, openPopover, shownItem } from './popover.ts';

const angleField = () => el<HTMLInputElement>('maps-fov-angle-input');

/** How wide a field of view opens. */
export const qelFieldOfViewPopover = Object.freeze({
  init(): void {
    onMarkup('data-qel-action', { 'maps-fov-save': (button) => runOnce(button, save) });
  },
});

export function openFovPopover(item: MapItem, at?: PixelPoint): void {
  el('maps-fov-popover-title').textContent = item.label || 'Field of View';
  // The field shows whole degrees, so saving it untouched stores the rounded angle.
  angleField().value = String(Math.round(clampFovAngle(item.fovAngleDeg)));
  openPopover('maps-fov-popover', item, at);
}

async function save(): Promise<void> {
  const item = shownItem();
  if (!item) return;
  const change = { fovAngleDeg: clampFovAngle(angleField().valueAsNumber) };
  const outcome = {
    done: 'Field of View updated',
    refused: 'Unable to update the Field of View.',
  };
  // A refused change leaves the popover open with the typed angle still in it.
  if (await changeMapItem(item, change, outcome)) closePopover();
}
