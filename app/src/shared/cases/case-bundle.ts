import type { LogRow } from '../workstream/audit-timeline.ts';
import type { CaseSummary } from './case-summary.ts';
import type { EvidenceItem } from './evidence-item.ts';
import type { MapItem, MapWorkspace, ShownMapState } from './map-records.ts';
import type { CaseAlarm, CaseAsset, CasePerson, CasePlace } from './parties.ts';

/** A whole case, as `case:getBundle` returns it. Missing texts are ''. */
export interface CaseBundle {
  readonly case: CaseBundleCase;
  /** As HTML. */
  readonly notes: { readonly intake: string; readonly investigation: string; readonly conclusion: string };
  /** The open ones first, the earliest due date first. */
  readonly tasks: readonly CaseTask[];
  readonly findings: readonly CaseFinding[];
  readonly comments: readonly CaseComment[];
  readonly mapWorkspace: MapWorkspace;
  readonly mapWorkspaces: readonly MapWorkspace[];
  readonly mapItems: readonly MapItem[];
  readonly mapState: ShownMapState;
  readonly evidence: readonly EvidenceItem[];
  readonly packages: readonly CasePackage[];
  /** Newest first. The page gets only the newest ones of the last 30 days. */
  readonly logs: readonly LogRow[];
  /** The newest audit row of the case whose change this bundle has for certain. */
  readonly newestLogId: number;
}

export interface ChangesWanted {
  /** The newest audit row that the page knows. */
  readonly sinceLogId: number;
  /** How the messages of the audit rows begin. */
  readonly startingWith?: string;
  readonly limit?: number | undefined;
}

/** What others have changed in a case. They are everybody but this user on this computer. */
export interface OthersChanges {
  /** The audit rows of their changes, newest first. */
  readonly changes: readonly LogRow[];
  /** The newest audit row that was looked at, for the next question. */
  readonly newestLogId: number;
}

type Listed = Omit<
  CaseSummary,
  'evidenceCount' | 'custodyCount' | 'openTasksCount' | 'openFindingsCount' | 'packagesCount'
>;

/** The case's own record. Its status is the stored one, also for an archived case. */
export interface CaseBundleCase extends Listed {
  readonly archivedAt: string;
  readonly archiveDueAt: string;
  readonly purgeDueAt: string;
  readonly incidentStartAt: string;
  readonly incidentEndAt: string;
  readonly reportedAt: string;
  readonly statementCount: number;
  readonly lossImpact: { readonly [figure: string]: unknown; readonly assetCalc: number };
  readonly refs: {
    readonly police: string;
    readonly legal: string;
    readonly complaint: string;
    readonly other: string;
  };
  readonly assets: readonly CaseAsset[];
  readonly people: readonly CasePerson[];
  readonly alarms: readonly CaseAlarm[];
  readonly places: readonly CasePlace[];
  readonly vehicles: readonly CaseVehicle[];
  /** Goes back as `expectedVehiclesRevision` with every save of the vehicles. */
  readonly vehiclesRevision: string;
  readonly orgs: readonly CaseOrganisation[];
  /** Goes back as `expectedOrgsRevision` with every save of the organisations. */
  readonly orgsRevision: string;
}

export interface CaseVehicle {
  readonly _qelEntityId: string;
  /** Set in place of `photo` when photos are left out. */
  readonly hasPhoto?: boolean;
  readonly [member: string]: unknown;
}

export interface CaseOrganisation {
  /** Missing until the organisations are saved for the first time. */
  readonly _qelEntityId?: string;
  readonly [member: string]: unknown;
}

export interface CaseTask {
  readonly id: number;
  readonly title: string;
  readonly dueDate: string;
  readonly priority: string;
  readonly assignee: string;
  readonly status: string;
  /** Null for an open task. */
  readonly completedAt: string | null;
  readonly createdAt: string | null;
  readonly updatedAt: string | null;
}

export interface CaseFinding {
  readonly id: number;
  readonly title: string;
  readonly description: string;
  readonly severity: string;
  readonly status: string;
  readonly createdAt: string | null;
  readonly updatedAt: string | null;
}

export interface CaseComment {
  readonly id: number;
  readonly context: string;
  readonly author: string;
  readonly body: string;
  readonly createdAt: string | null;
  readonly replyTo: number | null;
}

export interface CasePackage {
  readonly id: number;
  readonly name: string;
  readonly createdAt: string | null;
  readonly filePath: string;
  readonly evidenceIds: readonly unknown[];
  readonly sizeBytes: number;
  readonly packageHash: string | null;
  readonly version: number | null;
  readonly actor: string | null;
  readonly purpose: string | null;
}
