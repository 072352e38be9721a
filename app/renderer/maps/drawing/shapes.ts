/*
 * Draws the shapes of a map, each with an outline in screen pixels and a label. The item's type
 * selects a drawing function, which runs after colours, line width and dashes have been set on the
 * painter and may change them, since they are set anew for each shape. It returns the place for
 * the label, which is written last, or undefined for none.
 */
import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import { MAP_ITEM_COLOR, ofItemType } from '../../../src/shared/maps/map-items.ts';
import type { MapScene, ShapeType } from '../../../src/shared/maps/map-scene.ts';
import { DIRECTION_ARROW, getDirectionArrowSize } from '../../../src/shared/maps/markers.ts';
import type { PixelPoint } from '../../../src/shared/maps/projection.ts';
import {
  boxOnScreen,
  circleOnScreen,
  lineOnScreen,
  sectorOnScreen,
} from '../../../src/shared/maps/shapes.ts';
import { colorOf, FIELD_OF_VIEW, INK, PATH, PATH_PREVIEW, PREVIEW } from './colors.ts';
import { iconOf } from './icons.ts';
import { BOLD, drawText, fitText, oncePerItem, type Painter } from './texts.ts';

const LABEL_WIDTH = 206;
const FULL_CIRCLE = 2 * Math.PI;

const labelOf = oncePerItem(({ label }) => fitText(label, BOLD, LABEL_WIDTH).text);

interface Look {
  readonly isSelected: boolean;
  /** Still being drawn, or not yet stored. */
  readonly isPreview: boolean;
}

/** Draws the outline, and returns the middle of its label's baseline. */
type DrawShape = (painter: Painter, item: MapItem, scene: MapScene, look: Look) => PixelPoint | undefined;

const SHAPES: Readonly<Record<ShapeType, DrawShape>> = {
  circle(painter, item, { frame }) {
    const { centre, radius } = circleOnScreen(item, frame);
    painter.beginPath();
    painter.arc(centre.x, centre.y, radius, 0, FULL_CIRCLE);
    // Filled before the stroke, so that the faint fill doesn't tint the inner half of the outline.
    fill(painter, 0.1);
    painter.stroke();
    return { x: centre.x, y: centre.y - radius - 10 };
  },

  rect(painter, item, { frame }) {
    const corners = boxOnScreen(item, frame);
    trace(painter, corners);
    painter.closePath();
    fill(painter, 0.08);
    painter.stroke();
    // Taken over all corners, so the label is centred above the box whatever their order or tilt.
    const [left, right] = [Math.min(...corners.map(({ x }) => x)), Math.max(...corners.map(({ x }) => x))];
    // A box whose top is at y = 10 would have its label at 2; the lower limit of 14 keeps the text
    // inside the canvas.
    return { x: (left + right) / 2, y: Math.max(14, Math.min(...corners.map(({ y }) => y)) - 8) };
  },

  arrow(painter, item, { frame }, { isSelected }) {
    // Both points must exist, as the cast checks nothing.
    const [start, end] = lineOnScreen(item, frame) as [PixelPoint, PixelPoint];
    trace(painter, [start, end]);
    painter.stroke();
    const size = getDirectionArrowSize(frame.view.zoom, isSelected);
    const head = iconOf(DIRECTION_ARROW.assetUrl, size);
    // Until the image of the head has loaded, the arrow is a bare line.
    if (head) {
      painter.save();
      painter.translate(end.x, end.y);
      // An arrow to the right has the angle 0 and turns its head by a quarter, so the image has to
      // point up.
      painter.rotate(Math.atan2(end.y - start.y, end.x - start.x) + Math.PI / 2);
      painter.drawImage(head, -size / 2, -size / 2, size, size);
      painter.restore();
    }
    return { x: (start.x + end.x) / 2, y: (start.y + end.y) / 2 - 10 };
  },

  fov(painter, item, { frame }) {
    const sector = sectorOnScreen(item, frame);
    if (!sector) return undefined;
    const { apex, aim, radius, heading, half } = sector;
    painter.beginPath();
    painter.moveTo(apex.x, apex.y);
    // The arc continues from the apex, which adds the first straight side; closing the path adds
    // the second.
    painter.arc(apex.x, apex.y, radius, heading - half, heading + half);
    painter.closePath();
    fill(painter, 0.18);
    painter.stroke();
    painter.lineWidth = 2;
    painter.setLineDash([5, 5]);
    // Starts a new path, without which the sector's outline would be stroked again with dashes.
    trace(painter, [apex, aim]);
    painter.stroke();
    painter.setLineDash([]);
    return { x: aim.x, y: aim.y - 10 };
  },

  path(painter, item, { frame }, { isSelected }) {
    const points = lineOnScreen(item, frame);
    painter.lineWidth = isSelected ? 5 : 4;
    trace(painter, points);
    painter.stroke();
    // Ends the dashes of a preview, so that the rings around the points are solid.
    painter.setLineDash([]);
    painter.lineWidth = 2;
    painter.fillStyle = INK;
    points.forEach(({ x, y }, index) => {
      const isEnd = index === 0 || index === points.length - 1;
      painter.beginPath();
      painter.arc(x, y, isEnd ? 4 : 3, 0, FULL_CIRCLE);
      painter.fill();
      painter.stroke();
    });
    // Of three points the second, of four the third. Without points this is undefined, and no
    // label is drawn.
    const middle = points[Math.floor(points.length / 2)];
    return middle && { x: middle.x, y: middle.y - 10 };
  },
};

const OWN_COLORS: Readonly<Record<string, string>> = { path: PATH, fov: FIELD_OF_VIEW };

const previewColorOf = ({ type }: MapItem): string => (type === 'path' ? PATH_PREVIEW : PREVIEW);

/** Draws a circle, box, arrow, field of view or path, with its label. */
export function drawShape(painter: Painter, item: MapItem, scene: MapScene, look: Look): void {
  const draw = ofItemType(SHAPES, item.type);
  // Types without a drawing function end here, which lets drawMapScene pass pins among its
  // previews.
  if (!draw) return;
  const ownColor = OWN_COLORS[item.type];
  // A preview's colour goes before all others; paths and fields of view ignore the item's own
  // colour.
  painter.strokeStyle = look.isPreview ? previewColorOf(item) : (ownColor ?? colorOf(item));
  painter.fillStyle = ownColor ?? MAP_ITEM_COLOR;
  painter.lineWidth = look.isSelected ? 4 : 3;
  painter.lineCap = 'round';
  painter.lineJoin = 'round';
  painter.setLineDash(look.isPreview ? [6, 6] : []);
  const baseline = draw(painter, item, scene, look);
  painter.setLineDash([]);
  if (baseline && item.label) drawText(painter, labelOf(item), baseline);
}

function trace(painter: Painter, points: readonly PixelPoint[]): void {
  painter.beginPath();
  // On an empty path the first lineTo only sets the starting point, so no moveTo is needed.
  for (const { x, y } of points) painter.lineTo(x, y);
}

function fill(painter: Painter, opacity: number): void {
  // The opacity must return to 1, or the outline and label that follow would be as faint as the
  // fill.
  painter.globalAlpha = opacity;
  painter.fill();
  painter.globalAlpha = 1;
}
