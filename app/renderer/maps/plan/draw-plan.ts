import type { MapPlanRevision } from '../../../src/shared/cases/map-records.ts';
import { planOnScreen } from '../../../src/shared/maps/building-plan.ts';
import type { MapFrame } from '../../../src/shared/maps/map-frame.ts';
import type { PixelPoint } from '../../../src/shared/maps/projection.ts';
import { HANDLE, INK, PAPER } from '../drawing/colors.ts';
import { drawText } from '../drawing/texts.ts';
import { copiesOfPlan } from './plan-image.ts';

const HANDLE_RADIUS = 9;

/** Draws the building plan under the map's items, or in its place why it can't be seen. */
export function drawPlan(
  painter: CanvasRenderingContext2D,
  plan: MapPlanRevision,
  frame: MapFrame,
  opacity: number,
): void {
  const copies = copiesOfPlan(plan);
  if (typeof copies === 'string') {
    const notice = copies === 'failed' ? 'Building plan could not be verified.' : 'Loading building plan...';
    drawText(painter, notice, { x: frame.width / 2, y: frame.height / 2 });
    return;
  }
  drawPlanImage(painter, copies, { plan, frame, opacity });
}

interface PlacedImage {
  readonly plan: Parameters<typeof planOnScreen>[0];
  readonly frame: MapFrame;
  readonly opacity: number;
}

/** Draws a plan's image from the copies that `decodePlanImage` has made. */
export function drawPlanImage(
  painter: CanvasRenderingContext2D,
  copies: readonly ImageBitmap[],
  { plan, frame, opacity }: PlacedImage,
): void {
  const { centre, width, height, turn } = planOnScreen(plan, frame);
  // The smallest copy that is sharp: a browser scales a larger one down slowly, and badly.
  const copy = copies.findLast((one) => one.width >= width * devicePixelRatio) ?? copies[0];
  if (!copy) return;
  painter.save();
  painter.translate(centre.x, centre.y);
  painter.rotate(turn);
  painter.globalAlpha = opacity;
  painter.drawImage(copy, -width / 2, -height / 2, width, height);
  painter.restore();
}

/** Where the plan is gripped to move it, and to turn and size it. */
export function planHandles(plan: MapPlanRevision, frame: MapFrame): Record<'center' | 'edge', PixelPoint> {
  const { centre, width, turn } = planOnScreen(plan, frame);
  const half = width / 2;
  return {
    center: centre,
    edge: { x: centre.x + half * Math.cos(turn), y: centre.y + half * Math.sin(turn) },
  };
}

export function drawPlanHandles(
  painter: CanvasRenderingContext2D,
  plan: MapPlanRevision,
  frame: MapFrame,
): void {
  const { center, edge } = planHandles(plan, frame);
  painter.strokeStyle = PAPER;
  painter.lineWidth = 3;
  for (const [at, color] of [
    [center, INK],
    [edge, HANDLE],
  ] as const) {
    painter.beginPath();
    painter.arc(at.x, at.y, HANDLE_RADIUS, 0, 2 * Math.PI);
    painter.fillStyle = color;
    painter.fill();
    painter.stroke();
  }
}
