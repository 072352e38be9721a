import type { Database } from 'better-sqlite3-multiple-ciphers';
import { readRecord } from '../../shared/values/read.ts';

/** What a case has cost, as its people entered it; only `assetCalc` is worked out here. */
export interface LossImpactRecord {
  readonly [field: string]: unknown;
  /** The sum of the values of the case's assets. */
  readonly assetCalc: number;
}

/** The record, or its JSON text, with this sum of assets in place of any other. */
export function withAssetTotal(value: unknown, total: number): LossImpactRecord {
  const record = readRecord(typeof value === 'string' ? JSON.parse(value || '{}') : value);
  return { ...record, assetCalc: Number(total.toFixed(2)) };
}

/** The given loss and impact of a case, or the stored one, with the present sum of its assets. */
export function readCaseLossImpact(db: Database, caseId: number, given?: unknown): LossImpactRecord {
  const row = db
    .prepare<[caseId: number], { readonly stored: string | null; readonly total: number }>(`
      SELECT loss_impact_json AS stored,
        (SELECT total(value) FROM case_assets WHERE case_id = cases.id) AS total
      FROM cases WHERE id = ?`)
    .get(caseId);
  return withAssetTotal(given ?? row?.stored, row?.total ?? 0);
}
