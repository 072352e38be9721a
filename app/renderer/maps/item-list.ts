/*
 * Keeps a windowed list of the map's items in step with the map and shows a tooltip beside the row
 * that is pointed at or focused. Each map change passes the current items to the list, and a row
 * carries only its item's id, so events find the item again by that id. Choosing a row selects the
 * item, fits the map to it and opens its editor. The one tooltip element is shared by all rows,
 * and a dismissal by Escape is remembered across the pointer and focus events that follow.
 */
import type { MapItem } from '../../src/shared/cases/map-records.ts';
import {
  DRAWN_WITHOUT_MAP,
  formatMapPoint,
  getMapDisplayTypeLabel,
} from '../../src/shared/maps/item-texts.ts';
import { type MapItemType, ofItemType } from '../../src/shared/maps/map-items.ts';
import { getMarker } from '../../src/shared/maps/markers.ts';
import { MAP_MOTION_PACE_OPTIONS } from '../../src/shared/maps/motion.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { countOf } from '../../src/shared/text.ts';
import { el, icon, make, outlineIcon } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { createWindowedList, type WindowedList } from '../page/windowed-list.ts';
import { fitMapItems } from './canvas.ts';
import { setMapsMode } from './changes.ts';
import { mapItems } from './items.ts';
import { openEditorOf } from './popovers/open-editor.ts';
import { isWithoutMap, maps, onMapChanged, selectMapItem } from './state.ts';

const EDGE = 8;

let list: WindowedList<MapItem>;
/**
 * The selection that the list last scrolled to, which tells a new selection from a mere redraw.
 */
let revealedId: number | null = null;
/** The item whose tooltip the user has dismissed, until another one is entered. */
let dismissedId = '';

/** The list of all items: the way to them by keyboard and for screen readers. */
export const qelMapItemList = Object.freeze({
  init(): void {
    const body = el('maps-item-list');
    list = createWindowedList(body, { keyOf: ({ id }) => id, drawRow });
    onMapChanged(drawList);
    onMarkup('data-qel-action', {
      'maps-item'({ dataset }) {
        // The item is looked up at the time of the click, as a row may still stand for one that
        // has since gone.
        const item = itemOf(dataset);
        if (!item) return;
        selectMapItem(item.id);
        if (item.type === 'fov') setMapsMode('select');
        fitMapItems([item], { staysClose: true });
        openEditorOf(item);
      },
    });
    body.addEventListener('contextmenu', (event) => {
      const item = itemOf(rowAt(event)?.dataset);
      if (item?.type !== 'pin') return;
      selectMapItem(item.id);
      openEditorOf(item, { x: event.clientX, y: event.clientY });
    });
    body.addEventListener('pointerover', (event) => showTooltip(rowAt(event)));
    // When the pointer leaves the list, the tooltip goes back to the focused row, if there is one,
    // so that keyboard users do not lose it.
    body.addEventListener('pointerleave', () => showTooltip(rowOf(document.activeElement)));
    body.addEventListener('focusin', (event) => showTooltip(rowAt(event)));
    body.addEventListener('focusout', () => showTooltip(undefined));
    // The tooltip is placed from the row's position on the screen, which scrolling makes stale.
    body.addEventListener('scroll', () => showTooltip(undefined));
    // The capture phase lets Escape be handled here before listeners on the focused row or on
    // `document` in the bubbling phase, such as the map's own keys.
    document.addEventListener('keydown', dismissTooltip, true);
  },
});

/**
 * Dataset values are strings, so the id is compared as one. Without a dataset nothing matches and
 * the result is undefined.
 */
const itemOf = (dataset: DOMStringMap | undefined): MapItem | undefined =>
  mapItems().find(({ id }) => String(id) === dataset?.itemId);

/**
 * Accepts a row or anything inside it. Elements outside the list, and null, give undefined.
 */
const rowOf = (element: Element | null): HTMLElement | undefined =>
  element?.closest<HTMLElement>('#maps-item-list > .list-row') ?? undefined;
const rowAt = ({ target }: Event): HTMLElement | undefined => rowOf(target as Element);

function drawList(): void {
  const items = mapItems();
  el('maps-list-empty').hidden = items.length > 0;
  list.show(items);
  // The list follows the selection only when it changes. Otherwise each redraw would scroll the
  // user back to the selected row.
  if (maps.selectedItemId === revealedId) return;
  revealedId = maps.selectedItemId;
  if (revealedId !== null) list.reveal(revealedId);
}

function drawRow(item: MapItem): HTMLElement {
  const label = showHiddenControls(item.label || getMapDisplayTypeLabel(item));
  const isSelected = item.id === maps.selectedItemId;
  const mark = (name: string, title: string) => {
    const sign = icon(name);
    sign.title = title;
    return sign;
  };
  return make(
    'button',
    {
      type: 'button',
      class: isSelected ? 'list-row active' : 'list-row',
      'aria-current': isSelected && 'true',
      'aria-describedby': 'maps-item-tooltip',
      'data-qel-action': 'maps-item',
      'data-item-id': item.id,
    },
    iconOf(item),
    make(
      'span',
      { class: 'list-row-body' },
      make('span', { class: 'list-row-title truncate block' }, label),
      make('span', { class: 'list-row-meta' }, getMapDisplayTypeLabel(item)),
    ),
    ...(item.linkedEntityLabel ? [mark('link', 'Linked record')] : []),
    ...(item.motionPathId ? [mark('play', 'Motion path')] : []),
  );
}

const ICONS: Readonly<Record<MapItemType, (item: MapItem) => HTMLElement>> = {
  pin: ({ iconKey }) => make('img', { src: getMarker(iconKey).assetUrl, alt: '', draggable: 'false' }),
  circle: () => outlineIcon('circle'),
  rect: () => outlineIcon('square'),
  text: () => outlineIcon('note-sticky'),
  path: () => icon('route'),
  fov: () => icon('eye'),
  arrow: () => icon('arrow-right-long'),
};

/**
 * The arrow's icon also stands in where `ofItemType` finds no entry for the type.
 */
const iconOf = (item: MapItem): HTMLElement => (ofItemType(ICONS, item.type) ?? ICONS.arrow)(item);

/**
 * Shows the tooltip for this row, or hides it when there is no row or its item is gone.
 */
function showTooltip(row: HTMLElement | undefined): void {
  const tooltip = el('maps-item-tooltip');
  const item = itemOf(row?.dataset);
  // Entering another item ends the dismissal. After Escape on item 7, entering 7 again shows
  // nothing, but entering 9 shows its tooltip, and from then on 7 has one again.
  if (item && String(item.id) !== dismissedId) dismissedId = '';
  tooltip.hidden = !row || !item || dismissedId !== '';
  if (!row || !item || tooltip.hidden) return;
  // The text has to be set and the tooltip visible before it is measured below, as a hidden
  // element has no size.
  tooltip.textContent = showHiddenControls(describe(item));
  const { right, top } = row.getBoundingClientRect();
  // Keeps the tooltip EDGE pixels inside the window: with a place of 900, a size of 300 and room
  // for 1000, it starts at 692. If it is larger than the window, the lower bound wins and its
  // start stays visible.
  const within = (place: number, size: number, room: number) =>
    `${Math.max(EDGE, Math.min(place, room - size - EDGE))}px`;
  tooltip.style.left = within(right + EDGE, tooltip.offsetWidth, innerWidth);
  tooltip.style.top = within(top, tooltip.offsetHeight, innerHeight);
}

function describe(item: MapItem): string {
  const { type, motionPathId, motionSpeed, motionDelayMs, pathPoints, linkedEntityLabel, sourceRef, note } =
    item;
  const pace = MAP_MOTION_PACE_OPTIONS.find(({ value }) => value === motionSpeed)?.label ?? 'Person - Medium';
  // Parts that do not apply are false, empty or null and are filtered out, so no separator is left
  // without a text. A pin's delay of 1500 ms reads "+2s".
  return [
    isWithoutMap(item) ? DRAWN_WITHOUT_MAP : formatMapPoint(item),
    type === 'pin' && motionPathId && `Motion: ${pace} +${Math.round(motionDelayMs / 1000)}s`,
    type === 'path' && countOf(pathPoints.length, 'point'),
    linkedEntityLabel && `Linked: ${linkedEntityLabel}`,
    sourceRef && `Ref: ${sourceRef}`,
    note,
  ]
    .filter(Boolean)
    .join(' · ');
}

/** Before any other listener: Escape only takes the tooltip away. */
function dismissTooltip(event: KeyboardEvent): void {
  const row = rowOf(document.activeElement);
  // Escape is used up only while a row has the focus and the tooltip is visible, so a second press
  // reaches the other listeners.
  if (event.key !== 'Escape' || !row || el('maps-item-tooltip').hidden) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  dismissedId = row.dataset.itemId ?? '';
  el('maps-item-tooltip').hidden = true;
}
