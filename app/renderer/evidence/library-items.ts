/*
 * Builds the elements of the evidence library: a table row, a grid card and a case filter button,
 * each from one plain record. None gets a listener here; they carry data attributes with an action
 * and an id, and library.ts answers those for opening, selecting and filtering. Row and card share
 * the failure mark, the exception mark and the opening attributes, so both views warn and open
 * alike. Nothing is kept between calls: selection and case grouping are passed in.
 */
import { evidenceChannels } from '../../src/shared/channels/evidence.ts';
import { isChainOfCustodyEvidence, isFileBackedEvidence } from '../../src/shared/evidence/item-types.ts';
import type { LibraryCase, LocatedLibraryItem } from '../../src/shared/evidence/library.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { fmtBytes } from '../../src/shared/text.ts';
import { icon, make } from '../page/elements.ts';
import { gateOf } from '../page/role-gates.ts';
import { exceptionMark, flagChips } from './badges.ts';
import { integrityMarkOf } from './evidence-marks.ts';
import { libraryIconOf, libraryItemDate } from './file-display.ts';

const opensDetail = ({ id }: LocatedLibraryItem) => ({
  'data-qel-action': 'lib-open-item',
  'data-evidence-id': id,
});

/**
 * Lets a table row or a div take the keyboard focus, which neither does by itself.
 */
const ACTIVATABLE = { tabindex: 0, 'data-qel-activatable': 'true' };

const mark = (name: string, look: string, title: string): HTMLElement =>
  make('i', { class: `fa-solid fa-${name} ${look}`, role: 'img', title });

/**
 * An item that isn't backed by a file never counts as missing, whatever its fileExists says.
 */
const isFileMissing = (item: LocatedLibraryItem): boolean => isFileBackedEvidence(item) && !item.fileExists;

/** Beside the name: the file is not there, or was not as recorded at its last check. */
function failureMark(item: LocatedLibraryItem): HTMLElement | '' {
  const { state, title } = integrityMarkOf({ ...item, sha256Hash: null }, false);
  // A missing file comes before a mismatch, so one mark at most is drawn. A state other than a
  // mismatch makes this false, and the function then returns ''.
  const failure = isFileMissing(item) ? 'File not found on disk' : state === 'mismatch' && title;
  return failure ? mark('triangle-exclamation', 'tone-danger tone-text', failure) : '';
}

/**
 * What a row can't tell from its item alone, since both depend on the list around it.
 */
interface RowState {
  readonly isSelected: boolean;
  /** The row above shows another case. */
  readonly beginsCase: boolean;
}

export function libraryRow(item: LocatedLibraryItem, { isSelected, beginsCase }: RowState): HTMLElement {
  const isCustodyItem = isChainOfCustodyEvidence(item);
  const isMissing = isFileMissing(item);
  const name = showHiddenControls(item.originalName);
  // The tick is drawn from isSelected. A press changes the library's selection, and the new state
  // shows when the rows are drawn again.
  const checkbox = make('button', {
    type: 'button',
    class: 'checkbox',
    role: 'checkbox',
    'aria-checked': String(isSelected),
    'aria-label': `Select ${name}`,
    'data-bridge-action': 'lib-select-item',
    'data-evidence-id': item.id,
    ...gateOf(evidenceChannels.evidencePackage),
  });
  // The case title is written out only where a new case begins and a case number stands before it.
  // Without a number the title already fills the first span, so it would appear twice. For rows of
  // cases 7, 7 and 9, the first and third carry the title and the second is muted.
  return make(
    'tr',
    { class: isSelected && 'active', ...ACTIVATABLE, ...opensDetail(item) },
    make('td', {}, checkbox),
    make(
      'td',
      { class: 'list-row-title', title: name, dir: 'auto' },
      failureMark(item),
      exceptionMark(item.exceptionReason),
      name,
    ),
    make(
      'td',
      { class: beginsCase ? 'lib-case' : 'lib-case muted', title: libraryCaseName(item) },
      make('span', { class: 'mono' }, item.caseNo || item.caseTitle),
      beginsCase && item.caseNo ? make('span', { class: 'lib-case-title' }, item.caseTitle) : '',
    ),
    make('td', {}, item.docType),
    make(
      'td',
      { class: isMissing ? 'number tone-danger tone-text' : 'number' },
      isCustodyItem ? mark('link', 'muted', 'Chain of Custody evidence item') : fmtBytes(item.sizeBytes),
    ),
    make('td', { class: 'muted' }, libraryItemDate(item)),
    make('td', {}, rowActions(item, name)),
  );
}

/** Each button has a place of its own, so that flags stand below flags. */
function rowActions(item: LocatedLibraryItem, name: string): HTMLElement {
  // Without an action of its own a button opens the detail popup, as a press on the row does. The
  // file name in the label tells apart buttons that look the same in each row.
  const button = (look: string, glyph: string, title: string, action: object = opensDetail(item)) =>
    make(
      'button',
      { type: 'button', class: `icon-btn ${look}`, title, 'aria-label': `${title}: ${name}`, ...action },
      icon(glyph),
    );
  const opensCustody = {
    'data-bridge-action': 'lib-open-custody',
    'data-case-id': item.caseId,
    'data-evidence-id': item.id,
  };
  // A button that doesn't apply leaves '' in its place. A note of nothing but spaces counts as
  // none, because trim() gives '' and && passes that on.
  return make(
    'span',
    { class: 'row-actions' },
    item.flags.length ? button('tone-warning', 'flag', `Flagged: ${item.flags.join(', ')}`) : '',
    item.note.trim() && button('lib-note ev-note', 'comment-dots', 'Has note'),
    isChainOfCustodyEvidence(item)
      ? button('lib-open', 'arrow-up-right-from-square', 'Open case / evidence', opensCustody)
      : '',
  );
}

/** "HO-2026-0147 — Warehouse burglary". */
export const libraryCaseName = ({
  caseNo,
  caseTitle,
}: Pick<LocatedLibraryItem, 'caseNo' | 'caseTitle'>): string =>
  [caseNo, caseTitle].filter(Boolean).join(' — ');

export function libraryCard(item: LocatedLibraryItem): HTMLElement {
  const name = showHiddenControls(item.originalName || item.storedName);
  const note = item.note.trim();
  // Leaves out empty parts together with their separator: null and 'No date' give 'No date',
  // without a dot before it.
  const meta = (...parts: (string | null)[]) =>
    make('span', { class: 'list-row-meta' }, parts.filter(Boolean).join(' · '));
  // Only the first flag gets a chip here, while the row's flag button lists them all in its title.
  return make(
    'div',
    { class: 'card lib-card', role: 'button', ...ACTIVATABLE, ...opensDetail(item) },
    make('span', { class: 'file-icon' }, icon(libraryIconOf(item))),
    make(
      'span',
      { class: 'list-row-body' },
      make(
        'span',
        { class: 'list-row-title', title: name },
        failureMark(item),
        exceptionMark(item.exceptionReason),
        name,
      ),
      meta(item.caseNo, item.docType || 'Unspecified'),
      meta(isFileBackedEvidence(item) ? fmtBytes(item.sizeBytes) : null, libraryItemDate(item) || 'No date'),
    ),
    make('span', { class: note ? 'lib-card-note' : 'lib-card-note muted' }, note || 'No file comments'),
    make(
      'span',
      { class: 'line' },
      ...flagChips(item.flags.slice(0, 1), 'chip'),
      note && make('span', { class: 'chip tone-neutral' }, icon('comment-dots'), 'Comment'),
    ),
  );
}

/**
 * The id goes out as text in data-value and comes back as the caseId filter, which is why the
 * library compares it as a string.
 */
export const caseFilterItem = (
  { id, caseNo, caseTitle, count }: LibraryCase,
  isActive: boolean,
): HTMLElement =>
  make(
    'button',
    {
      type: 'button',
      class: 'lib-filter',
      title: caseTitle,
      'aria-pressed': String(isActive),
      'data-qel-action': 'lib-filter',
      'data-group': 'caseId',
      'data-value': id,
    },
    make(
      'span',
      { class: 'list-row-body' },
      make('span', { class: 'truncate block', dir: 'auto' }, caseTitle || `Case ${id}`),
      make('span', { class: 'list-row-meta mono' }, caseNo),
    ),
    make('span', { class: 'lib-count' }, count.toLocaleString()),
  );
