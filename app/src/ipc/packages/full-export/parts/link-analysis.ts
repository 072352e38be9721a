import { findCaseConnections } from '../../../graph/case-connections.ts';
import { printLinkAnalysisPdf } from '../../../graph/pdf/link-analysis-pdf.ts';
import { packagePdfPaths } from '../../export-manifest.ts';
import { failDocument } from '../documents.ts';
import type { PackageBuild, PackagePart } from '../export-state.ts';

/** The case's graph as a diagram, with a list of its relationships. */
export const linkAnalysis: PackagePart = {
  async add(build) {
    if (!build.requested.linkAnalysis) return;
    build.emitProgress('Rendering Link Analysis');
    await writeLinkAnalysis(build).catch(
      failDocument('Link Analysis PDF', 'Link Analysis package export failed.'),
    );
  },
};

async function writeLinkAnalysis(build: PackageBuild): Promise<void> {
  const { guard, bundle, printer, payload, contents, classificationLabel } = build;
  const { id, caseNo, title } = bundle.case;
  const connections = await findCaseConnections(guard.db);
  const { actor } = guard.assertCurrent();
  const pdf = await printLinkAnalysisPdf(printer, {
    graph: guard.db.getCaseGraph(id, connections),
    nodePositions: build.linkAnalysisPositions,
    caseInfo: { caseNo, title, classificationLabel },
    generatedBy: actor,
    generatedAt: new Date(),
    signal: guard.signal,
  });
  const path = packagePdfPaths(caseNo).linkAnalysisPdf;
  contents.linkAnalysisPdf = await payload.write(path, pdf, 'Link Analysis PDF');
}
