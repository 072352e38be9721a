import type { MapPoint } from '../cases/map-records.ts';
import { createStraighteningTransform, type StraighteningTransform } from './display-transform.ts';
import {
  frameProjection,
  MAX_ZOOM,
  type MapView,
  MIN_ZOOM,
  type PixelPoint,
  project,
  shortestWorldDelta,
  unproject,
} from './projection.ts';

/** A building plan's centre, and the point under the middle of its right side. */
export interface PlanAxis {
  readonly center: MapPoint;
  readonly edge: MapPoint;
}

/** A part of the map, laid out on a canvas: what drawing and hit tests have in common. In layout pixels. */
export interface MapFrame {
  readonly width: number;
  readonly height: number;
  readonly view: MapView;
  /** The building plan that is shown upright, and the turn that this takes. */
  readonly upright: PlanAxis | null;
  readonly straightening: StraighteningTransform | null;
  /** Of a point's copies around the world, the one nearest to the view's centre. */
  toScreen(point: MapPoint): PixelPoint;
  /** The points of one shape. Each lies the shorter way from the one before, so none is torn at the antimeridian. */
  shapeToScreen(points: readonly MapPoint[]): readonly PixelPoint[];
  toMap(at: PixelPoint): MapPoint;
}

export function createMapFrame(
  view: MapView,
  { width, height }: Pick<MapFrame, 'width' | 'height'>,
  upright: PlanAxis | null = null,
): MapFrame {
  const { zoom } = view;
  const centre = project(view.lat, view.lng, zoom);
  const place = frameProjection(view, width, height);
  const straightening = upright && createStraighteningTransform(place(upright.center), place(upright.edge));
  const forward = (at: PixelPoint) => straightening?.forward(at) ?? at;

  return {
    width,
    height,
    view,
    upright,
    straightening,
    toScreen: (point) => forward(place(point)),
    shapeToScreen(points) {
      let before: number | undefined;
      return points.map((point) => {
        const { x, y } = place(point);
        before = before === undefined ? x : before + shortestWorldDelta(before, x, zoom);
        return forward({ x: before, y });
      });
    },
    toMap(at) {
      const { x, y } = straightening?.inverse(at) ?? at;
      return unproject(centre.x + x - width / 2, centre.y + y - height / 2, zoom);
    },
  };
}

/** The view after the map was dragged by this many pixels. */
export function moveView({ lat, lng, zoom }: MapView, { x, y }: PixelPoint): MapView {
  const centre = project(lat, lng, zoom);
  return { ...unproject(centre.x - x, centre.y - y, zoom), zoom };
}

/** The view of another zoom in which the same point of the map lies under `at`. */
export function zoomAbout(frame: MapFrame, at: PixelPoint, zoom: number): MapView {
  const view = { ...frame.toMap(at), zoom };
  const { x, y } = createMapFrame(view, frame, frame.upright).toScreen(view);
  return moveView(view, { x: at.x - x, y: at.y - y });
}

/** Leaves nothing of the errors that small steps add up to. */
export const roundZoom = (zoom: number): number => Math.round(zoom * 1000) / 1000;

/** Like `zoomAbout`, but within the map's limits, and by default about the frame's centre. */
export function zoomTo(
  frame: MapFrame,
  zoom: number,
  at: PixelPoint = { x: frame.width / 2, y: frame.height / 2 },
  maxZoom = MAX_ZOOM,
): MapView {
  const next = Math.min(maxZoom, Math.max(MIN_ZOOM, zoom));
  return next === frame.view.zoom ? frame.view : zoomAbout(frame, at, next);
}
