import type { CaseUsageGroup } from '../../shared/settings/case-usage.ts';
import type { CaseUnit } from '../unit-of-work.ts';

export interface CaseUsage {
  /** A case without a priority counts under MED, as it does in the list of cases. */
  getCaseUsageCounts(): CaseUsageGroup[];
}

export function createCaseUsage({ db }: CaseUnit): CaseUsage {
  const groups = db.prepare<[], CaseUsageGroup>(`
    SELECT coalesce(type, '') AS type, coalesce(location_code, '') AS locationCode,
      coalesce(nullif(priority, ''), 'MED') AS priority, coalesce(classification_code, '') AS classificationCode,
      count(*) AS count
    FROM cases WHERE archived = 0 GROUP BY 1, 2, 3, 4`);
  return { getCaseUsageCounts: () => groups.all() };
}
