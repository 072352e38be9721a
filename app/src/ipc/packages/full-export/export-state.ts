/** The state of one full export. Each stage adds to what the stage before it has made. */
import type { StoredReportRow } from '../../../db/custody/custody-report-row.ts';
import type { CaseBundle } from '../../../shared/cases/case-bundle.ts';
import type { FullExportProgressEvent } from '../../../shared/channels/events.ts';
import type { CustodyEvent } from '../../../shared/custody/custody-event.ts';
import type { ExportFolderRule } from '../../../shared/document-types.ts';
import type { GraphData } from '../../../shared/graph/graph-data.ts';
import type { ArtifactId, ReportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import type { ExportPlan } from '../../../shared/packages/export-plan.ts';
import type { ExportSections } from '../../../shared/packages/export-result.ts';
import type * as Manifest from '../../../shared/packages/manifest.ts';
import { type FileJobOptions, resourceChanged } from '../../../utils/files/index.ts';
import type { IpcHandlerContext } from '../../handler-context.ts';
import type { ExportContext, ExportGuard } from '../../outputs/export-guard.ts';
import type { PackageOriginals } from '../../outputs/originals/package-originals.ts';
import type { ReportOriginalInventory } from '../../outputs/originals/report-original-inventory.ts';
import type { ReportBuilderContext } from '../../reports/case-report/report-types.ts';
import type { PdfRenderSession } from '../../reports/pdf-printer.ts';
import type { Payload } from './payload.ts';
import type { RetainedOriginals } from './retained-areas.ts';

export const caseChanged = (): Error =>
  resourceChanged('Case or workspace changed during export. Reload the case and try again.');

export type FullExportContext = ExportContext &
  Pick<IpcHandlerContext, 'attach' | 'exportPlanning' | 'printer' | 'results'>;

/** The accepted request. The password is no part of the state: only the archive step gets it. */
export interface PreparedExport {
  readonly guard: ExportGuard;
  /** Holds the full history once the destination has been chosen. */
  readonly bundle: CaseBundle;
  readonly requested: ExportSections;
  readonly encrypted: boolean;
  readonly plan: ExportPlan;
  readonly folderRules: readonly ExportFolderRule[];
  readonly classificationLabel: string;
  /** As the page sent it. */
  readonly signoff: unknown;
  /** Where the page shows the nodes of the case's graph, as it sent them. */
  readonly linkAnalysisPositions: unknown;
  /** For every worker job of the export. */
  readonly job: FileJobOptions;
  readonly emitProgress: (
    currentStep: string,
    extra?: Pick<FullExportProgressEvent, 'transferred' | 'totalBytes'>,
  ) => void;
  /** Writes a diagnostic row into the case's log. */
  readonly trace: (message: string, meta: object, throttleKey: string) => void;
}

/**
 * The case as it was when its destination had been chosen, read in one transaction: no later edit gets into the package.
 * From here on, the guard also throws once the case has another number or classification, or is gone.
 */
export interface ExportedCase extends PreparedExport {
  /** When the case was read; the documents give it as their own time. */
  readonly readAt: Date;
  /** By evidence id; only for requested custody reports. */
  readonly custody: ReadonlyMap<number, { readonly row: StoredReportRow; readonly events: CustodyEvent[] }>;
  readonly documentTypes: unknown;
  readonly reportContext: ReportBuilderContext;
  /** Null unless requested. */
  readonly graph: GraphData | null;
  /** Also throws once an original is no longer recorded, or has another path or baseline. */
  readonly inventory: ReportOriginalInventory;
  readonly retained: RetainedOriginals;
}

/** Every original is admitted. From here on, the guard also throws once an original's record has changed. */
export interface CapturedExport extends ExportedCase {
  readonly originals: PackageOriginals;
  /** The parties that have a thumbnail but no original photo. */
  readonly legacyThumbnails: PackageOriginals['inventory']['entries'];
}

/** The user's consent to export content that has no baseline. */
export interface Acknowledgment {
  readonly acknowledged: true;
  readonly actor: string;
  readonly recordedAt: string;
  readonly artifactIds: readonly ArtifactId[];
}

/** What the parts have put into the payload; it becomes the manifest. */
export interface PackageContents {
  readonly fileEntries: Manifest.FileEntry[];
  readonly physicalEntries: Manifest.PhysicalEntry[];
  readonly cocEntries: Manifest.CustodyPdfEntry[];
  readonly reconEntries: Manifest.ReconEntry[];
  readonly statementEntries: Manifest.StatementEntry[];
  readonly mapEntries: Manifest.MapEntry[];
  readonly auxiliaryEntries: Manifest.AuxiliaryEntry[];
  reportPdf?: Manifest.PackageEntry;
  timelinePdf?: Manifest.PackageEntry;
  linkAnalysisPdf?: Manifest.PackageEntry;
  reportChecks: readonly ReportOriginalCheck[];
}

export interface PackageBuild extends CapturedExport {
  readonly acknowledgment: Acknowledgment | null;
  readonly payload: Payload;
  readonly printer: Pick<PdfRenderSession, 'printHtml'>;
  readonly contents: PackageContents;
}

/** One kind of content. A part looks at `requested` itself, and throws rather than skip what was requested. */
export interface PackagePart {
  /** The managed files that `add` will copy. They are checked by that copy, so they aren't read before. */
  originalsToCopy?(source: ExportedCase): readonly string[];
  add(build: PackageBuild): Promise<void>;
}

/** The finished payload. Nothing is written into it any more. */
export interface SealedPayload {
  /** Exists also for a package that carries no manifest. */
  readonly manifest: Manifest.ExportManifest;
  /** Exactly the files that the package must hold. */
  readonly expectedEntries: readonly Manifest.PackageEntry[];
}

/** Milliseconds by stage, for the log. */
export type StageTimes = Record<string, number>;

export async function timeStage<Result>(
  times: StageTimes,
  stage: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const start = performance.now();
  const result = await work();
  times[stage] = Math.round(performance.now() - start);
  return result;
}
