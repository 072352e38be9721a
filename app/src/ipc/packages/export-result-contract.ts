/*
 * Condenses the outcome of an export into one result object with a fixed shape. The manifest
 * record is flattened into a list of artifacts, the package itself is added last, and the hash
 * counts are taken from the finished list. Blank texts become null on the way, so a hash of spaces
 * counts as missing. Success depends on the failure reason alone, which is either given by the
 * caller or derived from missing evidence.
 */
import {
  EXPORT_SECTION_KEYS,
  type ExportSection,
  type ExportSections,
  type FullExportResultContract,
  type ResultArtifact,
  type ZipVerificationOutcome,
} from '../../shared/packages/export-result.ts';
import { type ExportManifest, NO_MAP_WORKSPACES } from '../../shared/packages/manifest.ts';

/**
 * Values are unknown because just their truthiness counts.
 */
type SectionValues = { readonly [Section in ExportSection]?: unknown };

/**
 * An empty input gives a successful result with no artifacts, so a caller must report a failure
 * explicitly.
 */
export interface ExportResultInput {
  readonly requestedSections?: SectionValues;
  readonly completedSections?: SectionValues;
  readonly packagePath?: string;
  readonly packageName?: string;
  readonly packageSizeBytes?: number;
  readonly compressed?: boolean;
  readonly encrypted?: boolean;
  /** The source of every entry. The record exists also for a package that carries no manifest. */
  readonly manifest?: ExportManifest;
  readonly zipHash?: string | null | undefined;
  readonly zipVerification?: ZipVerificationOutcome | null | undefined;
  readonly missingEvidence?: readonly unknown[];
  readonly failureReason?: string | null | undefined;
}

/**
 * A null ok means neither passed nor failed. Results without a verification share this one object,
 * so it must not be changed.
 */
const NOT_VERIFIED = { ok: null, skipped: true, reason: 'zip_verification_not_run', summary: null };

const trimmedOrNull = (text?: string | null): string | null => text?.trim() || null;

/**
 * Walking the fixed key list gives each section a boolean, also when the caller left it out, and
 * drops unknown keys.
 */
const flagsOf = (values: SectionValues = {}) =>
  Object.fromEntries(EXPORT_SECTION_KEYS.map((key) => [key, Boolean(values[key])])) as ExportSections;

/**
 * The arrow helpers further down are constants, so this may be called only once the module has
 * finished loading.
 */
export function buildFullExportResultContract(input: ExportResultInput): FullExportResultContract {
  const { packagePath: path = '', packageName: name = '', packageSizeBytes: sizeBytes = 0 } = input;
  const { compressed = false, encrypted = false, manifest, zipVerification, missingEvidence = [] } = input;
  const sha256 = trimmedOrNull(input.zipHash);
  const artifacts = manifest ? listArtifacts(manifest) : [];
  // A path or a name is enough. With neither, the hash still appears under package and hashes, but
  // no artifact carries it.
  if (path || name) {
    const type = compressed ? 'zip_package' : 'folder_package';
    const section = compressed ? 'compressedPackage' : 'packageFolder';
    artifacts.push(toArtifact(section, { type, filename: name, path, sizeBytes, sha256 }));
  }
  // Counted after the package was added. With five artifacts of which four have a hash,
  // missingHashCount is 1.
  const hashedArtifactCount = artifacts.filter((artifact) => artifact.sha256).length;
  // A reason of spaces turns into null first, so one missing item then still yields
  // missing_evidence.
  const failureReason =
    trimmedOrNull(input.failureReason) ?? (missingEvidence.length ? 'missing_evidence' : null);
  // Neither an incomplete section nor a failed ZIP verification changes ok; the caller has to pass
  // a failureReason for those.
  return {
    ok: failureReason === null,
    requestedSections: flagsOf(input.requestedSections),
    completedSections: flagsOf(input.completedSections),
    package: { path, name, compressed, encrypted, sizeBytes, sha256 },
    artifacts,
    hashes: {
      packageSha256: sha256,
      reportPdfSha256: trimmedOrNull(manifest?.reportPdf?.sha256),
      timelinePdfSha256: trimmedOrNull(manifest?.timelinePdf?.sha256),
      linkAnalysisPdfSha256: trimmedOrNull(manifest?.linkAnalysisPdf?.sha256),
      manifestPdfSha256: trimmedOrNull(manifest?.manifestPdf?.sha256),
      artifactCount: artifacts.length,
      hashedArtifactCount,
      missingHashCount: artifacts.length - hashedArtifactCount,
    },
    zipVerification: zipVerification ? describeVerification(zipVerification) : NOT_VERIFIED,
    missingEvidence: [...missingEvidence],
    incidentMapWorkspaces: manifest?.incidentMapWorkspaces ?? NO_MAP_WORKSPACES,
    failureReason,
  };
}

/**
 * Any given outcome counts as not skipped, even one that failed.
 */
const describeVerification = ({ ok, reason, summary }: ZipVerificationOutcome) => ({
  ok,
  skipped: false,
  reason: reason?.trim() ?? '',
  summary: summary ?? null,
});

type ArtifactFields = Partial<ResultArtifact> & Pick<ResultArtifact, 'type' | 'filename' | 'sizeBytes'>;

/**
 * Copies field by field, so extra properties of a manifest entry do not leak into the result.
 */
const toArtifact = (section: ResultArtifact['section'], fields: ArtifactFields): ResultArtifact => ({
  section,
  type: fields.type,
  workspaceId: fields.workspaceId ?? null,
  workspaceName: fields.workspaceName ?? '',
  evidenceId: fields.evidenceId ?? null,
  filename: fields.filename,
  relativePath: fields.relativePath ?? '',
  path: fields.path ?? '',
  sizeBytes: fields.sizeBytes,
  sha256: trimmedOrNull(fields.sha256),
});

function listArtifacts(manifest: ExportManifest): ResultArtifact[] {
  // Absent PDFs are dropped here. The type is set after the spread, so it wins over one that the
  // entry carries.
  const typed = (type: string, entries: readonly (Omit<ArtifactFields, 'type'> | null | undefined)[]) =>
    entries.flatMap((entry) => (entry ? { ...entry, type } : []));
  // Pairs instead of an object, because manifest occurs twice. Their order is the order of the
  // artifacts in the result.
  const sections: [ExportSection, readonly ArtifactFields[]][] = [
    ['files', typed('file', manifest.files)],
    ['evidenceCoc', [...manifest.physicalFiles, ...manifest.cocFiles]],
    ['incidentMap', manifest.mapFiles],
    ['recon', manifest.reconFiles],
    ['statements', manifest.statementFiles],
    ['manifest', manifest.auxiliaryFiles],
    ['report', typed('report_pdf', [manifest.reportPdf])],
    ['timeline', typed('timeline_pdf', [manifest.timelinePdf])],
    ['linkAnalysis', typed('link_analysis_pdf', [manifest.linkAnalysisPdf])],
    ['manifest', typed('manifest_pdf', [manifest.manifestPdf])],
  ];
  return sections.flatMap(([section, entries]) => entries.map((entry) => toArtifact(section, entry)));
}
