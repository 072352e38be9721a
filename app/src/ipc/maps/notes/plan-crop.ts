import type { MapItem } from '../../../shared/cases/map-records.ts';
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
  const { left, right, top, bottom } = boundsOf([
    { x: centre.x - half.x, y: centre.y - half.y },
    { x: centre.x + half.x, y: centre.y + half.y },
    ...mapItems.flatMap((item) => withRoom(item, outlineOf(item, frame))),
  ]);
  const cut = (start: number, end: number, whole: number, smallest: number) => {
    const from = Math.min(Math.max(0, start), Math.max(0, whole - smallest));
    return [from, Math.max(smallest, Math.min(whole, end) - from)] as const;
  };
  const [x, cropWidth] = cut(left, right, captureWidth, SMALLEST_CROP.width);
  const [y, cropHeight] = cut(top, bottom, captureHeight, SMALLEST_CROP.height);
  return { x, y, width: cropWidth, height: cropHeight };
}

/** Labels reach no farther from their items, in pixels of the map: to each side, and up, where they may stand in a pile. */
export const LABEL_REACH = { aside: 110, up: 160 };
const ICON_REACH = 40;
const LINE_REACH = 3;

/** The points with room for what is drawn around them: a pin that is cut in half says nothing. */
function withRoom(item: MapItem, outline: readonly PixelPoint[]): readonly PixelPoint[] {
  const { aside, up } = isMarker(item) ? LABEL_REACH : { aside: LINE_REACH, up: LINE_REACH };
  const down = isMarker(item) ? ICON_REACH : LINE_REACH;
  return outline.flatMap(({ x, y }) => [
    { x: x - aside, y: y - up },
    { x: x + aside, y: y + down },
  ]);
}

interface Bounds {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

export const boundsOf = (points: readonly PixelPoint[]): Bounds =>
  points.reduce<Bounds>(
    ({ left, right, top, bottom }, { x, y }) => ({
      left: Math.min(left, x),
      right: Math.max(right, x),
      top: Math.min(top, y),
      bottom: Math.max(bottom, y),
    }),
    { left: Infinity, right: -Infinity, top: Infinity, bottom: -Infinity },
  );

/** Points between which the item lies, apart from its icon and label. */
export function outlineOf(item: MapItem, frame: MapFrame): readonly PixelPoint[] {
  if (isMarker(item)) return [frame.toScreen(item)];
  if (item.type !== 'circle') return lineOnScreen(item, frame);
  const { centre, radius } = circleOnScreen(item, frame);
  return [-radius, radius].map((step) => ({ x: centre.x + step, y: centre.y + step }));
}
