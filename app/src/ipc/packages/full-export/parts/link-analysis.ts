/*
 * Prints the case's graph to a PDF and writes it to the fixed path for that document. The graph,
 * the node positions and the time of reading all come from the build, so the diagram shows the
 * case as it was read for this export.
 */
import type { GraphData } from '../../../../shared/graph/graph-data.ts';
import { printLinkAnalysisPdf } from '../../../graph/pdf/link-analysis-pdf.ts';
import { packagePdfPaths } from '../../export-manifest.ts';
import { failDocument } from '../documents.ts';
import type { PackageBuild, PackagePart } from '../export-state.ts';

export const failLinkAnalysis = failDocument('Link Analysis PDF', 'Link Analysis package export failed.');

/** The case's graph as a diagram, with a list of its relationships. */
export const linkAnalysis: PackagePart = {
  async add(build) {
    const { graph } = build;
    // A build without a graph gets no PDF, and contents.linkAnalysisPdf stays as it was.
    if (!graph) return;
    build.emitProgress('Rendering Link Analysis');
    await writeLinkAnalysis(build, graph).catch(failLinkAnalysis);
  },
};

async function writeLinkAnalysis(build: PackageBuild, graph: GraphData): Promise<void> {
  const { guard, bundle, printer, payload, contents, classificationLabel } = build;
  const { caseNo, title } = bundle.case;
  // The actor is asked for at this moment, just before printing, and is the name given as the
  // PDF's author.
  const { actor } = guard.assertCurrent();
  const pdf = await printLinkAnalysisPdf(printer, {
    graph,
    nodePositions: build.linkAnalysisPositions,
    caseInfo: { caseNo, title, classificationLabel },
    generatedBy: actor,
    generatedAt: build.readAt,
    signal: guard.signal,
  });
  const path = packagePdfPaths(caseNo).linkAnalysisPdf;
  contents.linkAnalysisPdf = await payload.write(path, pdf, 'Link Analysis PDF');
}
