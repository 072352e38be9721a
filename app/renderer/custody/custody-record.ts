import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import type { CustodyEvent, CustodyStateEntry } from '../../src/shared/custody/custody-event.ts';
import { describeCustodyState } from '../../src/shared/custody/custody-record-format.ts';
import { getEvidenceCode } from '../../src/shared/evidence/item-types.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import type { PageContext } from '../page/context.ts';
import { el, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLeft } from '../page/open-case.ts';
import { cocStatePill, formatCustodyTime } from './custody-display.ts';
import { renderCocMedia } from './custody-media.ts';
import {
  cocItemName,
  custody,
  filterCocItems,
  findCocItem,
  loadCustodyStates,
  setCocSelection,
} from './custody-state.ts';
import { type CustodyHistory, renderCocTimeline } from './custody-timeline.ts';
import { integrityLines } from './integrity-box.ts';

let context: Pick<PageContext, 'api'>;
/** What the detail panel shows. Replaced on every selection, so that late answers can be dropped. */
let shown: { item: EvidenceItem; history: CustodyHistory; isLoading: boolean } | null = null;

/** The custody record of the selected item. */
export const qelCustodyRecordUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLeft(() => {
      shown = null;
    });
    onMarkup('data-qel-action', { 'coc-retry-history': () => shown && selectCocItem(shown.item.id) });
  },
});

/** Opens the item's record, or reloads it. An id that isn't a custody item of the open case changes nothing. */
export async function selectCocItem(evidenceId: number): Promise<void> {
  const item = findCocItem(evidenceId);
  if (!item) return;
  // A reload leaves the chain in place, so that the reader keeps the scroll position.
  const kept = shown?.item.id === evidenceId && shown.history !== 'error' ? shown.history : 'loading';
  const selection = { item, history: kept as CustodyHistory, isLoading: true };
  shown = selection;
  setCocSelection(evidenceId);
  showDetailPanel(true);
  if (kept === 'loading') drawRecord(item, kept);
  renderCocMedia(item);

  const [history] = await Promise.all([loadHistory(evidenceId), loadCustodyStates()]);
  if (shown !== selection) return;
  Object.assign(selection, { history, isLoading: false });
  drawRecord(selection.item, history);
}

/** The latest event that the open record shows; null for an item without events, undefined while that isn't known. */
export const shownEventId = (): number | null | undefined =>
  shown && typeof shown.history !== 'string' ? (shown.history.at(-1)?.id ?? null) : undefined;

/** Catches up with a reloaded case and reloaded states: the item may have new media, or another user's event. */
export async function updateOpenRecord(): Promise<void> {
  const item = findCocItem(custody.selectedEvidenceId);
  if (!shown || !item) return;
  const entry = custody.states?.[item.id];
  const hasNewEvent =
    !shown.isLoading && entry && entry.createdAt !== latestEventOf(shown.history)?.createdAt;
  if (hasNewEvent || item !== shown.item) await selectCocItem(item.id);
}

export function clearCocDetail(): void {
  shown = null;
  setCocSelection(null);
  showDetailPanel(false);
}

export function clearCocDetailIfFiltered(): void {
  if (shown && !filterCocItems().some(({ id }) => id === custody.selectedEvidenceId)) clearCocDetail();
}

function showDetailPanel(isShown: boolean): void {
  el('coc-detail-panel').hidden = !isShown;
  el('coc-empty-state').hidden = isShown;
}

async function loadHistory(evidenceId: number): Promise<CustodyHistory> {
  try {
    return await context.api.evidenceCustodyList(evidenceId);
  } catch (error) {
    console.error('The custody history could not be loaded.', error);
    return 'error';
  }
}

const latestEventOf = (history: CustodyHistory): CustodyEvent | undefined =>
  typeof history === 'string' ? undefined : history.at(-1);

function drawRecord(item: EvidenceItem, history: CustodyHistory): void {
  const latestEvent = latestEventOf(history);
  const entry = custody.states?.[item.id];
  // States and events are two answers: an entry that isn't about the latest event is out of date.
  const latestState = latestEvent && entry?.createdAt !== latestEvent.createdAt ? latestEvent : entry;
  const texts = {
    evid: getEvidenceCode(item),
    name: cocItemName(item),
    ...(latestState ? describeCustodyState(latestState) : { custodian: '', location: '' }),
    since: formatCustodyTime(latestEvent?.createdAt ?? ''),
    'intake-condition':
      item.conditionAtIntake ||
      (item.itemType === 'physical' ? 'Not recorded' : 'Not applicable (digital file)'),
  };
  const own =
    item.itemType === 'physical' ? { category: item.docType, notes: item.note } : { category: '', notes: '' };
  for (const [name, text] of Object.entries(own)) {
    const fact = el(`coc-det-${name}`);
    fact.textContent = showHiddenControls(text);
    (fact.parentElement as HTMLElement).hidden = !text.trim();
  }
  for (const [name, text] of Object.entries(texts)) el(`coc-det-${name}`).textContent = text || '—';
  el('coc-det-state').replaceChildren(statePill(latestState, history));
  el('coc-add-event-label').textContent =
    typeof history !== 'string' && !latestState ? 'Record first event' : 'Add Event';

  const integrity = history === 'loading' ? [] : integrityLines(item, latestEvent);
  el('coc-det-integrity').replaceChildren(...integrity);
  el('coc-integrity-card').hidden = !integrity.length;
  renderCocTimeline(history, getEvidenceCode(item));
}

function statePill(
  state: Pick<CustodyStateEntry, 'resultingState'> | undefined,
  history: CustodyHistory,
): HTMLElement | string {
  if (state) return cocStatePill(state.resultingState);
  if (history === 'loading') return '—';
  return make(
    'span',
    { class: 'chip state-unknown' },
    history === 'error' ? 'History unavailable' : 'No events yet',
  );
}
