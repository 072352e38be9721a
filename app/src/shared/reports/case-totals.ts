/** Figures over several cases. Archived cases never count. */

export const EVIDENCE_KINDS = ['Video', 'Documents', 'Images', 'Spreadsheets', 'Other'] as const;

export interface EvidenceTypeCount {
  readonly type: (typeof EVIDENCE_KINDS)[number];
  readonly count: number;
}

/** In dollars. A case counts if it has a gross loss. */
export interface LossImpactTotals {
  readonly totalGross: number;
  /** Never below 0 for a single case, so it may exceed gross less recovered. */
  readonly totalNet: number;
  readonly totalRecovered: number;
  readonly caseCount: number;
}
