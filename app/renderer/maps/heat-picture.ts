/*
 * Paints the heat layer of a picture page and then its pins over it, from options read out of the
 * document. Fonts and icons are awaited first, because a canvas keeps what was drawn and would not
 * pick up one that arrives later.
 */
import { HEAT_SNAPSHOT_OPTIONS_ID, type HeatSnapshotOptions } from '../../src/shared/maps/heat-snapshot.ts';
import { createMapFrame } from '../../src/shared/maps/map-frame.ts';
import { asMapItem } from '../../src/shared/maps/map-items.ts';
import { getMarker } from '../../src/shared/maps/markers.ts';
import { drawHeatPins, heatPainter } from './drawing/heat.ts';
import { loadIcons } from './drawing/icons.ts';
import { loadFonts, openPictureCanvas, readPictureData } from './picture-canvas.ts';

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
  // `atob` gives one character per byte, so each code is within 0 to 255 and the clamping changes
  // nothing: "AP8=" becomes 0 and 255.
  const data = Uint8ClampedArray.from(atob(heat.base64), (byte) => byte.charCodeAt(0));
  heatPainter({ ...heat, data })(painter);
  // The pin is spread last, so its own fields win over those of `asMapItem({})`.
  const items = pins.map((pin) => ({ ...asMapItem({}), ...pin }));
  drawHeatPins(painter, { frame: createMapFrame(view, view), pins: items, showPins, showLabels });
}
