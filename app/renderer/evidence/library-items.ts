import { evidenceChannels } from '../../src/shared/channels/evidence.ts';
import { getEvidenceItemType, isChainOfCustodyEvidence } from '../../src/shared/evidence/item-types.ts';
import type { LibraryCase, LocatedLibraryItem } from '../../src/shared/evidence/library.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { fmtBytes } from '../../src/shared/text.ts';
import { icon, make } from '../page/elements.ts';
import { gateOf } from '../page/role-gates.ts';
import { exceptionMark, flagChips } from './badges.ts';
import { libraryIconOf, libraryItemDate } from './file-display.ts';

const opensDetail = ({ id }: LocatedLibraryItem) => ({
  'data-qel-action': 'lib-open-item',
  'data-evidence-id': id,
});

const ACTIVATABLE = { tabindex: 0, 'data-qel-activatable': 'true' };

const mark = (name: string, look: string, title: string): HTMLElement =>
  make('i', { class: `fa-solid fa-${name} ${look}`, role: 'img', title });

const isFileMissing = (item: LocatedLibraryItem): boolean =>
  getEvidenceItemType(item) !== 'physical' && !item.fileExists;

const missingMark = (): HTMLElement =>
  mark('triangle-exclamation', 'tone-danger tone-text', 'File not found on disk');

const custodyButton = ({ id, caseId }: LocatedLibraryItem): HTMLElement =>
  make(
    'button',
    {
      type: 'button',
      class: 'icon-btn',
      title: 'Open case / evidence',
      'data-bridge-action': 'lib-open-custody',
      'data-case-id': caseId,
      'data-evidence-id': id,
    },
    icon('arrow-up-right-from-square'),
  );

export function libraryRow(item: LocatedLibraryItem, isSelected: boolean): HTMLElement {
  const isCustodyItem = isChainOfCustodyEvidence(item);
  const isMissing = isFileMissing(item);
  const caseName = [item.caseNo, item.caseTitle].filter(Boolean).join(' — ');
  const checkbox = make('button', {
    type: 'button',
    class: 'checkbox',
    role: 'checkbox',
    'aria-checked': String(isSelected),
    'aria-label': 'Select',
    'data-bridge-action': 'lib-select-item',
    'data-evidence-id': item.id,
    ...gateOf(evidenceChannels.evidencePackage),
  });
  const name = showHiddenControls(item.originalName);
  const button = (iconName: string, look: string, title: string) =>
    make(
      'button',
      { type: 'button', class: `icon-btn ${look}`, title, ...opensDetail(item) },
      icon(iconName),
    );
  return make(
    'tr',
    { class: isSelected && 'active', ...ACTIVATABLE, ...opensDetail(item) },
    make('td', {}, checkbox),
    make(
      'td',
      { class: 'list-row-title', title: name },
      isMissing ? missingMark() : '',
      exceptionMark(item.exceptionReason),
      name,
    ),
    make('td', { title: caseName }, caseName),
    make('td', {}, item.docType),
    make(
      'td',
      { class: isMissing ? 'number tone-danger tone-text' : 'number' },
      isCustodyItem ? mark('link', 'muted', 'Chain of Custody evidence item') : fmtBytes(item.sizeBytes),
    ),
    make('td', { class: 'muted' }, libraryItemDate(item)),
    make(
      'td',
      {},
      make(
        'span',
        { class: 'row-actions' },
        isCustodyItem ? custodyButton(item) : '',
        item.flags.length ? button('flag', 'tone-warning', `Flagged: ${item.flags.join(', ')}`) : '',
        item.note.trim() && button('comment-dots', 'ev-note', 'Has note'),
      ),
    ),
  );
}

export function libraryCard(item: LocatedLibraryItem): HTMLElement {
  const name = showHiddenControls(item.originalName || item.storedName);
  const note = item.note.trim();
  const meta = (...parts: (string | null)[]) =>
    make('span', { class: 'list-row-meta' }, parts.filter(Boolean).join(' · '));
  return make(
    'div',
    { class: 'card lib-card', role: 'button', ...ACTIVATABLE, ...opensDetail(item) },
    make('span', { class: 'file-icon' }, icon(libraryIconOf(item))),
    make(
      'span',
      { class: 'list-row-body' },
      make(
        'span',
        { class: 'list-row-title block truncate', title: name },
        isFileMissing(item) ? missingMark() : '',
        exceptionMark(item.exceptionReason),
        name,
      ),
      meta(item.caseNo, item.docType || 'Unspecified'),
      meta(fmtBytes(item.sizeBytes), libraryItemDate(item) || 'No date'),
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
    icon('folder'),
    make('span', { class: 'truncate' }, caseNo || caseTitle || `Case ${id}`),
    make('span', { class: 'lib-count' }, count.toLocaleString()),
  );
