import { pathToFileURL } from 'node:url';
import type { MapItem } from '../../../shared/cases/map-records.ts';
import { markerViewOn, planAtZoom } from '../../../shared/maps/building-plan.ts';
import { createMapFrame } from '../../../shared/maps/map-frame.ts';
import { isMarker, type MapScene } from '../../../shared/maps/map-scene.ts';
import type { PixelPoint } from '../../../shared/maps/projection.ts';
import type { RetainedMapGeometry } from '../../../shared/maps/retained-geometry.ts';
import { type Html, html } from '../../../shared/reports/html.ts';
import type { MapSheet } from '../map-sheet.ts';
import { boundsOf, LABEL_REACH, outlineOf } from './plan-crop.ts';
import { type Region, visibleMapItemPoint } from './visible-point.ts';

/** The size of a close-up's box, in pixels of the page. */
export const CLOSE_UP = { width: 236, height: 166 };
/** How much larger a close-up shows the map than the whole picture would be in its box. */
const ENLARGEMENT = 3;

/** Returns the function that shows an item's surroundings in the picture, or says why they aren't shown. */
export function createCloseUps(
  { mapItems, shownPlan }: Pick<MapSheet, 'mapItems' | 'shownPlan'>,
  picturePath: string,
  geometry: RetainedMapGeometry,
) {
  const { view, frameWidth, frameHeight, captureWidth, captureHeight } = geometry;
  const region = { width: captureWidth, height: captureHeight };
  const scene: MapScene = {
    frame: createMapFrame(view, { width: frameWidth, height: frameHeight }),
    items: mapItems,
    markerView: markerViewOn(planAtZoom(shownPlan, view.zoom)),
    positions: new Map(),
    selectedId: null,
  };
  const url = pathToFileURL(picturePath).href;

  return (item: MapItem, subject: Html): Html => {
    const point = visibleMapItemPoint(item, scene, region);
    if (point === 'unproven') {
      return html`<p>Close-up unavailable: clipped glyph or stroke visibility cannot be verified.</p>`;
    }
    if (!point) {
      return mayShowLabel(item, scene, region)
        ? html`<p>Close-up unavailable: label-only visibility cannot be verified.</p>`
        : html`<p>Outside locked view.</p>`;
    }
    const { left, top, imageWidth, imageHeight } = getIncidentMapCloseupLayout(point, region);
    return html`<img src="${url}" alt="" style="left:${left}px;top:${top}px;width:${imageWidth}px;height:${imageHeight}px"><p class="subject">${subject}</p>`;
  };
}

function mayShowLabel(item: MapItem, { frame }: MapScene, { width, height }: Region): boolean {
  if (!isMarker(item) && !item.label) return false;
  const { left, right, top, bottom } = boundsOf(outlineOf(item, frame));
  const { aside, up, down } = LABEL_REACH;
  return right >= -aside && left <= width + aside && bottom >= -down && top <= height + up;
}

/** Where the whole picture lies behind a close-up's box, so that the point is in the box's middle, if it can be. */
export function getIncidentMapCloseupLayout(point: PixelPoint, { width, height }: Region) {
  const scale = Math.max(CLOSE_UP.width / width, CLOSE_UP.height / height) * ENLARGEMENT;
  const [imageWidth, imageHeight] = [Math.ceil(width * scale), Math.ceil(height * scale)];
  const offset = (box: number, image: number, at: number) =>
    Math.round(Math.min(0, Math.max(box - image, box / 2 - at * image)));
  return {
    imageWidth,
    imageHeight,
    left: offset(CLOSE_UP.width, imageWidth, point.x / width),
    top: offset(CLOSE_UP.height, imageHeight, point.y / height),
  };
}
