/*
 * Writes the case's audit log into the package in two forms, built from the same captured bundle
 * and stamped with the same read time, so that they agree. A failure in either one goes through
 * the same document error. The finished entries are left in the build's contents for later steps.
 */
import { safeName } from '../../../../shared/safe-name.ts';
import { buildAuditTimelineData } from '../../../reports/audit-timeline-data.ts';
import { buildTimelineHtml } from '../../../reports/audit-timeline-pdf-builder.ts';
import { packagePdfPaths } from '../../export-manifest.ts';
import { failDocument, printPackagePdf } from '../documents.ts';
import type { PackageBuild, PackagePart } from '../export-state.ts';

/** The case's audit log, as a PDF to read and as JSON to process. */
export const auditTimeline: PackagePart = {
  async add(build) {
    build.emitProgress('Building reports');
    // The first step is reported even if no timeline was requested.
    if (!build.requested.timeline) return;
    build.emitProgress('Rendering Audit Timeline');
    await writeTimeline(build).catch(failDocument('Audit Timeline', 'Timeline PDF export failed.'));
  },
};

async function writeTimeline(build: PackageBuild): Promise<void> {
  const { bundle, payload, contents, classificationLabel: label, readAt: generatedAt } = build;
  const { caseNo } = bundle.case;
  const data = buildAuditTimelineData(bundle, { generatedAt });
  const { document } = await buildTimelineHtml(bundle, {
    getClassificationDisplay: () => ({ label }),
    generatedAt,
  });
  const pdf = await printPackagePdf(build, document, {
    title: 'Audit Timeline',
    rowCount: data.displayedEventCount,
  });
  contents.timelinePdf = await payload.write(packagePdfPaths(caseNo).timelinePdf, pdf, 'Audit Timeline PDF');

  // The PDF has a fixed path, whereas this one is claimed first, so that it can't collide with
  // another file.
  const path = payload.claimFile('Audit Timeline', safeName(`${caseNo}_Audit_Data.json`));
  const entry = await payload.write(path, `${JSON.stringify(data, null, 2)}\n`, 'Audit Timeline data');
  contents.auxiliaryEntries.push({ type: 'audit_timeline_data', ...entry });
}
