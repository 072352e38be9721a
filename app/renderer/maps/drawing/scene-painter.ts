import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import { handlesOf } from '../../../src/shared/maps/hit-test.ts';
import { findIcons, type ShownMapLabel } from '../../../src/shared/maps/label-layout.ts';
import type { MapFrame } from '../../../src/shared/maps/map-frame.ts';
import { isMarker, type MapScene } from '../../../src/shared/maps/map-scene.ts';
import { HANDLE, INK } from './colors.ts';
import { onIconLoaded } from './icons.ts';
import { chooseLabels, drawIcons, drawLabels, layOutMarkers, type Marker } from './markers.ts';
import { drawShape } from './shapes.ts';
import type { Painter } from './texts.ts';

interface Editing {
  /** What is still being drawn, or not yet stored. */
  readonly previews?: readonly MapItem[];
  /** Whether the selected shape can be changed. */
  readonly hasHandles?: boolean;
  /** The ids of items that are being moved or edited. */
  readonly changing?: ReadonlySet<number>;
}

/** Returns the labels as they stand on the map. */
type DrawScene = (painter: Painter, scene: MapScene, editing?: Editing) => readonly ShownMapLabel[];

/** With more items above the pictures, drawing them anew is worth its time. */
const MOST_ABOVE = 300;

/**
 * Returns a function that draws everything above the ground of a map: shapes, then pins and notes, each in the order of
 * the items, and above them what has just changed. The others are kept as two pictures until the view moves, so that a
 * label is typed among thousands of items as fast as among a few.
 */
export function createScenePainter(): DrawScene {
  const shapes = createPicture();
  const icons = createPicture();
  let frameOfPictures: readonly unknown[] = [];
  let inPictures: ReadonlyMap<number, MapItem> = new Map();
  let labels: readonly Marker[] = [];
  let iconsInPicture = findIcons([]);
  const forget = (): void => {
    frameOfPictures = [];
  };
  onIconLoaded(forget);
  document.fonts.addEventListener('loadingdone', forget);

  return (painter, scene, { previews = [], hasHandles = false, changing = new Set() } = {}) => {
    const { frame, items, selectedId, positions, markerView } = scene;
    const { width, height } = painter.canvas;
    const isStill = (item: MapItem) =>
      !positions.has(item.id) && !changing.has(item.id) && (item.id !== selectedId || isMarker(item));
    const isAbove = (item: MapItem) => inPictures.get(item.id) !== item || !isStill(item);
    let above = items.filter(isAbove);
    const thisFrame = [frame.view, frame.upright, markerView, width, height];
    if (
      thisFrame.some((part, index) => part !== frameOfPictures[index]) ||
      items.length - above.length !== inPictures.size || // Something in the pictures has changed or is gone.
      above.length > MOST_ABOVE + positions.size
    ) {
      const still = items.filter(isStill);
      const markers = layOutMarkers(still, { ...scene, selectedId: null });
      drawShapes(shapes.restart(painter), still, scene);
      drawIcons(icons.restart(painter), markers);
      frameOfPictures = thisFrame;
      inPictures = new Map(still.map((item) => [item.id, item]));
      iconsInPicture = findIcons(markers);
      labels = chooseLabels(markers, iconsInPicture);
      above = items.filter(isAbove);
    }

    const selected = items.find(({ id }) => id === selectedId);
    // A selected pin is larger, and covers itself in the picture.
    if (selected) above = [...above.filter((item) => item !== selected), selected];
    const markers = layOutMarkers(above, scene);
    shapes.show(painter, frame);
    drawShapes(painter, above, scene);
    drawShapes(painter, previews, scene, { isPreview: true });
    icons.show(painter, frame);
    drawIcons(painter, markers);
    const others = labels.filter(({ index }) => index !== selectedId);
    const shown = markers.length ? chooseLabels([...others, ...markers], iconsInPicture) : others;
    drawLabels(painter, shown);
    drawWaiting(painter, layOutMarkers(previews, scene));
    if (selected && hasHandles) drawHandles(painter, selected, scene);
    return shown;
  };
}

/** Pins that the host has yet to store. */
function drawWaiting(painter: Painter, markers: readonly Marker[]): void {
  painter.globalAlpha = 0.6;
  drawIcons(painter, markers);
  drawLabels(painter, markers);
  painter.globalAlpha = 1;
}

function drawShapes(
  painter: Painter,
  items: readonly MapItem[],
  scene: MapScene,
  { isPreview = false } = {},
): void {
  for (const item of items) {
    if (!isMarker(item))
      drawShape(painter, item, scene, { isSelected: item.id === scene.selectedId, isPreview });
  }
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

/** A transparent layer as large and as sharp as the canvas that shows it. */
function createPicture() {
  const canvas = new OffscreenCanvas(1, 1);
  const layer = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D;
  return {
    /** Clears the picture. Returns what draws it anew. */
    restart(painter: Painter): OffscreenCanvasRenderingContext2D {
      const { width, height } = painter.canvas;
      if (canvas.width !== width) canvas.width = width;
      if (canvas.height !== height) canvas.height = height;
      layer.reset();
      layer.setTransform(painter.getTransform());
      return layer;
    },
    show(painter: Painter, { width, height }: MapFrame): void {
      painter.drawImage(canvas, 0, 0, width, height);
    },
  };
}
