/** What the verification window shows. Everything here comes from a package, and so is set as text. */
import type { ZipCheckProgressEvent } from '../../../src/shared/channels/events.ts';
import { SECTION_TITLES } from '../../../src/shared/packages/manifest-rules.ts';
import {
  type CheckedPackage,
  isIntactFile,
  matchLabel,
  type RecordedFileResult,
  type RecordedPackageVerification,
  type VerificationVerdict,
  verificationVerdict,
  wrongFirst,
} from '../../../src/shared/packages/verification.ts';
import { showHiddenControls } from '../../../src/shared/reports/html.ts';
import { countOf, fmtBytes, listNames } from '../../../src/shared/text.ts';
import { QelTimeFormat } from '../../../src/shared/time-format.ts';
import { icon, make } from '../../page/elements.ts';
import { type ListRow, showRows } from '../../page/growing-list.ts';

/**
 * The common shape that `drawFile` needs. Recorded files are passed as they are; `drawChosenZip`
 * maps manifest entries to it.
 */
type ShownFile = Omit<RecordedFileResult, 'itemType'>;

/**
 * Limits the names under a refusal: 120 undeclared files give 50 names and "and 70 more".
 */
const MAX_LISTED_UNDECLARED_FILES = 50;
const MANIFEST_NOTE =
  'Someone who changes a file can change the manifest to match it. To rule that out, compare the SHA-256 of the ZIP with the one recorded at its export.';
/**
 * Keyed by the text of a `match` value, since `${null}` is 'null'. Files and the ZIP hash share
 * the looks; `zipResult` is for the ZIP line. Null has its own neutral look, so it is not mistaken
 * for a mismatch.
 */
const LOOKS = {
  true: { tone: 'tone-success', symbol: 'check', zipResult: 'VERIFIED' },
  false: { tone: 'tone-danger', symbol: 'xmark', zipResult: 'MISMATCH' },
  null: { tone: 'tone-neutral', symbol: 'minus', zipResult: 'N/A' },
};

/** A direction override must not disguise a name. */
const packageText = (text: string) => make('bdi', {}, showHiddenControls(text));

/**
 * Null ends as '-'. A value for which the formatter returns nothing is shown as it was stored.
 */
const formatVerifierExportedAt = (value: string | null): string =>
  QelTimeFormat.formatLocalDateTimeWithOffset(value, { includeSeconds: false }) || value || '-';

/**
 * Without a symbol the line gets a spinner, meaning that work is going on. Waiting for the user is
 * shown by passing a symbol.
 */
export function drawStatus(text: string, { symbol = '', detail = '' } = {}): HTMLElement {
  const mark = symbol ? icon(symbol) : make('span', { class: 'spinner' });
  return make(
    'div',
    { class: 'verification-status', role: 'status' },
    make('p', { class: 'line' }, mark, text),
    make('p', { class: 'muted' }, detail),
  );
}

export function drawProgress({
  completed,
  total,
  bytesProcessed,
  totalBytes,
}: ZipCheckProgressEvent): HTMLElement {
  // Bytes are the better measure, so the file count is used only while the total size is 0. If
  // both totals are 0, `total &&` yields 0 and avoids 0 / 0. For example, 3 of 8 files give 0.375
  // and show as 37%. Rounding down keeps 99.9% from reading as 100% before the end.
  const share = totalBytes ? bytesProcessed / totalBytes : total && completed / total;
  const bytes = `${fmtBytes(bytesProcessed)} of ${totalBytes ? fmtBytes(totalBytes) : '?'}`;
  return drawStatus(`Verifying every file... ${Math.min(100, Math.floor(share * 100))}%`, {
    detail: `${bytes} · ${completed} of ${total || '?'} files`,
  });
}

const drawAlert = (symbol: string, message: string) =>
  make('p', { class: 'banner tone-danger', role: 'alert' }, icon(symbol), packageText(message));

/**
 * `undeclared` holds names of entries that the manifest does not list. They come from the package,
 * so they go through `packageText` just like the message does.
 */
export function drawRefusal(message: string, undeclared: readonly string[] = []): HTMLElement[] {
  const alert = drawAlert('circle-exclamation', message);
  if (!undeclared.length) return [alert];
  const lines = undeclared
    .slice(0, MAX_LISTED_UNDECLARED_FILES)
    .map((name) => make('p', { class: 'mono' }, packageText(name)));
  const more = undeclared.length - lines.length;
  if (more) lines.push(make('p', { class: 'muted' }, `and ${more} more`));
  // `drawList` takes functions that draw a row; these lines exist already, so each function just
  // returns its own.
  const list = drawList(
    'Undeclared files',
    lines.map((line) => () => line),
  );
  return [alert, make('h3', {}, 'Not listed in the manifest:'), list];
}

export const drawMissingManifest = (reason: string): HTMLElement[] => [
  drawAlert('circle-info', reason),
  make(
    'p',
    { class: 'muted' },
    'ZIP verification requires ',
    make('code', { class: 'mono' }, 'Manifest/manifest.json'),
    '. This package may still be a valid QEL export, but if it was created with manifest generation disabled there is no embedded manifest to verify against. Re-export with manifest generation enabled to use Verify ZIP.',
  ),
];

/**
 * Shows the answer for a package that the case has recorded. Unlike a picked ZIP, it has a stored
 * ZIP hash, so the ZIP gets a line of its own and `zipMatch` also enters the verdict. The hash is
 * cut to 24 characters, with the full value in the title.
 */
export function drawRecordedPackage(result: RecordedPackageVerification): HTMLElement[] {
  const { perFile, zipMatch, storedZipHash } = result;
  const verdict = verificationVerdict(perFile, zipMatch);
  const { tone, symbol, zipResult } = LOOKS[`${zipMatch}`];
  const exportedAt = formatVerifierExportedAt(result.exportedAt);
  return [
    make(
      'p',
      { class: 'muted' },
      `Version ${result.packageVersion ?? '?'} · Exported ${exportedAt} · By `,
      packageText(result.exportedBy ?? 'Unknown'),
    ),
    make(
      'p',
      { class: `line verification-zip ${tone}` },
      make('span', { class: 'tone-text' }, icon(symbol)),
      'ZIP Package Hash',
      make(
        'span',
        { class: 'mono muted spacer', title: storedZipHash },
        storedZipHash ? `${storedZipHash.slice(0, 24)}...` : '',
      ),
      make('span', { class: 'verification-state tone-text' }, zipResult),
    ),
    drawVerdict(verdict, `${verdict.intact} of ${countOf(verdict.total, 'file')} intact`),
    ...drawFileManagerNote(result.fileManagerFiles),
    drawList(
      'Files',
      wrongFirst(perFile, isIntactFile).map((file) => () => drawFile(file, 'Current: ', 20)),
    ),
  ];
}

export function drawChosenZip(result: CheckedPackage): HTMLElement[] {
  // No ZIP hash is compared here, so the second argument is constant and the verdict can vary only
  // with the results of the files.
  const verdict = verificationVerdict(result.results, true);
  const facts = Object.entries({
    'Case:': [result.caseNo || '-', result.caseTitle].filter(Boolean).join(' - '),
    'Exported:': `${formatVerifierExportedAt(result.exportedAt)} by ${result.exportedBy ?? 'Unknown'}`,
    ...(result.encrypted && { 'Protection:': 'AES-256 encrypted ZIP' }),
  }).flatMap(([name, value]) => [make('dt', {}, name), make('dd', {}, packageText(value))]);
  // Sorted once for the whole package; `filter` keeps that order, so wrong files also lead within
  // their section.
  const ordered = wrongFirst(result.results, isIntactFile);
  // Sections come from the titles, not from the files, which gives them a fixed order and makes
  // some of them empty.
  const sections = Object.entries(SECTION_TITLES).map(([type, title]) => {
    const files = ordered
      .filter((file) => file.type === type)
      .map((file) => ({
        ...file,
        storedName: file.relativePath,
        expectedHash: file.sha256,
        currentHash: file.actualHash,
        sizeBytes: file.sizeBytes ?? 0,
      }));
    return { title, files };
  });
  // Sections with a wrong file move to the front, so a problem is not hidden below long intact
  // ones. `every` is true for an empty section, which therefore counts as intact, and it then
  // yields no rows, not even a heading.
  const rows = wrongFirst(sections, ({ files }) => files.every(isIntactFile)).flatMap(({ title, files }) => {
    const drawHeading = () => make('h3', { class: 'section-label' }, `${title} (${files.length})`);
    return files.length ? [drawHeading, ...files.map((file) => () => drawFile(file, 'Actual: ', 24))] : [];
  });
  // The note about the manifest appears only with a successful verdict, where a reader might
  // otherwise take matching files as proof that nobody altered the package.
  return [
    make('dl', { class: 'facts' }, ...facts),
    drawVerdict(verdict, `${verdict.intact} intact`),
    ...drawFileManagerNote(result.fileManagerFiles),
    ...(verdict.tone === 'success' ? [make('p', { class: 'muted' }, MANIFEST_NOTE)] : []),
    drawList('Files', rows),
  ];
}

function drawVerdict(verdict: VerificationVerdict, intactText: string): HTMLElement {
  const counts = make('span', { class: 'verification-counts' }, intactText);
  // Problems with a count of 0 are left out: 5 intact, 2 modified, 0 missing and 1 unverifiable
  // read "5 intact · 2 modified · 1 unverifiable". Of the three, only the modified count is
  // coloured as a danger.
  for (const problem of ['modified', 'missing', 'unverifiable'] as const) {
    const tone = problem === 'modified' && 'tone-danger tone-text';
    if (verdict[problem])
      counts.append(' · ', make('span', { class: tone }, `${verdict[problem]} ${problem}`));
  }
  return make(
    'p',
    { class: `banner verification-verdict tone-${verdict.tone}`, role: 'alert' },
    icon(verdict.tone === 'success' ? 'check' : 'triangle-exclamation'),
    make('strong', {}, verdict.label),
    counts,
  );
}

/**
 * Returns an array so that callers can spread it, and no names add nothing to the page.
 */
function drawFileManagerNote(names: readonly string[]): HTMLElement[] {
  if (!names.length) return [];
  const note = `${countOf(names.length, 'file')} left in the ZIP by a file manager, not listed in the manifest and not checked: `;
  return [make('p', { class: 'muted' }, note, packageText(listNames(names)))];
}

/**
 * The tab stop lets keyboard users reach and scroll the list. The index can be the key because a
 * list's rows are not changed after this call.
 */
function drawList(label: string, rows: readonly ListRow['draw'][]): HTMLElement {
  const list = make('div', { class: 'verification-list', role: 'group', 'aria-label': label, tabindex: 0 });
  showRows(
    list,
    rows.map((draw, key) => ({ key, draw })),
  );
  return list;
}

/**
 * Draws a file for both kinds of result. The callers differ in the label of the hash that was
 * found and in its length: 'Current: ' with 20 characters, 'Actual: ' with 24.
 */
function drawFile(file: ShownFile, foundLabel: string, hashLength: number): HTMLElement {
  const { tone, symbol } = LOOKS[`${file.match}`];
  const drawHash = (look: string, label: string, hash: string | null) =>
    make(
      'p',
      { class: `verification-hash ${look}` },
      make('span', {}, label),
      make('span', { class: 'mono' }, packageText(`${hash?.slice(0, hashLength)}...`)),
    );
  const row = make(
    'div',
    { class: `verification-file ${tone}` },
    make('span', { class: 'tone-text' }, icon(symbol)),
    make('span', {}, packageText(file.storedName || file.filename)),
    make('span', { class: 'number muted' }, fmtBytes(file.sizeBytes)),
    make('span', { class: 'verification-state tone-text' }, matchLabel(file)),
  );
  if (file.originalName) {
    const text = make('span', {}, 'Original name: ', packageText(file.originalName));
    row.append(make('p', { class: 'verification-hash muted' }, text));
  }
  // Compared with `false` on purpose: null is falsy too, but means that there was no comparison,
  // so there are no two hashes to set against each other.
  if (file.match === false) {
    row.append(
      drawHash('muted', 'Expected: ', file.expectedHash),
      drawHash('tone-text', foundLabel, file.currentHash),
    );
  }
  return row;
}
