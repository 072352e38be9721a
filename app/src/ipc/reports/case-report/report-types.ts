import type { CaseBundle } from '../../../shared/cases/case-bundle.ts';
import type { PhotoPreview } from '../../../shared/custody/integrity-result.ts';
import type { ArtifactId, ReportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import type { ClassificationDisplay } from '../report-export-primitives.ts';

export type ReportBundle = Pick<
  CaseBundle,
  'case' | 'notes' | 'tasks' | 'findings' | 'comments' | 'logs' | 'evidence'
>;

/** One evidence file of the report. */
export interface ReportFileEntry {
  readonly evidenceId?: number | null;
  /** The file's name and path in the export. */
  readonly filename: string;
  /** Used when the bundle has no row for the entry. */
  readonly originalName?: string;
  readonly relativePath: string;
  readonly sizeBytes: number;
  /** The hash observed for this report, or that of the package's copy. '' if there is none. */
  readonly sha256: string;
  readonly baselineSha256?: string;
  /** Absent in a package's report. */
  readonly integrityStatus?: 'match' | 'mismatch' | 'unverified';
  readonly docType?: string;
  readonly mimeType?: string;
  /** Used when the bundle has no row for the entry. */
  readonly flags?: readonly unknown[];
  /** When the file was added to the case. */
  readonly importedAt?: string;
  readonly thumbnailDataUri?: string;
}

export type EvidencePhotoPreview = Pick<PhotoPreview, 'dataUri' | 'status'>;

/** What the report takes from the database rather than from the case bundle. */
export interface ReportBuilderContext {
  readonly settingsSnapshot: { readonly locations?: unknown; readonly doc_types?: unknown };
  /** By evidence id, the state after the item's latest custody event. */
  readonly cocStateMap: ReadonlyMap<number, string>;
  readonly getClassificationDisplay: (code: unknown) => ClassificationDisplay;
}

export interface IncidentReportOptions extends Partial<ReportBuilderContext> {
  /** Defaults to now. */
  readonly generatedAt?: Date;
  /** With a policy, a picture is embedded only if its original's check matched. */
  readonly originalPolicy?: 'warning_report' | 'qualified_package';
  readonly standalone?: boolean;
  readonly packageOutput?: boolean;
  /** In inventory order. */
  readonly originalChecks?: readonly ReportOriginalCheck[];
  /** Previews by artifact id. */
  readonly entityPhotos?: ReadonlyMap<ArtifactId, string>;
  /** By evidence id. */
  readonly evidencePhotos?: ReadonlyMap<number, EvidencePhotoPreview>;
  readonly missingEvidence?: readonly { readonly evidenceId: number; readonly storedName: string }[];
  readonly includeManifest?: boolean;
  /** Whether the Storage settings are the reason for a missing manifest. */
  readonly isManifestDisabled?: boolean;
  /** False for a package without the folders of the items under custody. */
  readonly includeCustodyFolders?: boolean;
  /** `reference` points to the package's audit timeline instead of listing the log. */
  readonly activityLogMode?: 'full' | 'reference' | 'not_included';
  /** As the page sent it. */
  readonly signoff?: unknown;
}

/** What every section is built from. */
export interface Report {
  readonly bundle: ReportBundle;
  /** In the order of their evidence ids. */
  readonly files: readonly ReportFileEntry[];
  readonly options: IncidentReportOptions;
  /** Empty without a policy. */
  readonly checks: readonly ReportOriginalCheck[];
  /** Returns the picture to embed, or ''. `unchecked` is what a report without a policy shows instead. */
  readonly admitPreview: (artifactId: string, preview: string | undefined, unchecked?: string) => string;
}
