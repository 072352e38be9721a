/*
 * Picks the evidence columns that the backup inventory reads, adds the case number, and derives
 * from a row the identity and label that its items carry.
 */
import type { EvidenceRow } from '../../evidence/evidence-statements.ts';

/** What names an evidence row's files and hashes. */
export type EvidenceOriginalsRow = Pick<
  EvidenceRow,
  | 'id'
  | 'case_id'
  | 'item_type'
  | 'path'
  | 'image_path'
  | 'attachment_path'
  | 'stored_name'
  | 'original_name'
  | 'sha256_hash'
  | 'size_bytes'
  | 'attachment_hash'
> & { readonly case_no: string | null };

export const evidenceIdentity = (row: EvidenceOriginalsRow) => ({
  caseId: row.case_id,
  caseNo: row.case_no,
  evidenceId: row.id,
  entityType: null,
  entityKey: null,
});

/**
 * Row 1 without names, or with empty ones, gives `EV-1: Evidence item`.
 */
export const evidenceLabel = (
  row: Pick<EvidenceOriginalsRow, 'id' | 'original_name' | 'stored_name'>,
): string => `EV-${row.id}: ${row.original_name || row.stored_name || 'Evidence item'}`;
