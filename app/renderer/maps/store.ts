import type { MapItem } from '../../src/shared/cases/map-records.ts';
import type { ChangedMapPlan, ChangedMapState } from '../../src/shared/channels/maps.ts';
import type { MutationResult } from '../../src/shared/mutation-result.ts';
import { debounce } from '../page/debounce.ts';
import { refreshCase, storeInCase } from '../page/open-case.ts';
import { openBundle } from './state.ts';

/** Where a change belongs, also if the user has opened another case or map meanwhile. */
export interface MapPlace {
  readonly caseId: number;
  readonly workspaceId: string;
}

/** The map that the user is looking at; null without an open case. */
export function shownMap(): MapPlace | null {
  const bundle = openBundle();
  return bundle && { caseId: bundle.case.id, workspaceId: bundle.mapWorkspace.id };
}

export const isStillShown = ({ caseId, workspaceId }: MapPlace): boolean =>
  shownMap()?.caseId === caseId && shownMap()?.workspaceId === workspaceId;

const DRAWING_PAUSE_MS = 3000;
const reloadSoon = debounce(refreshCase, DRAWING_PAUSE_MS);

/**
 * Waits for the host to store a change of a map's items, and makes the same change on the page. The whole case is loaded
 * again only when the drawing pauses, since that takes longer than a frame.
 */
export async function storeInMap<Answer extends MutationResult>(
  { caseId, workspaceId }: MapPlace,
  request: Promise<Answer>,
  change: (items: readonly MapItem[], answer: Answer) => readonly MapItem[],
): Promise<Answer> {
  const stored = await storeInCase(caseId, request, (bundle, answer) =>
    bundle.mapWorkspace.id === workspaceId
      ? { ...bundle, mapItems: change(bundle.mapItems, answer) }
      : bundle,
  );
  reloadSoon();
  return stored;
}

/** For `storeInMap`: the items, one of them with other values. */
export const changeItem =
  (itemId: number, fields: Partial<MapItem>) =>
  (items: readonly MapItem[]): readonly MapItem[] =>
    items.map((item) => (item.id === itemId ? { ...item, ...fields } : item));

/**
 * Waits for the host to store a change of a map's lock or building plan, and shows it. `change` makes the same change of
 * the map's items as the host.
 */
export const storeMapState = <Answer extends ChangedMapState | ChangedMapPlan>(
  { caseId, workspaceId }: MapPlace,
  request: Promise<Answer>,
  change = (items: readonly MapItem[], _state: Answer['mapState']) => items,
): Promise<Answer> =>
  storeInCase(caseId, request, (bundle, answer) => {
    const { mapWorkspace, mapWorkspaces, mapState } = bundle;
    if (mapWorkspace.id !== workspaceId) return bundle;
    const changed = { ...mapState, ...answer.mapState };
    const withLock = { ...mapWorkspace, locked: changed.locked };
    return {
      ...bundle,
      mapState: changed,
      mapItems: change(bundle.mapItems, answer.mapState),
      mapWorkspace: withLock,
      mapWorkspaces: mapWorkspaces.map((one) => (one.id === workspaceId ? withLock : one)),
    };
  });
