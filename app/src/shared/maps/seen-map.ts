import type { CaseBundle } from '../cases/case-bundle.ts';
import type { MapItem, MapState } from '../cases/map-records.ts';

/** What the page shows of a map, sent along with a step that is decided on it. */
export interface SeenMap {
  readonly mapItems: readonly MapItem[];
  /** The shown revision of the building plan. */
  readonly planRevisionId: string | null;
}

/** The members of an item that a map or its papers show. */
const SHOWN = [
  'type',
  'label',
  'note',
  'iconKey',
  'iconSize',
  'color',
  'lat',
  'lng',
  'lat2',
  'lng2',
  'radiusM',
  'pathPoints',
  'fovAngleDeg',
  'motionPathId',
  'motionSpeed',
  'motionDelayMs',
  'linkedEntityType',
  'linkedEntityLabel',
  'drawnOnMap',
] as const satisfies readonly (keyof MapItem)[];

/** Items that look the same have the same text. */
export const lookOf = (item: Partial<MapItem>): string => JSON.stringify(SHOWN.map((member) => item[member]));

export const shownRevisionId = ({
  activePlan,
  planViewEnabled,
}: Pick<MapState, 'activePlan' | 'planViewEnabled'>): string | null =>
  (planViewEnabled && activePlan?.id) || null;

export const seenMap = ({ mapItems, mapState }: Pick<CaseBundle, 'mapItems' | 'mapState'>): SeenMap => ({
  mapItems,
  planRevisionId: shownRevisionId(mapState),
});
