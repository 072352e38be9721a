/*
 * Builds the one object through which the rest of the program reaches a case's evidence. The four
 * member groups and the list are all made from the same unit, so they share its database
 * connection.
 */
import type { EvidenceItem } from '../../shared/cases/evidence-item.ts';
import { mergeMembers } from '../merge-members.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { type CustodyEvents, createCustodyEvents } from './custody-events.ts';
import { createEvidenceEdits, type EvidenceEdits } from './evidence-edits.ts';
import { createEvidenceList } from './evidence-list.ts';
import { createEvidenceLookups, type EvidenceLookups } from './evidence-lookups.ts';
import { createEvidenceRecords, type EvidenceRecords } from './evidence-records.ts';

/** Evidence items, their notes and their custody events. */
export interface EvidenceCustodyRepository
  extends EvidenceRecords,
    EvidenceEdits,
    EvidenceLookups,
    CustodyEvents {
  /** Newest first. */
  listEvidence(caseId: number): EvidenceItem[];
}

export function createEvidenceCustodyRepository(unit: CaseUnit): EvidenceCustodyRepository {
  // Records and lookups are merged first because the edits take them as one argument and find and
  // write their rows through them.
  const rows = mergeMembers(createEvidenceRecords(unit), createEvidenceLookups(unit));
  return mergeMembers(rows, createEvidenceEdits(unit, rows), createCustodyEvents(unit), {
    listEvidence: createEvidenceList(unit),
  });
}
