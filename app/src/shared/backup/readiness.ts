/** What stops a complete backup, as the page sees it. It never holds a path or a hash. */

export type OriginalKind =
  'evidence_primary' | 'custody_photo' | 'custody_attachment' | 'custody_retained' | 'entity_photo';

export type BlockerReason =
  | 'missing_file'
  | 'unreadable_file'
  | 'no_baseline'
  | 'invalid_baseline'
  | 'conflicting_baseline'
  | 'unrecorded_current_file'
  | 'unmanaged_identity';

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
