import type { RecordedBaseline } from '../../../shared/custody/integrity-result.ts';
import type { ArtifactId, ExportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import type { IntegrityStagingOperation } from '../../../utils/files/index.ts';
import type { ExportChecks } from '../export-guard.ts';

/** One original that an output may read. */
export interface ExportOriginalDescriptor {
  readonly artifactId: ArtifactId;
  readonly caseId: number;
  readonly revisionId?: number | string | null;
  /** A label such as `primary` or `photo`. */
  readonly role: string;
  /** A label such as `case_evidence`: why the host treats the file as its own. */
  readonly ownership: string;
  /** Null if the record names no file; the original then counts as missing. */
  readonly sourcePath: string | null;
  readonly baseline: RecordedBaseline;
  /** Shortened and freed of control characters in the check. */
  readonly displayName?: string | null;
}

/**
 * Which checked originals a consumer accepts. `strict_match`: only a match. `qualified_baseline_absent`: also one
 * without a baseline. `review_copy`: also a mismatch.
 */
export type SelectionPolicy = 'strict_match' | 'qualified_baseline_absent' | 'review_copy';

export interface CaptureOptions extends ExportChecks {
  readonly descriptors: readonly ExportOriginalDescriptor[];
  /** What the caller will write into the staging folder itself. */
  readonly estimatedOutputBytes: number;
  /** Whether a consumer will read this original's bytes; the others are hashed in place. Default: copy all. */
  readonly privateCopy?: (descriptor: ExportOriginalDescriptor) => boolean;
  /** With `inventory_source_failures`, an unreadable or changing source becomes its outcome instead of an error. */
  readonly captureFailurePolicy?: 'strict' | 'inventory_source_failures';
  readonly operationId?: string | undefined;
}

export interface OriginalSnapshot {
  readonly artifactId: ArtifactId;
  /** Null for an original that was hashed in place. */
  readonly privatePath: string | null;
  readonly hash: string;
  readonly sizeBytes: number;
  readonly result: ExportOriginalCheck;
}

export interface SnapshotRequest {
  readonly selections: readonly { readonly artifactId: ArtifactId; readonly policy: SelectionPolicy }[];
}

export interface SnapshotContext {
  /** In the order of the selections. */
  readonly snapshots: readonly OriginalSnapshot[];
  readonly signal: AbortSignal | undefined;
  /** Throws if the request is stale or a selected copy has changed. */
  readonly assertCurrent: () => void;
}

export interface CaptureDisposal {
  readonly cleanupIncomplete: boolean;
  readonly retained: boolean;
}

/** Checked originals and their staging folder. The owner must call `dispose` on every path. */
export interface ExportOriginalCapture {
  /** In the order of the descriptors. */
  readonly results: readonly ExportOriginalCheck[];
  /** Holds the private copies, the caller's intermediate files and the publication's journal. Non-enumerable. */
  readonly operation: IntegrityStagingOperation;
  /** Lends snapshots to one consumer at a time, and hashes their private copies again afterwards. */
  readonly use: <Result>(
    request: SnapshotRequest,
    consumer: (context: SnapshotContext) => Promise<Result>,
  ) => Promise<Result>;
  /** Throws if the request is stale, a private copy has changed, or disposal has begun. */
  readonly assertCurrent: () => void;
  /** Never rejects; later calls return the first outcome. `keepOperation` leaves the folder to recovery. */
  readonly dispose: (options?: { readonly keepOperation?: boolean }) => Promise<CaptureDisposal>;
}
