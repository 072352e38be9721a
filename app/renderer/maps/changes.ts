import type {
  MapItem,
  MapItemPatch,
  MapLink,
  MapPoint,
  NewMapItem,
} from '../../src/shared/cases/map-records.ts';
import { codeOf } from '../../src/shared/errors.ts';
import { getMapDisplayTypeLabel, getNextMapAutoLabel } from '../../src/shared/maps/item-texts.ts';
import { asMapItem, MAP_ITEM_COLOR, MAP_PATH_MAX_POINTS } from '../../src/shared/maps/map-items.ts';
import { getMarker } from '../../src/shared/maps/markers.ts';
import { metersBetweenLatLng } from '../../src/shared/maps/projection.ts';
import { findAfresh } from '../cases/case-changes.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { confirmAsync, confirmIrreversible } from '../page/dialogs.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { refreshCase } from '../page/open-case.ts';
import { currentSession } from '../page/session.ts';
import { isPlaceOnMap } from './canvas.ts';
import { discardMapDraft, draftDetails } from './drafts.ts';
import { PATH } from './drawing/colors.ts';
import { mapItems, selectedMapItem } from './items.ts';
import { stopMapMotion } from './playback.ts';
import { closePopover, mapRowOf } from './popovers/popover.ts';
import { type DrawingMode, drawMap, isLocked, type MapMode, maps } from './state.ts';
import { changeItem, isStillShown, shownMap, storeInMap } from './store.ts';

let context: Pick<PageContext, 'api' | 'roles' | 'showToast'>;

/** What investigators draw, move, link and remove on the map. */
export const qelMapChanges = Object.freeze({
  init(given: typeof context): void {
    context = given;
  },
});

/** Whether the user may change the map now. Tells the reason if not. */
export function mayEditMap(): boolean {
  if (!context.roles.require('investigator', 'edit maps')) return false;
  if (!isLocked()) return true;
  context.showToast('Unlock the Incident Map before editing.', 'info');
  drawMap();
  return false;
}

/** What another user has done to the map meanwhile, if that is the host's reason. */
function refusalOf(error: unknown): string | undefined {
  if (codeOf(error) === 'QEL_MAP_WORKSPACE_NOT_FOUND') return 'This Incident Map no longer exists.';
  const reason = hostMessageOf(error);
  if (codeOf(error) === 'QEL_CHANGED_MEANWHILE') return reason;
  if (/unlock the incident map/i.test(reason)) return 'Unlock the Incident Map before editing.';
  return /^archived cases/i.test(reason) ? reason : undefined;
}

/** Does work that the host may refuse. Returns whether it succeeded; the user has been told if not. */
export async function runMapMutation(work: () => Promise<unknown>, failure: string): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    console.error(failure, error);
    if (!currentSession()) return false;
    context.showToast(refusalOf(error) ?? failure, 'error');
    refreshCase(); // Another user may have locked the map, or removed the item.
    return false;
  }
}

/** The hand and the cursor only interrupt a path. Any other tool takes its place. */
export function setMapsMode(mode: MapMode): void {
  const isDrawing = mode !== 'select' && mode !== 'pan';
  if (isDrawing && !mayEditMap()) return;
  Object.assign(maps, { mode, justDrawn: null });
  if (isDrawing) maps.selectedItemId = null;
  if (isDrawing && mode !== 'path') maps.pathPoints = [];
  maps.drawing = maps.pathPoints.length ? pathThrough(maps.pathPoints) : null;
  drawMap();
}

export function cancelMapPath(): void {
  maps.pathPoints = [];
  setMapsMode('select');
}

/** A path as it would be with these points. */
export const pathThrough = (pathPoints: readonly MapPoint[]): MapItem =>
  asMapItem({ type: 'path', label: maps.nextItem.label ?? automaticLabel('path'), pathPoints });

/** The label that the next item gets unless the user types another. */
export const automaticLabel = (type: DrawingMode): string =>
  getNextMapAutoLabel([...mapItems(), ...maps.unstored], type);

interface Kind {
  readonly added: string;
  readonly refused: string;
  /** The mode in which the user goes on; the drawing mode itself if left out. */
  readonly next?: MapMode;
}

const MARKUP_REFUSED = 'Unable to save the map markup.';
const KINDS: Readonly<Record<DrawingMode, Kind>> = {
  pin: { added: 'Map pin added', refused: 'Unable to add the map pin.', next: 'pan' },
  circle: { added: 'Region circle added', refused: MARKUP_REFUSED },
  rect: { added: 'Region box added', refused: MARKUP_REFUSED },
  arrow: { added: 'Arrow added', refused: MARKUP_REFUSED },
  fov: { added: 'Field of View added', refused: MARKUP_REFUSED, next: 'select' },
  path: { added: 'Playback path added', refused: 'Unable to save the playback path.', next: 'select' },
};

/** Stores a finished drawing, which shows as a preview until the host has answered. Returns whether it is stored. */
async function addMapItem(type: DrawingMode, geometry: NewMapItem & MapPoint): Promise<boolean> {
  const place = shownMap();
  if (!place || !mayEditMap()) return false;
  const { nextItem, unstored } = maps;
  const { label, note, iconKey, iconSize } = nextItem;
  const selectedBefore = maps.selectedItemId;
  const item: NewMapItem = {
    workspaceId: place.workspaceId,
    type,
    label: label?.trim() || automaticLabel(type),
    note: note.trim(),
    color: type === 'path' ? PATH : MAP_ITEM_COLOR,
    category: type,
    ...(type === 'pin' && detailsOfStyle(iconKey)),
    ...(type === 'pin' && { iconSize }),
    ...geometry,
    drawnOnMap: isPlaceOnMap({ ...geometry, ...geometry.pathPoints?.at(-1) }), // A path may have begun out of sight.
  };
  const preview = asMapItem(item);
  unstored.add(preview);
  maps.justDrawn = preview;
  Object.assign(nextItem, { label: null, note: '' });
  drawMap();

  const isStored = await runMapMutation(async () => {
    const { id } = await storeInMap(place, context.api.caseMapItemAdd(place.caseId, item), (items, added) => [
      ...items,
      asMapItem(item, added.id),
    ]);
    if (maps.justDrawn !== preview) return; // The user has chosen a tool again, or another map.
    maps.justDrawn = null;
    if (maps.mode === type) maps.mode = KINDS[type].next ?? type;
    if (maps.selectedItemId !== selectedBefore) return;
    maps.selectedItemId = id;
    // What the user has typed since the release is meant for the new item.
    const typed = {
      ...(nextItem.label !== null && { label: nextItem.label }),
      ...(nextItem.note && { note: nextItem.note }),
    };
    Object.assign(nextItem, { label: null, note: '' });
    if (Object.keys(typed).length) draftDetails(asMapItem(item, id), typed);
  }, KINDS[type].refused);
  unstored.delete(preview);
  if (isStored) context.showToast(KINDS[type].added, 'success');
  else if (maps.justDrawn === preview) {
    maps.justDrawn = null;
    Object.assign(nextItem, { label: nextItem.label ?? label, note: nextItem.note || note });
  }
  drawMap();
  return isStored;
}

/** What a pin stores of its style. */
export const detailsOfStyle = (iconKey: string) => ({
  iconKey,
  category: iconKey,
  weight: getMarker(iconKey).heatWeight,
});

export const createMapPinAt = ({ lat, lng }: MapPoint): Promise<boolean> => addMapItem('pin', { lat, lng });

const SMALLEST_RADIUS_M = 4;

/** What a shape drawn from one point to another consists of. */
export function shapeBetween(
  type: Exclude<DrawingMode, 'pin' | 'path'>,
  { lat, lng }: MapPoint,
  end: MapPoint,
): NewMapItem & MapPoint {
  if (type === 'circle') {
    return { lat, lng, radiusM: Math.max(SMALLEST_RADIUS_M, metersBetweenLatLng({ lat, lng }, end)) };
  }
  return { lat, lng, lat2: end.lat, lng2: end.lng, ...(type === 'fov' && { fovAngleDeg: 60 }) };
}

export const createMapShape = (
  type: Exclude<DrawingMode, 'pin' | 'path'>,
  start: MapPoint,
  end: MapPoint,
): Promise<boolean> => addMapItem(type, shapeBetween(type, start, end));

export function tellPathIsFull(): undefined {
  const advice = 'Finish it, and let another path begin where it ends.';
  context.showToast(`A path has at most ${MAP_PATH_MAX_POINTS} points. ${advice}`, 'warning');
}

/** Stores the path that the user has drawn. If the host refuses it, its points stay. */
export async function finishMapPath(): Promise<void> {
  const { pathPoints: points, unstored } = maps;
  if (points.length < 2) {
    context.showToast('Add at least two points before finishing the path', 'info');
    return;
  }
  maps.pathPoints = [];
  maps.drawing = null;
  const [first, last] = [points[0], points.at(-1)] as [MapPoint, MapPoint];
  const path = { ...first, lat2: last.lat, lng2: last.lng, pathPoints: points };
  const isStored = await addMapItem('path', path);
  const isLeft = maps.unstored !== unstored;
  const isReplaced = maps.pathPoints.length || !['path', 'select', 'pan'].includes(maps.mode);
  if (isStored || isLeft || isReplaced) return;
  Object.assign(maps, { pathPoints: points, drawing: pathThrough(points) });
  drawMap();
}

type Change = Partial<
  Pick<
    MapItem,
    | 'lat'
    | 'lng'
    | 'lat2'
    | 'lng2'
    | 'radiusM'
    | 'drawnOnMap'
    | 'motionPathId'
    | 'motionSpeed'
    | 'motionDelayMs'
  >
> & { readonly fovAngleDeg?: number };

/** Of a pin that follows no path. */
const STILL = { motionPathId: null, motionSpeed: '', motionDelayMs: 0 };

interface Outcome {
  readonly done: string;
  readonly refused: string;
}

const isMove = (change: Change): boolean => ['lat', 'lat2', 'radiusM'].some((member) => member in change);

/** A move, and whether the item then stands on the map: with one end of a shape, the rest stays where it was. */
function withMap(item: MapItem, change: Change): Change {
  if (!isMove(change) || 'drawnOnMap' in change) return change;
  const isWhole = 'lat' in change && (item.lat2 === null || 'lat2' in change);
  return { ...change, drawnOnMap: isPlaceOnMap({ ...item, ...change }) && (isWhole || item.drawnOnMap) };
}

/** Stores new values of an item. They show at once, and the old ones return if the host refuses. */
export async function changeMapItem(
  item: MapItem,
  given: Change,
  { done, refused }: Outcome,
): Promise<boolean> {
  const place = shownMap();
  if (!place || !mayEditMap()) {
    maps.changing.delete(item.id);
    drawMap();
    return false;
  }
  const change = withMap(item, given);
  maps.changing.set(item.id, change);
  const { lat, lng, lat2, lng2, radiusM } = item;
  const patch: MapItemPatch = {
    ...change,
    workspaceId: place.workspaceId,
    ...(isMove(change) && { expectedPlace: { lat, lng, lat2, lng2, radiusM } }),
  };
  const isStored = await runMapMutation(
    () =>
      storeInMap(
        place,
        context.api.caseMapItemUpdate(place.caseId, item.id, patch),
        changeItem(item.id, change),
      ),
    refused,
  );
  if (maps.changing.get(item.id) === change) maps.changing.delete(item.id); // Or it has been moved again meanwhile.
  drawMap();
  if (isStored) context.showToast(done, 'success');
  return isStored;
}

/** Lets a pin follow a path, from the path's first point. */
export async function configureMapMotion(
  path: MapItem,
  pin: MapItem,
  motionSpeed: string,
  motionDelayMs = 0,
): Promise<boolean> {
  stopMapMotion();
  const { lat, lng } = path.pathPoints[0] ?? path;
  const { drawnOnMap } = path;
  const isLinked = await changeMapItem(
    pin,
    { motionPathId: path.id, motionSpeed, motionDelayMs, lat, lng, drawnOnMap },
    { done: 'Marker linked to playback path', refused: 'Unable to link the marker to this path.' },
  );
  if (isLinked && pin.motionPathId === null) {
    maps.placesBeforePath.set(pin.id, { lat: pin.lat, lng: pin.lng, drawnOnMap: pin.drawnOnMap });
  }
  return isLinked;
}

/** Asks whether a pin that was dropped beside a path follows it from now on. It stays where it is unless it does. */
export async function offerMapMotion(path: MapItem, pin: MapItem, motionSpeed: string): Promise<void> {
  const place = shownMap();
  const [pinName, pathName] = [pin, path].map((item) => item.label || getMapDisplayTypeLabel(item));
  const question = `Let ${pinName} follow ${pathName}?`;
  const consequence =
    'The pin then stands at the start of the path, and moves along it in playback. With Cancel, it stays where it is.';
  if (!(await confirmAsync(question, consequence)) || !place || !isStillShown(place)) return;
  await configureMapMotion(path, pin, motionSpeed);
}

/** The pin returns to where it stood, if this page has linked it. */
export async function unlinkMapMotion(pin: MapItem): Promise<boolean> {
  stopMapMotion();
  const change = { ...STILL, ...maps.placesBeforePath.get(pin.id) };
  const isStill = await changeMapItem(pin, change, {
    done: 'Marker unlinked from playback path',
    refused: 'Unable to unlink the marker.',
  });
  if (isStill) maps.placesBeforePath.delete(pin.id);
  return isStill;
}

/** Lets a pin stand for a record of its case, or for none. */
export async function configureMapEntityLink(pin: MapItem, link: MapLink | null): Promise<boolean> {
  const place = shownMap();
  if (!place || !mayEditMap()) return false;
  const linkedEntity = link && { type: link.type, id: link.id };
  const isStored = await runMapMutation(
    () =>
      storeInMap(
        place,
        context.api.caseMapItemUpdate(place.caseId, pin.id, { linkedEntity, workspaceId: place.workspaceId }),
        (items, { linkedEntityLabel }) =>
          changeItem(pin.id, {
            linkedEntityType: link?.type ?? '',
            linkedEntityId: String(link?.id ?? ''),
            linkedEntityLabel,
          })(items),
      ),
    link ? 'Unable to link the case record.' : 'Unable to unlink the case record.',
  );
  if (isStored) context.showToast(link ? 'Case record linked to map pin' : 'Case record unlinked', 'success');
  return isStored;
}

const wordsOf = ({ label, note }: MapItem): string => `${label.trim()}\n${note.trim()}`;

const beingRemoved = new Set<number>();

/** Removes the selected item, once the user has confirmed it, unless a colleague has written about it meanwhile. */
export async function removeSelectedMapItem(): Promise<void> {
  const [place, item] = [shownMap(), selectedMapItem()];
  if (!place || !item) return context.showToast('Select a map item first', 'info');
  if (!mayEditMap() || beingRemoved.has(item.id)) return;
  const { id } = item;
  const isByKeyboard = document.activeElement?.matches(':focus-visible') === true;
  closePopover();
  const question = `Remove ${item.label || getMapDisplayTypeLabel(item)}?`;
  if (!(await confirmIrreversible(question, '', 'Remove Item'))) return;
  const now = await findAfresh(() => mapItems().find((one) => one.id === id));
  if (!now) return;
  if (wordsOf(now) !== wordsOf(item)) {
    const advice = 'Look at it as it is now, then decide again.';
    return context.showToast(`Another user has changed “${item.label}”. ${advice}`, 'warning', 7000);
  }
  // Pins that followed the path return to where they stood, as far as this page knows.
  for (const pin of mapItems()) {
    if (pin.motionPathId === id && maps.placesBeforePath.has(pin.id)) await unlinkMapMotion(pin);
  }
  // What was pressed goes with the item; from its row, the focus moves on to the neighbour.
  if (isByKeyboard) mapRowOf(id)?.focus({ preventScroll: true });
  beingRemoved.add(id);
  try {
    await storeInMap(
      place,
      context.api.caseMapItemRemove(place.caseId, id, undefined, place.workspaceId),
      (items) =>
        items
          .filter((one) => one.id !== id)
          .map((one) => (one.motionPathId === id ? { ...one, ...STILL } : one)),
    );
  } catch (error) {
    context.showToast(formatActionError('Removing the map item', error), 'error', 7000);
    refreshCase();
    return;
  } finally {
    beingRemoved.delete(id);
  }
  discardMapDraft(id);
  drawMap();
  context.showToast('Map item removed', 'success');
}
