/*
 * Joins four groups of custody media members into one repository over a single unit of work.
 */
import { mergeMembers } from '../merge-members.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { type CustodyBaselineHistories, createCustodyBaselineHistories } from './baseline-history.ts';
import { type CustodyMediaHistories, createCustodyMediaHistories } from './custody-media-history.ts';
import { createEvidencePathRewrite, type EvidencePathRewrite } from './evidence-path-rewrite.ts';
import { type CustodyMediaPointers, createCustodyMediaPointers } from './media-pointers.ts';

/** The baselines of photos and attachments, and the moves of recorded paths to another evidence root. */
export interface CustodyMediaRepository
  extends CustodyBaselineHistories,
    CustodyMediaHistories,
    CustodyMediaPointers,
    EvidencePathRewrite {}

export function createCustodyMediaRepository(unit: CaseUnit): CustodyMediaRepository {
  const baselines = createCustodyBaselineHistories(unit);
  // The order follows the dependencies: the pointers need the baseline reader to carry a baseline
  // along, and the path rewrite moves photos and attachments through these same pointers, so it
  // has no update of its own for them.
  const pointers = createCustodyMediaPointers(unit, baselines);
  return mergeMembers(
    baselines,
    pointers,
    createCustodyMediaHistories(unit),
    createEvidencePathRewrite(unit, pointers),
  );
}
