/**
 * Builds a package's two indexes. `manifest.json` is completed in this order, since each file lists the earlier ones:
 *
 * 1. `buildFullExportManifest`, once every content file exists.
 * 2. `withAuxiliaryFile` for the verification page.
 * 3. `buildManifestTextLines`, joined by "\n"; then `withAuxiliaryFile` for `manifest.txt`.
 * 4. The manifest PDF, printed with `totalFiles` one higher; then `withManifestPdf`.
 * 5. `serializeManifest`.
 */
import { posix } from 'node:path';
import { exportCapacityError, MAX_MANIFEST_BYTES } from '../../shared/outputs/export-capacity.ts';
import type {
  ExportSection,
  ExportSections,
  ZipVerificationOutcome,
} from '../../shared/packages/export-result.ts';
import {
  type AuxiliaryEntry,
  type ExportManifest,
  listManifestEntries,
  MANIFEST_LISTS,
  MANIFEST_PDFS,
  MANIFEST_TEXT_PATH,
  type ManifestCase,
  NO_MAP_WORKSPACES,
  type PackageEntry,
} from '../../shared/packages/manifest.ts';
import { safeName } from '../../shared/safe-name.ts';

/**
 * Taken from the shared list, so a PDF field added there must also get a path in `packagePdfPaths`
 * to compile.
 */
type ManifestPdf = (typeof MANIFEST_PDFS)[number];

/**
 * An omitted list becomes an empty one. Each PDF is described by a hash and a size, and the hash
 * alone decides whether it is listed.
 */
export interface ManifestInput {
  readonly exportedAt: string;
  /**
   * An empty name is written as "User".
   */
  readonly exportedBy: string;
  readonly software: string;
  /**
   * What the user chose, whether or not the case has anything for it.
   */
  readonly requested: ExportSections;
  /** Loaded with its full history. */
  readonly bundle: { readonly case: ManifestCase; readonly logs: readonly unknown[] };
  readonly fileEntries?: ExportManifest['files'];
  readonly physicalEntries?: ExportManifest['physicalFiles'];
  readonly cocEntries?: ExportManifest['cocFiles'];
  readonly mapEntries?: ExportManifest['mapFiles'];
  readonly incidentMapWorkspaces?: ExportManifest['incidentMapWorkspaces'] | undefined;
  readonly reconEntries?: ExportManifest['reconFiles'];
  readonly statementEntries?: ExportManifest['statementFiles'];
  readonly auxiliaryEntries?: ExportManifest['auxiliaryFiles'];
  readonly pdfSha256?: string | null | undefined;
  readonly pdfSizeBytes?: number | null | undefined;
  readonly timelineSha256?: string | null | undefined;
  readonly timelineSizeBytes?: number | null | undefined;
  readonly linkAnalysisSha256?: string | null | undefined;
  readonly linkAnalysisSizeBytes?: number | null | undefined;
}

/** Where each generated PDF goes, from the package root. */
export const packagePdfPaths = (caseNo: string): Readonly<Record<ManifestPdf, string>> => ({
  reportPdf: safeName(`${caseNo}_Incident_Report.pdf`),
  timelinePdf: `Audit Timeline/${safeName(`${caseNo}_Timeline_Report.pdf`)}`,
  linkAnalysisPdf: `Link Analysis/${safeName(`${caseNo}_Link_Analysis.pdf`)}`,
  manifestPdf: `Manifest/${safeName(caseNo)}_Manifest.pdf`,
});

/**
 * Uses the `posix` functions because package paths have "/" on every platform.
 */
export const entryAt = (relativePath: string, sha256: string, sizeBytes: number): PackageEntry => ({
  filename: posix.basename(relativePath),
  relativePath,
  sizeBytes,
  sha256,
});

/**
 * What the section tests may look at. The manifest PDF is left out because it doesn't exist yet
 * when the sections are described.
 */
type Contents = Pick<
  ExportManifest,
  (typeof MANIFEST_LISTS)[number] | 'reportPdf' | 'timelinePdf' | 'linkAnalysisPdf'
>;

/** The sections as a package's papers name them. The case may have nothing for one that was chosen. */
const SECTIONS: readonly (readonly [ExportSection, name: string, isIn: (contents: Contents) => boolean])[] = [
  // `files` also lists the files of items under custody, which have no `integrity` there.
  ['files', 'Files', ({ files }) => files.some(({ integrity }) => integrity)],
  ['evidenceCoc', 'Evidence and Chain of Custody', ({ cocFiles }) => cocFiles.length > 0],
  ['report', 'Incident Report', ({ reportPdf }) => reportPdf !== null],
  ['timeline', 'Audit Timeline', ({ timelinePdf }) => timelinePdf !== null],
  ['linkAnalysis', 'Link Analysis', ({ linkAnalysisPdf }) => linkAnalysisPdf !== null],
  ['recon', 'Timeline Recon', ({ reconFiles }) => reconFiles.some(({ sessionId }) => sessionId)],
  ['incidentMap', 'Incident Maps', ({ mapFiles }) => mapFiles.length > 0],
  ['statements', 'Statements', ({ statementFiles }) => statementFiles.length > 0],
  ['manifest', 'Manifest', () => true],
];

/**
 * A section that was chosen but has no content lands in neither list: with `recon` requested and
 * no session files, "Timeline Recon" is neither included nor excluded.
 */
function describeSections(requested: ExportSections, contents: Contents): ExportManifest['sections'] {
  const namesOf = (sections: typeof SECTIONS) => sections.map(([, name]) => name);
  return {
    included: namesOf(SECTIONS.filter(([section, , isIn]) => requested[section] && isIn(contents))),
    excluded: namesOf(SECTIONS.filter(([section]) => !requested[section])),
  };
}

export function buildFullExportManifest(input: ManifestInput): ExportManifest {
  // The six fields are picked by name and written out again below, so anything else on the case
  // record stays out of the manifest.
  const { caseNo, title, investigator, status, type, openedAt } = input.bundle.case;
  const paths = packagePdfPaths(caseNo);
  // A null, undefined or empty hash means that the PDF wasn't made. A blank one such as " " passes
  // here and is refused by `assertExportManifestHashesComplete`. A missing size becomes 0.
  const pdf = (field: ManifestPdf, sha256?: string | null, sizeBytes?: number | null) =>
    sha256 ? entryAt(paths[field], sha256, sizeBytes ?? 0) : null;
  // Gathered before the manifest itself, since both the sections and the history scope are derived
  // from what is really there.
  const lists = {
    files: input.fileEntries ?? [],
    physicalFiles: input.physicalEntries ?? [],
    cocFiles: input.cocEntries ?? [],
    mapFiles: input.mapEntries ?? [],
    incidentMapWorkspaces: input.incidentMapWorkspaces ?? NO_MAP_WORKSPACES,
    reconFiles: input.reconEntries ?? [],
    statementFiles: input.statementEntries ?? [],
    auxiliaryFiles: input.auxiliaryEntries ?? [],
    reportPdf: pdf('reportPdf', input.pdfSha256, input.pdfSizeBytes),
    timelinePdf: pdf('timelinePdf', input.timelineSha256, input.timelineSizeBytes),
    linkAnalysisPdf: pdf('linkAnalysisPdf', input.linkAnalysisSha256, input.linkAnalysisSizeBytes),
  };
  // `withTotals` overwrites the two zero totals at the end of this object. The order of the fields
  // here is also their order in `manifest.json`.
  return withTotals({
    formatVersion: '1.0',
    exportedAt: input.exportedAt,
    exportedBy: input.exportedBy || 'User',
    software: input.software,
    case: { caseNo, title, investigator, status, type, openedAt },
    sections: describeSections(input.requested, lists),
    // Only the Audit Timeline holds the case's log.
    historyScope: lists.timelinePdf
      ? { logsIncluded: input.bundle.logs.length, fullHistory: true }
      : { logsIncluded: 0, fullHistory: false },
    ...lists,
    totalFiles: 0,
    totalSizeBytes: 0,
  });
}

/**
 * Counts everything afresh instead of adding to the old totals, so they stay right after each
 * added file. The given manifest is left unchanged.
 */
function withTotals(manifest: ExportManifest): ExportManifest {
  const entries = listManifestEntries(manifest);
  const totalSizeBytes = entries.reduce((total, { sizeBytes }) => total + sizeBytes, 0);
  return { ...manifest, totalFiles: entries.length, totalSizeBytes };
}

/**
 * Appends without looking for an equal path, so adding the same file twice would also count it
 * twice.
 */
export const withAuxiliaryFile = (manifest: ExportManifest, entry: AuxiliaryEntry): ExportManifest =>
  withTotals({ ...manifest, auxiliaryFiles: [...manifest.auxiliaryFiles, entry] });

/**
 * Sets a single field, so a second call replaces the first PDF. The path is worked out from the
 * case number, and the file must have been written to that same path.
 */
export function withManifestPdf(
  manifest: ExportManifest,
  { sha256, sizeBytes }: Pick<PackageEntry, 'sha256' | 'sizeBytes'>,
): ExportManifest {
  const path = packagePdfPaths(manifest.case.caseNo).manifestPdf;
  return withTotals({ ...manifest, manifestPdf: entryAt(path, sha256, sizeBytes) });
}

/** The lines for `sha256sum -c`. They can't include `manifest.txt` itself or the PDF that shows its hash. */
export const buildManifestTextLines = ({ manifest }: { readonly manifest: ExportManifest }): string[] =>
  listManifestEntries(manifest)
    .filter((entry) => entry.sha256 && entry !== manifest.manifestPdf)
    .filter(({ relativePath }) => relativePath !== MANIFEST_TEXT_PATH)
    .map(({ sha256, relativePath }) => `${sha256}  ${relativePath}`);

/**
 * Covers the lists and the generated PDFs. It only asks that a hash isn't blank and doesn't check
 * its form.
 */
export function assertExportManifestHashesComplete(manifest: ExportManifest): void {
  function assertHashed({ sha256 }: PackageEntry, subject: string): void {
    if (sha256.trim()) return;
    throw new Error(`Export manifest cannot be created because ${subject} is missing a SHA-256 hash.`);
  }
  for (const list of MANIFEST_LISTS) {
    for (const entry of manifest[list]) {
      // Names the list and the path, so that the message points to one file among many.
      assertHashed(entry, `${list} entry ${entry.relativePath || entry.filename || 'unknown'}`);
    }
  }
  for (const field of MANIFEST_PDFS) {
    const entry = manifest[field];
    // A null PDF was not part of the export, which is no error.
    if (entry) assertHashed(entry, field);
  }
}

/** Returns the bytes of `manifest.json`. Refuses a missing hash, and a size that the verifiers would not read. */
export function serializeManifest(manifest: ExportManifest): Buffer {
  // Comes first, so a missing hash is reported as such even when the manifest is also too large.
  assertExportManifestHashesComplete(manifest);
  // The indentation is part of the file and counts towards the limit, which is measured in bytes
  // and not in characters.
  const bytes = Buffer.from(JSON.stringify(manifest, null, 2));
  if (bytes.length > MAX_MANIFEST_BYTES) throw exportCapacityError();
  return bytes;
}

/**
 * Being `ok` is not enough: a check that ran to its end may still have counted modified or
 * unverifiable files, and either one fails the package. The result is returned unchanged so that
 * the call can wrap the verification.
 */
export function assertZipPackageContentsVerified<Result extends ZipVerificationOutcome>(
  result: Result,
): Result {
  const failure = (detail: string) => new Error(`Export ZIP package failed manifest verification: ${detail}`);
  if (!result.ok) throw failure(result.reason || 'unknown verification failure');
  // An absent summary or count is taken as 0, so it doesn't fail the package.
  const { modified = 0, unverifiable = 0 } = result.summary ?? {};
  if (modified || unverifiable) throw failure(`${modified} modified, ${unverifiable} unverifiable.`);
  return result;
}
