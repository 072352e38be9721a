import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import type { MapItem, MapPlanPlacement, MapPoint } from '../../src/shared/cases/map-records.ts';
import type { MapIconSize } from '../../src/shared/maps/map-items.ts';
import type { MotionPosition } from '../../src/shared/maps/motion.ts';
import type { MapView } from '../../src/shared/maps/projection.ts';
import { isPlacedOnMap } from '../../src/shared/maps/provider-policy.ts';
import type { PageContext } from '../page/context.ts';
import { createEvent } from '../page/event.ts';
import { onFindKept } from '../page/pending-edits.ts';
import { onOtherUser } from '../page/session.ts';

/** What a press on the map does: `select` and `pan` change nothing, the others draw. */
export type MapMode = 'select' | 'pan' | DrawingMode;
export type DrawingMode = 'pin' | 'circle' | 'rect' | 'arrow' | 'path' | 'fov';

export type PlaybackStatus = 'stopped' | 'playing' | 'paused' | 'complete';

export interface MapPlaybackState {
  readonly status: PlaybackStatus;
  /** Of the time that all moving pins share. */
  readonly elapsedMs: number;
  /** When this time was 0, in the page's own time; only of use while it runs. */
  readonly startedAt: number;
}

export const STOPPED: MapPlaybackState = { status: 'stopped', elapsedMs: 0, startedAt: 0 };

/** What the Incident Map shows and edits, apart from the open case. */
export interface MapsPageState {
  mode: MapMode;
  selectedItemId: number | null;
  /** What the user has typed and chosen for the next item. */
  readonly nextItem: {
    /** Null while it is the automatic one. */
    label: string | null;
    note: string;
    iconKey: string;
    iconSize: MapIconSize;
  };
  /** The item under the pointer, from its first point until it is finished. */
  drawing: MapItem | null;
  /** The points of the path that is being drawn. */
  pathPoints: readonly MapPoint[];
  /** Finished items that the host has yet to store. */
  readonly unstored: Set<MapItem>;
  /** The last of them, until the user turns to something else: what is typed meanwhile is meant for it. */
  justDrawn: MapItem | null;
  /** New values of items that are being moved or changed, by their ids, until the host has answered. */
  readonly changing: Map<number, Partial<MapItem>>;
  /** Where pins stood before this user let them follow a path, by their ids. */
  readonly placesBeforePath: Map<number, Pick<MapItem, 'lat' | 'lng' | 'drawnOnMap'>>;
  /** The last view of each map workspace, by its id. */
  readonly views: Map<string, MapView>;
  /** The workspace that is being loaded in place of the shown one. */
  switchingTo: { readonly id: string; readonly name: string } | null;
  playback: MapPlaybackState;
  /** Whether playback starts again at its end, on every map. */
  isLooping: boolean;
  /** Where pins are that follow a path at the moment. */
  positions: ReadonlyMap<number, MotionPosition>;
  /** Whether the settings of the building plan are open, and the plan can be dragged. */
  isPlanOpen: boolean;
  /** What the user has changed of a building plan and has yet to save. */
  planDraft: { readonly planId: string; readonly changes: Partial<MapPlanPlacement> } | null;
  /**
   * While the building plan is shown alone and upright: its own view, and the zoom below which the map returns to where
   * it was.
   */
  planFocus: { readonly view: MapView; readonly baseZoom: number } | null;
}

/** What belongs to the shown map alone. */
const freshContext = () =>
  ({
    mode: 'select',
    selectedItemId: null,
    nextItem: { label: null, note: '', iconKey: 'incident', iconSize: 'medium' },
    drawing: null,
    pathPoints: [],
    unstored: new Set(),
    justDrawn: null,
    changing: new Map(),
    playback: STOPPED,
    positions: new Map(),
    isPlanOpen: false,
    planDraft: null,
    planFocus: null,
  }) satisfies Partial<MapsPageState>;

export const maps: MapsPageState = {
  ...freshContext(),
  placesBeforePath: new Map(),
  views: new Map(),
  switchingTo: null,
  isLooping: false,
};

/** Forgets what was being done on a map, when the user goes on to another one. */
export function resetMapCaseContext(): void {
  Object.assign(maps, freshContext());
}

let suspended: { readonly workspaceId: string; readonly work: Partial<MapsPageState> } | null = null;

/** Keeps what the user has begun on this map when the workstation is locked, until the same user opens it again. */
export function suspendMapWork(workspaceId: string): void {
  const { mode, nextItem, drawing, pathPoints, isPlanOpen, planDraft } = maps;
  if (!planDraft && !pathPoints.length && nextItem.label === null && !nextItem.note) return;
  suspended = { workspaceId, work: { mode, nextItem, drawing, pathPoints, isPlanOpen, planDraft } };
}

export function resumeMapWork(workspaceId: string): void {
  if (suspended?.workspaceId !== workspaceId) return;
  Object.assign(maps, suspended.work);
  suspended = null;
}

let context: Pick<PageContext, 'state' | 'roles'>;

/** The open case's map as the page's other parts know it. */
export const qelMapsState = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onOtherUser(() => {
      suspended = null;
    });
    onFindKept(() => {
      const { planDraft, pathPoints, nextItem } = suspended?.work ?? {};
      return Boolean(planDraft || pathPoints?.length || nextItem?.label?.trim() || nextItem?.note.trim());
    });
  },
});

/** Null without an open case. */
export const openBundle = (): CaseBundle | null => context.state.bundle;

export const isLocked = (): boolean => openBundle()?.mapState.locked === true;

/** Whether the coordinates of an item on the shown map say nothing, since there was no map under it. */
export const isWithoutMap = (item: MapItem): boolean => {
  const bundle = openBundle();
  return bundle !== null && !isPlacedOnMap(item, bundle.mapState);
};

/** Whether this user may change the shown map now. The host checks again. */
export const isEditable = (): boolean => !isLocked() && context.roles.can('investigator');

const changed = createEvent();

/** Runs after every change of what the map, its tools or its list show. */
export const onMapChanged = changed.on;

/** To be called after such a change. What changes in each frame calls `redrawCanvas` instead. */
export const drawMap = (): void => changed.emit();

export function selectMapItem(itemId: number | null): void {
  if (maps.selectedItemId === itemId) return;
  maps.selectedItemId = itemId;
  drawMap();
}
