import type { Box } from '../../../src/shared/graph/geometry.ts';
import type { Size, Viewport } from '../viewport.ts';
import type { Stage } from './stage.ts';

/** Around the view, as a share of it: how far the user can pan before the picture is drawn again. */
const MARGIN = 0.5;
/** How much the picture may be enlarged before it is drawn again: it blurs. */
const LARGEST_ZOOM = 2.5;

/**
 * What is drawn in and around the view. It is moved and zoomed while the user moves the view: a large network takes
 * longer to draw than a frame lasts.
 */
export interface MovedPicture {
  readonly canvas: OffscreenCanvas;
  readonly view: Viewport;
  /** Its place on the canvas when it was drawn. */
  readonly box: Box;
  /** What it shows whole: on a side where nothing lies beyond it, everything. */
  readonly covered: Box;
}

/** `content` is the box of everything that there is to draw. Zooming in, the user sees nothing of what is around. */
export function takePicture(
  { size: { width, height }, view, palette }: Omit<Stage, 'painter'>,
  { content, isZoomingIn }: { readonly content: Box; readonly isZoomingIn: boolean },
  draw: (stage: Stage) => void,
): MovedPicture {
  const margin = isZoomingIn ? 0 : MARGIN;
  const reach = {
    left: -margin * width,
    right: (1 + margin) * width,
    top: -margin * height,
    bottom: (1 + margin) * height,
  };
  const box = {
    left: Math.floor(Math.max(reach.left, Math.min(content.left, reach.right))),
    right: Math.ceil(Math.min(reach.right, Math.max(content.right, reach.left))),
    top: Math.floor(Math.max(reach.top, Math.min(content.top, reach.bottom))),
    bottom: Math.ceil(Math.min(reach.bottom, Math.max(content.bottom, reach.top))),
  };
  const size = { width: Math.max(1, box.right - box.left), height: Math.max(1, box.bottom - box.top) };
  const canvas = new OffscreenCanvas(size.width * devicePixelRatio, size.height * devicePixelRatio);
  const painter = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D;
  painter.scale(devicePixelRatio, devicePixelRatio);
  draw({ painter, size, palette, view: { ...view, x: view.x - box.left, y: view.y - box.top } });
  const covered = {
    left: content.left < reach.left ? box.left : Number.NEGATIVE_INFINITY,
    right: content.right > reach.right ? box.right : Number.POSITIVE_INFINITY,
    top: content.top < reach.top ? box.top : Number.NEGATIVE_INFINITY,
    bottom: content.bottom > reach.bottom ? box.bottom : Number.POSITIVE_INFINITY,
  };
  return { canvas, view, box, covered };
}

/** Whether the picture can stand for what the view shows. */
export function servesView({ view: drawn, covered }: MovedPicture, view: Viewport, size: Size): boolean {
  const zoom = view.scale / drawn.scale;
  const [x, y] = [view.x - drawn.x * zoom, view.y - drawn.y * zoom];
  return (
    zoom < LARGEST_ZOOM &&
    covered.left * zoom + x <= 0 &&
    covered.top * zoom + y <= 0 &&
    covered.right * zoom + x >= size.width &&
    covered.bottom * zoom + y >= size.height
  );
}

export function drawPicture(
  painter: Stage['painter'],
  { canvas, view: drawn, box }: MovedPicture,
  view: Viewport,
): void {
  const zoom = view.scale / drawn.scale;
  // On whole pixels of the screen, or texts would be blurred while the user pans.
  const whole = (distance: number) => Math.round(distance * devicePixelRatio) / devicePixelRatio;
  painter.drawImage(
    canvas,
    whole((box.left - drawn.x) * zoom + view.x),
    whole((box.top - drawn.y) * zoom + view.y),
    (canvas.width / devicePixelRatio) * zoom,
    (canvas.height / devicePixelRatio) * zoom,
  );
}
