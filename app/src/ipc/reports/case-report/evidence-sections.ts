/*
 * Builds the evidence part of the case report: files with their hashes and warnings, custody
 * items, photos, notes, thumbnails and the manifest. buildEvidenceSections first joins each file
 * entry of the report with its evidence item, then adds the evidence files that have no entry. The
 * joined records feed the file table, the notes and the thumbnails, while the custody items go to
 * their own table and photo section. Pictures pass through the report's admitPreview, and a card
 * shows a placeholder wherever that returns an empty string.
 */
import type { EvidenceItem } from '../../../shared/cases/evidence-item.ts';
import { custodyStateLabel } from '../../../shared/custody/custody-record-format.ts';
import { describeDocumentTypeCode } from '../../../shared/document-types.ts';
import {
  getEvidenceCode,
  isChainOfCustodyEvidence,
  isFileBackedEvidence,
} from '../../../shared/evidence/item-types.ts';
import { evidenceArtifactId } from '../../../shared/outputs/original-check.ts';
import { findOriginalName } from '../../../shared/packages/manifest-rules.ts';
import { type Content, type Html, html, longList } from '../../../shared/reports/html.ts';
import { normalizeTagList } from '../../../shared/reports/report-shared.ts';
import { countLabel } from '../export-style.ts';
import { buildPdfTable, type PdfColumn, withOriginalName } from '../pdf-table.ts';
import {
  getClassificationDisplay,
  getEvidenceFlagExportStyle,
  isImageEvidenceLike,
  ownMarkingOf,
  sortByEvidenceId,
} from '../report-export-primitives.ts';
import {
  buildCurrentCheckWarning,
  buildEarlierMismatchWarning,
  buildManifest,
  buildOriginalChecks,
  hashOrInvalid,
  hasMismatchFlag,
} from './integrity-sections.ts';
import {
  fmtDateTime,
  line,
  listSection,
  pill,
  pills,
  plainText,
  remark,
  section,
  styledPill,
} from './report-blocks.ts';
import type { Report, ReportFileEntry } from './report-types.ts';

interface CaseFile {
  /** Absent for a file that the package was made without. */
  readonly entry?: ReportFileEntry;
  /**
   * Undefined when the bundle has no evidence item for the file's id; the entry's own values are
   * then used.
   */
  readonly item: EvidenceItem | undefined;
  readonly name: string;
  readonly note: string;
  /** '' where the file is marked as its case is. */
  readonly marking: string;
}

/**
 * Required only removes the question mark from entry. The item can still be undefined, so code
 * that takes this type must allow for that.
 */
type ReportedFile = Required<CaseFile>;

/**
 * A matching photo has no label here. If its picture still can't be shown, the card falls back to
 * a general text.
 */
const PHOTO_STATUS_LABELS = new Map([
  ['mismatch', 'Photo does not match its recorded hash'],
  ['no_baseline', 'No recorded photo hash'],
  ['missing', 'Photo file missing'],
]);

export function buildEvidenceSections(report: Report): Content {
  // Keys are compared without conversion, so the id 5 wouldn't find an item stored under "5".
  const items = new Map<unknown, EvidenceItem>(report.bundle.evidence.map((item) => [item.id, item]));
  const display = report.options.getClassificationDisplay ?? getClassificationDisplay;
  const describe = (item: EvidenceItem | undefined, filename = '') => ({
    item,
    name: filename || item?.storedName || item?.originalName || '',
    note: item?.note.trim() ?? '',
    marking: ownMarkingOf(item?.classificationCode, report.bundle.case.classificationCode, display),
  });
  // The entry's file name comes first; the stored and the original name are used only when it is
  // empty.
  const files = report.files.map((entry) => ({
    ...describe(items.get(entry.evidenceId), entry.filename),
    entry,
  }));
  // Evidence files without an entry count in the heading and keep their notes, but get no table
  // row and no thumbnail.
  const exported = new Set(report.files.map(({ evidenceId }) => evidenceId));
  const leftOut = report.bundle.evidence
    .filter((item) => isFileBackedEvidence(item) && !exported.has(item.id))
    .map((item) => describe(item, item.originalName)); // No file of the package bears the stored name.
  // With 10 entries and 2 files left out, the heading counts 12 files and adds ", 10 in this
  // package". When none is left out, the addition is dropped.
  const inPackage = leftOut.length ? `, ${files.length.toLocaleString('en-US')} in this package` : '';
  // Sorted once and shared, so that the table and the photos show the items in the same order.
  const custodyItems = sortByEvidenceId(report.bundle.evidence.filter(isChainOfCustodyEvidence));
  return [
    section(`Digital Evidence (${countLabel(files.length + leftOut.length, 'file')}${inPackage})`, [
      buildEarlierMismatchWarning(report),
      buildCurrentCheckWarning(report),
      buildOriginalChecks(report),
      buildFileTable(files),
    ]),
    section(`Chain of Custody Items (${custodyItems.length})`, [
      custodyItems.length > 0 &&
        report.options.includeCustodyFolders === false &&
        html`<p class="remark lead">Their chain-of-custody reports, files and photos are not in this package.</p>`,
      buildCustodyTable(report, custodyItems),
    ]),
    buildItemPhotos(report, custodyItems),
    buildFileNotes([...files, ...leftOut]),
    buildThumbnails(report, files),
    buildManifest(report),
  ];
}

/**
 * Units step by 1024, and a limit belongs to the larger unit: 1023 gives "1023 B", 1024 gives "1.0
 * KB" and 1536 gives "1.5 KB". Gigabytes get two decimals.
 */
function formatSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} KB`;
  return bytes < 1024 ** 3 ? `${(bytes / 1024 ** 2).toFixed(1)} MB` : `${(bytes / 1024 ** 3).toFixed(2)} GB`;
}

/** Each file has a `<tbody>` of its own, which keeps its warnings on the same page. */
const buildFileTable = (files: readonly ReportedFile[]): Html => html`<table class="export-table files">
  <thead><tr>
    <th style="width:29%">Filename</th><th style="width:14%">Type</th><th style="width:9%">Size</th>
    <th style="width:17%">Added</th><th style="width:31%">SHA-256</th>
  </tr></thead>
  ${files.length ? longList(files, buildFileRows) : html`<tr><td colspan="5" class="export-muted export-center">No evidence files in this export.</td></tr>`}
</table>`;

/**
 * A row is marked as a mismatch by the fresh check or by a flag set earlier on the item. Both
 * warnings appear if both apply, since they report different checks.
 */
function buildFileRows({ entry, item, marking }: ReportedFile): Html {
  const { integrityStatus: status } = entry;
  const isMismatch = status === 'mismatch' || hasMismatchFlag(item);
  const name = html`<span class="file-name">${entry.filename}</span> ${isMismatch && pill('MISMATCH', 'amber')} ${marking && pill(marking, 'red')}`;
  const originalName = findOriginalName({
    filename: entry.filename,
    originalName: item?.originalName ?? entry.originalName,
  });
  // The item's flags win even when the list is empty; the entry's are used only if the item has
  // none defined.
  const flags = normalizeTagList(item?.flags ?? entry.flags);
  const flaggedOn = item?.verifiedAt ? ` on ${fmtDateTime(item.verifiedAt)}` : '';
  const warnings = [
    status === 'mismatch' &&
      'WARNING: Fresh SHA-256 mismatch against immutable baseline - exported for review only.',
    status === 'unverified' &&
      'Unverified: baseline or current SHA-256 unavailable or invalid; integrity cannot be established.',
    hasMismatchFlag(item) && `WARNING: Integrity mismatch flagged${flaggedOn} - exported for review only.`,
  ];
  return html`<tbody class="${isMismatch && 'flagged'}">
    <tr>
      <td>${withOriginalName(name, originalName)}</td>
      <td>${entry.docType || '-'}${pills(flags.map((flag) => styledPill(flag, getEvidenceFlagExportStyle(flag))))}</td>
      <td>${formatSize(entry.sizeBytes)}</td>
      <td>${fmtDateTime(entry.importedAt)}</td>
      <td class="hashes">${buildFileHashes(entry, item)}</td>
    </tr>
    ${warnings.map((text) => text && html`<tr><td colspan="5" class="toned amber strong">${text}</td></tr>`)}
  </tbody>`;
}

/**
 * A match prints one hash, as baseline and current are the same. Any other check result prints
 * both for comparison, with hashOrInvalid standing in for a bad one. Without a check result, the
 * first recorded hash found is shown, or "Hash pending".
 */
function buildFileHashes(entry: ReportFileEntry, item: EvidenceItem | undefined): Content {
  const labelled = (label: string, hash?: string) => [
    line(label, 'export-muted'),
    line(hashOrInvalid(hash), 'hash'),
  ];
  if (entry.integrityStatus === 'match')
    return labelled('Baseline/current SHA-256 (match):', entry.baselineSha256);
  if (entry.integrityStatus) {
    return [
      labelled('Baseline SHA-256 (immutable):', entry.baselineSha256),
      labelled('Current SHA-256 (report generation):', entry.sha256),
    ];
  }
  const hash = entry.sha256 || item?.sha256Hash || item?.lastVerifiedHash;
  return hash ? line(hash, 'hash') : line('Hash pending', 'export-muted');
}

function buildCustodyTable({ options }: Report, items: readonly EvidenceItem[]): Html {
  const isPhysical = (item: EvidenceItem) => item.itemType === 'physical';
  // Condition and note are printed here for physical items only.
  const describe = (item: EvidenceItem) => [
    item.originalName || item.storedName || '-',
    isPhysical(item) && [
      line(item.conditionAtIntake && html`Condition at intake: ${item.conditionAtIntake}`, 'small'),
      plainText(item.note.trim(), 'aside'),
    ],
  ];
  // A physical item's type is printed as it stands. Other types are codes, described with the
  // document types of the settings snapshot.
  const categoryOf = (item: EvidenceItem) =>
    isPhysical(item)
      ? item.docType
      : describeDocumentTypeCode(item.docType, options.settingsSnapshot?.doc_types);
  // A missing state map and an item absent from it both read "Not tracked".
  function stateOf({ id }: EvidenceItem): string {
    const state = options.cocStateMap?.get(id);
    return state ? custodyStateLabel(state) : 'Not tracked';
  }
  const columns: PdfColumn<EvidenceItem>[] = [
    { title: 'EV #', width: 11, cell: (item) => html`<code>${getEvidenceCode(item)}</code>` },
    { title: 'Description', width: 38, cell: describe },
    { title: 'Category', width: 19, cell: (item) => categoryOf(item) || '-' },
    { title: 'State', width: 15, cell: stateOf },
    { title: 'Added', width: 17, cell: ({ createdAt }) => fmtDateTime(createdAt) },
  ];
  return html`<div class="striped">${buildPdfTable(columns, items, 'No chain of custody items recorded.')}</div>`;
}

const buildPictureCard = (picture: string, placeholder: Content, caption: Content): Html =>
  html`<figure class="card">
    <div class="frame">${picture ? html`<img src="${picture}" alt="Evidence photo">` : placeholder}</div>
    <figcaption>${caption}</figcaption>
  </figure>`;

/**
 * Items without a photo record are dropped, but one whose photo failed its check stays, so that
 * its card can say why no picture is shown.
 */
function buildItemPhotos({ options, admitPreview }: Report, items: readonly EvidenceItem[]): Content {
  const photographed = items.flatMap((item) => {
    const photo = options.evidencePhotos?.get(item.id);
    return photo ? { item, ...photo } : [];
  });
  // The last argument is the picture only for the status "match" and otherwise empty. The caption
  // falls back from the original name to the stored name to the evidence code.
  function build({ item, dataUri, status }: (typeof photographed)[number]): Html {
    const code = getEvidenceCode(item);
    return buildPictureCard(
      admitPreview(evidenceArtifactId(item.id, 'photo'), dataUri, status === 'match' ? dataUri : ''),
      line(PHOTO_STATUS_LABELS.get(status) ?? 'Photo preview unavailable', 'toned amber strong'),
      html`${code} · ${item.originalName || item.storedName || code}`,
    );
  }
  return listSection('Evidence Item Photos', photographed, build, { layout: 'pictures' });
}

/**
 * A note comes from the evidence item, so every file left after the filter has an item to sort by.
 * The filter also makes a new array, which keeps the sort from reordering the caller's list.
 */
function buildFileNotes(files: readonly CaseFile[]): Html {
  const noted = files
    .filter(({ note }) => note)
    .sort((one, other) => Number(one.item?.id) - Number(other.item?.id));
  // A file without an entry gets no thumbnail, so its note is shown here even if it is an image.
  const shown = noted.filter(({ entry }) => !entry || !isImageEvidenceLike(entry));
  const cards = longList(
    shown,
    ({ name, note, marking }) =>
      html`<div class="card">${marking && pill(marking, 'red')}${line(name, 'name')}${plainText(note, 'body')}</div>`,
  );
  // With 7 notes, 2 of them on images that have an entry, the heading says 7, five cards follow,
  // and a remark says that 2 image notes are shown below.
  const imageCount = noted.length - shown.length;
  const whereShown =
    imageCount === 1 ? 'note is shown with its thumbnail' : 'notes are shown with their thumbnails';
  return section(
    `File Notes (${noted.length})`,
    noted.length
      ? html`<div class="stack">${cards}${imageCount > 0 && remark(`${imageCount} image ${whereShown} below.`)}</div>`
      : remark('No file notes recorded.'),
  );
}

/**
 * Each card carries the file's marking and note, because buildFileNotes leaves these images out. A
 * third image without any name is captioned "Image 3".
 */
function buildThumbnails({ admitPreview }: Report, files: readonly ReportedFile[]): Content {
  const images = files.filter(({ entry }) => isImageEvidenceLike(entry));
  const build = ({ entry, name, note, marking }: ReportedFile, index: number) =>
    buildPictureCard(
      admitPreview(evidenceArtifactId(entry.evidenceId, 'primary'), entry.thumbnailDataUri),
      line('Preview unavailable', 'export-muted'),
      [
        marking && pill(marking, 'red'),
        plainText(note, 'aside'),
        line(name || `Image ${index + 1}`, 'file-name'),
      ],
    );
  return listSection('Image Thumbnails', images, build, { layout: 'pictures' });
}
