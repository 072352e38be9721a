/*
 * Turns presses, hovering, the wheel, double clicks and right clicks on the canvas into changes of
 * the view, the nodes and the selection. A press becomes a gesture that drags either the node
 * under it or the whole view, and counts as a click if it hardly moves. Each gesture remembers how
 * things stood at its start, and puts them back when it ends without a point. Pointer positions
 * are in canvas pixels and are converted to world units before they are compared with nodes or
 * edges.
 */
import type { Point } from '../../src/shared/graph/geometry.ts';
import { el } from '../page/elements.ts';
import { type Gesture, listenToGestures } from '../page/pointer-gestures.ts';
import { drawMovedView, fittedView, redraw, redrawMarks } from './canvas.ts';
import { edgeAt, nodeAt } from './hit-test.ts';
import { moveTo } from './layout/rings.ts';
import { finishLink, removeEdge } from './links.ts';
import { sentenceOf } from './manual-links.ts';
import { openMenu } from './menu.ts';
import { jumpTo, motion, startSettling, stopMotion, throwView } from './motion.ts';
import type { NetworkEdge, NetworkNode } from './network.ts';
import { focusNode, selectNode, selectNothing } from './selection.ts';
import { graph, isShown, nodeById, shownNodes } from './state.ts';
import { toWorld, zoomAt } from './viewport.ts';

/** A press that moves less, in pixels, is a click. */
const DRAG_START = 6;
/** The view coasts on only if the pointer was still moving when it was released. */
const REST_MS = 60;
/** For nodes that find new places around one that the user has let go. */
const GENTLY = 0.3;

const canvas = () => el('graph-canvas');

const nodeUnder = (at: Point): NetworkNode | undefined =>
  nodeAt(shownNodes(), toWorld(motion.view, at), motion.view.scale);

/** The link drawn by hand under the pointer. */
const linkUnder = (at: Point): NetworkEdge | undefined =>
  edgeAt(
    graph.network.edges.filter(
      ({ type, source, target }) => type === 'manual' && isShown(source) && isShown(target),
    ),
    toWorld(motion.view, at),
    motion.view.scale,
  );

const distance = (one: Point, other: Point): number => Math.hypot(one.x - other.x, one.y - other.y);

export function listenToCanvas(): void {
  listenToGestures(canvas(), {
    press(at) {
      // Freezes the view and the simulation, so that the node doesn't slip away from the pointer
      // while it is held.
      stopMotion();
      const node = nodeUnder(at);
      canvas().classList.add('dragging');
      return node ? dragNode(node, at) : dragView(at);
    },
    hover,
    wheel(steps, at) {
      const { view, target } = motion;
      // Steps that follow each other quickly add up; a view that coasts stops.
      const from = target.scale === view.scale ? view : target;
      // Has to follow the choice of `from`, because it sets the target back to the view. With the
      // view at scale 1 on its way to 1.2, the next step then starts from 1.2 and not from 1.
      stopMotion();
      motion.isFitting = false;
      motion.target = zoomAt(from, steps, at, fittedView().scale);
      drawMovedView();
    },
  });
  canvas().addEventListener('dblclick', (event) => {
    const node = nodeUnder({ x: event.offsetX, y: event.offsetY });
    if (!node) return;
    // A pinned node is released by its first double click, unless it already has the focus.
    if (!node.isPinned || node.id === graph.focusedId) return focusNode(node);
    node.isPinned = false;
    motion.isFitting = false;
    // Without a time limit, settling lasts until the forces have faded or `stopMotion` ends it.
    startSettling(GENTLY, Number.POSITIVE_INFINITY);
    redraw();
  });
  canvas().addEventListener('contextmenu', (event) => {
    const at = { x: event.offsetX, y: event.offsetY };
    const node = nodeUnder(at);
    const link = node ? undefined : linkUnder(at);
    if (node) openMenu(node, event);
    else if (link) void removeEdge(link);
  });
}

function dragNode({ id, x, y, isPinned }: NetworkNode, start: Point): Gesture {
  const grip = toWorld(motion.view, start);
  // Keeps the node from jumping its centre to the pointer. A node at x = 100 gripped at 104 has
  // the offset -4, so with the pointer at 204 it lies at 200.
  const offset = { x: x - grip.x, y: y - grip.y };
  const { isFitting } = motion;
  return {
    move(at) {
      const node = nodeById(id); // A colleague's change brings new nodes.
      if (!node) return;
      // Once `draggedId` is set, the drag goes on even if the pointer comes back to its start. A
      // move of 3 by 4 pixels is a distance of 5, still a click.
      if (!graph.draggedId && distance(at, start) >= DRAG_START) {
        graph.draggedId = id;
        node.isPinned = true;
        motion.isFitting = false;
        redraw();
      }
      if (!graph.draggedId) return;
      const place = toWorld(motion.view, at);
      moveTo(node, place.x + offset.x, place.y + offset.y);
      redrawMarks();
    },
    end(at) {
      canvas().classList.remove('dragging');
      const node = nodeById(id);
      if (graph.draggedId) {
        graph.draggedId = '';
        // Without a point the drag was broken off: place, pin and fitting return to what they were
        // at the press.
        if (!at) {
          motion.isFitting = isFitting;
          if (node) {
            moveTo(node, x, y);
            node.isPinned = isPinned;
          }
        }
        return redraw();
      }
      if (!at || !node) return;
      // While a link is being drawn, a click on another node completes it; a click on its source
      // merely selects that node.
      if (graph.linkSourceId && graph.linkSourceId !== id) finishLink(node);
      else selectNode(node);
    },
  };
}

function dragView(start: Point): Gesture {
  const { view: before, isFitting } = motion;
  let last = start;
  let step = { x: 0, y: 0 };
  let movedAt = 0;
  let hasMoved = false;
  return {
    move(at) {
      // Stays true once set, so a long drag that ends near its start isn't taken for a click,
      // which would clear the selection.
      hasMoved ||= distance(at, start) >= DRAG_START;
      if (hasMoved) motion.isFitting = false;
      step = { x: at.x - last.x, y: at.y - last.y };
      last = at;
      movedAt = performance.now();
      const { view } = motion;
      jumpTo({ ...view, x: view.x + step.x, y: view.y + step.y });
      drawMovedView();
    },
    end(at) {
      canvas().classList.remove('dragging');
      if (!at) {
        motion.isFitting = isFitting;
        jumpTo(before);
        return drawMovedView();
      }
      if (!hasMoved && !graph.linkSourceId) selectNothing();
      // A last step of 12 pixels sets the target 12 / 0.12 = 100 pixels further on, so the first
      // frame of coasting again covers 12.
      if (hasMoved && performance.now() - movedAt < REST_MS) throwView(step);
      drawMovedView();
    },
  };
}

/** Marks what can be pressed, and tells the whole of a text that is cut on the canvas or has no room there. */
function hover(at: Point | null): void {
  const node = at ? nodeUnder(at) : undefined;
  const link = at && !node ? linkUnder(at) : undefined;
  canvas().classList.toggle('over', Boolean(node || link));
  canvas().title = node?.label ?? [link && sentenceOf(link), link?.notes].filter(Boolean).join('\n');
  // Links leave `hoveredId` empty, so the class and the title are set before this return; only a
  // change of node needs the marks redrawn.
  if (graph.hoveredId === (node?.id ?? '')) return;
  graph.hoveredId = node?.id ?? '';
  redrawMarks();
}
