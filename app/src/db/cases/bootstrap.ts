/*
 * Collects the first page's data in one synchronous pass and logs how long its parts took. The
 * entity step runs before the reads, whose results go to the caller unchanged. An error in any
 * step passes through, so the completion entry is then missing from the log.
 */
import type { CaseSummary } from '../../shared/cases/case-summary.ts';
import type { OverdueTaskRow } from '../../shared/workstream/case-work.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { Settings, WorkspaceSettings } from '../settings/settings.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import type { Tasks } from '../workstream/tasks.ts';
import type { CaseList } from './case-list.ts';
import type { LegacyEntities } from './legacy-entities.ts';

const log = logFor('db');

export interface Bootstrap {
  /** What the page shows first after a sign-in. */
  bootstrap(): BootstrapState;
}

export interface BootstrapState {
  readonly settings: WorkspaceSettings;
  readonly cases: readonly CaseSummary[];
  /** The first 25. */
  readonly overdue: readonly OverdueTaskRow[];
  /**
   * Counted without the limit of 25, so it can exceed the length of `overdue`.
   */
  readonly overdueCount: number;
}

type Needs = Pick<Settings, 'getSettings'> &
  Pick<Tasks, 'listOverdueTasks' | 'countOverdueTasks'> &
  CaseList &
  LegacyEntities;

export function createBootstrap({ db }: Pick<CaseUnit, 'db'>, needs: Needs): Bootstrap {
  function bootstrap(): BootstrapState {
    log.info('Bootstrapping application state.', { dbPath: db.name });
    const times: Record<string, number> = {};
    // Stores the rounded milliseconds under the step's name and hands the result through. The
    // calls nest: `totalMs` is written last and includes the others. A step that throws leaves no
    // time.
    const timed = <Result>(step: string, read: () => Result): Result => {
      const start = performance.now();
      const result = read();
      times[step] = Math.round(performance.now() - start);
      return result;
    };
    const state = timed('totalMs', () => {
      // Comes first, so that the settings, cases and tasks are read after it has finished.
      timed('normalizedMs', needs.ensureNormalizedEntitiesReady);
      return {
        settings: timed('settingsMs', needs.getSettings),
        cases: timed('casesMs', needs.listCases),
        ...timed('overdueMs', () => ({
          overdue: needs.listOverdueTasks(25),
          overdueCount: needs.countOverdueTasks(),
        })),
      };
    });
    const { cases, overdueCount } = state;
    log.info('Application state bootstrap complete.', {
      ...times,
      caseCount: cases.length,
      overdueCount,
    });
    return state;
  }

  return { bootstrap };
}
