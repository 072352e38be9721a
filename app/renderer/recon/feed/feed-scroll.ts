/** Where the rows of a list stand that may be taller than the tallest element of a browser. */

export const ROW_HEIGHT = 40;
/** Browsers cut an element off at 33,554,432 px. */
const TALLEST = 33_000_000;

export interface FeedSize {
  readonly count: number;
  /** Of the visible part. */
  readonly height: number;
  /** Room above the first row and below the last one, so that each can stand in the middle. */
  readonly padding: number;
}

export const heightOf = ({ count, padding }: FeedSize): number =>
  Math.min(TALLEST, count * ROW_HEIGHT + 2 * padding);

/** How far the rows move for each pixel of the scroll position: 1, unless the list is too tall. */
function paceOf(size: FeedSize): number {
  const rows = size.count * ROW_HEIGHT + 2 * size.padding - size.height;
  return Math.max(1, rows / Math.max(1, heightOf(size) - size.height));
}

export const offsetAt = (scrollTop: number, size: FeedSize): number => scrollTop * paceOf(size);
export const scrollTopFor = (offset: number, size: FeedSize): number => offset / paceOf(size);

/** The rows in view, with two above and one below. `top`: where the first one stands in the element that scrolls. */
export function findRowsInView(scrollTop: number, size: FeedSize) {
  const { count, height, padding } = size;
  const offset = offsetAt(scrollTop, size);
  const first = Math.max(0, Math.floor((offset - padding) / ROW_HEIGHT) - 2);
  const last = Math.min(count - 1, Math.ceil((offset + height - padding) / ROW_HEIGHT) + 1);
  return { first, last, top: padding + first * ROW_HEIGHT - offset + scrollTop };
}
