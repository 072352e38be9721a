/*
 * Computes two figures over a caller's list of cases: how many evidence items there are of each
 * kind, and the summed losses. Both take the ids as unknown input, reduce them to a list of valid
 * ones and pass that to SQLite as a single JSON parameter. Archived cases are left out by the
 * queries, so a caller may list them. Rows are then classified or summed in JavaScript, one at a
 * time.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import {
  EVIDENCE_KINDS,
  type EvidenceTypeCount,
  type LossImpactTotals,
} from '../../shared/reports/case-totals.ts';
import { sumLossImpact } from '../../shared/reports/loss-impact-summary.ts';
import { readId, readList, readRecord } from '../../shared/values/read.ts';
import { withAssetTotal } from '../cases/loss-impact.ts';
import { readJsonValue } from '../json-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';

/** Figures over the listed cases, for the Reports view. */
export interface CaseTotals {
  /** The kinds of evidence that occur, the most frequent first. */
  getEvidenceTypeBreakdown(caseIds: unknown): readonly EvidenceTypeCount[];
  /**
   * caseCount is the number of cases with a gross loss above zero, not the number of cases listed.
   */
  getLossImpactSummary(caseIds: unknown): LossImpactTotals;
}

type Kind = EvidenceTypeCount['type'];

export const createCaseTotals = ({ db }: Pick<CaseUnit, 'db'>): CaseTotals => ({
  getEvidenceTypeBreakdown: (caseIds) => countEvidenceKinds(db, readIds(caseIds)),
  getLossImpactSummary: (caseIds) => addLosses(db, readIds(caseIds)),
});

/**
 * What can't be read as an id is dropped without an error, so a malformed list gives empty totals.
 */
const readIds = (caseIds: unknown): readonly number[] => readList(caseIds).map(readId).filter(Boolean);

/**
 * A case listed twice still counts once, because the ids serve only as a set for IN.
 */
function countEvidenceKinds(db: Database, caseIds: readonly number[]): readonly EvidenceTypeCount[] {
  if (!caseIds.length) return [];
  const items = db
    .prepare<[string], { readonly mime: string; readonly name: string }>(`
      SELECT lower(coalesce(mime_type, '')) AS mime,
        lower(coalesce(nullif(original_name, ''), stored_name, '')) AS name
      FROM evidence JOIN cases ON cases.id = case_id
      WHERE archived = 0 AND case_id IN (SELECT value FROM json_each(?))`)
    .iterate(JSON.stringify(caseIds));
  // Starting with every kind at 0 fixes the order of the map. The sort below is stable, so kinds
  // with equal counts stay in the order of EVIDENCE_KINDS.
  const counts = new Map<Kind, number>(EVIDENCE_KINDS.map((kind) => [kind, 0]));
  for (const { mime, name } of items) {
    const kind = kindOf(mime, name);
    counts.set(kind, (counts.get(kind) ?? 0) + 1);
  }
  return [...counts]
    .map(([type, count]) => ({ type, count }))
    .filter(({ count }) => count)
    .sort((one, other) => other.count - one.count);
}

/**
 * The order of the tests decides: a .csv file of type text/csv must meet the spreadsheet test
 * before the one for text. Both arguments must be in lower case already, which the query sees to.
 */
function kindOf(mime: string, name: string): Kind {
  if (mime.startsWith('video/')) return 'Video';
  if (mime.startsWith('image/')) return 'Images';
  if (mime.includes('spreadsheet') || /\.(csv|xlsx?|ods)$/.test(name)) return 'Spreadsheets';
  const isText = mime === 'application/pdf' || mime.includes('word') || mime.startsWith('text/');
  return isText || /\.(pdf|docx?|txt|rtf)$/.test(name) ? 'Documents' : 'Other';
}

function addLosses(db: Database, caseIds: readonly number[]): LossImpactTotals {
  const totals = { totalGross: 0, totalNet: 0, totalRecovered: 0, caseCount: 0 };
  if (!caseIds.length) return totals;
  // A negative asset value counts as 0 and a NULL is skipped. total() gives 0 for a case without
  // assets, where sum() would give NULL. The outer query keeps a case that has assets but no
  // stored record.
  const rows = db
    .prepare<[string], { readonly stored: string | null; readonly assets: number }>(`
      SELECT * FROM (
        SELECT loss_impact_json AS stored,
          (SELECT total(max(value, 0)) FROM case_assets WHERE case_id = cases.id) AS assets
        FROM cases WHERE archived = 0 AND id IN (SELECT value FROM json_each(?)))
      WHERE stored IS NOT NULL OR assets > 0`)
    .iterate(JSON.stringify(caseIds));
  for (const { stored, assets } of rows) {
    const { gross, net, recovered } = sumLossImpact(
      withAssetTotal(readRecord(readJsonValue(stored)), assets),
    );
    // Written as a negation so that a gross of NaN is skipped too. A case with only a recovered
    // value adds nothing, not even to totalRecovered.
    if (!(gross > 0)) continue;
    totals.totalGross += gross;
    // A recovered value that is no number would otherwise take the figures of all cases with it.
    totals.totalNet += Number.isNaN(net) ? gross : net;
    totals.totalRecovered += recovered || 0;
    totals.caseCount += 1;
  }
  return totals;
}
