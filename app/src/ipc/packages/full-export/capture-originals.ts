/** Admits the originals that a package holds or shows, and refuses a package that can't fit, before anything is copied. */
import type { CaseBundle } from '../../../shared/cases/case-bundle.ts';
import { QelError } from '../../../shared/errors.ts';
import {
  exportCapacityError,
  MAX_MANIFEST_BYTES,
  MAX_PACKAGE_ENTRIES,
} from '../../../shared/outputs/export-capacity.ts';
import { coveredBy } from '../../../shared/packages/covered-items.ts';
import type { ExportSections } from '../../../shared/packages/export-result.ts';
import { isoNow } from '../../../shared/values/time.ts';
import type { MessageBox } from '../../../shell/shell.ts';
import { freeBytes } from '../../../utils/files/index.ts';
import { assertTakesFile } from '../../outputs/largest-file.ts';
import { capturePackageOriginals, type PackageFacts } from '../../outputs/originals/package-originals.ts';
import { reportPreviewCopy } from '../../outputs/originals/report-original-previews.ts';
import type { Acknowledgment, CapturedExport, ExportedCase } from './export-state.ts';
import { PACKAGE_PARTS } from './parts/package-parts.ts';

const MIB = 1024 * 1024;
const MANIFEST_BYTES_PER_ENTRY = 1536;
const NOTICE_BYTES_PER_RESULT = 900;
/** Room for the reports, the manifest's files and the like. */
const GENERATED_ENTRY_ALLOWANCE = 64;
const DESTINATION_MARGIN_BYTES = 64 * MIB;
/** The scene, the notes and the calibrations of a map, and one to spare. */
const ENTRIES_PER_MAP = 4;
const STAGING_BYTES_PER_PREVIEW = 4 * MIB;
const STAGING_MARGIN_BYTES = 32 * MIB;

type SizedSections = Pick<ExportSections, 'manifest' | 'report'>;

/** The caller must dispose of `originals.captures`. */
export async function captureOriginals(exported: ExportedCase, destination: string): Promise<CapturedExport> {
  const { custody, guard, inventory, job, requested, retained } = exported;
  const { maps } = retained.records.maps;
  const largestMap = Math.max(0, ...maps.map(({ current }) => current.pngSizeBytes));
  const generatedEntries = custody.size + ENTRIES_PER_MAP * maps.length;

  const originals = await capturePackageOriginals({
    ...guard,
    caseId: exported.bundle.case.id,
    caseNo: exported.bundle.case.caseNo,
    inventory,
    operationId: job.operationId,
    strictEvidenceIds: [...custody.keys()],
    retainedDescriptors: retained.descriptors,
    payloadSources: PACKAGE_PARTS.flatMap((part) => part.originalsToCopy?.(exported) ?? []),
    estimatedOutputBytes: (inPlace) =>
      inPlace.filter(reportPreviewCopy('qualified_package')).length * STAGING_BYTES_PER_PREVIEW +
      largestMap +
      STAGING_MARGIN_BYTES,
    async admit(facts) {
      admitPackage(requested, { ...facts, generatedEntries }, freeBytes(destination));
      if (requested.compressedPackage) await assertTakesFile(destination, facts.payloadBytes);
    },
  });
  const legacyThumbnails = inventory.entries.filter(
    ({ classification }) => classification === 'legacy_derivative',
  );
  return { ...exported, guard: guard.withCheck(originals.assertCurrent), originals, legacyThumbnails };
}

/** The most originals that fit into a package with these sections. */
function largestPackage({ manifest, report }: SizedSections, generatedEntries: number): number {
  const otherEntries = generatedEntries + GENERATED_ENTRY_ALLOWANCE;
  const listed = manifest ? Math.floor(MAX_MANIFEST_BYTES / MANIFEST_BYTES_PER_ENTRY) : MAX_PACKAGE_ENTRIES;
  // With the report, the notice lists every original twice.
  const noted = Math.floor(MAX_MANIFEST_BYTES / (NOTICE_BYTES_PER_RESULT * (report ? 2 : 1)));
  return Math.min(listed - otherEntries, noted);
}

/** Refuses a case that is certainly too large, before the user chooses a folder and anything is read. */
export function assertFitsPackage({ evidence }: CaseBundle, requested: ExportSections): void {
  const fileCount = evidence.filter(coveredBy(requested)).filter(({ path }) => path).length;
  const limit = largestPackage(requested, 0);
  if (fileCount > limit) throw exportCapacityError(fileCount, limit);
}

/** `free` is null for a volume that doesn't report its free space. */
export function admitPackage(
  sections: SizedSections & Pick<ExportSections, 'compressedPackage'>,
  facts: PackageFacts & { readonly generatedEntries: number },
  free: bigint | null,
): void {
  const limit = largestPackage(sections, facts.generatedEntries);
  if (facts.entryCount > limit) throw exportCapacityError(facts.entryCount, limit);

  // The volume holds the payload and the archive at the same time.
  const needed = facts.payloadBytes * (sections.compressedPackage ? 2 : 1) + DESTINATION_MARGIN_BYTES;
  if (free === null || free >= needed) return;
  throw new QelError(
    'QEL_EXPORT_DESTINATION_SPACE',
    'There is not enough free space at the selected destination for this package. Choose another location or free space.',
  );
}

/** Asks for consent to content without a baseline. Returns null if there is no such content. */
export async function askForAcknowledgment(
  { guard, originals: { qualifications }, legacyThumbnails }: CapturedExport,
  ask: (box: MessageBox) => Promise<number>,
): Promise<Acknowledgment | 'declined' | null> {
  const artifactIds = [...qualifications, ...legacyThumbnails].map(({ artifactId }) => artifactId);
  if (!artifactIds.length) return null;
  const pressed = await ask({
    type: 'warning',
    title: 'Export qualified originals',
    message: 'Some selected content has no recorded original baseline.',
    detail: `${qualifications.length} original(s) have no recorded baseline. ${legacyThumbnails.length} stored thumbnail(s) have no available original. QEL can check captured and exported bytes, but cannot confirm earlier original integrity. Export qualified content?`,
    buttons: ['Cancel', 'Export qualified content'],
    defaultId: 0,
    cancelId: 0,
  });
  const { actor } = await guard.revalidate();
  return pressed === 1 ? { acknowledged: true, actor, recordedAt: isoNow(), artifactIds } : 'declined';
}
