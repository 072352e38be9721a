import { make } from './elements.ts';

/** Rows drawn above and below the visible ones, so that Tab and a short scroll never meet a gap. */
const OVERSCAN = 8;
const CONTROLS = 'button, input, select, textarea, a[href], [tabindex]';

interface Options<Item> {
  readonly keyOf: (item: Item) => number | string;
  /** A row that comes out equal to the one on screen is dropped: give rows markup actions, not listeners. */
  readonly drawRow: (item: Item) => HTMLElement;
  /** The element that scrolls; the body itself if left out. */
  readonly scroller?: HTMLElement;
}

export interface WindowedList<Item> {
  /** Draws these items. The scroll position and the focus stay. */
  show(items: readonly Item[]): void;
  /** Scrolls the item's row into view and returns it. In a hidden list it scrolls once the list is shown. */
  reveal(key: number | string): HTMLElement | undefined;
}

/**
 * A virtual list: a long list or table body that holds only the rows in view; spacers stand for the others. All rows
 * must be equally high. The arrow keys, Home and End move the focus between rows that have a `tabindex`.
 */
export function createWindowedList<Item>(
  body: HTMLElement,
  { keyOf, drawRow, scroller = body }: Options<Item>,
): WindowedList<Item> {
  let items: readonly Item[] = [];
  let rows = new Map<number | string, HTMLElement>();
  let rowHeight = 0;
  let firstVisible = 0;
  let visibleCount = 0;
  let keyToReveal: number | string | undefined;

  scroller.style.overflowAnchor = 'none'; // The browser would scroll along when a spacer changes its height.
  scroller.addEventListener('scroll', update, { passive: true });
  body.addEventListener('keydown', moveFocus);
  new ResizeObserver(() => (keyToReveal === undefined ? update() : reveal(keyToReveal))).observe(scroller);

  const indexOfKey = (key: number | string) => items.findIndex((item) => keyOf(item) === key);

  function focusedIndex(): number {
    const focused = [...rows].find(([, row]) => row.contains(document.activeElement));
    return focused ? indexOfKey(focused[0]) : -1;
  }

  /** A hidden list has no size, and keeps what was measured last. */
  function measure(): void {
    const [row] = rows.values();
    if (!row || !scroller.clientHeight) return;
    rowHeight = row.getBoundingClientRect().height;
    firstVisible = Math.floor(scroller.scrollTop / rowHeight);
    visibleCount = Math.ceil(scroller.clientHeight / rowHeight);
  }

  function update(): void {
    measure();
    draw(false);
  }

  function indexesToDraw(): number[] {
    const end = Math.min(items.length, firstVisible + visibleCount + OVERSCAN);
    const start = Math.max(0, end - visibleCount - 2 * OVERSCAN);
    const indexes = Array.from({ length: end - start }, (_, offset) => start + offset);
    // The focused row stays when it is scrolled away, or the focus would fall back to the page.
    const focused = focusedIndex();
    if (focused >= end) indexes.push(focused);
    else if (focused >= 0 && focused < start) indexes.unshift(focused);
    return indexes;
  }

  function draw(haveItemsChanged: boolean): void {
    const focused = document.activeElement;
    const drawn: typeof rows = new Map();
    const children: HTMLElement[] = [];
    let next = 0;
    let toFocus: HTMLElement | undefined;
    for (const index of indexesToDraw()) {
      const item = items[index] as Item;
      const shown = rows.get(keyOf(item));
      const fresh = shown && !haveItemsChanged ? shown : drawRow(item);
      const row = shown?.isEqualNode(fresh) ? shown : fresh;
      if (shown?.contains(focused)) toFocus = counterpartOf(focused as HTMLElement, shown, row);
      if (index > next) children.push(spacer(index - next));
      children.push(row);
      drawn.set(keyOf(item), row);
      next = index + 1;
    }
    if (next < items.length) children.push(spacer(items.length - next));
    rows = drawn;
    placeChildren(body, children);
    toFocus?.focus({ preventScroll: true });
  }

  function spacer(rowCount: number): HTMLElement {
    const element = make(body.localName === 'tbody' ? 'tr' : 'div', { 'aria-hidden': 'true' });
    element.style.height = `${rowCount * rowHeight}px`;
    return element;
  }

  function reveal(key: number | string): HTMLElement | undefined {
    keyToReveal = scroller.clientHeight ? undefined : key;
    const index = indexOfKey(key);
    if (index < 0 || !scroller.clientHeight) return undefined;
    update();
    if (!rows.has(key)) {
      scroller.scrollTop = index * rowHeight;
      update();
    }
    const row = rows.get(key);
    row?.scrollIntoView({ block: 'nearest' });
    return row;
  }

  function moveFocus(event: KeyboardEvent): void {
    if ((event.target as HTMLElement).parentElement !== body) return;
    const at = focusedIndex();
    const target = { ArrowUp: at - 1, ArrowDown: at + 1, Home: 0, End: items.length - 1 }[event.key];
    const item = items[target ?? -1];
    if (item === undefined) return;
    event.preventDefault();
    reveal(keyOf(item))?.focus({ preventScroll: true });
  }

  return {
    show(given) {
      const focused = document.activeElement;
      const place = focusedIndex();
      items = given;
      draw(true);
      update(); // The first rows give the row height; a shorter list has moved the scroll position.
      if (place < 0 || focused === document.activeElement || focusedIndex() >= 0) return;
      const neighbour = items[Math.min(place, items.length - 1)];
      focusInstead([neighbour && reveal(keyOf(neighbour))], body);
    },
    reveal,
  };
}

/** The control of the redrawn row that takes the focus: the one of the same id or name, else the row. */
export function counterpartOf(control: HTMLElement, oldRow: HTMLElement, newRow: HTMLElement): HTMLElement {
  if (oldRow === newRow) return control;
  const nameOf = (one: HTMLElement) => one.id || one.ariaLabel || one.title;
  const controls = [...newRow.querySelectorAll<HTMLElement>(CONTROLS)];
  const same = controls.find((one) => nameOf(one) === nameOf(control) && !one.matches(':disabled'));
  return (control !== oldRow && same) || newRow;
}

/**
 * After the row with the focus was removed: focuses the nearest row that can take it, else the list, or what surrounds
 * a list that is hidden while it is empty.
 */
export function focusInstead(nearest: readonly (HTMLElement | undefined)[], list: HTMLElement): void {
  const controlIn = (row?: HTMLElement) =>
    row?.matches(CONTROLS) ? row : row?.querySelector<HTMLElement>(CONTROLS);
  let target = nearest.map(controlIn).find(Boolean);
  if (!target) {
    target = list;
    while (!target.checkVisibility() && target.parentElement) target = target.parentElement;
    target.tabIndex = -1;
  }
  target.focus({ preventScroll: true });
}

/** Places the rows of a short list. If that takes the row with the focus away, the one in its place gets the focus. */
export function placeRows(list: HTMLElement, rows: readonly HTMLElement[]): void {
  const before = [...list.children];
  const place = before.findIndex((row) => row.contains(document.activeElement));
  placeChildren(list, rows);
  if (place >= 0 && !before[place]?.isConnected) focusInstead([rows[Math.min(place, rows.length - 1)]], list);
}

/** Leaves the children that stay in their place: moving one would lose a press that has begun on it. */
export function placeChildren(parent: HTMLElement, children: readonly HTMLElement[]): void {
  const wanted = new Set<Element>(children);
  for (const child of [...parent.children]) if (!wanted.has(child)) child.remove();
  children.forEach((child, index) => {
    if (parent.children[index] !== child) parent.insertBefore(child, parent.children[index] ?? null);
  });
}
