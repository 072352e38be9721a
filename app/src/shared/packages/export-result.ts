/** The `exportResult` in the answer of `case:exportFull`. */
import type { IncidentMapWorkspaces } from './manifest.ts';

export const EXPORT_SECTION_KEYS = [
  'files',
  'evidenceCoc',
  'report',
  'timeline',
  'linkAnalysis',
  'recon',
  'statements',
  'incidentMap',
  'manifest',
  'compressedPackage',
] as const;

export type ExportSection = (typeof EXPORT_SECTION_KEYS)[number];
export type ExportSections = Readonly<Record<ExportSection, boolean>>;

export interface ResultArtifact {
  readonly section: ExportSection | 'packageFolder';
  readonly type: string;
  readonly workspaceId: string | null;
  readonly workspaceName: string;
  readonly evidenceId: number | null;
  readonly filename: string;
  readonly relativePath: string;
  /** Set only for the package itself. */
  readonly path: string;
  readonly sizeBytes: number;
  readonly sha256: string | null;
}

/** What an export reads of a package verification. */
export interface ZipVerificationOutcome {
  readonly ok: boolean;
  readonly reason?: string | null | undefined;
  readonly summary?: { readonly modified?: number; readonly unverifiable?: number } | null | undefined;
}

export interface FullExportResultContract {
  /** True exactly when `failureReason` is null. */
  readonly ok: boolean;
  readonly requestedSections: ExportSections;
  readonly completedSections: ExportSections;
  readonly package: {
    readonly path: string;
    readonly name: string;
    readonly compressed: boolean;
    readonly encrypted: boolean;
    readonly sizeBytes: number;
    /** Null for a folder, and for a ZIP that no longer matched after its publication. */
    readonly sha256: string | null;
  };
  readonly artifacts: readonly ResultArtifact[];
  readonly hashes: {
    readonly packageSha256: string | null;
    readonly reportPdfSha256: string | null;
    readonly timelinePdfSha256: string | null;
    readonly linkAnalysisPdfSha256: string | null;
    readonly manifestPdfSha256: string | null;
    readonly artifactCount: number;
    readonly hashedArtifactCount: number;
    readonly missingHashCount: number;
  };
  readonly zipVerification: {
    /** Null when the verification did not run. */
    readonly ok: boolean | null;
    readonly skipped: boolean;
    readonly reason: string;
    readonly summary: NonNullable<ZipVerificationOutcome['summary']> | null;
  };
  readonly missingEvidence: readonly unknown[];
  readonly incidentMapWorkspaces: IncidentMapWorkspaces;
  readonly failureReason: string | null;
}
