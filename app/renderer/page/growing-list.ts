import { make } from './elements.ts';
import { counterpartOf, focusInstead, placeChildren } from './windowed-list.ts';

/** Enough rows to fill most windows in the first frame. */
const BATCH = 30;

export interface ListRow {
  readonly key: number | string;
  /** A row that comes out equal to the one on screen is dropped: give rows markup actions, not listeners. */
  draw(): HTMLElement;
}

interface ListOptions {
  readonly fromEnd?: boolean;
  /** Runs whenever rows have been drawn. */
  readonly onDrawn?: () => void;
}

interface GrowingList {
  show(rows: readonly ListRow[]): void;
  reveal(key: ListRow['key']): HTMLElement | undefined;
}

const lists = new WeakMap<HTMLElement, GrowingList>();

/**
 * Shows a long list whose rows differ in height: one batch at first, and more as the user scrolls near the edge. With
 * `fromEnd` the list starts with its last rows and grows upwards. Unchanged rows stay in place, and the focus is kept.
 */
export function showRows(body: HTMLElement, rows: readonly ListRow[], options: ListOptions = {}): void {
  const list = lists.get(body) ?? createGrowingList(body, options);
  lists.set(body, list);
  list.show(rows);
}

/**
 * Scrolls a row of a list filled by `showRows` into view, and returns it. A row far from those that are drawn is drawn
 * with its neighbours only, and the list then grows in both directions.
 */
export const revealRow = (body: HTMLElement, key: ListRow['key']): HTMLElement | undefined =>
  lists.get(body)?.reveal(key);

function createGrowingList(body: HTMLElement, { fromEnd, onDrawn }: ListOptions): GrowingList {
  let rows: readonly ListRow[] = [];
  let drawn = new Map<ListRow['key'], HTMLElement>();
  // The drawn rows are counted from the list's first row, or with `fromEnd` from its last: from `near` up to `far`.
  let near = 0;
  let far = BATCH;
  const nearEdge = make('div', { 'aria-hidden': 'true' });
  const farEdge = make('div', { 'aria-hidden': 'true' });
  // Without a height, an edge that lies half a pixel below the window would never be in view.
  for (const edge of [nearEdge, farEdge]) edge.style.height = '1px';
  const observer = new IntersectionObserver(
    (entries) => {
      const inView = new Map(entries.map(({ target, isIntersecting }) => [target, isIntersecting]));
      if (![...inView.values()].includes(true)) return;
      if (inView.get(nearEdge)) near = Math.max(0, near - BATCH);
      if (inView.get(farEdge)) far += BATCH;
      draw(false);
    },
    { scrollMargin: '600px' } as IntersectionObserverInit,
  );

  function draw(haveRowsChanged: boolean): void {
    const focused = document.activeElement as HTMLElement;
    const focusedRow = [...drawn].find(([, row]) => row.contains(focused));
    const previous = drawn;
    drawn = new Map();
    const end = rows.length;
    for (const row of fromEnd ? rows.slice(Math.max(0, end - far), end - near) : rows.slice(near, far)) {
      const shown = previous.get(row.key);
      const fresh = shown && !haveRowsChanged ? shown : row.draw();
      drawn.set(row.key, shown?.isEqualNode(fresh) ? shown : fresh);
    }
    const edges = [near > 0 ? [nearEdge] : [], end > far ? [farEdge] : []];
    const [above = [], below = []] = fromEnd ? edges.reverse() : edges;
    placeChildren(body, [...above, ...drawn.values(), ...below]);
    // Observing anew reports an edge again if it is still in view.
    observer.disconnect();
    for (const edge of [...above, ...below]) observer.observe(edge);
    onDrawn?.();

    if (!focusedRow || focused === document.activeElement) return;
    const [key, oldRow] = focusedRow;
    const newRow = drawn.get(key);
    if (newRow) {
      const target = focused.isConnected ? focused : counterpartOf(focused, oldRow, newRow);
      target.focus({ preventScroll: true });
    } else {
      const keys = [...previous.keys()];
      const place = keys.indexOf(key);
      const nearest = [...keys.slice(place + 1), ...keys.slice(0, place).reverse()];
      focusInstead(
        nearest.map((one) => drawn.get(one)),
        body,
      );
    }
  }

  return {
    show(given) {
      rows = given;
      if (rows.length <= Math.max(BATCH, near)) [near, far] = [0, BATCH];
      draw(true);
    },
    reveal(key) {
      const place = rows.findIndex((row) => row.key === key);
      if (place < 0) return undefined;
      const rank = fromEnd ? rows.length - 1 - place : place;
      if (rank < near - BATCH || rank >= far + BATCH) [near, far] = [Math.max(0, rank - BATCH), rank + BATCH];
      else [near, far] = [Math.min(near, rank), Math.max(far, rank + 1)];
      draw(false);
      const row = drawn.get(key);
      row?.scrollIntoView({ block: 'nearest' });
      return row;
    },
  };
}
