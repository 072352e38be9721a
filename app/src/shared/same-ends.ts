/** The lengths of the common prefix and, of the rest, the common suffix. */
export function sameEnds<Item>(
  one: ArrayLike<Item>,
  other: ArrayLike<Item>,
  isEqual: (one: Item, other: Item) => boolean,
): readonly [start: number, end: number] {
  const shorter = Math.min(one.length, other.length);
  let start = 0;
  while (start < shorter && isEqual(one[start] as Item, other[start] as Item)) start += 1;
  const [last, otherLast] = [one.length - 1, other.length - 1];
  let end = 0;
  while (end < shorter - start && isEqual(one[last - end] as Item, other[otherLast - end] as Item)) end += 1;
  return [start, end];
}
