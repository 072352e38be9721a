/*
 * Turns a case's evidence list into three stretches of the preview: the table of digital files
 * with its integrity warnings, the table of items under custody, and the file notes with the image
 * thumbnails. Each exported builder filters the full list by its own rule, so one item can turn up
 * in several places. The builders keep no state: markings, custody states and the permission to
 * load images come in as arguments, and the caller builds again when these change. Sections
 * without content come back as false or null, which the page helpers drop. The two tables stop at
 * a fixed number of rows, while notes and thumbnails go into growing lists.
 */
import type { EvidenceItem } from '../../../src/shared/cases/evidence-item.ts';
import type { CustodyStateMap } from '../../../src/shared/custody/custody-event.ts';
import { hasThumbnail } from '../../../src/shared/evidence/image-evidence.ts';
import { getEvidenceCode } from '../../../src/shared/evidence/item-types.ts';
import { countOf, fmtBytes } from '../../../src/shared/text.ts';
import { formatLocalDateLabel } from '../../../src/shared/values/local-date.ts';
import { cocStatePill } from '../../custody/custody-display.ts';
import { flagChips } from '../../evidence/badges.ts';
import { icon, make } from '../../page/elements.ts';
import {
  cell,
  eyebrow,
  growingList,
  joinTexts,
  moreLine,
  mutedLine,
  type Part,
  present,
  section,
  table,
  toned,
} from './page-parts.ts';
import { evTypeInfo, fileUrlOf, isDigital, nameOf, partsStoppedBy } from './preview-labels.ts';

/**
 * Limits only the rows of the two tables. Heading counts, the total size and the integrity
 * warnings still cover the whole list: with 23 files the table draws 20 and the line below it
 * reads "+ 3 more files…".
 */
const MAX_ROWS = 20;

/** What to say of a file whose last check has failed. */
const FAILED_CHECKS = {
  mismatch: {
    mark: 'MISMATCH',
    finding: 'Hash mismatch flagged',
    one: 'has',
    many: 'have',
    what: 'a SHA-256 mismatch flag',
  },
  missing: {
    mark: 'MISSING',
    finding: 'Original not found',
    one: 'was',
    many: 'were',
    what: 'not found at the last check',
  },
} as const;
type FailedCheck = keyof typeof FAILED_CHECKS;

/**
 * Ignores case, so a stored "MISMATCH" gives "mismatch". A passed check, an unknown result or no
 * result gives undefined, which means that whatever is returned can be used as a key of
 * FAILED_CHECKS.
 */
const failedCheckOf = ({ lastVerifyResult }: EvidenceItem): FailedCheck | undefined => {
  const result = lastVerifyResult?.toLowerCase();
  return result === 'mismatch' || result === 'missing' ? result : undefined;
};
const addedOn = ({ createdAt }: EvidenceItem): string => formatLocalDateLabel(createdAt) || '—';

/** The marking that a file bears beside its case's; '' for none. */
type MarkingOf = (item: EvidenceItem) => string;

/**
 * The caption counts the whole evidence list, but the size and the section's own count cover only
 * items that aren't physical. For three files and two physical items, the caption counts five and
 * the section three.
 */
export function buildDigitalEvidence(evidence: readonly EvidenceItem[], markingOf: MarkingOf): Part[] {
  const files = evidence.filter(isDigital);
  const size = fmtBytes(files.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0));
  // The warnings get the full list and stand above the table, so a failed file is named there even
  // when its row falls beyond the limit.
  return [
    eyebrow('folder-open', `Evidence Files — ${countOf(evidence.length, 'item')} · ${size}`),
    section(
      { symbol: 'file', title: 'Digital Evidence', count: files.length },
      integrityWarning(evidence, 'mismatch'),
      integrityWarning(evidence, 'missing'),
      table(
        ['Filename', 'Type', 'Size', 'Added', 'SHA-256'],
        files.slice(0, MAX_ROWS).map((file) => fileRow(file, markingOf(file))),
      ),
      !files.length && mutedLine('No digital evidence files added to this case.'),
      moreLine(files, MAX_ROWS, 'files'),
    ),
  ];
}

/**
 * Gives null when no item has failed this check, and the section leaves it out. Otherwise the
 * number of items picks the wording: one mismatch reads "has … Until it is", two read "have …
 * Until they are". The parts of a package that are held up come from partsStoppedBy, which looks
 * at the item types.
 */
function integrityWarning(evidence: readonly EvidenceItem[], check: FailedCheck): Part {
  const items = evidence.filter((item) => failedCheckOf(item) === check);
  if (!items.length) return null;
  const { one, many, what } = FAILED_CHECKS[check];
  const subject = `${countOf(items.length, 'file')} ${items.length === 1 ? one : many}`;
  const until = items.length === 1 ? 'it is' : 'they are';
  const text = `${subject} ${what}. Until ${until} as recorded again, a package can be made only without ${partsStoppedBy(items)}. `;
  // An item without a name is shown by its id, so that the user can still tell which one the
  // warning means.
  const chips = items.map((item) =>
    make('span', { class: 'chip mono' }, nameOf(item) || `Evidence #${item.id}`),
  );
  return make(
    'div',
    { class: 'banner tone-disposal' },
    icon('triangle-exclamation'),
    make(
      'div',
      {},
      make('strong', {}, 'Integrity warning'),
      make('p', {}, text),
      make('div', { class: 'exp-chips' }, ...chips),
    ),
  );
}

/**
 * An empty marking comes back as the empty string itself, which callers must pass through present
 * to drop.
 */
const markingChip = (marking: string): Part =>
  marking && make('span', { class: 'chip tone-danger' }, marking);

function fileRow(item: EvidenceItem, marking: string): HTMLElement {
  const { label, tone } = evTypeInfo(item);
  // The recorded hash comes first and the one from the last check stands in for it. "Hash pending"
  // appears only when both are empty.
  const hash = item.sha256Hash || item.lastVerifiedHash;
  const failed = failedCheckOf(item);
  // These are spread straight into the element below and not passed through a cell, so absent
  // marks have to be removed here.
  const marks = present([
    failed && make('span', { class: 'chip' }, FAILED_CHECKS[failed].mark),
    markingChip(marking),
    ...flagChips(item.flags.filter(Boolean), 'chip'),
  ]);
  return make(
    'tr',
    { class: failed && 'exp-tinted tone-disposal' },
    cell(
      'exp-wide',
      make(
        'div',
        { class: 'exp-chips' },
        make('span', { class: 'mono', title: nameOf(item) }, nameOf(item)),
        ...marks,
      ),
      failed &&
        make(
          'p',
          { class: 'tone-text' },
          joinTexts([FAILED_CHECKS[failed].finding, formatLocalDateLabel(item.verifiedAt)]),
        ),
    ),
    cell('', toned(tone, label)),
    cell('', fmtBytes(item.sizeBytes)),
    cell('', addedOn(item)),
    cell('', hash ? make('span', { class: 'hash', title: hash }, hash) : mutedLine('Hash pending')),
  );
}

/**
 * The export preview uses this test too, to decide whether custody states are worth asking for, so
 * the request and the table agree. An "evidence_file" also passes isDigital and therefore appears
 * in both tables; a "physical" item appears only here.
 */
export const isCustodyItem = ({ itemType }: EvidenceItem): boolean =>
  itemType === 'physical' || itemType === 'evidence_file';

/** `areComplete`: the host has answered, so an item without a state has no custody event. */
export function buildCustodyItems(
  evidence: readonly EvidenceItem[],
  states: CustodyStateMap,
  areComplete: boolean,
): Part {
  const items = evidence.filter(isCustodyItem);
  function row(item: EvidenceItem): HTMLElement {
    // An item may have no entry, hence the optional access. A known state is drawn even while
    // areComplete is false, because the caller may pass states that it held before the host
    // answered.
    const state = states[item.id]?.resultingState;
    return make(
      'tr',
      {},
      cell('mono', getEvidenceCode(item)),
      cell('exp-wide', nameOf(item) || '—'),
      cell('', item.docType || '—'),
      cell('', state ? cocStatePill(state) : mutedLine(areComplete ? 'Not tracked' : '—')),
      cell('', addedOn(item)),
    );
  }
  // Without custody items the whole section disappears, unlike the digital files and the notes,
  // which say that there are none.
  return (
    items.length > 0 &&
    section(
      { symbol: 'link', title: 'Chain of Custody Items', count: items.length },
      table(['EV #', 'Description', 'Category', 'State', 'Added'], items.slice(0, MAX_ROWS).map(row)),
      moreLine(items, MAX_ROWS, 'items'),
    )
  );
}

/** `areGranted`: the host has allowed the page to load the images. Until then their frames stay empty. */
export function buildNotesAndThumbnails(
  evidence: readonly EvidenceItem[],
  areGranted: boolean,
  markingOf: MarkingOf,
): Part[] {
  // A note of blanks alone counts as no note.
  const noted = evidence.filter(({ note }) => note.trim());
  // Notes on images are printed under their thumbnails, so they are kept out of this list and only
  // counted in a line below it. With five notes, two of them on images, the heading says 5, three
  // are listed and the line speaks of 2.
  const listed = noted.filter((item) => !hasThumbnail(item));
  const shownBelow = noted.length - listed.length;
  // Takes images with and without a note, since the thumbnails are shown for their own sake.
  const images = evidence.filter(hasThumbnail);
  const noteRow = (item: EvidenceItem) =>
    make('li', {}, make('div', { class: 'mono exp-name' }, nameOf(item)), make('p', {}, item.note.trim()));
  return [
    section(
      { symbol: 'note-sticky', title: 'File Notes', count: noted.length },
      listed.length > 0 && growingList(make('ul', { class: 'exp-entries' }), listed, noteRow),
      shownBelow === 1 && mutedLine('1 image note is shown with its thumbnail below.'),
      shownBelow > 1 && mutedLine(`${shownBelow} image notes are shown with their thumbnails below.`),
      !noted.length && mutedLine('No file notes recorded.'),
    ),
    images.length > 0 &&
      section(
        { symbol: 'images', title: 'Image Thumbnails', count: images.length },
        growingList(make('div', { class: 'exp-thumbnails' }), images, (item) =>
          thumbnail(item, areGranted, markingOf(item)),
        ),
      ),
  ];
}

function thumbnail(item: EvidenceItem, isGranted: boolean, marking: string): HTMLElement {
  // Built on every call but used only once loading is granted. The alt text falls back to a
  // general phrase for an image without a name.
  const image = {
    loading: 'lazy',
    decoding: 'async',
    alt: nameOf(item) || 'Image evidence',
    'data-qel-hide-on-error': 'true',
    src: fileUrlOf(item.path),
  };
  // The icon is in the frame either way. Before the grant there is no img element at all, so the
  // page doesn't request the file.
  return make(
    'figure',
    {},
    make('div', { class: 'exp-frame' }, icon('image'), isGranted ? make('img', image) : ''),
    make(
      'figcaption',
      {},
      ...present([markingChip(marking), item.note.trim() && make('p', {}, item.note.trim())]),
      make('p', { class: 'mono muted' }, nameOf(item)),
    ),
  );
}
