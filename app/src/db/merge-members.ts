type Intersection<Parts extends readonly object[]> = Parts extends readonly [
  infer First,
  ...infer Rest extends readonly object[],
]
  ? First & Intersection<Rest>
  : unknown;

/** Merges records into one. Throws on a repeated name, where a spread would silently replace the earlier member. */
export function mergeMembers<Parts extends readonly object[]>(...parts: Parts): Intersection<Parts> {
  const merged: Record<string, unknown> = {};
  for (const [name, member] of parts.flatMap((part) => Object.entries(part))) {
    if (Object.hasOwn(merged, name)) throw new Error(`The case database has two members named ${name}.`);
    merged[name] = member;
  }
  return merged as Intersection<Parts>;
}
