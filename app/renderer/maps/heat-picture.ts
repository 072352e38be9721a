import { HEAT_SNAPSHOT_OPTIONS_ID, type HeatSnapshotOptions } from '../../src/shared/maps/heat-snapshot.ts';
import { createMapFrame } from '../../src/shared/maps/map-frame.ts';
import { asMapItem } from '../../src/shared/maps/map-items.ts';
import type { MapScene } from '../../src/shared/maps/map-scene.ts';
import { getMarker } from '../../src/shared/maps/markers.ts';
import { drawHeat } from './drawing/heat.ts';
import { loadIcons } from './drawing/icons.ts';
import { chooseLabels, drawIcons, drawLabels, layOutMarkers } from './drawing/markers.ts';
import { loadFonts, openPictureCanvas, readPictureData } from './picture-canvas.ts';

/** Puts the middle of a label on its point, where no pin is shown. */
const CENTRED = -8;

/** Draws the heat map's points and pins, if the document shows them. */
export async function drawHeatPicture(): Promise<void> {
  const options = readPictureData<HeatSnapshotOptions>(HEAT_SNAPSHOT_OPTIONS_ID);
  if (!options) return;
  const { view, heat, pins, showPins, showLabels } = options;
  await Promise.all([
    loadFonts(pins.map(({ label }) => label)),
    loadIcons(pins.map(({ iconKey }) => getMarker(iconKey).assetUrl)),
  ]);
  const painter = openPictureCanvas(view);
  drawHeat(painter, {
    ...heat,
    data: Uint8ClampedArray.from(atob(heat.base64), (byte) => byte.charCodeAt(0)),
  });

  const items = pins.map((pin) => ({ ...asMapItem({}), ...pin }));
  const scene: MapScene = {
    frame: createMapFrame(view, view),
    items,
    markerView: 'geographic',
    positions: new Map(),
    selectedId: null,
  };
  const weights = new Map(pins.map(({ id, weight }) => [id, weight]));
  const markers = layOutMarkers(items, scene).map((marker) => ({
    ...marker,
    priority: weights.get(marker.index) ?? 1,
    ...(!showPins && { yOffset: CENTRED }),
  }));
  if (showPins) drawIcons(painter, markers);
  if (showLabels) drawLabels(painter, chooseLabels(markers));
}
