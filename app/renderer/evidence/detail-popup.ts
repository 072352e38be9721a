/*
 * Fills a single dialog in the page with one evidence item, and offers to reveal its file or to
 * open its case. `init` has to run first, because it supplies the context and binds both actions
 * once. `openEvDetailPopup` leaves the item in `shown`, where the actions find it when they are
 * clicked, and `forget` clears it when the dialog closes.
 */
import { isFileBackedEvidence } from '../../src/shared/evidence/item-types.ts';
import type { EvidenceLibraryItem } from '../../src/shared/evidence/library.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { fmtBytes } from '../../src/shared/text.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { setActiveCase } from '../page/open-case.ts';
import { flagChips } from './badges.ts';
import { libraryIconOf, libraryItemDate } from './file-display.ts';

/** Has no `caseId` when its case is already on screen. */
type DetailItem = Omit<EvidenceLibraryItem, 'caseId' | 'caseTitle' | 'packagedAt' | 'exceptionReason'> & {
  readonly caseId?: number;
};

let context: Pick<PageContext, 'modals' | 'reveal' | 'switchView'>;
let shown: DetailItem | undefined;

/** The dialog with one item's flags and note, for the library and the Files tab. */
export const qelEvidenceDetailUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'evidence-detail-reveal': () => context.reveal.revealPathWithFeedback(shown?.path ?? ''),
      'evidence-detail-open-case': openInCase,
    });
  },
});

export function openEvDetailPopup(item: DetailItem): void {
  shown = item;
  // Empty parts and the `false` of an item without a file are filtered out below. With no case
  // number, type, file or date, the line reads "Unspecified · —".
  const meta = [
    item.caseNo,
    item.docType || 'Unspecified',
    isFileBackedEvidence(item) && fmtBytes(item.sizeBytes),
    libraryItemDate(item) || '—',
  ];
  el('ev-detail-icon').replaceChildren(icon(libraryIconOf(item)));
  el('ev-detail-title').textContent = showHiddenControls(item.originalName || item.storedName);
  el('ev-detail-meta').textContent = meta.filter(Boolean).join(' · ');
  el('ev-detail-flags').className = item.flags.length ? 'toolbar' : 'muted';
  el('ev-detail-flags').replaceChildren(
    ...(item.flags.length ? flagChips(item.flags, 'chip') : ['No flags']),
  );
  // A note of nothing but spaces counts as no note, here and in the text below.
  el('ev-detail-note').className = item.note.trim() ? '' : 'muted';
  el('ev-detail-note').textContent = item.note.trim() || 'No notes on this file';
  // Compared with `undefined` because a missing id means that the case is already on screen.
  el('ev-detail-open-case').hidden = item.caseId === undefined;
  context.modals.open(el('ev-detail-modal'), {
    labelledBy: 'ev-detail-title',
    initialFocus: '#ev-detail-close',
    onClose: forget,
  });
}

function close(): void {
  context.modals.close(el('ev-detail-modal'));
}

/** Leaves nothing of the item in the page for the next session. */
function forget(): void {
  shown = undefined;
  for (const field of ['title', 'meta', 'flags', 'note']) el(`ev-detail-${field}`).replaceChildren();
}

async function openInCase(): Promise<void> {
  // When the case does not become the active one, the dialog stays open and the view does not
  // change.
  if (shown?.caseId === undefined || !(await setActiveCase(shown.caseId))) return;
  close();
  context.switchView('case');
}
