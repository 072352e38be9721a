/** The baseline that a check of an item's original compares with, and how a baseline follows a moved file. */
import { normalizeSha256 } from '../../shared/values/hash.ts';
import type { EvidenceRow } from '../evidence/evidence-statements.ts';
import {
  agreeOnOneHash,
  authoritative,
  type BaselineOrigin,
  type CustodyBaselineHistory,
  type CustodyBaselineRecord,
  type CustodyMediaRelocationEdge,
  isOwnedMove,
  MEDIA_COLUMNS,
  MEDIA_ROLES,
  type MediaPointers,
  type MediaRole,
  recordsAt,
  standingObservations,
} from './baseline-records.ts';

export interface CustodyBaseline {
  /** As recorded. */
  readonly hash: string | null;
  readonly origin: BaselineOrigin;
  /** Every hash recorded at the checked path. Not set for the primary file, nor is `issue`. */
  readonly recordedHashes?: readonly (string | null)[];
  readonly issue?: 'unavailable' | 'conflicting' | null;
}

/** Whether the hash recorded for an item's file is the one that was verified at its intake. */
export const isFromVerifiedIntake = (
  { primaryIntakeHash }: CustodyBaselineHistory,
  { sha256_hash }: Pick<EvidenceRow, 'sha256_hash'>,
): boolean => primaryIntakeHash !== null && normalizeSha256(sha256_hash) === primaryIntakeHash;

/** `source` is the path that the check will read. */
export function resolveCustodyBaseline(
  history: CustodyBaselineHistory,
  row: Pick<EvidenceRow, 'sha256_hash' | 'attachment_hash'>,
  role: MediaRole | 'primary',
  source: string | null,
): CustodyBaseline {
  if (role === 'primary') {
    const origin = isFromVerifiedIntake(history, row) ? 'verified_intake' : 'recorded_origin_unknown';
    return { hash: row.sha256_hash, origin };
  }
  const exact = recordsAt(history.records[role], source);
  const observed = standingObservations(exact);
  const hash = role === 'attachment' ? row.attachment_hash : ((observed[0] ?? exact[0])?.hash ?? null);
  const issue = issueOf(history, role, exact);
  const origin = issue ? 'recorded_origin_unknown' : originOf(normalizeSha256(hash), exact, observed);
  return { hash, recordedHashes: exact.map((record) => record.hash), origin, issue };
}

function issueOf(history: CustodyBaselineHistory, role: MediaRole, exact: readonly CustodyBaselineRecord[]) {
  if (new Set(exact.flatMap(({ hash }) => normalizeSha256(hash) ?? [])).size > 1) return 'conflicting';
  // An attachment without a record at its path still has the hash in its row.
  const isRecordedElsewhere = role === 'photo' && !exact.length && history.records.photo.length > 0;
  return isRecordedElsewhere || history.unavailable.has(role) ? 'unavailable' : null;
}

function originOf(
  hash: string | null,
  exact: readonly CustodyBaselineRecord[],
  observed: readonly CustodyBaselineRecord[],
): BaselineOrigin {
  const matches = (record: CustodyBaselineRecord) => normalizeSha256(record.hash) === hash;
  if (exact.some((record) => record.origin === 'verified_intake' && matches(record)))
    return 'verified_intake';
  return observed.some(matches) ? 'first_observed' : 'recorded_origin_unknown';
}

/** Call it in the transaction that writes `next`, with a history read there, and write the edges in an audit row. */
export function createCustodyMediaRelocations(
  history: CustodyBaselineHistory,
  row: Pick<EvidenceRow, 'id' | 'case_id'> & MediaPointers,
  next: MediaPointers,
): CustodyMediaRelocationEdge[] {
  return MEDIA_ROLES.flatMap((role) => {
    const fromPath = row[MEDIA_COLUMNS[role]] ?? '';
    const toPath = next[MEDIA_COLUMNS[role]] ?? '';
    if (!isOwnedMove(fromPath, toPath, row.id) || history.unavailable.has(role)) return [];
    const records = authoritative(recordsAt(history.records[role], fromPath));
    if (!agreeOnOneHash(records)) return [];
    const attachmentAuditId = Math.min(...records.map(({ auditId }) => auditId));
    return { version: 1, caseId: row.case_id, evidenceId: row.id, role, attachmentAuditId, fromPath, toPath };
  });
}
