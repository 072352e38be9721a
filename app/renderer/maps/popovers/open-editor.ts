import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import type { PixelPoint } from '../../../src/shared/maps/projection.ts';
import { isLocked } from '../state.ts';
import { openFovPopover } from './field-of-view.ts';
import { openPathMotionPopover } from './path-motion.ts';
import { openMapLinkPopover } from './record-link.ts';

/** Opens what an item has beside its details: a pin's record, a path's marker, how wide a field of view opens. */
export function openEditorOf(item: MapItem, at?: PixelPoint): void {
  if (isLocked()) return;
  if (item.type === 'pin') openMapLinkPopover(item, at);
  else if (item.type === 'path') openPathMotionPopover(item, at);
  else if (item.type === 'fov') openFovPopover(item, at);
}
