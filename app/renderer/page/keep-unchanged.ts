import { sameEnds } from '../../src/shared/same-ends.ts';

const isObject = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null;

/**
 * Returns `next`, with every part that equals its counterpart in `previous` replaced by that counterpart, so that `===`
 * tells what has changed. Both are JSON values. List items with an `id` are paired by it, others by position.
 */
export function keepUnchanged<Value>(previous: unknown, next: Value): Value {
  if (previous === next || !isObject(previous) || !isObject(next)) return next;
  if (Array.isArray(previous) !== Array.isArray(next)) return next;
  const kept = Array.isArray(previous)
    ? keepItems(previous, next as unknown as readonly unknown[])
    : keepMembers(previous, next);
  return kept as Value;
}

function keepItems(previous: readonly unknown[], next: readonly unknown[]): readonly unknown[] {
  // A long list that comes again mostly holds the very same objects. Only what lies between them is compared.
  const [start, end] = sameEnds(previous, next, Object.is);
  const before = previous.slice(start, previous.length - end);
  const after = next.slice(start, next.length - end);

  const keyOf = (item: unknown, index: number) => (isObject(item) && item.id != null ? item.id : `#${index}`);
  const counterparts = new Map(before.map((item, index) => [keyOf(item, index), item]));
  const items = after.map((item, index) => {
    const counterpart = counterparts.get(keyOf(item, index));
    // Nearly all rows of a long list are equal, and comparing one costs far less than copying it.
    return isEqual(counterpart, item) ? counterpart : keepUnchanged(counterpart, item);
  });
  const isSame = items.length === before.length && items.every((item, index) => item === before[index]);
  return isSame ? previous : [...next.slice(0, start), ...items, ...next.slice(next.length - end)];
}

function isEqual(one: unknown, other: unknown): boolean {
  if (one === other) return true;
  if (!isObject(one) || !isObject(other) || Array.isArray(one) !== Array.isArray(other)) return false;
  const names = Object.keys(other);
  return (
    names.length === Object.keys(one).length &&
    names.every((name) => isEqual(one[name], other[name]) && (one[name] !== undefined || name in one))
  );
}

function keepMembers(previous: Readonly<Record<string, unknown>>, next: Readonly<Record<string, unknown>>) {
  const names = Object.keys(next);
  const members = { ...next };
  let isSame = names.length === Object.keys(previous).length;
  for (const name of names) {
    if (isObject(next[name])) members[name] = keepUnchanged(previous[name], next[name]);
    isSame &&= members[name] === previous[name] && name in previous;
  }
  return isSame ? previous : members;
}
