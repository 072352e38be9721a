import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import type { HeatPicture } from '../../../src/shared/maps/heat-pixels.ts';
import type { MapFrame } from '../../../src/shared/maps/map-frame.ts';
import { chooseLabels, drawIcons, drawLabels, layOutMarkers } from './markers.ts';
import type { Painter } from './texts.ts';

/** Returns a function that draws the heat, with the map's corner at the painter's origin. */
export function heatPainter({ width, height, cellSize, data }: HeatPicture): (painter: Painter) => void {
  const cells = new OffscreenCanvas(width, height);
  cells.getContext('2d')?.putImageData(new ImageData(data, width, height), 0, 0);
  return (painter) =>
    painter.drawImage(cells, -cellSize / 2, -cellSize / 2, width * cellSize, height * cellSize);
}

/** Puts the middle of a label on its point, where no pin is shown. */
const CENTRED = -8;

/** With the weight that the heat adds up. */
export type HeatPin = MapItem & { readonly weight: number };

interface HeatPins {
  readonly frame: MapFrame;
  /** Where labels would overlap, the heaviest pin gets its own; of equal ones, the first. */
  readonly pins: readonly HeatPin[];
  readonly showPins: boolean;
  readonly showLabels: boolean;
}

export function drawHeatPins(painter: Painter, { frame, pins, showPins, showLabels }: HeatPins): void {
  const weights = new Map(pins.map(({ id, weight }) => [id, weight]));
  const scene = {
    frame,
    items: pins,
    markerView: 'geographic',
    positions: new Map(),
    selectedId: null,
  } as const;
  const markers = layOutMarkers(pins, scene).map((marker, index) => ({
    ...marker,
    index,
    priority: weights.get(marker.index) ?? 1,
    ...(!showPins && { yOffset: CENTRED, size: 0 }),
  }));
  if (showPins) drawIcons(painter, markers);
  if (showLabels) drawLabels(painter, chooseLabels(markers));
}
