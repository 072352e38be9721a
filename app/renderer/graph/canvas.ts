import { discBox, joinBoxes } from '../../src/shared/graph/geometry.ts';
import { countOf } from '../../src/shared/text.ts';
import { type CanvasSurface, createCanvasSurface } from '../page/canvas-surface.ts';
import { el } from '../page/elements.ts';
import { placeCaption, usualPlace, writeCaption } from './drawing/captions.ts';
import { drawMarks } from './drawing/marks.ts';
import { drawPicture, type MovedPicture, servesView, takePicture } from './drawing/moved-picture.ts';
import { currentPalette } from './drawing/palette.ts';
import { drawGrid, drawScene, sceneBox } from './drawing/scene.ts';
import { CAPTION_SCALE, forgetWidths, isInView, measureText, type Stage } from './drawing/stage.ts';
import { layOutAll, looksHealthy } from './layout/layout.ts';
import { jumpTo, motion, moveView, settleFurther, stopMotion } from './motion.ts';
import type { NetworkNode } from './network.ts';
import { graph, selectedNode, shownNodes } from './state.ts';
import { centreOn, fitAll, toScreen, type Viewport } from './viewport.ts';

/** So many edges take longer to draw than a frame lasts, or almost. */
const LARGE = 1000;
const FADE_MS = 220;
/** How far the dashes of possible matches move in a frame while a link is being drawn, and after how much they repeat. */
const MARCH = 0.5;
const MARCH_LENGTH = 20;
/** Between the selected node and the inspector. */
const ROOM_FOR_CAPTION = 60;

let scene: CanvasSurface;
/** What moves by itself, above the scene. */
let marks: CanvasSurface;
/** Whether the network looks different from what was drawn last. */
let hasChanged = true;
let drawnView: Viewport | null = null;
let picture: MovedPicture | null = null;
let march = 0;
let widthBefore = 0;
let topBefore = 0;
let windowBefore = '';

export function openCanvas(): void {
  scene = createCanvasSurface(el<HTMLCanvasElement>('graph-canvas'), {
    draw: drawFrame,
    resized: keepInView,
  });
  marks = createCanvasSurface(el<HTMLCanvasElement>('graph-marks'), {
    draw: (painter) => drawMarks(stageOf(painter, marks, motion.view)),
  });
  document.fonts.addEventListener('loadingdone', () => {
    forgetWidths();
    redraw();
  });
}

/** To be called after every change of the network or of how it is shown. */
export function redraw(): void {
  hasChanged = true;
  scene.redraw();
}

/** To be called when only the view has moved. */
export const drawMovedView = (): void => scene.redraw();

/** To be called when only the hovered node or a ripple has changed. */
export const redrawMarks = (): void => marks.redraw();

/** Shows the whole network, and keeps it in view until the user moves something. */
export function fitView(): void {
  stopMotion();
  const nodes = shownNodes();
  if (!looksHealthy(nodes) && !nodes.some(({ isPinned }) => isPinned)) layOutAll(graph.network);
  motion.isFitting = true;
  jumpTo(fittedView());
  redraw();
}

export function centreOnNode(node: NetworkNode, scale: number): void {
  motion.isFitting = false;
  jumpTo(centreOn(node, scene, scale));
  redraw();
}

/** Moves back far enough to show new nodes, unless all of them are in view. */
export function showNewcomers(nodes: readonly NetworkNode[]): void {
  const isSeen = (node: NetworkNode) => isInView(toScreen(motion.view, node), scene, 0);
  if (!nodes.every(isSeen)) motion.target = fittedView();
}

/** Lets another network appear softly. */
export function fadeIn(): void {
  if (!isLarge()) el('graph-canvas').animate({ opacity: [0, 1] }, FADE_MS);
}

/** The view that shows everything. */
export function fittedView(): Viewport {
  const nodes = shownNodes();
  if (!nodes.length || !scene.width) return motion.view;
  return fitAll(nodes, scene, (node, at, scale) => {
    const radius = node.radius * scale;
    const disc = discBox(at, radius);
    if (scale <= CAPTION_SCALE) return disc;
    const isSelected = node.id === graph.selectedId;
    const text = writeCaption(node, { scale, isSelected, isNarrow: false }, measureText);
    return joinBoxes([disc, placeCaption(text, { at, radius }, usualPlace(graph.network, node)).box]);
  });
}

/**
 * The canvas has another size. When the inspector opens, it takes its place from the right, and the node that the user
 * has just pressed stays under the pointer. So do all nodes when a line of text appears above the canvas, which asks for
 * the other end of a link.
 */
function keepInView(): void {
  const selected = selectedNode();
  const { top } = el('graph-canvas').getBoundingClientRect();
  const windowSize = `${innerWidth} ${innerHeight}`;
  const isSameWindow = windowSize === windowBefore;
  if (motion.isFitting && !(selected && isSameWindow)) jumpTo(fittedView());
  else {
    const { view } = motion;
    const x = selected ? toScreen(view, selected).x : 0;
    const isCovered = x > scene.width && x < widthBefore;
    const across = isCovered ? scene.width - ROOM_FOR_CAPTION - x : 0;
    const isResting = view === motion.target;
    const down = isSameWindow && isResting ? topBefore - top : 0;
    if (across || down) jumpTo({ ...view, x: view.x + across, y: view.y + down });
  }
  [widthBefore, topBefore, windowBefore] = [scene.width, top, windowSize];
}

function drawFrame(painter: CanvasRenderingContext2D): boolean {
  const isSettling = settleFurther();
  if (isSettling && motion.isFitting) jumpTo(fittedView());
  const isMoving = moveView();
  const isGrowing = performance.now() < motion.growsUntil;
  const isMarching = Boolean(graph.linkSourceId) && !isLarge();
  if (isMarching) march = (march + MARCH) % MARCH_LENGTH;
  hasChanged ||= isSettling || isGrowing || isMarching;
  if (hasChanged) describe();
  drawNetwork(painter);
  marks.drawNow(); // In the same frame, or the marks would lag behind.
  return isSettling || isMoving || isGrowing || isMarching;
}

const isLarge = (): boolean => graph.network.edges.length > LARGE;

function drawNetwork(painter: CanvasRenderingContext2D): void {
  const { view } = motion;
  const stage = stageOf(painter, scene, view);
  const hasOnlyMoved = isLarge() && !hasChanged && drawnView !== view;
  const draw = (target: Stage) => {
    el('graph-names-hint').hidden = drawScene(target, march);
  };
  drawGrid(stage);
  if (!hasOnlyMoved) picture = null;
  else if (!picture || !servesView(picture, view, scene)) {
    const isZoomingIn = motion.target.scale > view.scale;
    picture = takePicture(stage, { content: sceneBox(view), isZoomingIn }, draw);
  }
  if (picture) drawPicture(painter, picture, view);
  else draw(stage);
  drawnView = view;
  hasChanged = false;
}

const stageOf = (painter: Stage['painter'], size: Stage['size'], view: Viewport): Stage => ({
  painter,
  size,
  view,
  palette: currentPalette(),
});

/** Says what is drawn to those who can't see it, and how much the user has hidden, which is hardly seen. */
function describe(): void {
  const hidden = shownNodes().filter(({ isHidden }) => isHidden).length;
  const note = countOf(hidden, 'hidden record');
  if (el('graph-hidden-count').textContent !== note) el('graph-hidden-count').textContent = note;
  el('graph-hidden').hidden = !hidden;

  const isSeen = (node: NetworkNode) => graph.shownTypes.has(node.type) && !node.isHidden;
  const nodes = graph.network.nodes.filter(isSeen).length;
  const edges = graph.network.edges.filter(({ source, target }) => isSeen(source) && isSeen(target)).length;
  const text = `Link Analysis graph with ${countOf(nodes, 'visible node')} and ${countOf(edges, 'relationship')}.`;
  const canvas = el('graph-canvas');
  if (canvas.ariaLabel !== text) canvas.ariaLabel = text;
}
