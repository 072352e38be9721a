/*
 * Counts how often open cases combine the same type, location, priority and classification, and
 * how many cases and files use each code. Both statements are prepared once on the unit's database
 * and run anew at each call, so the results follow the tables as they are then.
 */
import type { CaseUsageGroup, CodeUse } from '../../shared/settings/case-usage.ts';
import type { CaseUnit } from '../unit-of-work.ts';

export interface CaseUsage {
  /** A case without a priority counts under MED, as it does in the list of cases. */
  getCaseUsageCounts(): CaseUsageGroup[];
  getCodesInUse(): CodeUse[];
}

export function createCaseUsage({ db }: CaseUnit): CaseUsage {
  const groups = db.prepare<[], CaseUsageGroup>(`
    SELECT coalesce(type, '') AS type, coalesce(location_code, '') AS locationCode,
      coalesce(nullif(priority, ''), 'MED') AS priority, coalesce(classification_code, '') AS classificationCode,
      count(*) AS count
    FROM cases WHERE archived = 0 GROUP BY 1, 2, 3, 4`);
  // Codes are trimmed and upper-cased before grouping, so `pub` in one case and ` PUB` in another
  // give one row with `cases` 2. Archived cases count here too; null and blank codes drop out.
  const codes = db.prepare<[], CodeUse>(`
    SELECT list, upper(trim(code)) AS code, sum(is_case) AS cases, sum(NOT is_case) AS files FROM (
      SELECT 'locations' AS list, location_code AS code, 1 AS is_case FROM cases
      UNION ALL SELECT 'priority_tags', priority, 1 FROM cases
      UNION ALL SELECT 'classifications', classification_code, 1 FROM cases
      UNION ALL SELECT 'locations', naming_location_code, 0 FROM evidence
      UNION ALL SELECT 'priority_tags', priority_tag, 0 FROM evidence
      UNION ALL SELECT 'classifications', classification_code, 0 FROM evidence
      UNION ALL SELECT 'doc_types', doc_type, 0 FROM evidence
    ) WHERE trim(code) <> '' GROUP BY 1, 2`);
  return { getCaseUsageCounts: () => groups.all(), getCodesInUse: () => codes.all() };
}
