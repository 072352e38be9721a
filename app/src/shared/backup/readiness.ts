/** What stops a complete backup, as the page sees it. It never holds a hash. */
import { codeOf, QelError } from '../errors.ts';
import { countOf } from '../text.ts';

export type OriginalKind =
  'evidence_primary' | 'custody_photo' | 'custody_attachment' | 'custody_retained' | 'entity_photo';

export type BlockerReason =
  | 'missing_file'
  | 'unreadable_file'
  | 'changed_file'
  | 'no_baseline'
  | 'invalid_baseline'
  | 'conflicting_baseline'
  | 'unrecorded_current_file'
  | 'unmanaged_identity';

export const BLOCKER_TEXTS: Readonly<Record<BlockerReason, string>> = {
  missing_file: 'The original file is missing.',
  unreadable_file: 'The original file could not be read.',
  changed_file: 'The file is no longer the original: its SHA-256 has changed.',
  no_baseline: 'No SHA-256 baseline was ever recorded for this original.',
  invalid_baseline: 'The recorded SHA-256 baseline is not valid.',
  conflicting_baseline: 'The recorded SHA-256 baselines do not agree.',
  unrecorded_current_file:
    'The custody history does not name this file, but records a SHA-256 for another file of this item. It cannot be given a first-observed baseline.',
  unmanaged_identity: 'The original is outside managed evidence storage or has no managed identity.',
};

/** A file that stops a backup, with all that an administrator needs to put it back. */
export interface StoppingFile {
  readonly caseNo: string | null;
  /** "EV-2: photo.jpg" */
  readonly label: string;
  /** A sentence. */
  readonly problem: string;
  /** The path at which the original belongs, or '' if putting it there is no remedy. */
  readonly place: string;
}

export interface StoppedBackup {
  readonly files: readonly StoppingFile[];
  /** Whether its user has cancelled it before all originals were checked. */
  readonly isCancelled: boolean;
}

const STOPPED = 'QEL_BACKUP_STOPPED';

/** What a backup throws once it has found the files that stop it. */
export const backupStopped = ({ files, isCancelled }: StoppedBackup): QelError =>
  new QelError(STOPPED, `${countOf(files.length, 'file')} would be missing from the backup.`, {
    files,
    isCancelled,
  });

/** What such an error tells, or null for any other error. */
export function stoppedBackupOf(error: unknown): StoppedBackup | null {
  if (codeOf(error) !== STOPPED) return null;
  const { files, isCancelled } = error as unknown as StoppedBackup;
  return { files, isCancelled };
}

/** "Case C-1. EV-2: photo.jpg. The original file is missing. It belongs at …" */
export const describeStoppingFile = ({ caseNo, label, problem, place }: StoppingFile): string =>
  [caseNo && `Case ${caseNo}.`, `${label}.`, problem, place && `It belongs at ${place}`]
    .filter(Boolean)
    .join(' ');

export interface BackupReadinessItem {
  readonly itemId: string;
  readonly kind: OriginalKind;
  readonly caseId: number | null;
  readonly caseNo: string | null;
  readonly evidenceId: number | null;
  readonly entityType: string | null;
  readonly entityKey: number | string | null;
  readonly mediaRole: 'photo' | 'attachment' | null;
  /** The file name of an earlier custody medium. */
  readonly retainedName: string | null;
  readonly label: string;
  /** Where a missing or changed original belongs; '' for any other. */
  readonly place: string;
  readonly file: 'present' | 'missing' | 'unreadable';
  readonly readiness: 'ready' | 'blocked';
  readonly baseline: {
    readonly status: 'valid' | 'absent' | 'invalid' | 'conflicting';
    readonly origin: 'verified_intake' | 'first_observed' | 'recorded_origin_unknown' | null;
  };
  readonly blocker: {
    readonly reason: BlockerReason;
    readonly firstObservedEligible: boolean;
    /** A whole sentence for the administrator. */
    readonly message: string;
  } | null;
}

export interface BackupReadinessSummary {
  readonly total: number;
  readonly ready: number;
  readonly blocked: number;
  readonly firstObservedEligible: number;
  /** Originals that are ready, but whose integrity is known only since an administrator's observation. */
  readonly firstObservedBaselines: number;
}

export interface BackupReadinessResult {
  readonly ok: true;
  readonly checkedAt: string;
  readonly blockers: readonly BackupReadinessItem[];
  readonly summary: BackupReadinessSummary;
  /** Files of maps, statements and reconstructions that would stop a backup. */
  readonly otherFiles: readonly StoppingFile[];
}

/** A managed original without a recorded hash, and the reason for accepting its current hash as the baseline. */
export interface FirstObservedRequest {
  readonly reason: string;
  readonly kind: string;
  readonly caseId: number | null;
  readonly evidenceId?: number | null;
  readonly mediaRole?: string | null;
  readonly retainedName?: string | null;
  readonly entityType?: string | null;
  readonly entityKey?: number | string | null;
}

export type FirstObservedRefusal =
  | 'reason_required'
  | 'not_eligible'
  | 'baseline_exists'
  | 'file_missing'
  | 'file_unreadable'
  | 'changed_during_check'
  | 'unmanaged_identity';

export type FirstObservedResult =
  | {
      readonly ok: true;
      readonly observation: {
        readonly auditId: number;
        readonly kind: OriginalKind;
        readonly sha256: string;
        readonly sizeBytes: number;
        readonly observedAt: string;
        readonly actor: string;
        readonly baselineOrigin: 'first_observed';
      };
    }
  | { readonly ok: false; readonly code: FirstObservedRefusal; readonly error: string };
