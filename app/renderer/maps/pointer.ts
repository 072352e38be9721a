import type { MapItem, MapPoint } from '../../src/shared/cases/map-records.ts';
import { findHandleAtPoint, findMapPathAtPoint, type Handle } from '../../src/shared/maps/hit-test.ts';
import { asMapItem, MAP_PATH_MAX_POINTS } from '../../src/shared/maps/map-items.ts';
import { clampLat, metersBetweenLatLng, normLng, type PixelPoint } from '../../src/shared/maps/projection.ts';
import { distanceBetween } from '../../src/shared/maps/shapes.ts';
import { el } from '../page/elements.ts';
import { type Gesture, listenToGestures } from '../page/pointer-gestures.ts';
import { currentFrame, currentScene, dragMap, itemAt, redrawCanvas } from './canvas.ts';
import {
  automaticLabel,
  changeMapItem,
  createMapPinAt,
  createMapShape,
  finishMapPath,
  mayEditMap,
  offerMapMotion,
  pathThrough,
  shapeBetween,
  tellPathIsFull,
} from './changes.ts';
import { mapItems, selectedMapItem } from './items.ts';
import { dragPlan, planHintAt } from './plan/plan-draft.ts';
import { zoomMap } from './plan/plan-focus.ts';
import { openEditorOf } from './popovers/open-editor.ts';
import { getDefaultMotionPaceForPin } from './popovers/path-motion.ts';
import { type DrawingMode, drawMap, isEditable, maps, openBundle, selectMapItem } from './state.ts';
import { shownMap } from './store.ts';

/** A press that moves farther, in pixels, is no click. */
const CLICK = 4;
/** A pin is dropped unless the pointer moved farther away. */
const PIN_DROP = 8;
/** A shape is drawn only if the pointer moved farther. */
const SHAPE_DRAG = 10;
/** A pin that is dropped this near to a path can follow it. */
const NEAR_PATH = 18;

const canvas = () => el('maps-items');

export function listenToMap(): void {
  listenToGestures(canvas(), {
    press: (at, { button }) => (button === 0 && openBundle() ? onThisMap(press(at)) : undefined),
    hover,
    wheel: zoomMap,
  });
  canvas().addEventListener('contextmenu', ({ offsetX, offsetY }) => {
    if (maps.mode === 'path') return void finishMapPath();
    const at = { x: offsetX, y: offsetY };
    const item = itemAt(at);
    if (item?.type === 'pin') openItem(item, at);
  });
}

/** Selects an item that was clicked, and opens its editor beside the pointer. */
function openItem(item: MapItem, at: PixelPoint): void {
  selectMapItem(item.id);
  const { left, top } = canvas().getBoundingClientRect();
  openEditorOf(item, { x: left + at.x, y: top + at.y });
}

function press(at: PixelPoint): Gesture | undefined {
  const planDrag = dragPlan(at);
  if (planDrag) return whileDragging(planDrag);
  const { mode } = maps;
  if (mode === 'path') return addPathPoint(at);
  if (mode === 'pin') return dropPin(at);
  if (mode !== 'select' && mode !== 'pan') return drawShape(mode, at);

  const selected = mode === 'select' && isEditable() ? selectedMapItem() : undefined;
  const handle = selected && findHandleAtPoint(at, selected, currentScene());
  if (selected && handle) return whileDragging(orClick(undefined, at, changeShape(selected, handle, at)));
  const item = itemAt(at);
  if (mode === 'pan')
    return item?.type === 'pin' ? orClick(item, at) : whileDragging(orClick(item, at, dragMap(at)));
  selectMapItem(item?.id ?? null);
  if (!item) return undefined;
  const isFree = isEditable() && item.type !== 'path' && !item.motionPathId;
  return isFree ? whileDragging(orClick(item, at, moveItem(item, at))) : orClick(item, at);
}

/** Another map may take this one's place before the release. What was begun here then counts for nothing. */
function onThisMap(gesture: Gesture | undefined): Gesture | undefined {
  const thisMap = shownMap()?.workspaceId;
  return (
    gesture && {
      ...gesture,
      end: (at) => gesture.end?.(shownMap()?.workspaceId === thisMap ? at : undefined),
    }
  );
}

/** Marks the canvas during a gesture, for its cursor. */
function whileDragging(gesture: Gesture): Gesture {
  el('maps-canvas').dataset.dragging = 'true';
  return {
    ...gesture,
    end(at) {
      delete el('maps-canvas').dataset.dragging;
      gesture.end?.(at);
    },
  };
}

/** A press that hardly moves is a click on the item; any other is the drag, if there is one. */
function orClick(item: MapItem | undefined, start: PixelPoint, drag: Gesture = {}): Gesture {
  let isClick = true;
  return {
    move(at) {
      isClick &&= distanceBetween(at, start) <= CLICK;
      if (!isClick) drag.move?.(at);
    },
    end(at) {
      if (!isClick) drag.end?.(at);
      else if (at && item) openItem(item, at);
    },
  };
}

/**
 * The point of the map under the pointer, or at the canvas's edge where the pointer has left it. With `grip`, the point
 * at that distance from the pointer.
 */
function pointUnder({ x, y }: PixelPoint, grip: PixelPoint = { x: 0, y: 0 }): MapPoint {
  const { width, height, toMap } = currentFrame();
  return toMap({
    x: Math.min(width, Math.max(0, x)) + grip.x,
    y: Math.min(height, Math.max(0, y)) + grip.y,
  });
}

/** What is dragged keeps its distance from the pointer, to which it would otherwise jump. */
const gripOf = (place: PixelPoint, start: PixelPoint): PixelPoint => ({
  x: place.x - start.x,
  y: place.y - start.y,
});

/** Shows the change that belongs to each place of the pointer, and stores the last one. */
function dragItem<Change extends Partial<MapItem>>(
  { id }: MapItem,
  changeAt: (at: PixelPoint) => Change,
  store: (change: Change) => unknown,
): Gesture {
  return {
    move(at) {
      maps.changing.set(id, changeAt(at));
      redrawCanvas();
    },
    end(at) {
      if (at) return void store(changeAt(at));
      maps.changing.delete(id);
      redrawCanvas();
    },
  };
}

function moveItem(item: MapItem, start: PixelPoint): Gesture {
  const grip = gripOf(currentFrame().toScreen(item), start);
  const changeAt = (at: PixelPoint) => {
    const { lat, lng } = pointUnder(at, grip);
    if (item.lat2 === null || item.lng2 === null) return { lat, lng };
    const lat2 = clampLat(item.lat2 + lat - item.lat);
    return { lat, lng, lat2, lng2: normLng(item.lng2 + lng - item.lng) };
  };
  return dragItem(item, changeAt, async (change) => {
    const scene = currentScene();
    const path = item.type === 'pin' && findMapPathAtPoint(scene.frame.toScreen(change), scene, NEAR_PATH);
    const outcome = { done: 'Map item moved', refused: 'Unable to move the map item.' };
    const isMoved = await changeMapItem(item, change, outcome);
    const moved = mapItems().find(({ id }) => id === item.id);
    if (path && isMoved && moved) await offerMapMotion(path, moved, getDefaultMotionPaceForPin(item));
  });
}

function changeShape(item: MapItem, { end: handle, at: place }: Handle, start: PixelPoint): Gesture {
  const grip = gripOf(place, start);
  const changeAt = (at: PixelPoint) => {
    const { lat, lng } = pointUnder(at, grip);
    if (handle === 'radius') return { radiusM: metersBetweenLatLng(item, { lat, lng }) };
    return handle === 'start' ? { lat, lng } : { lat2: lat, lng2: lng };
  };
  const outcome = { done: 'Map shape adjusted', refused: 'Unable to adjust the map shape.' };
  return dragItem(item, changeAt, (change) => changeMapItem(item, change, outcome));
}

function dropPin(start: PixelPoint): Gesture {
  const point = pointUnder(start);
  return {
    end(at) {
      if (at && distanceBetween(at, start) <= PIN_DROP) void createMapPinAt(point);
    },
  };
}

function drawShape(mode: Exclude<DrawingMode, 'pin' | 'path'>, start: PixelPoint): Gesture {
  const from = pointUnder(start);
  const label = maps.nextItem.label ?? automaticLabel(mode);
  return {
    move(at) {
      maps.drawing = asMapItem({ type: mode, label, ...shapeBetween(mode, from, pointUnder(at)) });
      redrawCanvas();
    },
    end(at) {
      maps.drawing = null;
      if (at && distanceBetween(at, start) > SHAPE_DRAG) void createMapShape(mode, from, pointUnder(at));
      redrawCanvas();
    },
  };
}

function addPathPoint(at: PixelPoint): undefined {
  if (!mayEditMap()) return; // Another user has locked the map since the path was begun.
  if (maps.pathPoints.length >= MAP_PATH_MAX_POINTS) return tellPathIsFull();
  maps.pathPoints = [...maps.pathPoints, pointUnder(at)];
  previewPath(at);
  drawMap();
}

/** Shows the path as it would be with one more point here. */
function previewPath(at: PixelPoint): void {
  maps.drawing = pathThrough([...maps.pathPoints, pointUnder(at)]);
  redrawCanvas();
}

/** Tells the whole of a label that is cut or left out on the map. */
function hover(at: PixelPoint | null): void {
  if (at && maps.mode === 'path') {
    if (maps.pathPoints.length) previewPath(at);
  } else canvas().title = (at && (planHintAt(at) ?? itemAt(at)?.label)) ?? '';
}
