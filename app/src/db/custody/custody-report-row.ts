import type { EvidenceKey } from '../evidence/evidence-lookups.ts';
import type { EvidenceRow } from '../evidence/evidence-statements.ts';
import type { CaseUnit } from '../unit-of-work.ts';

/** An item with the facts of its case that its custody report shows. */
export interface StoredReportRow extends EvidenceRow {
  readonly case_no: string | null;
  readonly case_title: string | null;
  readonly investigator: string | null;
  /** The case's classification, not the item's: it marks the report. */
  readonly case_classification_code: string | null;
  readonly evidence_note: string | null;
}

export function createCustodyReportRows({ db }: Pick<CaseUnit, 'db'>) {
  const reportRow = db.prepare<EvidenceKey, StoredReportRow>(`
    SELECT evidence.*, case_no, cases.title AS case_title, investigator,
      cases.classification_code AS case_classification_code, evidence_notes.note AS evidence_note
    FROM evidence JOIN cases ON cases.id = case_id LEFT JOIN evidence_notes ON evidence_id = evidence.id
    WHERE evidence.id = :evidenceId AND case_id = :caseId`);
  return { readCustodyReportRow: (key: EvidenceKey): StoredReportRow | undefined => reportRow.get(key) };
}
