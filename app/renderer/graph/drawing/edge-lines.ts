/*
 * Places an edge on the canvas in pixels, shifted sideways by `aside` world units if it has any.
 */
import type { Line } from '../../../src/shared/graph/geometry.ts';
import type { NetworkEdge } from '../network.ts';
import { toScreen, type Viewport } from '../viewport.ts';

/** Where an edge is drawn on the canvas. */
export function lineOf({ source, target, aside }: NetworkEdge, view: Viewport): Line {
  const [from, to] = [toScreen(view, source), toScreen(view, target)];
  if (!aside) return { from, to };
  // Ends on the same spot have length 0: dividing by 1 instead avoids NaN.
  const share = (aside * view.scale) / (Math.hypot(to.x - from.x, to.y - from.y) || 1);
  const [right, below] = [(from.y - to.y) * share, (to.x - from.x) * share];
  return { from: { x: from.x + right, y: from.y + below }, to: { x: to.x + right, y: to.y + below } };
}
