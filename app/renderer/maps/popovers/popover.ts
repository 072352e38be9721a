import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import type { PixelPoint } from '../../../src/shared/maps/projection.ts';
import { el } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { mapItems } from '../items.ts';
import { isLocked, onMapChanged } from '../state.ts';

const MARGIN = 12;

interface Shown {
  readonly popover: HTMLElement;
  readonly itemId: number;
  readonly isLocked: boolean;
  /** The focus returns to the item's row, which may have been drawn anew by then. */
  readonly isFromList: boolean;
}

let shown: Shown | undefined;
let lifetime: AbortController | undefined;

/** The small editors over the map, and the review of a record. One is open at a time; a press outside it, or Escape, closes it. */
export const qelMapPopovers = Object.freeze({
  init(): void {
    onMarkup('data-qel-action', { 'maps-close-popover': closePopover });
    // Another user may have locked or unlocked the map, or removed the item.
    onMapChanged(() => {
      if (shown && (isLocked() !== shown.isLocked || !shownItem())) closePopover();
    });
  },
});

/** The item whose editor is open, as it is now. */
export const shownItem = (): MapItem | undefined => mapItems().find(({ id }) => id === shown?.itemId);

/** Opens an item's editor beside a place in the window, by default over the map. */
export function openPopover(id: string, item: MapItem, at: PixelPoint = overMap()): void {
  closePopover();
  const popover = el(id);
  const isFromList = document.activeElement === mapRowOf(item.id);
  shown = { popover, itemId: item.id, isLocked: isLocked(), isFromList };
  popover.showPopover();
  const within = (place: number, size: number, room: number) =>
    `${Math.max(MARGIN, Math.min(place + MARGIN, room - size - MARGIN))}px`;
  popover.style.left = within(at.x, popover.offsetWidth, innerWidth);
  popover.style.top = within(at.y, popover.offsetHeight, innerHeight);
  // Not its first field, where Delete would no longer mean the item.
  popover.tabIndex = -1;
  popover.focus({ preventScroll: true });

  lifetime = new AbortController();
  const options = { capture: true, signal: lifetime.signal };
  const closeOutside = ({ target }: Event) => popover.contains(target as Node) || closePopover();
  addEventListener('pointerdown', closeOutside, options);
  addEventListener('focusin', closeOutside, options); // A dialog would open beneath the popover.
  addEventListener('keydown', closeOnEscape, options);
}

/** The item's row in the list of all items, if it is drawn. */
export const mapRowOf = (itemId: number): HTMLElement | null =>
  el('maps-item-list').querySelector(`:scope > [data-item-id="${itemId}"]`);

/** Beside the middle, where an item stands that was chosen in the list. */
function overMap(): PixelPoint {
  const { left, top, width, height } = el('maps-canvas').getBoundingClientRect();
  return { x: left + 0.62 * width, y: top + 0.62 * height };
}

function closeOnEscape(event: KeyboardEvent): void {
  // The open list of a select has the focus on an option, and is closed first.
  if (event.key !== 'Escape' || event.target instanceof HTMLOptionElement) return;
  event.stopPropagation();
  closePopover();
}

export function closePopover(): void {
  lifetime?.abort();
  const closed = shown;
  shown = undefined;
  if (!closed) return;
  const hadFocus = closed.popover.contains(document.activeElement);
  closed.popover.hidePopover();
  if (hadFocus && closed.isFromList) mapRowOf(closed.itemId)?.focus({ preventScroll: true });
}
