/*
 * Joins the separately created parts of the case work into one object and holds no queries of its
 * own. The active case and the case list are created first, because other parts are built on them.
 */
import type { MapRepository } from '../maps/map-repository.ts';
import type { Settings } from '../settings/settings.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import type { Tasks } from '../workstream/tasks.ts';
import { type ActiveCase, createActiveCase } from './active-case.ts';
import { type Bootstrap, createBootstrap } from './bootstrap.ts';
import { type CaseBundles, createCaseBundles } from './case-bundle.ts';
import { type CaseCreation, createCaseCreation } from './case-creation.ts';
import type { CaseEntities } from './case-entities.ts';
import type { CaseLifecycle } from './case-lifecycle.ts';
import { type CaseList, createCaseList } from './case-list.ts';
import { type CaseNotes, createCaseNotes } from './case-notes.ts';
import type { CaseTags } from './case-tags.ts';
import { type CaseUpdate, createCaseUpdate } from './case-update.ts';
import type { LegacyEntities } from './legacy-entities.ts';

/** The everyday work on cases: to list, create, open and change them. */
export interface CaseRepository
  extends ActiveCase,
    CaseList,
    CaseCreation,
    CaseBundles,
    CaseUpdate,
    CaseNotes,
    Bootstrap {}

interface Needs
  extends Settings,
    LegacyEntities,
    CaseTags,
    CaseEntities,
    CaseLifecycle,
    MapRepository,
    Tasks {}

export function createCaseRepository(unit: CaseUnit, needs: Needs): CaseRepository {
  const activeCase = createActiveCase(needs);
  // Created once and shared with the bootstrap, since a list keeps its counts between calls and a
  // second one would have to count all rows again.
  const caseList = createCaseList(unit, needs);
  // The parts are spread in turn, so if two had a method of the same name, the later one would
  // silently replace the earlier.
  return {
    ...activeCase,
    ...caseList,
    ...createCaseCreation(unit, activeCase),
    ...createCaseBundles(unit, needs),
    ...createCaseUpdate(unit, needs),
    ...createCaseNotes(unit),
    ...createBootstrap(unit, { ...needs, ...activeCase, ...caseList }),
  };
}
