/*
 * Renders the case report as a PDF from what the earlier parts have put into the package. Previews
 * of the originals are prepared first, and their check results are kept in the shared contents,
 * where the integrity notice picks them up. The HTML is then built from the bundle, the file
 * entries and the previews, printed, and written to the report's fixed path. It must run after the
 * parts that add file entries, or the report would list fewer files than the package holds.
 */
import { type EvidenceRole, evidenceArtifactId } from '../../../../shared/outputs/original-check.ts';
import type { Html } from '../../../../shared/reports/html.ts';
import { scopedPackageCaptures } from '../../../outputs/originals/package-capture.ts';
import {
  prepareReportOriginalPreviews,
  type ReportOriginalPreviews,
} from '../../../outputs/originals/report-original-previews.ts';
import { buildReportHtml } from '../../../reports/case-report/report-export-builders.ts';
import { packagePdfPaths } from '../../export-manifest.ts';
import { failDocument, printPackagePdf } from '../documents.ts';
import type { PackageBuild, PackagePart } from '../export-state.ts';

const LABEL = 'Incident Report PDF';
const POLICY = 'qualified_package';

/** The case report. It names each file where the package holds it, and shows only pictures whose originals matched. */
export const incidentReport: PackagePart = {
  async add(build) {
    const { requested, originals, bundle, payload, contents } = build;
    if (!requested.report) return;
    build.emitProgress('Preparing report thumbnails');
    const { inventory } = originals;
    // The captures are narrowed to this inventory, so the previews work from both together.
    const captures = scopedPackageCaptures(originals.captures, inventory);
    const checked = await prepareReportOriginalPreviews({
      inventory,
      captures,
      policy: POLICY,
      onRendered: (done, total) => build.emitProgress(`Preparing report thumbnails: ${done} of ${total}`),
    });
    // Stored before the printing begins. If no report is requested, this part has returned already
    // and leaves the field as it was.
    contents.reportChecks = checked.checks;
    const document = buildDocument(build, checked);

    build.emitProgress('Rendering Incident Report');
    const printing = { title: 'Incident Report', rowCount: checked.checks.length };
    // The handler stands at the end of the chain, so it covers the writing of the PDF as well as
    // the printing. A failure while the previews or the HTML are made doesn't pass through it.
    contents.reportPdf = await printPackagePdf(build, document, printing)
      .then((pdf) => payload.write(packagePdfPaths(bundle.case.caseNo).reportPdf, pdf, LABEL))
      .catch(failDocument(LABEL, 'Case export PDF generation failed.', 'error'));
  },
};

function buildDocument(
  { reportContext, readAt, bundle, plan, requested, contents, signoff }: PackageBuild,
  { previews, checks }: ReportOriginalPreviews,
): Html {
  // One evidence item can have a preview in more than one role, so the ID alone isn't enough:
  // 'primary' is looked up for the file list below and 'photo' for the custody items.
  const previewOf = (id: number, role: EvidenceRole) => previews.get(evidenceArtifactId(id, role));
  // The parties' photos are shown with the parties, not as evidence.
  const files = contents.fileEntries.flatMap((entry) =>
    entry.evidenceId ? { ...entry, thumbnailDataUri: previewOf(entry.evidenceId, 'primary') ?? '' } : [],
  );
  // An item without a preview is left out of the map altogether, whereas a file without one stays
  // in the list above with an empty thumbnail. Without custody items in the request the map is
  // empty.
  const evidencePhotos = (requested.evidenceCoc ? bundle.evidence : []).flatMap(({ id }) => {
    const dataUri = previewOf(id, 'photo');
    return dataUri ? [[id, { dataUri, status: 'match' }] as const] : [];
  });
  return buildReportHtml(bundle, files, {
    ...reportContext,
    generatedAt: readAt,
    signoff,
    includeManifest: requested.manifest,
    isManifestDisabled: !plan.includeManifest,
    includeCustodyFolders: requested.evidenceCoc,
    activityLogMode: requested.timeline ? 'reference' : 'not_included',
    originalPolicy: POLICY,
    packageOutput: true,
    originalChecks: checks,
    entityPhotos: previews,
    evidencePhotos: new Map(evidencePhotos),
  });
}
