import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import type { CaseDbEncryptionStatus } from '../../src/shared/channels/access.ts';
import type { WorkspacePaths } from '../../src/shared/channels/workspace.ts';

/** What the page shows and edits. Modules read it when they draw, and change it in place. */
export interface PageState {
  /** The shared settings as this user sees them, by their names. */
  settings: Readonly<Record<string, unknown>>;
  paths: WorkspacePaths | null;
  dbEncryption: CaseDbEncryptionStatus | null;
  /** The cases that aren't archived. */
  cases: readonly CaseSummary[];
  archivedCount: number;
  /** The first of the overdue tasks of all cases. */
  overdue: readonly object[];
  overdueCount: number;
  /** The case that is open, also before the page has loaded it. What is to be saved belongs to `bundle.case.id`. */
  activeCaseId: number | null;
  /** The open case as the page shows it; its id is always the active one. */
  bundle: CaseBundle | null;
}

export const createPageState = (): PageState => ({
  settings: {},
  paths: null,
  dbEncryption: null,
  cases: [],
  archivedCount: 0,
  overdue: [],
  overdueCount: 0,
  activeCaseId: null,
  bundle: null,
});
