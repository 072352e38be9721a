import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import { isGenericLabel } from '../../../src/shared/maps/item-texts.ts';
import { type MapLabel, selectNonOverlappingMapLabelIndexes } from '../../../src/shared/maps/label-layout.ts';
import { isMarker, type MapScene, markerSizeOf, placeOf } from '../../../src/shared/maps/map-scene.ts';
import { getMarker, type MapMarkerEntry } from '../../../src/shared/maps/markers.ts';
import { iconOf } from './icons.ts';
import { BOLD, drawText, fitText, type Painter, PLAIN, TEXT_SIZE } from './texts.ts';

interface Marker extends MapLabel {
  readonly icon: MapMarkerEntry;
  readonly size: number;
  /** In radians. */
  readonly turn: number;
  readonly text: string;
  readonly note: string;
}

const NOTE_WIDTH = 206;
const LABEL_WIDTH = 154;
const LINE = 16;
/** Between the icon and its label. */
const GAP = 5;
/** A marker whose point lies this far outside may still reach into the canvas. */
const OUTSKIRTS = 130;

/** Draws pins and notes, and the labels for which there is room. */
export function drawMarkers(painter: Painter, scene: MapScene, items: readonly MapItem[]): void {
  const markers: Marker[] = [];
  for (const item of items) {
    const marker = isMarker(item) && layOut(item, scene, markers.length);
    if (marker) markers.push(marker);
  }
  for (const { icon, size, turn, pt } of markers) {
    const image = iconOf(icon.assetUrl, size);
    if (!image) continue;
    if (!turn) {
      painter.drawImage(image, pt.x - size / 2, pt.y - size * icon.anchorY, size, size);
      continue;
    }
    painter.save();
    painter.translate(pt.x, pt.y);
    painter.rotate(turn);
    painter.drawImage(image, -size / 2, -size * icon.anchorY, size, size);
    painter.restore();
  }
  const shown = selectNonOverlappingMapLabelIndexes(markers);
  for (const { index, pt, yOffset, text, note } of markers) {
    if (!shown.has(index)) continue;
    const baseline = pt.y - yOffset - 4;
    drawText(painter, text, { x: pt.x, y: note ? baseline - LINE : baseline });
    if (note) drawText(painter, note, { x: pt.x, y: baseline }, PLAIN);
  }
}

function layOut(item: MapItem, scene: MapScene, index: number): Marker | undefined {
  const { frame, selectedId, positions } = scene;
  const pt = frame.toScreen(placeOf(item, scene));
  if (pt.x < -OUTSKIRTS || pt.x > frame.width + OUTSKIRTS) return undefined;
  if (pt.y < -OUTSKIRTS || pt.y > frame.height + OUTSKIRTS) return undefined;

  const isNote = item.type === 'text';
  const icon = getMarker(isNote ? 'note' : item.iconKey);
  const size = markerSizeOf(item, scene);
  const label = item.label || (isNote ? 'Note' : icon.label);
  const title = fitText(label, BOLD, isNote ? NOTE_WIDTH : LABEL_WIDTH);
  const note = isNote && item.note ? fitText(item.note, PLAIN, NOTE_WIDTH) : null;
  const bearing = icon.rotatesWithTravel ? positions.get(item.id)?.bearing : undefined;
  const heading = frame.straightening?.adjustBearing(bearing ?? 0) ?? bearing ?? 0;
  return {
    index,
    pt,
    icon,
    size,
    turn: bearing === undefined ? 0 : ((heading + icon.travelRotationOffsetDeg) * Math.PI) / 180,
    text: title.text,
    note: note?.text ?? '',
    width: Math.max(title.width, note?.width ?? 0),
    height: note ? TEXT_SIZE + LINE : TEXT_SIZE,
    yOffset: Math.round(size * icon.anchorY) + GAP,
    priority: isNote ? 100 : isGenericLabel(label) ? 1 : 20,
    force: item.id === selectedId,
  };
}
