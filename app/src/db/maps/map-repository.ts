/*
 * Assembles the map storage of a case from its parts, all over one case unit. The order of
 * construction follows what each part needs: `changeMap` is built on the workspaces and shared by
 * items and plans, the states read through those two, and seen maps and locks build on the states.
 */
import type { CaseUnit } from '../unit-of-work.ts';
import { createMapItems, type MapItems } from './map-items.ts';
import { createMapLocks, type MapLocks } from './map-locks.ts';
import { createMapPlans, type MapPlans } from './map-plans.ts';
import { createMapStates, type MapStates } from './map-state.ts';
import { createMapChange, createMapWorkspaces, type MapWorkspaces } from './map-workspaces.ts';
import { createSeenMaps, type SeenMaps } from './seen-maps.ts';

/** The incident maps of a case: its workspaces, what is drawn in them, and their building plans. */
export interface MapRepository extends MapWorkspaces, MapItems, MapPlans, MapStates, MapLocks, SeenMaps {}

/**
 * Spreading merges by name: a method in a later part would replace one of the same name in an
 * earlier part.
 */
export function createMapRepository(unit: CaseUnit): MapRepository {
  const workspaces = createMapWorkspaces(unit);
  const changeMap = createMapChange(unit, workspaces);
  const items = createMapItems(unit, workspaces, changeMap);
  const plans = createMapPlans(unit, workspaces, changeMap);
  const states = createMapStates(unit, { ...plans, ...items });
  return {
    ...workspaces,
    ...items,
    ...plans,
    ...states,
    ...createSeenMaps(unit, states),
    ...createMapLocks(unit, { ...workspaces, ...states }),
  };
}
