import type { BackupReadinessItem, BlockerReason, OriginalKind } from '../../../shared/backup/readiness.ts';
import type { EntityPhotoType, PhotoOwner } from '../../../shared/cases/entity-photo.ts';
import type { MediaRole } from '../../custody/baseline-records.ts';

/** A backup names the blockers of a lower phase first. */
export const PHASE = Object.freeze({ evidence: 1, vehicleIdentity: 2, entityFile: 3, storedHash: 4 });
export type Phase = (typeof PHASE)[keyof typeof PHASE];

export interface BackupItemBaseline {
  /** Set exactly when the status is `valid`. */
  readonly hash: string | null;
  readonly status: BackupReadinessItem['baseline']['status'];
  readonly origin: BackupReadinessItem['baseline']['origin'];
}

/** Why an original stops a backup. */
export interface BackupBlocker {
  readonly reason: BlockerReason;
  readonly message: string;
  readonly phase: Phase;
  readonly code?: string;
  /** An administrator may record the file's present hash as its baseline. */
  readonly firstObservedEligible?: true;
  /** The file lacks a baseline, and lies outside the folder of its item or entity. */
  readonly unmanaged?: true;
}

/** An original that a complete backup has to hold. Only its `readinessView` may reach the page. */
export interface BackupEvidenceItem {
  readonly kind: OriginalKind;
  readonly itemId: string;
  readonly caseId: number;
  readonly caseNo: string | null;
  /** Null for an entity's photo. */
  readonly evidenceId: number | null;
  /** Null for the files of an evidence row. */
  readonly entityType: EntityPhotoType | null;
  /** Null also for a vehicle without an identity. */
  readonly entityKey: number | string | null;
  readonly label: string;
  /** What messages and the backup's copy job call the original. */
  readonly jobLabel: string;
  /** The file that a backup reads; '' if none is recorded. */
  readonly filePath: string;
  readonly file: BackupReadinessItem['file'];
  readonly baseline: BackupItemBaseline;
  readonly blocker: BackupBlocker | null;
  /** Only for a primary file: the name of its copy in the backup. */
  readonly backupName?: string;
  readonly mediaRole?: MediaRole;
  /** Only for a current custody medium: the path exactly as its row has it. */
  readonly recordedPath?: string;
  /** Only for an earlier custody medium: its file name. */
  readonly retainedName?: string;
}

export interface BackupEvidenceInventory {
  readonly items: readonly BackupEvidenceItem[];
  /** The items that have a blocker, in the same order. */
  readonly blockers: readonly BackupEvidenceItem[];
}

/** Narrows an inventory to the files of one evidence row. */
export interface OnlyEvidence {
  readonly caseId: number;
  readonly evidenceId: number;
}

/** Narrows an inventory to one photo. */
export type OnlyEntity = PhotoOwner;
