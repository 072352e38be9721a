import type { MapItem } from '../../../shared/cases/map-records.ts';
import { type Box, boxesOverlap, discBox, joinBoxes } from '../../../shared/graph/geometry.ts';
import { markerViewOn, planAtZoom, planOnScreen } from '../../../shared/maps/building-plan.ts';
import type { ShownPlan } from '../../../shared/maps/incident-map-scene.ts';
import { createMapFrame, type MapFrame } from '../../../shared/maps/map-frame.ts';
import { isMarker } from '../../../shared/maps/map-scene.ts';
import type { PixelPoint } from '../../../shared/maps/projection.ts';
import type { RetainedMapGeometry } from '../../../shared/maps/retained-geometry.ts';
import { circleOnScreen, lineOnScreen } from '../../../shared/maps/shapes.ts';
import type { Region } from './visible-point.ts';

interface Crop extends Region, PixelPoint {}

const SMALLEST_CROP = { width: 180, height: 140 };

/** Cuts the empty ground around an interior plan away. Null where the plan isn't drawn alone. */
export function getInteriorPlanCropLayout(
  mapItems: readonly MapItem[],
  plan: ShownPlan,
  { view, frameWidth, frameHeight, captureWidth, captureHeight }: RetainedMapGeometry,
): Crop | null {
  if (markerViewOn(planAtZoom(plan, view.zoom)) !== 'interior') return null;
  const frame = createMapFrame(view, { width: frameWidth, height: frameHeight });
  const { centre, width, height, turn } = planOnScreen(plan, frame);
  const [cos, sin] = [Math.abs(Math.cos(turn)), Math.abs(Math.sin(turn))];
  const half = { x: (cos * width + sin * height) / 2, y: (sin * width + cos * height) / 2 };
  const bounds = boundsOf([
    { x: centre.x - half.x, y: centre.y - half.y },
    { x: centre.x + half.x, y: centre.y + half.y },
    ...mapItems.flatMap((item) => withRoom(item, outlineOf(item, frame))),
  ]);
  const cut = (start: number, end: number, whole: number, smallest: number) => {
    const from = Math.min(Math.max(0, start), Math.max(0, whole - smallest));
    return [from, Math.max(from + smallest, Math.min(whole, end))] as const;
  };
  const [x, right] = cut(bounds.left, bounds.right, captureWidth, SMALLEST_CROP.width);
  const [y, bottom] = cut(bounds.top, bounds.bottom, captureHeight, SMALLEST_CROP.height);
  const crop = captionsOf({ width: captureWidth, height: captureHeight }).reduce<Box>(
    (box, caption) => (boxesOverlap(box, caption) ? joinBoxes([box, caption]) : box),
    { left: x, top: y, right, bottom },
  );
  return { x: crop.left, y: crop.top, width: crop.right - crop.left, height: crop.bottom - crop.top };
}

/** The corners in which such a picture says what it is. A crop shows each of them whole, or nothing of it. */
const captionsOf = ({ width, height }: Region): readonly Box[] => [
  { left: 0, top: 0, right: Math.min(width, 480), bottom: Math.min(height, 130) },
  { left: Math.max(0, width - 110), top: Math.max(0, height - 45), right: width, bottom: height },
];

/** Names reach no farther from their items, in pixels of the map. Those of pins may stand in a pile, above or below. */
export const LABEL_REACH = { aside: 110, up: 160, down: 140 };
const SHAPE_LABEL_REACH = { aside: 105, up: 26, down: 3 };
const LINE_REACH = { aside: 3, up: 3, down: 3 };

/** The points with room for what is drawn around them: a pin that is cut in half says nothing. */
function withRoom(item: MapItem, outline: readonly PixelPoint[]): readonly PixelPoint[] {
  const { aside, up, down } = isMarker(item) ? LABEL_REACH : item.label ? SHAPE_LABEL_REACH : LINE_REACH;
  return outline.flatMap(({ x, y }) => [
    { x: x - aside, y: y - up },
    { x: x + aside, y: y + down },
  ]);
}

export const boundsOf = (points: readonly PixelPoint[]): Box => joinBoxes(points.map((at) => discBox(at, 0)));

/** Points between which the item lies, apart from its icon and label. */
export function outlineOf(item: MapItem, frame: MapFrame): readonly PixelPoint[] {
  if (isMarker(item)) return [frame.toScreen(item)];
  if (item.type !== 'circle') return lineOnScreen(item, frame);
  const { centre, radius } = circleOnScreen(item, frame);
  return [-radius, radius].map((step) => ({ x: centre.x + step, y: centre.y + step }));
}
