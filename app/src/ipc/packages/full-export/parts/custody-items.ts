/*
 * Fills one package folder for each item that has a custody record. For each item in turn, the
 * originals are claimed and copied, then the report is built from the checked captures, printed
 * and written beside them. The entries of all these files are collected in the build's contents.
 * One item is finished before the next begins, which keeps progress and numbered names in a steady
 * order.
 */
import { basename, extname, posix } from 'node:path';
import type { EvidenceItem } from '../../../../shared/cases/evidence-item.ts';
import { isFileBackedEvidence } from '../../../../shared/evidence/item-types.ts';
import {
  buildCustodyPdfHtml,
  type CustodyReport,
} from '../../../custody/pdf/evidence-custody-pdf-service.ts';
import {
  buildEvidenceCocAttachmentName,
  buildEvidenceCocPdfRelativePath,
  buildEvidenceExportRelativeDir,
} from '../../../outputs/entries/evidence-package-paths.ts';
import { scopedPackageCaptures } from '../../../outputs/originals/package-capture.ts';
import { prepareReportOriginalPreviews } from '../../../outputs/originals/report-original-previews.ts';
import { getQelHeaderLogoDataUri } from '../../../reports/export-style.ts';
import { failDocument, printPackagePdf } from '../documents.ts';
import type { ExportedCase, PackageBuild, PackagePart } from '../export-state.ts';
import { evidenceFileEntry } from './evidence-files.ts';

/**
 * The values that are the same in all reports of one export. They are made once, so each report
 * has the same time and logo.
 */
type ReportSettings = Pick<CustodyReport, 'classificationLabel' | 'documentTypes' | 'logoDataUri' | 'now'>;

/**
 * A custody record decides, not the item's type, so a physical item without a file is included
 * too.
 */
const itemsOf = ({ custody, bundle }: ExportedCase) => bundle.evidence.filter(({ id }) => custody.has(id));

/** One folder for each item under custody: its file, photo and attachment, and its chain-of-custody report. */
export const custodyItems: PackagePart = {
  // Must name the same three paths that copyOriginalsOf copies, so a new kind of original has to
  // be added in both places. Paths that are false, null or empty drop out.
  originalsToCopy: (source) =>
    itemsOf(source)
      .flatMap((item) => [isFileBackedEvidence(item) && item.path, item.imagePath, item.attachmentPath])
      .flatMap((path) => path || []),

  async add(build) {
    const items = itemsOf(build);
    const settings = {
      classificationLabel: build.classificationLabel,
      documentTypes: build.documentTypes,
      now: build.readAt,
      logoDataUri: getQelHeaderLogoDataUri(),
    };
    for (const [index, item] of items.entries()) {
      build.emitProgress(`Rendering Chain of Custody ${index + 1} of ${items.length}`);
      // The originals come first: the report shows the photo from its checked copy.
      await copyOriginalsOf(build, item);
      await writeReport(build, item, settings).catch(
        failDocument(labelOf('PDF', item), `COC PDF generation failed for EV-${item.id}.`),
      );
    }
  },
};

const labelOf = (subject: string, { id }: EvidenceItem) => `Chain of Custody ${subject} for EV-${id}`;

async function copyOriginalsOf({ payload, contents }: PackageBuild, item: EvidenceItem): Promise<void> {
  const { id: evidenceId, path, imagePath, attachmentPath } = item;
  // Claiming gives each file a free path. If the item's file and its attachment are both log.txt,
  // the file is claimed first and keeps EV-0003_COC_log.txt, and the attachment gets
  // EV-0003_COC_log_1.txt. An empty file or attachment is accepted, but an empty photo isn't.
  async function copy(subject: string, source: string, name: string) {
    const relativePath = payload.claimFile(buildEvidenceExportRelativeDir(item), name);
    const [label, allowEmpty] = [labelOf(subject, item), subject !== 'photo'];
    return (await payload.copyOriginal({ source, relativePath, label, allowEmpty })).entry;
  }

  if (isFileBackedEvidence(item)) {
    // An empty name is skipped like a missing one, and the id gives a last resort.
    const name = item.storedName || item.originalName || basename(path) || `evidence_${evidenceId}`;
    const entry = await copy('source file', path, buildEvidenceCocAttachmentName(item, name));
    contents.fileEntries.push(evidenceFileEntry(item, entry));
  }
  if (imagePath) {
    const entry = await copy('photo', imagePath, `photo${extname(imagePath)}`);
    contents.physicalEntries.push({ evidenceId, type: 'photo', ...entry });
  }
  if (attachmentPath) {
    const name = buildEvidenceCocAttachmentName(item, item.attachmentName || basename(attachmentPath));
    const entry = await copy('attachment', attachmentPath, name);
    contents.physicalEntries.push({ evidenceId, type: 'attachment', ...entry });
  }
}

async function writeReport(build: PackageBuild, item: EvidenceItem, settings: ReportSettings): Promise<void> {
  const { custody, originals, payload } = build;
  const { id: evidenceId, conditionAtIntake } = item;
  const key = { caseId: build.bundle.case.id, evidenceId };
  const recorded = custody.get(evidenceId);
  // The items were chosen by this same map, so a missing record means that the two no longer
  // agree. The export stops rather than print a report without events.
  if (!recorded) throw new Error(`EV-${evidenceId} has no custody record.`);
  const { row, events } = recorded;

  // The report of one item must not show or count the originals of another, so the inventory is
  // narrowed first and the captures are then narrowed to match it.
  const entries = originals.inventory.entries.filter((entry) => entry.evidenceId === evidenceId);
  const inventory = { ...originals.inventory, entries };
  const captures = scopedPackageCaptures(originals.captures, inventory);
  const document = buildCustodyPdfHtml({
    ...key,
    ...settings,
    evRow: { ...row, conditionAtIntake },
    events,
    originalInventory: inventory,
    originalPreviews: await prepareReportOriginalPreviews({ inventory, captures, policy: 'strict_coc' }),
  });
  // Printing runs inside the use of the captures, not after it, as the document is built on
  // previews made from them.
  const pdf = await captures.use({ selections: [] }, () =>
    printPackagePdf(build, document, { rowCount: events.length }),
  );

  // The path is split because claimFile takes folder and name apart and may number the name.
  const { dir, base } = posix.parse(buildEvidenceCocPdfRelativePath(item));
  const entry = await payload.write(payload.claimFile(dir, base), pdf, labelOf('PDF', item));
  build.contents.cocEntries.push({ evidenceId, type: 'coc_pdf', ...entry });
}
