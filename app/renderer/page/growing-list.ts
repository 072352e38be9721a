import { make } from './elements.ts';
import { counterpartOf, placeChildren } from './windowed-list.ts';

/** Enough rows to fill most windows in the first frame. */
const BATCH = 30;

export interface ListRow {
  readonly key: number | string;
  /** A row that comes out equal to the one on screen is dropped: give rows markup actions, not listeners. */
  draw(): HTMLElement;
}

const lists = new WeakMap<HTMLElement, (rows: readonly ListRow[]) => void>();

/**
 * Shows a long list whose rows differ in height: one batch at first, and more as the user scrolls near the edge. With
 * `fromEnd` the list starts with its last rows and grows upwards. Unchanged rows stay in place, and the focus is kept.
 */
export function showRows(body: HTMLElement, rows: readonly ListRow[], { fromEnd = false } = {}): void {
  const show = lists.get(body) ?? createGrowingList(body, fromEnd);
  lists.set(body, show);
  show(rows);
}

function createGrowingList(body: HTMLElement, fromEnd: boolean): (rows: readonly ListRow[]) => void {
  let rows: readonly ListRow[] = [];
  let drawn = new Map<ListRow['key'], HTMLElement>();
  let limit = BATCH;
  const edge = make('div', { 'aria-hidden': 'true' });
  const observer = new IntersectionObserver(
    (entries) => {
      if (!entries.at(-1)?.isIntersecting) return;
      limit += BATCH;
      draw(false);
    },
    { scrollMargin: '600px' } as IntersectionObserverInit,
  );

  function draw(haveRowsChanged: boolean): void {
    const focused = document.activeElement as HTMLElement;
    const focusedRow = [...drawn].find(([, row]) => row.contains(focused));
    const previous = drawn;
    drawn = new Map();
    for (const row of fromEnd ? rows.slice(-limit) : rows.slice(0, limit)) {
      const shown = previous.get(row.key);
      const fresh = shown && !haveRowsChanged ? shown : row.draw();
      drawn.set(row.key, shown?.isEqualNode(fresh) ? shown : fresh);
    }
    const edges = rows.length > limit ? [edge] : [];
    placeChildren(body, fromEnd ? [...edges, ...drawn.values()] : [...drawn.values(), ...edges]);
    // Observing anew reports the edge again if it is still in view.
    observer.disconnect();
    if (edges.length) observer.observe(edge);

    if (!focusedRow || focused === document.activeElement) return;
    const [key, oldRow] = focusedRow;
    const newRow = drawn.get(key);
    const target = focused.isConnected ? focused : newRow && counterpartOf(focused, oldRow, newRow);
    target?.focus({ preventScroll: true });
  }

  return (given) => {
    rows = given;
    if (rows.length <= BATCH) limit = BATCH;
    draw(true);
  };
}
