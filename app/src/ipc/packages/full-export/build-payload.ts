/** Fills the payload with every part, then closes it with the files by which a recipient checks it. */
import { join } from 'node:path';
import { APP_PRODUCT_NAME, APP_VERSION } from '../../../shared/app-meta.ts';
import { messageOf } from '../../../shared/errors.ts';
import {
  type ExportManifest,
  listManifestEntries,
  MANIFEST_JSON_PATH,
  MANIFEST_TEXT_PATH,
  VERIFIER_PAGE,
} from '../../../shared/packages/manifest.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { builtFile } from '../../../utils/build-folder.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { buildManifestPdfHtml } from '../../reports/manifest-pdf-builder.ts';
import type { PdfRenderSession } from '../../reports/pdf-printer.ts';
import {
  buildFullExportManifest,
  buildManifestTextLines,
  entryAt,
  packagePdfPaths,
  serializeManifest,
  withAuxiliaryFile,
  withManifestPdf,
} from '../export-manifest.ts';
import { writeBundledExportArtifact } from '../required-artifacts.ts';
import { failDocument, printPackagePdf } from './documents.ts';
import type { PackageBuild, SealedPayload } from './export-state.ts';
import { PACKAGE_PARTS } from './parts/package-parts.ts';

/** Disposes of the render session, also after a failure. */
export async function buildPayload(
  admitted: Omit<PackageBuild, 'printer' | 'contents'>,
  printer: PdfRenderSession,
): Promise<SealedPayload> {
  // These lists belong to one build. The seal reads them after the last part, so whatever the
  // manifest should list must be here by then. The PDF records are absent at first, hence the
  // optional reads later.
  const contents = {
    fileEntries: [],
    physicalEntries: [],
    cocEntries: [],
    reconEntries: [],
    statementEntries: [],
    mapEntries: [],
    auxiliaryEntries: [],
    reportChecks: [],
  };
  const build = { ...admitted, printer, contents };
  try {
    // Parts run one after another, in list order, with the guard asked before each. An error stops
    // the rest and skips the seal.
    for (const part of PACKAGE_PARTS) {
      build.guard.assertCurrent();
      await part.add(build);
    }
    // The await matters: without it the finally block would dispose of the printer while the seal
    // still needs it for the manifest PDF.
    return await seal(build);
  } finally {
    // A failed cleanup is only logged. Thrown from here, it would replace the build's own error or
    // spoil a finished payload.
    await printer.dispose().catch((error) => {
      logFor('packages').warn('PDF render session cleanup failed.', { error: messageOf(error) });
    });
  }
}

/**
 * The order of the closing files is fixed, since each one lists those written before it: verifier
 * page, text, PDF, then JSON. A file's hash is known only once it is written, so its entry follows
 * the write.
 */
async function seal(build: PackageBuild): Promise<SealedPayload> {
  const { guard, bundle, contents, payload } = build;
  build.emitProgress('Creating manifest');
  let manifest = buildFullExportManifest({
    ...contents,
    requested: build.requested,
    incidentMapWorkspaces: build.retained.records.maps.summary,
    bundle,
    exportedAt: isoNow(),
    exportedBy: guard.assertCurrent().actor,
    software: `${APP_PRODUCT_NAME} v${APP_VERSION || '0.0.0'}`,
    pdfSha256: contents.reportPdf?.sha256,
    pdfSizeBytes: contents.reportPdf?.sizeBytes,
    timelineSha256: contents.timelinePdf?.sha256,
    timelineSizeBytes: contents.timelinePdf?.sizeBytes,
    linkAnalysisSha256: contents.linkAnalysisPdf?.sha256,
    linkAnalysisSizeBytes: contents.linkAnalysisPdf?.sizeBytes,
  });
  // The record is still built when no manifest was requested, because the expected entries come
  // from it. None of the closing files is then written.
  if (!build.requested.manifest) return { manifest, expectedEntries: listManifestEntries(manifest) };

  const { hash, sizeBytes } = writeBundledExportArtifact({
    sourcePath: builtFile('assets', VERIFIER_PAGE),
    destPath: join(payload.directory, VERIFIER_PAGE),
    label: 'Standalone export verifier',
  });
  const page = entryAt(VERIFIER_PAGE, hash, sizeBytes);
  manifest = withAuxiliaryFile(manifest, { type: 'standalone_verifier', ...page });

  // Made before its own entry is added, so the text lists the verifier page but neither itself nor
  // the PDF and JSON.
  const lines = buildManifestTextLines({ manifest }).join('\n');
  const text = await payload.write(MANIFEST_TEXT_PATH, lines, 'Text export manifest');
  manifest = withAuxiliaryFile(manifest, { type: 'sha256_manifest', ...text });

  // The PDF is printed from a manifest that already holds the page and the text.
  const pdf = await writeManifestPdf(build, manifest).catch(
    failDocument('Manifest PDF', 'Manifest PDF generation failed.'),
  );
  manifest = withManifestPdf(manifest, pdf);

  const json = await payload.write(MANIFEST_JSON_PATH, serializeManifest(manifest), 'Export manifest');
  // The JSON cannot contain its own hash, so its entry joins only the expected entries, against
  // which the folder and the ZIP are later checked.
  return { manifest, expectedEntries: [...listManifestEntries(manifest), json] };
}

async function writeManifestPdf(build: PackageBuild, manifest: ExportManifest) {
  const { caseNo } = manifest.case;
  const totalFiles = manifest.totalFiles + 1; // The PDF counts itself.
  // The raised total goes into a copy. With 12 files the PDF shows 13, while the caller's manifest
  // keeps 12 until the PDF is added to it.
  const document = buildManifestPdfHtml({ ...manifest, totalFiles }, caseNo, build);
  const pdf = await printPackagePdf(build, document, { title: 'Export Manifest', rowCount: totalFiles });
  return build.payload.write(packagePdfPaths(caseNo).manifestPdf, pdf, 'Manifest PDF');
}
