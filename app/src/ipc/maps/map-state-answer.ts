import type { MapPlanState } from '../../shared/cases/map-records.ts';
import { entityRef, type MutationResult, mutationResult } from '../../shared/mutation-result.ts';
import { REFRESH_HINTS } from '../../shared/refresh-hints.ts';

/** The answer to a change of what a map workspace shows. */
export function answerMapState<State extends MapPlanState>(
  caseId: number,
  mapState: State,
): MutationResult & { readonly mapState: State } {
  const updated = [entityRef('mapState', mapState.workspaceId, { caseId })];
  return mutationResult({ updated, refreshHints: REFRESH_HINTS.maps, mapState });
}
