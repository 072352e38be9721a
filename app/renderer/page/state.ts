import type { CaseDbEncryptionStatus } from '../../src/shared/backup/encryption.ts';
import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import type { WorkspacePaths } from '../../src/shared/channels/workspace.ts';
import type { AuditTimelinePage, AuditTimelineRow } from '../../src/shared/workstream/audit-timeline.ts';
import type { OverdueTaskRow } from '../../src/shared/workstream/case-work.ts';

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
  overdue: readonly OverdueTaskRow[];
  overdueCount: number;
  /** The open case's id, set before the case has loaded. Saves must use `bundle.case.id` instead. */
  activeCaseId: number | null;
  /** The open case as the page shows it; its id is always the active one. */
  bundle: CaseBundle | null;
  /** The page of the Audit Timeline on screen, and its rows. Empty after a failed load. */
  auditTimelinePage: AuditTimelinePage | null;
  caseLogs: readonly AuditTimelineRow[];
  /** The file in the drawer of the Files tab. Cleared with the case. */
  readonly caseWorkspace: { selectedEvidenceId: number | null };
  /** The file selected in File Intake. Cleared with the case. */
  readonly intake: { selectedEvidenceId: number | null };
  /** The integrity check that a shield has started and the host not yet answered. */
  evidenceHashPending: { readonly caseId: number; readonly evidenceId: number } | null;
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
  auditTimelinePage: null,
  caseLogs: [],
  caseWorkspace: { selectedEvidenceId: null },
  intake: { selectedEvidenceId: null },
  evidenceHashPending: null,
});
