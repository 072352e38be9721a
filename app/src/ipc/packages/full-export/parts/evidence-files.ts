/*
 * Copies the case's file intake items into the package and adds an entry for each to the list that
 * the incident report reads later. One filter picks the items both for the list of originals to
 * copy and for the copying itself, so the two can't disagree. The export plan gives each item its
 * folder and name, the payload claims the path and makes the copy, and the copy's entry is then
 * joined with the facts of the evidence record.
 */
import { posix } from 'node:path';
import type { EvidenceItem } from '../../../../shared/cases/evidence-item.ts';
import { getEvidenceCode, isStandardFileExportItem } from '../../../../shared/evidence/item-types.ts';
import type { PlannedFile } from '../../../../shared/packages/export-plan.ts';
import type { EvidenceFileEntry, PackageEntry } from '../../../../shared/packages/manifest.ts';
import { readText } from '../../../../shared/values/read.ts';
import { logFor } from '../../../../utils/rolling-log.ts';
import type { PackagePart, PreparedExport } from '../export-state.ts';

/**
 * Without files in the request this is an empty list, so no originals are named and the copying
 * below runs over nothing; progress and the closing trace still come.
 */
const itemsOf = ({ requested, bundle }: PreparedExport) =>
  requested.files ? bundle.evidence.filter(isStandardFileExportItem) : [];

/** The files that are not under custody, each where the export plan puts it. */
export const evidenceFiles: PackagePart = {
  originalsToCopy: (source) => itemsOf(source).map(({ path }) => path),

  async add(build) {
    const { bundle, plan, requested, payload, contents } = build;
    build.emitProgress('Copying files');
    const items = itemsOf(build);
    if (requested.files) logFor('packages').info(`Processing ${items.length} file intake items for export.`);

    const planned = new Map(plan.files.map((file) => [file.evidenceId, file]));
    const copies = items.map((item) => {
      const { relativePath, outputName } = planned.get(item.id) as PlannedFile; // Planned from the same bundle.
      // Of the planned path only the folder is used, and outputName takes the place of its last
      // segment: 'Files/a.pdf' with the output name 'b.pdf' asks for 'b.pdf' in 'Files'. The posix
      // form splits at forward slashes on Windows too.
      return {
        item,
        source: item.path,
        relativePath: payload.claimFile(posix.dirname(relativePath), outputName),
        label: `File intake item ${getEvidenceCode(item)}`,
        allowEmpty: true,
        sizeBytes: item.sizeBytes,
      };
    });
    const copied = await payload.copyOriginals(copies, (done) =>
      build.emitProgress(`Copying files: ${done} of ${copies.length}`),
    );
    for (const { item, entry, integrity } of copied) {
      contents.fileEntries.push({ ...evidenceFileEntry(item, entry), integrity });
    }

    // A missing file has refused the export before it began.
    const missing = { missingEvidenceCount: 0, missingEvidence: [] };
    build.trace(
      'Export file staging complete',
      { copiedFileCount: items.length, ...missing, includeManifest: requested.manifest },
      `export-stage-${bundle.case.id}-${items.length}-0`,
    );
  },
};

/**
 * Flags that read as empty text are dropped, and an item without a creation time gets an empty
 * importedAt instead of losing the field.
 */
export const evidenceFileEntry = (item: EvidenceItem, entry: PackageEntry): EvidenceFileEntry => ({
  evidenceId: item.id,
  ...entry,
  originalName: item.originalName,
  docType: item.docType,
  mimeType: item.mimeType,
  classificationCode: item.classificationCode,
  importedBy: item.importedBy,
  importedAt: item.createdAt ?? '',
  flags: item.flags.map(readText).filter(Boolean),
});
