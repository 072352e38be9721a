/** How many unarchived cases share one combination of values from the settings lists. */
export interface CaseUsageGroup {
  readonly type: string;
  readonly locationCode: string;
  readonly priority: string;
  readonly classificationCode: string;
  readonly count: number;
}
