/**
 * The format of `Manifest/manifest.json`. Recipients keep packages for years, so existing fields never change.
 * Readers rely on `relativePath`, `sha256` and `sizeBytes`; every other field of an entry only describes the file.
 */
import type { ExportOriginalCheck } from '../outputs/original-check.ts';

export const MANIFEST_JSON_PATH = 'Manifest/manifest.json';
export const MANIFEST_TEXT_PATH = 'Manifest/manifest.txt';
export const INTEGRITY_NOTICE_PATH = 'Integrity_Notice.json';
/** By its `purpose`, the notice of a package is told from other files of that name. */
export const INTEGRITY_NOTICE_PURPOSE = 'Package original integrity';
export const VERIFIER_PAGE = 'verify_integrity.html';

/** The manifest's lists of entries, in the order of `manifest.txt`. */
export const MANIFEST_LISTS = [
  'files',
  'physicalFiles',
  'cocFiles',
  'mapFiles',
  'reconFiles',
  'statementFiles',
  'auxiliaryFiles',
] as const;

/** The manifest's single entries. */
export const MANIFEST_PDFS = ['reportPdf', 'timelinePdf', 'linkAnalysisPdf', 'manifestPdf'] as const;

export interface PackageEntry {
  readonly filename: string;
  /** From the package root, with "/" between segments. */
  readonly relativePath: string;
  readonly sizeBytes: number;
  readonly sha256: string;
}

export interface EvidenceFileEntry extends PackageEntry {
  readonly evidenceId: number;
  readonly originalName: string;
  readonly docType: string;
  readonly mimeType: string;
  readonly classificationCode: string | null;
  readonly importedBy: string;
  readonly importedAt: string;
  readonly flags: readonly string[];
  /** Absent for the source file of an item under custody. */
  readonly integrity?: ExportOriginalCheck;
}

/** The `integrity` of a photo that exists only as an image inside the case record. */
export const LEGACY_DERIVATIVE_INTEGRITY = {
  classification: 'legacy_derivative',
  baselineStatus: 'unavailable',
  comparison: 'not_checked',
} as const;

export interface EntityPhotoEntry extends PackageEntry {
  readonly evidenceId: null;
  readonly type: 'case_media' | 'case_media_derivative';
  readonly integrity: ExportOriginalCheck | typeof LEGACY_DERIVATIVE_INTEGRITY;
  readonly originalName: string;
  readonly docType: 'Case Media';
  readonly mimeType: string;
}

export type FileEntry = EvidenceFileEntry | EntityPhotoEntry;

export interface PhysicalEntry extends PackageEntry {
  readonly evidenceId: number;
  readonly type: 'photo' | 'attachment';
}

export interface CustodyPdfEntry extends PackageEntry {
  readonly evidenceId: number;
  readonly type: 'coc_pdf';
}

interface MapFileEntry extends PackageEntry {
  readonly workspaceId: string;
  readonly workspaceName: string;
}

export interface MapSnapshotEntry extends MapFileEntry {
  readonly type: 'incident_map_image' | 'incident_map_scene' | 'incident_map_history_image';
  readonly artifactId: string;
  readonly lockSequence: number;
}

export interface MapPlanEntry extends MapFileEntry {
  readonly type: 'incident_map_plan_source';
  readonly planId: string;
  readonly sourceMime: string;
  readonly sourceWidthPx: number;
  readonly sourceHeightPx: number;
}

export interface MapDocumentEntry extends MapFileEntry {
  readonly type: 'incident_map_pdf' | 'incident_map_plan_calibration';
}

export type MapEntry = MapSnapshotEntry | MapPlanEntry | MapDocumentEntry;

export interface ReconEntry extends PackageEntry {
  readonly type: `recon_${'source' | 'clip' | 'map_artifact_image' | 'map_artifact_scene' | 'events_csv' | 'metadata' | 'pdf' | 'index'}`;
  /** Absent for a locked map, which several sessions may show, and for the index of all sessions. */
  readonly sessionId?: number;
  /** The log or video. */
  readonly recordId?: number;
  /** The locked map. */
  readonly artifactId?: string;
  readonly eventCount?: number;
  readonly integrity?: ExportOriginalCheck;
}

export interface StatementEntry extends PackageEntry {
  readonly statementId: number;
  readonly statementLabel: string;
  readonly revisionNumber: number;
  readonly type: 'statement_pdf' | 'statement_original' | 'statement_signed_copy';
  readonly integrity: ExportOriginalCheck;
}

export interface AuxiliaryEntry extends PackageEntry {
  readonly type: 'audit_timeline_data' | 'integrity_notice' | 'standalone_verifier' | 'sha256_manifest';
}

interface MapWorkspaceSummary {
  readonly workspaceId: string;
  readonly name: string;
  readonly mapItemCount: number;
  readonly planRevisionCount: number;
}

export interface IncidentMapWorkspaces {
  readonly included: readonly MapWorkspaceSummary[];
  readonly excluded: readonly (MapWorkspaceSummary & {
    readonly reason: 'empty' | 'unlocked';
  })[];
}

export const NO_MAP_WORKSPACES: IncidentMapWorkspaces = { included: [], excluded: [] };

export interface ManifestCase {
  readonly caseNo: string;
  readonly title: string;
  readonly investigator: string;
  readonly status: string;
  readonly type: string;
  readonly openedAt: string | null;
}

/** The fields are in the order of the file. */
export interface ExportManifest {
  readonly formatVersion: '1.0';
  readonly exportedAt: string;
  readonly exportedBy: string;
  readonly software: string;
  readonly case: ManifestCase;
  /** What the user has left out is excluded. A section that was chosen, but has no files, is in neither list. */
  readonly sections: { readonly included: readonly string[]; readonly excluded: readonly string[] };
  readonly historyScope: { readonly logsIncluded: number; readonly fullHistory: boolean };
  readonly files: readonly FileEntry[];
  readonly physicalFiles: readonly PhysicalEntry[];
  readonly cocFiles: readonly CustodyPdfEntry[];
  readonly mapFiles: readonly MapEntry[];
  readonly incidentMapWorkspaces: IncidentMapWorkspaces;
  readonly reconFiles: readonly ReconEntry[];
  readonly statementFiles: readonly StatementEntry[];
  readonly auxiliaryFiles: readonly AuxiliaryEntry[];
  readonly reportPdf: PackageEntry | null;
  readonly timelinePdf: PackageEntry | null;
  readonly linkAnalysisPdf: PackageEntry | null;
  /** Counts every listed file; `manifest.json` doesn't list itself. */
  readonly totalFiles: number;
  readonly totalSizeBytes: number;
  /** Present in every written manifest. */
  readonly manifestPdf?: PackageEntry;
}

export const listManifestEntries = (manifest: ExportManifest): PackageEntry[] => [
  ...MANIFEST_LISTS.flatMap((list): readonly PackageEntry[] => manifest[list]),
  ...MANIFEST_PDFS.flatMap((field) => manifest[field] ?? []),
];
