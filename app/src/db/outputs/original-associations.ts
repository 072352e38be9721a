/*
 * Gathers the chosen evidence rows of one case with their custody baseline histories, and the
 * chosen entities' originals with their photo histories. The whole read runs in one runTransaction
 * callback: first the case number, then the evidence, then its histories and last the entities. A
 * requested evidence id that isn't in the case ends in an error, not in a shorter list.
 */
import type { CustodyBaselineHistories } from '../custody/baseline-history.ts';
import type { CustodyBaselineHistory } from '../custody/baseline-records.ts';
import type { EvidenceRow } from '../evidence/evidence-statements.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { type EntityOriginalRow, readEntityOriginals } from './entity-originals.ts';
import { type EntityPhotoHistory, withPhotoHistories } from './entity-photo-history.ts';
import { type OriginalSelection, originalsChanged, selectRows } from './original-selection.ts';

/** Which originals the selected items and parties have, and what their histories record. */
export interface OriginalAssociation {
  readonly caseId: number;
  readonly caseNo: string;
  readonly evidence: readonly { readonly row: EvidenceRow; readonly history: CustodyBaselineHistory }[];
  readonly entities: readonly (EntityOriginalRow & EntityPhotoHistory)[];
}

export interface OriginalAssociations {
  /** Reads in one transaction, so another user's write can't fall between two of its queries. */
  readOriginalAssociation(caseId: number, selection: OriginalSelection): OriginalAssociation;
}

export const createOriginalAssociations = (
  { db, runTransaction }: CaseUnit,
  { readCustodyBaselineHistories }: CustodyBaselineHistories,
): OriginalAssociations => ({
  readOriginalAssociation: (caseId, selection) =>
    runTransaction(() => {
      const caseNo = db
        .prepare<[number], string>("SELECT coalesce(case_no, '') FROM cases WHERE id = ?")
        .pluck()
        .get(caseId);
      // The query turns a null case_no into an empty string, so undefined can only mean that no
      // case has this id.
      if (caseNo === undefined) throw originalsChanged();
      const rows = selectRows<EvidenceRow>(db, 'SELECT * FROM evidence', caseId, selection.evidenceIds);
      // The result is looked up by row id below, and the cast there relies on an entry for each
      // row passed in here.
      const histories = readCustodyBaselineHistories(rows);
      return {
        caseId,
        caseNo,
        evidence: rows.map((row) => ({ row, history: histories.get(row.id) as CustodyBaselineHistory })),
        entities: withPhotoHistories(
          db,
          { caseId, caseNo },
          readEntityOriginals(db, caseId, selection.entities),
        ),
      };
    }),
});
