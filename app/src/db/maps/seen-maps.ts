import type { MapItem } from '../../shared/cases/map-records.ts';
import { withoutNumber } from '../../shared/cases/namesakes.ts';
import { getMapDisplayTypeLabel } from '../../shared/maps/item-texts.ts';
import { lookOf, shownRevisionId } from '../../shared/maps/seen-map.ts';
import { readList, readRecord, readText } from '../../shared/values/read.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import type { MapStates } from './map-state.ts';

export interface SeenMaps {
  /**
   * Throws if a map isn't any more what its user has seen, a `SeenMap`. To be called in the transaction of the step that
   * was decided on it, or together with a check that nothing changes until then.
   */
  assertMapSeen(caseId: number, workspaceId: string | null | undefined, expected: unknown): void;
}

/** Whether the pin stands for the same record, which has got a namesake since, or lost one. */
const isOnlyNumbered = (before: Partial<MapItem>, { linkedEntityId, linkedEntityLabel }: MapItem): boolean =>
  before.linkedEntityId === linkedEntityId &&
  withoutNumber(readText(before.linkedEntityLabel)) === withoutNumber(linkedEntityLabel);

export const createSeenMaps = (
  { changedMeanwhile }: Pick<CaseUnit, 'changedMeanwhile'>,
  { readMap }: Pick<MapStates, 'readMap'>,
): SeenMaps => ({
  assertMapSeen(caseId, workspaceId, expected) {
    const seen = new Map(
      readList(readRecord(expected).mapItems).map((given) => {
        const item: Partial<MapItem> = readRecord(given);
        return [item.id, item];
      }),
    );
    const { mapItems, mapState } = readMap(caseId, workspaceId);
    const nameOf = (item: Partial<MapItem>) =>
      item.label || getMapDisplayTypeLabel({ type: 'pin', iconKey: '', ...item });
    const refuse = (item: Partial<MapItem>, whatIsSo: string) =>
      changedMeanwhile(
        caseId,
        `“${nameOf(item)}” ${whatIsSo}`,
        ({ category, meta }) => category === 'Maps' && meta.itemId === item.id,
      );
    /** The pin is the same, but its record bears another name. */
    const refuseName = (item: MapItem) =>
      changedMeanwhile(
        caseId,
        `“${nameOf(item)}” stands for ${item.linkedEntityLabel} now`,
        ({ meta }) => meta[`${item.linkedEntityType}Id`] === Number(item.linkedEntityId),
      );
    for (const item of mapItems) {
      const before = seen.get(item.id);
      seen.delete(item.id);
      if (!before) throw refuse(item, 'is new on this map');
      if (lookOf(before) === lookOf(item)) continue;
      const isRenamed = lookOf({ ...before, linkedEntityLabel: item.linkedEntityLabel }) === lookOf(item);
      if (isRenamed && isOnlyNumbered(before, item)) continue;
      throw isRenamed ? refuseName(item) : refuse(item, 'has changed on this map');
    }
    for (const gone of seen.values()) throw refuse(gone, 'is no longer on this map');
    if (shownRevisionId(mapState) !== readRecord(expected).planRevisionId) {
      throw changedMeanwhile(
        caseId,
        'This map shows another building plan',
        ({ category, meta }) =>
          category === 'Maps' && meta.workspaceId === mapState.workspaceId && meta.itemId === undefined,
      );
    }
  },
});
