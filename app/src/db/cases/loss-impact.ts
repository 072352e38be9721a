import type { Database } from 'better-sqlite3-multiple-ciphers';
import { toCents } from '../../shared/reports/loss-impact-summary.ts';
import { readRecord } from '../../shared/values/read.ts';

/** The loss figures that users entered; only `assetCalc` is computed. */
export interface LossImpactRecord {
  readonly [field: string]: unknown;
  /** The sum of the values of the case's assets. */
  readonly assetCalc: number;
}

/** Returns the record, parsed if it is JSON text, with `assetCalc` set to the total. */
export function withAssetTotal(value: unknown, total: number): LossImpactRecord {
  const record = readRecord(typeof value === 'string' ? JSON.parse(value || '{}') : value);
  return { ...record, assetCalc: toCents(total) };
}

/** A negative amount would lower the sum of the others, unseen on paper. */
export function refuseNegative(amount: unknown): void {
  if (Number(amount) < 0) throw new Error("An amount can't be negative.");
}

/** The given loss and impact of a case, or the stored one, with the present sum of its assets. */
export function readCaseLossImpact(db: Database, caseId: number, given?: unknown): LossImpactRecord {
  const row = db
    .prepare<[caseId: number], { readonly stored: string | null; readonly total: number }>(`
      SELECT loss_impact_json AS stored,
        (SELECT total(max(value, 0)) FROM case_assets WHERE case_id = cases.id) AS total
      FROM cases WHERE id = ?`)
    .get(caseId);
  return withAssetTotal(given ?? row?.stored, row?.total ?? 0);
}
