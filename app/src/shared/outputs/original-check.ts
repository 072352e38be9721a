import type { EntityPhotoType } from '../cases/entity-photo.ts';
import type { BaselineStatus, Comparison, ReadOutcome } from '../custody/custody-observation.ts';
import { getEvidenceCode } from '../evidence/item-types.ts';
import { normalizeSha256 } from '../values/hash.ts';

/** Identifies one original within one export. A number and a string are never the same id. */
export type ArtifactId = number | string;

/** What the host found when it checked one original for an output. Holds no path, so the page may see it. */
export interface ExportOriginalCheck {
  readonly artifactId: ArtifactId;
  readonly caseId: number;
  readonly revisionId: number | string | null;
  readonly role: string;
  readonly displayName: string | null;
  /** Null unless the baseline is valid. */
  readonly baselineHash: string | null;
  readonly baselineOrigin: string | null;
  readonly baselineStatus: BaselineStatus;
  /** Null unless the original was read. */
  readonly observedHash: string | null;
  readonly observedSize: number | null;
  readonly readOutcome: ReadOutcome;
  readonly comparison: Comparison;
  readonly reasonCode: string;
  readonly startedAt: string | null;
  readonly completedAt: string | null;
}

/** The check of an original that a report describes, and whether a preview was made of it. */
export interface ReportOriginalCheck extends ExportOriginalCheck {
  readonly derivativeOutcome: 'not_requested' | 'created' | 'decoder_failed';
}

export type EvidenceRole = 'primary' | 'attachment' | 'photo';

export const evidenceArtifactId = (evidenceId: number | null | undefined, role: EvidenceRole): string =>
  `evidence:${evidenceId}:${role}`;

/** The item's reference, such as "EV-0007"; '' for an original that belongs to no item. */
export function evidenceCodeOf(artifactId: ArtifactId): string {
  const [, id] = /^evidence:(\d+):/.exec(String(artifactId)) ?? [];
  return id ? getEvidenceCode({ id: Number(id) }) : '';
}

export const entityPhotoArtifactId = (entityType: EntityPhotoType, entityKey: number | string): string =>
  `entity:${entityType}:${entityKey}:photo`;

/** A package takes an original that matched or never had a baseline, and a party that only has a thumbnail. */
export function qualifiesForPackage(check: ExportOriginalCheck): boolean {
  const { readOutcome, comparison, baselineStatus, baselineHash, observedSize } = check;
  if (check.reasonCode === 'legacy_thumbnail_only') {
    return readOutcome === 'not_checked' && comparison === 'not_checked' && check.observedHash === null;
  }
  const observedHash = normalizeSha256(check.observedHash);
  const hasSize = Number.isSafeInteger(observedSize) && Number(observedSize) >= 0;
  if (readOutcome !== 'read' || !observedHash || !hasSize) return false;
  return comparison === 'match'
    ? baselineStatus === 'valid' && normalizeSha256(baselineHash) === observedHash
    : comparison === 'baseline_absent' && baselineStatus === 'absent' && baselineHash === null;
}
