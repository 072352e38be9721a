/** Saves the report of one case. An original that fails its check doesn't stop the report; it is listed as unverified. */
import { constants } from 'node:buffer';
import { dirname, join } from 'node:path';
import type { CaseBundleOptions } from '../../../db/cases/case-bundle.ts';
import { sha256 } from '../../../db/cases/embedded-records.ts';
import type { OriginalSelection } from '../../../db/outputs/original-selection.ts';
import type { CaseBundle } from '../../../shared/cases/case-bundle.ts';
import { reportChannels } from '../../../shared/channels/reports.ts';
import { QelError } from '../../../shared/errors.ts';
import { filterReportFileEntriesForFeatures } from '../../../shared/evidence/item-types.ts';
import { mutationResult } from '../../../shared/mutation-result.ts';
import { exportCapacityError, MAX_EXPORT_ORIGINALS } from '../../../shared/outputs/export-capacity.ts';
import { REFRESH_HINTS } from '../../../shared/refresh-hints.ts';
import type { SavedCaseReport } from '../../../shared/reports/case-report-answer.ts';
import { safeName } from '../../../shared/safe-name.ts';
import { readId } from '../../../shared/values/read.ts';
import { freeBytes } from '../../../utils/files/index.ts';
import type { IpcHandlerContext } from '../../handler-context.ts';
import {
  type ApprovedDestination,
  showApprovedExportSaveDialogForEvent,
} from '../../outputs/export-destination-policy.ts';
import { type ExportContext, type ExportGuard, guardExport } from '../../outputs/export-guard.ts';
import { publishExportOutput } from '../../outputs/export-output-publication.ts';
import { stageOutputBytes } from '../../outputs/generated-export-publication.ts';
import { buildReportOriginalInventory } from '../../outputs/originals/report-original-inventory.ts';
import { baselineOriginQualifications } from '../../outputs/originals/report-original-previews.ts';
import type { AuditReceipt, OutputRecord } from '../../outputs/publication-request.ts';
import { readCaseLog } from '../../outputs/read-case-log.ts';
import {
  answerFromReceipt,
  type SavedOutputWording,
  saveThenDispose,
} from '../../outputs/saved-output-answer.ts';
import { buildStandardPdfFooterTemplate } from '../export-style.ts';
import { MAX_TAGGED_ROWS } from '../pdf-printer.ts';
import { getReportExportBuilderContext } from './builder-context.ts';
import { captureOthers, checkImages, completeChecks } from './check-originals.ts';
import { buildReportHtml } from './report-export-builders.ts';
import { type ReportFindings, summarizeChecks } from './report-findings.ts';
import type { IncidentReportOptions, ReportBuilderContext } from './report-types.ts';

/**
 * ExportContext carries what the export guard needs; the picked members add the channel
 * registration, the PDF printer and the export planning used below.
 */
type Context = ExportContext & Pick<IpcHandlerContext, 'attach' | 'printer' | 'exportPlanning'>;

interface ReportRequest extends ApprovedDestination {
  readonly guard: ExportGuard;
  readonly bundle: CaseBundle;
  /**
   * Stays unknown because it comes straight from the call; the sign-off section reads it field by
   * field.
   */
  readonly signoff: unknown;
}

const KIND = 'incident-report';
/**
 * Room kept free beyond the estimate. A report estimated at 10 MiB needs 74 MiB free at the
 * destination.
 */
const DESTINATION_MARGIN_BYTES = 64 * 1024 * 1024;
/**
 * Keeps the audit row small. With 250 failed previews the row lists the first 100, while the count
 * and hash of the checks still cover all of them.
 */
const MAX_AUDITED_PREVIEW_FAILURES = 100;

/**
 * Each text says that the PDF was saved, because these cases arise once the file is at its
 * destination; the user must not take them for a failed export.
 */
const WORDING: SavedOutputWording = {
  unverified:
    'The case report PDF was saved, but it could not be verified after saving. Do not rely on it. Export the report again.',
  notRecorded: 'The case report PDF was saved, but it was not recorded in case history.',
  incomplete:
    'The case report PDF was saved, but verification or cleanup is incomplete. Check the saved report before using it.',
  cleanup: 'The case report PDF was saved. QEL will remove its temporary files later.',
};

const contextChanged = (): Error =>
  new QelError(
    'QEL_REPORT_CONTEXT_CHANGED',
    'The report originals or workspace changed. Reload and try again.',
  );

/**
 * The handler runs inside guardExport: it reads only enough of the case to name the file, asks for
 * a destination, then reads the case in full and saves it.
 */
export function registerCaseReportExportHandler(context: Context): void {
  context.attach(reportChannels, {
    'case:exportReportPdf'({ caseId, signoff }, call) {
      async function askAndSave(guard: ExportGuard) {
        // Evidence is left out because only the case number is needed for the suggested file name.
        // An unknown case also fails here, before a dialog opens.
        const { caseNo } = readBundle(guard, caseId, { includeEvidence: false }).case;
        assertFitsReport(guard, caseId);
        const destination = await showApprovedExportSaveDialogForEvent(context, call, {
          title: 'Save case report PDF',
          defaultPath: safeName(`${caseNo}_Incident_Report.pdf`),
          filters: [{ name: 'PDF', extensions: ['pdf'] }],
        });
        // Cancelling is an ordinary answer and not an error. At this point no original has been
        // read and nothing written.
        if (!destination) {
          return mutationResult({
            ok: false,
            canceled: true,
            reason: 'cancelled',
            refreshHints: REFRESH_HINTS.export,
          });
        }
        // This yields a function, which is called together with readBundle below. From there to
        // saveReport's read of the builder context there is no await, so case, log and custody
        // states are read in one turn of the event loop. An await added between them would let
        // other work change the case halfway.
        const readLog = await readCaseLog(guard.db, readId(caseId));
        // The dialog may have been open for long, so the guard is checked again before anything is
        // read for the report.
        await guard.revalidate();
        // Read again: the case may have been edited while the dialog was open.
        const bundle = { ...readBundle(guard, caseId), logs: readLog() };
        return saveReport(context, { ...destination, guard, signoff, bundle });
      }
      return guardExport(context, call, askAndSave, contextChanged);
    },
  });
}

/**
 * The fixed photo option comes after the spread, so a caller can't turn it on. Entity photos reach
 * the report as checked previews instead, through entityPhotos in saveReport.
 */
function readBundle({ db }: ExportGuard, caseId: unknown, options?: CaseBundleOptions): CaseBundle {
  const bundle = db.getCaseBundle(readId(caseId), { ...options, includeEntityPhotos: false });
  if (!bundle) throw new Error('Case not found');
  return bundle;
}

/** Refuses a case that is certainly too large, before the user chooses a file and the originals are read. */
function assertFitsReport({ db }: ExportGuard, caseId: unknown): void {
  // Only a count is queried, so a large case is refused cheaply. A count equal to the limit
  // passes.
  const count = db.countEvidence(readId(caseId));
  if (count > MAX_EXPORT_ORIGINALS) throw exportCapacityError(count, MAX_EXPORT_ORIGINALS);
}

/** Named one by one, so that an item which a colleague adds meanwhile doesn't stop the report. */
const selectEverything = ({
  case: { people, assets, alarms, vehicles },
  evidence,
}: CaseBundle): OriginalSelection => ({
  evidenceIds: evidence.map(({ id }) => id).sort((one, other) => one - other),
  entities: [
    ...people.map(({ id }) => ({ entityType: 'person', entityKey: id }) as const),
    ...assets.map(({ id }) => ({ entityType: 'asset', entityKey: id }) as const),
    ...alarms.map(({ id }) => ({ entityType: 'device', entityKey: id }) as const),
    ...vehicles.map(({ _qelEntityId }) => ({ entityType: 'vehicle', entityKey: _qelEntityId }) as const),
  ],
});

/**
 * The order matters: list the originals, check the images, capture the rest, complete the checks,
 * print, stage and publish. Each step uses results of the ones before, and the guard gains a check
 * whenever a new thing must stay unchanged.
 */
async function saveReport(context: Context, request: ReportRequest): Promise<SavedCaseReport> {
  const { bundle, filePath, destinationApproval, signoff } = request;
  const { db, dataDir } = request.guard;
  const { id: caseId, caseNo } = bundle.case;
  // Read together with the bundle, so that the report shows the custody states of the moment that its log ends.
  const builderContext = getReportExportBuilderContext(db, caseId);
  const inventory = await buildReportOriginalInventory({
    db,
    caseId,
    dataRoot: dataDir,
    assertOwner: request.guard.assertCurrent,
    selection: selectEverything(bundle),
    unmanagedOriginals: 'list',
  });
  // The plan and the findings get the filtered file entries, whereas the inventory above was built
  // from all evidence in the bundle.
  const files = filterReportFileEntriesForFeatures(bundle.evidence);
  const plan = context.exportPlanning.resolveExportPlan({ caseNo, caseMeta: bundle.case, evidence: files });

  // From here on, a check of the guard also covers the inventory, which checkImages requires.
  const inventoryGuard = request.guard.withCheck(inventory.assertCurrent);
  // Images are done first and their copies disposed of part by part, so only the previews, held in
  // memory, remain when the other originals are captured.
  const images = await checkImages(inventoryGuard, inventory);
  const metadataBytes = Buffer.byteLength(JSON.stringify(bundle));
  // A data URI is plain ASCII, so its length equals its size in bytes. With 2 MB of metadata and
  // 30 MB of previews, the capture is told to expect 62 MB.
  const previewBytes = [...images.previews.values()].reduce((sum, dataUri) => sum + dataUri.length, 0);
  // The HTML and the staged PDF each hold every preview.
  const capture = await captureOthers(inventoryGuard, inventory, metadataBytes + 2 * previewBytes);
  const guard = inventoryGuard.withCheck(capture.assertCurrent);

  // captureOthers leaves disposal to its caller, so the capture is handed over here. Everything
  // that uses it must stay inside this callback.
  return saveThenDispose(capture, WORDING, async () => {
    // The guard without the capture's check is enough here, because preparing the checks asserts
    // the capture itself.
    const checked = await completeChecks(inventoryGuard, inventory, images, capture);
    const findings = summarizeChecks(files, plan, inventory.entries, checked);
    // Previews count once here, unlike in the capture's estimate, since only the PDF goes to the
    // destination.
    assertDestinationSpace(filePath, metadataBytes + previewBytes);
    // The previews are embedded in one HTML string, which can't be longer than this limit of the
    // JavaScript engine. Stopping here gives a clear message before the document is built.
    if (previewBytes > constants.MAX_STRING_LENGTH) {
      throw new Error('The report has too many large photos to build as one PDF.');
    }
    // No captured file is selected, as the report takes its previews from memory. The builder
    // context is spread first, so the values named after it win.
    const pdf = await capture.use({ selections: [] }, () =>
      printReport(context, bundle, findings, {
        ...builderContext,
        signoff,
        includeManifest: plan.includeManifest,
        isManifestDisabled: !plan.includeManifest,
        entityPhotos: checked.previews,
      }),
    );
    // The PDF is written to the capture's working directory first and published from there to the
    // chosen path.
    const staged = await stageOutputBytes(guard, join(capture.operation.directory, `${KIND}.pdf`), pdf);
    const receipt = await publishExportOutput({
      ...guard,
      operation: capture.operation,
      output: { ...staged, id: KIND, finalPath: filePath },
      destinationApproval,
      context: { kind: KIND, workspaceId: dataDir, caseId, revisionId: inventory.revisionId },
      includedScope: ['case_metadata', 'current_original_checks', 'matching_original_previews'],
      qualifications: [
        ...(findings.hasWarnings ? ['warning_report', 'unverified_illustrations_omitted'] : []),
        ...baselineOriginQualifications(findings.checks),
      ],
      // Replaces the request's guard with the one that also covers the inventory and the capture,
      // so the audit row is refused if either has changed.
      audit: (output) => auditReport({ ...request, guard }, findings, output),
    });
    // The path comes from the receipt, so the answer names the file as it was published.
    return { ...answerFromReceipt(receipt, WORDING), filePath: receipt.path, ...findings.counts };
  });
}

function assertDestinationSpace(filePath: string, estimatedBytes: number): void {
  const free = freeBytes(dirname(filePath));
  // Null means that the free space is unknown; the export then goes ahead rather than being
  // refused on a guess.
  if (free === null || free >= estimatedBytes + DESTINATION_MARGIN_BYTES) return;
  throw new QelError(
    'QEL_EXPORT_DESTINATION_SPACE',
    'There is not enough free space at the selected destination for this report. Choose another location or free space.',
  );
}

async function printReport(
  { printer }: Context,
  bundle: CaseBundle,
  { fileEntries, checks, missingEvidence, evidencePhotos }: ReportFindings,
  options: IncidentReportOptions & ReportBuilderContext,
): Promise<Buffer> {
  // The options are spread first, so that none of them can override the standalone settings and
  // the results of the checks.
  const document = buildReportHtml(bundle, fileEntries, {
    ...options,
    standalone: true,
    originalPolicy: 'warning_report',
    originalChecks: checks,
    missingEvidence,
    evidencePhotos,
  });
  const { caseNo, classificationCode } = bundle.case;
  const marking = options.getClassificationDisplay(classificationCode);
  // Checks and log rows are added up to decide on tagging: up to and including the limit the PDF
  // is tagged, above it not.
  const pdf = await printer.printHtml(document, {
    footerTemplate: buildStandardPdfFooterTemplate({ left: caseNo, right: marking.label }),
    isTagged: checks.length + bundle.logs.length <= MAX_TAGGED_ROWS,
  });
  // Without this, an empty file would be staged and published as a report.
  if (!pdf.length) throw new Error('The report renderer returned no PDF bytes.');
  return pdf;
}

function auditReport(
  { guard, bundle, filePath }: ReportRequest,
  { hasWarnings, counts, previewFailures, checks }: ReportFindings,
  output: OutputRecord,
): AuditReceipt {
  const { id: caseId, caseNo } = bundle.case;
  // Asking the guard for the actor also checks it once more, and a failure stops the row from
  // being written. The full list of checks isn't stored; its count and hash allow a list to be
  // compared with the one reported.
  const row = {
    level: hasWarnings ? 'Warning' : 'Audit',
    category: 'Export',
    caseId,
    actor: guard.assertCurrent().actor,
    message: hasWarnings
      ? `Case report PDF exported with integrity warnings: ${caseNo}`
      : `Case report PDF exported: ${caseNo}`,
    meta: {
      caseNo,
      filePath,
      ...counts,
      evidenceCount: counts.fileCount,
      previewFailures: previewFailures.slice(0, MAX_AUDITED_PREVIEW_FAILURES),
      originalCheckCount: checks.length,
      originalChecksSha256: sha256(JSON.stringify(checks)),
      output,
    },
  } as const;
  // Durable, because the journal that would report an unaudited output is removed next.
  guard.db.runDurableTransaction(() => guard.db.addLog(row));
  // Joins the kind and the output's id, so output 42 gives "incident-report:42".
  return { receiptId: `${KIND}:${output.outputId}` };
}
