import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import { handlesOf } from '../../../src/shared/maps/hit-test.ts';
import { isMarker, type MapScene } from '../../../src/shared/maps/map-scene.ts';
import { HANDLE, INK } from './colors.ts';
import { drawMarkers } from './markers.ts';
import { drawShape } from './shapes.ts';
import type { Painter } from './texts.ts';

interface Editing {
  /** What is still being drawn, or not yet stored. */
  readonly previews?: readonly MapItem[];
  /** Whether the selected shape can be changed. */
  readonly hasHandles?: boolean;
}

/** Draws everything above the ground of a map: shapes, then pins and notes, each in the order of the items. */
export function drawMapScene(
  painter: Painter,
  scene: MapScene,
  { previews = [], hasHandles = false }: Editing = {},
): void {
  const { items, selectedId } = scene;
  for (const item of items) {
    if (isMarker(item)) continue;
    drawShape(painter, item, scene, { isSelected: item.id === selectedId, isPreview: false });
  }
  for (const item of previews) drawShape(painter, item, scene, { isSelected: false, isPreview: true });
  drawMarkers(painter, scene, items);
  if (previews.some(isMarker)) {
    painter.globalAlpha = 0.6;
    drawMarkers(painter, scene, previews);
    painter.globalAlpha = 1;
  }
  const selected = hasHandles && items.find(({ id }) => id === selectedId);
  if (selected) drawHandles(painter, selected, scene);
}

function drawHandles(painter: Painter, item: MapItem, scene: MapScene): void {
  painter.fillStyle = INK;
  painter.strokeStyle = HANDLE;
  painter.lineWidth = 3;
  for (const { at } of handlesOf(item, scene)) {
    painter.beginPath();
    painter.arc(at.x, at.y, 7, 0, 2 * Math.PI);
    painter.fill();
    painter.stroke();
  }
}
