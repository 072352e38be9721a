import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import type { CaseDbEncryptionStatus } from '../../src/shared/channels/access.ts';
import type { WorkspacePaths } from '../../src/shared/channels/workspace.ts';

/** The open case as the host tells it. Whoever draws more of it adds what they read. */
export interface CaseBundle {
  readonly case: { readonly id: number; readonly caseNo: string };
  readonly evidence: readonly {
    readonly id: number;
    readonly storedName: string;
    readonly originalName: string;
    readonly docType: string;
  }[];
  readonly tasks: readonly {
    readonly title: string;
    readonly description: string;
    readonly completedAt: string | null;
    readonly dueDate: string | null;
  }[];
}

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
  activeCaseId: number | null;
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
