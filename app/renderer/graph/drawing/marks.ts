/*
 * Draws the moving marks for one frame: the dragged part first, then the hovered node, the pulsing
 * rings and the click's ripple on top. The ripple and the hover keep their start times here
 * between frames, and how far each has got follows from the clock, not from a count of frames. The
 * returned flag tells the caller whether another frame would look different.
 */
import { joinBoxes, type Point } from '../../../src/shared/graph/geometry.ts';
import type { NetworkNode } from '../network.ts';
import { graph, isShown, nodeById, selectedNode } from '../state.ts';
import { toScreen } from '../viewport.ts';
import { drawCaption, drawNode } from './nodes.ts';
import { captionFor, drawDragged } from './scene.ts';
import { circle, radiusOf, type Stage } from './stage.ts';

const PULSE_MS = 1800;
const RIPPLE_MS = 200;
const HOVER_MS = 100;
const HOVER_GROWTH = 0.18;

/**
 * Its `matches` is read in each frame, so a changed system setting takes effect without a reload.
 */
const wantsCalm = matchMedia('(prefers-reduced-motion: reduce)');

/** The answer to a click. It stays where it started when the node moves on. */
let ripple: { readonly from: NetworkNode; readonly at: Point; readonly startedAt: number } | null = null;
let hovered: { readonly id: string; readonly since: number } = { id: '', since: 0 };

export function startRipple(node: NetworkNode): void {
  ripple = { from: node, at: { x: node.x, y: node.y }, startedAt: performance.now() };
}

/** Draws what moves by itself, above the scene, which can rest meanwhile. Returns whether anything moves. */
export function drawMarks(stage: Stage): boolean {
  // One time for the whole frame keeps the marks in step.
  const now = performance.now();
  drawDragged(stage);
  const isGrowing = drawHovered(stage, now);
  const isPulsing = drawPulses(stage, now);
  const share = ripple ? (now - ripple.startedAt) / RIPPLE_MS : 1;
  if (ripple && share < 1) {
    // Halfway, after 100 ms, the ring is 18 pixels outside the disc at opacity 0.35.
    drawRing(stage, ripple.at, ripple.from.radius * stage.view.scale + 36 * share, {
      color: ripple.from.color,
      opacity: 0.7 * (1 - share),
    });
  }
  return isGrowing || isPulsing || share < 1;
}

/** The selected node, and the one from which a link is being drawn. */
function drawPulses(stage: Stage, now: number): boolean {
  const selected = selectedNode();
  const source = nodeById(graph.linkSourceId);
  if (selected && isShown(selected)) {
    // At 900 ms into a pulse the share is 0.5: 15 pixels outside the node, opacity 0.25. With
    // reduced motion, the ring rests at 6 pixels and 0.5.
    const share = wantsCalm.matches ? 0 : (now % PULSE_MS) / PULSE_MS;
    const radius = radiusOf(selected, stage.view) + 6 + 18 * share;
    drawRing(stage, selected, radius, { color: selected.color, opacity: 0.5 * (1 - share) });
  }
  if (source) {
    const opacity = 0.5 + (wantsCalm.matches ? 0 : 0.3 * Math.sin(now / 200));
    drawRing(stage, source, radiusOf(source, stage.view) + 10, { color: stage.palette.accent, opacity });
  }
  return !wantsCalm.matches && Boolean(selected || source);
}

/** The node under the pointer grows a little, and its caption shows whatever stands around it. */
function drawHovered(stage: Stage, now: number): boolean {
  // Another node under the pointer starts growing from its normal size.
  if (hovered.id !== graph.hoveredId) hovered = { id: graph.hoveredId, since: now };
  const node = nodeById(hovered.id);
  if (!node || !isShown(node)) return false;
  const at = toScreen(stage.view, node);
  const radius = radiusOf(node, stage.view);
  const share = Math.min(1, (now - hovered.since) / HOVER_MS);
  const grown = radius * (1 + HOVER_GROWTH * share);
  drawNode(stage, { node, at, radius: grown, growth: 1, emphasis: null }, graph.hasTypeLetters);
  // Both captions use the plain radius, so the text doesn't shift while the disc grows. The second
  // keeps the place of the first but is not narrow; the joined box lets its plate cover both.
  const hidden = captionFor(stage, { node, at, radius });
  const caption = captionFor(stage, { node, at, radius }, { ...hidden.place, isNarrow: false });
  drawCaption(stage, { ...caption, box: joinBoxes([caption.box, hidden.box]) });
  return share < 1;
}

/**
 * `place` is in world units, `radius` in pixels.
 */
function drawRing(
  { painter, view }: Stage,
  place: Point,
  radius: number,
  { color, opacity }: { readonly color: string; readonly opacity: number },
): void {
  painter.strokeStyle = color;
  painter.globalAlpha = opacity;
  painter.lineWidth = 2;
  circle(painter, toScreen(view, place), radius);
  painter.stroke();
  painter.globalAlpha = 1;
}
