/** More rows than any window shows, so that the first screen is drawn complete. */
const FIRST_ROWS = 60;
const ROWS_AHEAD = 60;

const observers = new WeakMap<Element, IntersectionObserver>();
/** Draws the rows of a table up to this count. */
const drawers = new WeakMap<Element, (count: number) => void>();

/**
 * Fills a table or list whose rows have one height. Rows are drawn as they scroll near; a spacer row stands in for
 * the rest.
 */
export function fillTable<Item>(
  body: HTMLElement,
  items: readonly Item[],
  drawRow: (item: Item) => HTMLElement,
): void {
  observers.get(body)?.disconnect();
  const isTable = body.localName === 'tbody';
  const rest = document.createElement(isTable ? 'tr' : 'div');
  rest.className = 'table-rest';
  rest.ariaHidden = 'true';
  if (isTable) rest.append(document.createElement('td'));
  body.replaceChildren(rest);
  let drawn = 0;

  function drawUntil(count: number): void {
    const next = items.slice(drawn, count);
    rest.before(...next.map(drawRow));
    drawn += next.length;
    if (drawn === items.length) rest.remove();
    else rest.style.setProperty('--rest', String(items.length - drawn));
  }

  drawUntil(FIRST_ROWS);
  drawers.set(body, drawUntil);
  if (!rest.isConnected) return;
  const observer = new IntersectionObserver(
    ([entry]) => {
      if (!entry?.isIntersecting) return;
      const { top, height } = entry.boundingClientRect;
      const passed = (entry.intersectionRect.bottom - top) / height;
      drawUntil(drawn + Math.ceil(passed * (items.length - drawn)) + ROWS_AHEAD);
      if (!rest.isConnected) observer.disconnect();
    },
    { scrollMargin: '600px' } as IntersectionObserverInit,
  );
  observer.observe(rest);
  observers.set(body, observer);
}

/** Scrolls the row of this index into view, and returns it. `fillTable` has filled the table. */
export function revealTableRow(body: HTMLElement, index: number): Element | undefined {
  drawers.get(body)?.(index + 1);
  const row = body.children[index];
  row?.scrollIntoView({ block: 'nearest' });
  return row;
}
