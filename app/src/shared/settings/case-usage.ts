/** How many cases and files bear a code of a settings list, archived ones included. */
export interface CodeUse {
  readonly list: 'locations' | 'doc_types' | 'priority_tags' | 'classifications';
  /** In upper case. */
  readonly code: string;
  readonly cases: number;
  readonly files: number;
}

/** How many unarchived cases share one combination of values from the settings lists. */
export interface CaseUsageGroup {
  readonly type: string;
  readonly locationCode: string;
  readonly priority: string;
  readonly classificationCode: string;
  readonly count: number;
}
