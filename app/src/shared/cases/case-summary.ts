/** A case as the lists show it. Missing texts are ''. */
export interface CaseSummary {
  readonly id: number;
  readonly caseNo: string;
  readonly title: string;
  readonly description: string;
  readonly type: string;
  readonly priority: string;
  /** "Archived" for every archived case, whatever status is stored. */
  readonly status: string;
  readonly archived: boolean;
  readonly investigator: string;
  readonly secondaryInvestigator: string;
  readonly finalReviewer: string;
  readonly locationCode: string;
  readonly classificationCode: string;
  readonly openedAt: string;
  readonly updatedAt: string;
  readonly closedAt: string;
  readonly tags: readonly string[];
  readonly evidenceCount: number;
  /** How many items the chain of custody last saw in custody. */
  readonly custodyCount: number;
  readonly openTasksCount: number;
  readonly openFindingsCount: number;
  readonly packagesCount: number;
}
