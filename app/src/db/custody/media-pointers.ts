import type { EvidenceRow } from '../evidence/evidence-statements.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import type { CustodyBaselineHistories } from './baseline-history.ts';
import type { CustodyMediaRelocationEdge, MediaPointers } from './baseline-records.ts';
import { createCustodyMediaRelocations } from './custody-media-baselines.ts';

export type CustodyMediaRow = Pick<EvidenceRow, 'id' | 'case_id' | 'attachment_hash'> & MediaPointers;

interface MediaMove {
  readonly next: MediaPointers;
  /** Left out, the row keeps its time. */
  readonly updatedAt?: string;
  /** The audit row for the baselines that follow the files, or null for none. */
  describe(edges: CustodyMediaRelocationEdge[]): { readonly message: string; readonly meta: object } | null;
}

export interface CustodyMediaPointers {
  /** The items of all cases that have a photo or an attachment. */
  listCustodyMediaRows(): CustodyMediaRow[];
  /** Works in archived cases too. Returns false, without a write, if the pointers are no longer those of `row`. */
  moveCustodyMedia(row: CustodyMediaRow, move: MediaMove): boolean;
}

export function createCustodyMediaPointers(
  { db, addLog, unaudited }: CaseUnit,
  { readCustodyBaselineHistory }: CustodyBaselineHistories,
): CustodyMediaPointers {
  const mediaRows = db.prepare<[], CustodyMediaRow>(`
    SELECT id, case_id, image_path, attachment_path, attachment_hash FROM evidence
    WHERE image_path <> '' OR attachment_path <> '' ORDER BY id`);
  const repoint = db.prepare<object>(`
    UPDATE evidence SET image_path = :photo, attachment_path = :attachment, updated_at = coalesce(:updatedAt, updated_at)
    WHERE id = :id AND image_path IS :image_path AND attachment_path IS :attachment_path`);

  return {
    listCustodyMediaRows: () => mediaRows.all(),

    moveCustodyMedia: (row, { next, updatedAt = null, describe }) =>
      unaudited('A file without a baseline has no history to carry along.', () => {
        const { image_path: photo, attachment_path: attachment } = next;
        if (!repoint.run({ ...row, photo, attachment, updatedAt }).changes) return false;
        const audit = describe(createCustodyMediaRelocations(readCustodyBaselineHistory(row), row, next));
        if (audit) addLog({ level: 'Audit', category: 'Storage', caseId: row.case_id, ...audit });
        return true;
      }),
  };
}
