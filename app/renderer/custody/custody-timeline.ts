/*
 * Draws an item's custody events as a chain with a row for each gap, or shows why there are none.
 * `renderCocTimeline` builds the rows from the chain summary and the set of opened event ids. The
 * sort order and those sets are kept at module level, so they outlast a redraw and a change of
 * item.
 */
import type { CustodyEvent } from '../../src/shared/custody/custody-event.ts';
import {
  type CustodyChainSummary,
  summarizeCustodyChain,
} from '../../src/shared/custody/custody-record-format.ts';
import { countOf } from '../../src/shared/text.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { warningText } from './custody-display.ts';
import { eventRow, gapRow } from './timeline-rows.ts';

/** An item's events, oldest first, or why there are none to show. */
export type CustodyHistory = readonly CustodyEvent[] | 'loading' | 'error';

interface OpenDetails {
  readonly ids: Set<number>;
  /** The event that was opened for being the newest. */
  autoId?: number;
}

let cocTimelineOrder = 'oldest';
/** By item tag. */
const cocOpenRecords = new Map<string, OpenDetails>();

/** The chain of custody of the open record. */
export const qelCustodyTimelineUi = Object.freeze({
  init(): void {
    onMarkup('data-qel-action', {
      'coc-timeline-order'({ dataset: { order = 'oldest' } }) {
        // Needed because the step below reverses whatever is drawn: choosing the current order
        // again would turn the rows against it.
        if (order === cocTimelineOrder) return;
        cocTimelineOrder = order;
        const timeline = el('coc-timeline');
        // Moves the existing rows instead of drawing new ones, so whatever state their elements
        // hold is kept.
        timeline.replaceChildren(...[...timeline.children].reverse());
        markOrder();
      },
    });
  },
});

export function renderCocTimeline(history: CustodyHistory, tag: string): void {
  const events = typeof history === 'string' ? [] : history;
  // A list counts as 'empty' here even if it has events; the loop then hides all three notices
  // because of its length.
  const status = typeof history === 'string' ? history : 'empty';
  for (const name of ['loading', 'error', 'empty']) {
    el(`coc-history-${name}`).hidden = events.length > 0 || name !== status;
  }
  for (const id of ['coc-chain-summary', 'coc-timeline-order', 'coc-timeline'])
    el(id).hidden = !events.length;

  const summary = summarizeCustodyChain(events);
  const openIds = openDetailsOf(tag, events.at(-1));
  const rows = events.flatMap((event, index) => {
    // The gap row goes before the event that ends the gap. It stays between its two events when
    // reversed: 1, gap, 2 becomes 2, gap, 1. Numbers are given before that, so the oldest event is
    // 1 in both orders.
    const gap = summary.gaps.find(({ toId }) => toId === event.id);
    const row = eventRow(event, index + 1, openIds);
    return gap ? [gapRow(gap), row] : [row];
  });
  el('coc-timeline').ariaLabel = `Custody events for ${tag}`;
  el('coc-timeline').replaceChildren(...(cocTimelineOrder === 'newest' ? rows.reverse() : rows));
  el('coc-chain-summary').replaceChildren(...summaryLine(summary));
  markOrder();
}

/** The newest event opens by itself, once; when a newer one arrives, it closes again. */
function openDetailsOf(tag: string, newest: CustodyEvent | undefined): Set<number> {
  const open: OpenDetails = cocOpenRecords.get(tag) ?? { ids: new Set() };
  cocOpenRecords.set(tag, open);
  // With 4 opened automatically and 7 now the newest, 4 leaves the set and 7 enters. Another draw
  // with 7 changes nothing, nor does one without events, as while loading.
  if (newest && newest.id !== open.autoId) {
    if (open.autoId !== undefined) open.ids.delete(open.autoId);
    open.ids.add(newest.id);
    open.autoId = newest.id;
  }
  return open.ids;
}

function summaryLine({
  count,
  gaps,
  integrityReviewCount: toReview,
}: CustodyChainSummary): (Node | string)[] {
  return [
    countOf(count, 'event'),
    ' · ',
    gaps.length
      ? warningText(`${countOf(gaps.length, 'gap')} over 7 days between records`)
      : 'no gap over 7 days between records',
    ' · ',
    toReview
      ? warningText(toReview === 1 ? '1 check needs review' : `${toReview} checks need review`)
      : 'no checks need review',
  ];
}

function markOrder(): void {
  for (const button of el('coc-timeline-order').querySelectorAll('button')) {
    button.ariaPressed = String(button.dataset.order === cocTimelineOrder);
  }
}
