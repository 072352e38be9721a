/*
 * Turns the pins and notes of a map into laid-out markers and paints their icons and labels.
 * Layout comes first and needs only the scene; its result goes to the icon drawing and, mostly by
 * way of the choice of labels, to the label drawing. Texts are measured through a cache per item,
 * while place, size and turn are worked out at each call.
 */
import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import { isGenericLabel } from '../../../src/shared/maps/item-texts.ts';
import {
  LABEL_GAP,
  type MapIcons,
  type ShownMapLabel,
  selectNonOverlappingMapLabelIndexes,
} from '../../../src/shared/maps/label-layout.ts';
import { isMarker, type MapScene, markerSizeOf, placeOf } from '../../../src/shared/maps/map-scene.ts';
import { getMarker, type MapMarkerEntry } from '../../../src/shared/maps/markers.ts';
import { iconOf } from './icons.ts';
import { BOLD, drawText, fitText, oncePerItem, type Painter, PLAIN, TEXT_SIZE } from './texts.ts';

/** What a pin or note says. It stays the same from frame to frame. */
interface Texts {
  readonly label: string;
  readonly note: string;
  readonly width: number;
  readonly height: number;
  readonly priority: number;
}

export interface Marker extends ShownMapLabel, Texts {
  readonly icon: MapMarkerEntry;
  /** In radians. */
  readonly turn: number;
}

const NOTE_WIDTH = 206;
const LABEL_WIDTH = 154;
const LINE = 16;
/** A marker whose point lies this far outside may still reach into the canvas. */
const OUTSKIRTS = 130;

const iconOfItem = ({ type, iconKey }: MapItem): MapMarkerEntry =>
  getMarker(type === 'text' ? 'note' : iconKey);

const textsOf = oncePerItem((item): Texts => {
  const isNote = item.type === 'text';
  const given = item.label || (isNote ? 'Note' : iconOfItem(item).label);
  const label = fitText(given, BOLD, isNote ? NOTE_WIDTH : LABEL_WIDTH);
  // A note's text is drawn only for items of type 'text'. Null for an empty one keeps the height
  // at a single line.
  const note = isNote && item.note ? fitText(item.note, PLAIN, NOTE_WIDTH) : null;
  return {
    label: label.text,
    note: note?.text ?? '',
    width: Math.max(label.width, note?.width ?? 0),
    height: note ? TEXT_SIZE + LINE : TEXT_SIZE,
    priority: isNote ? 100 : isGenericLabel(given) ? 1 : 20,
  };
});

/** The pins and notes that reach into the canvas. */
export function layOutMarkers(items: readonly MapItem[], scene: MapScene): Marker[] {
  const markers: Marker[] = [];
  for (const item of items) {
    const marker = isMarker(item) && layOut(item, scene);
    if (marker) markers.push(marker);
  }
  return markers;
}

function layOut(item: MapItem, scene: MapScene): Marker | undefined {
  const { frame, selectedId, positions } = scene;
  // In a frame 1000 wide, points from x = -130 to 1130 are kept.
  const pt = frame.toScreen(placeOf(item, scene));
  if (pt.x < -OUTSKIRTS || pt.x > frame.width + OUTSKIRTS) return undefined;
  if (pt.y < -OUTSKIRTS || pt.y > frame.height + OUTSKIRTS) return undefined;

  const icon = iconOfItem(item);
  const size = markerSizeOf(item, scene);
  // Undefined keeps the icon upright, whereas a bearing of 0 is a real direction: with an offset
  // of 90 it gives a turn of π/2.
  const bearing = icon.rotatesWithTravel ? positions.get(item.id)?.bearing : undefined;
  const heading = frame.straightening?.adjustBearing(bearing ?? 0) ?? bearing ?? 0;
  // `index` holds the item's id, not its position in the list; chooseLabels finds the lifts by it.
  return {
    ...textsOf(item),
    index: item.id,
    pt,
    icon,
    size,
    turn: bearing === undefined ? 0 : ((heading + icon.travelRotationOffsetDeg) * Math.PI) / 180,
    yOffset: Math.round(size * icon.anchorY) + LABEL_GAP,
    force: item.id === selectedId,
  };
}

export function drawIcons(painter: Painter, markers: readonly Marker[]): void {
  // The image is asked for at the density used for rounding. At 2, a place of 10.3 becomes
  // round(20.6) / 2 = 10.5.
  const density = devicePixelRatio;
  // An icon between two pixels would be blurred, and slower to draw.
  const onPixel = (place: number) => Math.round(place * density) / density;
  for (const { icon, size, turn, pt } of markers) {
    const image = iconOf(icon.assetUrl, size, density);
    // Not loaded yet: the pin is left out of this drawing, and listeners of onIconLoaded hear when
    // it can be drawn.
    if (!image) continue;
    const [left, top] = [-size / 2, -size * icon.anchorY];
    if (!turn) {
      painter.drawImage(image, onPixel(pt.x + left), onPixel(pt.y + top), size, size);
      continue;
    }
    painter.save();
    // With the origin on the marker's point, the icon turns about that point and not about its own
    // corner.
    painter.translate(pt.x, pt.y);
    painter.rotate(turn);
    painter.drawImage(image, left, top, size, size);
    painter.restore();
  }
}

/**
 * The markers whose labels don't cover each other, for `drawLabels`. They must come as they are drawn. With `icons`, those
 * of other markers, too.
 */
export function chooseLabels(markers: readonly Marker[], icons?: MapIcons): readonly Marker[] {
  const shown = selectNonOverlappingMapLabelIndexes(markers, icons);
  return markers.flatMap((marker) => {
    const lift = shown.get(marker.index);
    // A lift of 0 is a label shown in its usual place, so only undefined drops the marker.
    return lift === undefined ? [] : { ...marker, lift };
  });
}

export function drawLabels(painter: Painter, markers: readonly Marker[]): void {
  for (const { pt, yOffset, lift = 0, label, note } of markers) {
    // With y = 200, yOffset = 30 and no lift, the baseline is 166. A note's text takes it, and its
    // label moves up to 150.
    const baseline = pt.y - yOffset - lift - 4;
    drawText(painter, label, { x: pt.x, y: note ? baseline - LINE : baseline });
    if (note) drawText(painter, note, { x: pt.x, y: baseline }, PLAIN);
  }
}
