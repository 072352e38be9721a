import { BLOCKS, parseHtml } from './note-html.ts';

/** What stands between two places of the lines before the change, and what has taken its place. */
interface Change {
  readonly from: number;
  readonly to: number;
  readonly lines: readonly string[];
}

/**
 * Two users' changes of the same lines, put together. What both have changed stands there in both versions: nobody's
 * text is lost.
 */
export function mergeLines(
  before: readonly string[],
  theirs: readonly string[],
  mine: readonly string[],
): readonly string[] {
  const changes = [changeOf(before, theirs), changeOf(before, mine)];
  const [first, second] = changes.toSorted((one, other) => one.from - other.from || one.to - other.to) as [
    Change,
    Change,
  ];
  if (first.to <= second.from) {
    return [
      ...before.slice(0, first.from),
      ...first.lines,
      ...before.slice(first.to, second.from),
      ...second.lines,
      ...before.slice(second.to),
    ];
  }
  const { from } = first;
  const to = Math.max(first.to, second.to);
  const versions = changes.map((one) => [
    ...before.slice(from, one.from),
    ...one.lines,
    ...before.slice(one.to, to),
  ]);
  return [...before.slice(0, from), ...versions.flat(), ...before.slice(to)];
}

function changeOf(before: readonly string[], after: readonly string[]): Change {
  const [from, tail] = sameEnds(before, after, (one, other) => one === other);
  return { from, to: before.length - tail, lines: after.slice(from, after.length - tail) };
}

/** How many items are the same at the start of both lists, and how many of the others at their end. */
function sameEnds<Item>(
  one: readonly Item[],
  other: readonly Item[],
  isSame: (one: Item, other: Item) => boolean,
): readonly [start: number, end: number] {
  const shorter = Math.min(one.length, other.length);
  let start = 0;
  while (start < shorter && isSame(one[start] as Item, other[start] as Item)) start += 1;
  let end = 0;
  while (end < shorter - start && isSame(one.at(-1 - end) as Item, other.at(-1 - end) as Item)) end += 1;
  return [start, end];
}

/** A note's paragraphs, headings and lists. Text that stands outside of them gets a paragraph of its own. */
export function linesOf(html: string): readonly string[] {
  const lines: Element[] = [];
  let isOpen = false;
  for (const node of [...parseHtml(html).childNodes]) {
    const isBlock = node instanceof Element && node.matches(BLOCKS);
    if (!isOpen && !isBlock) {
      if (!node.textContent?.trim()) continue; // Only how the HTML is written.
      lines.push(document.createElement('div'));
    }
    if (isBlock) lines.push(node);
    else lines.at(-1)?.append(node);
    isOpen = !isBlock;
  }
  return lines.map(({ outerHTML }) => outerHTML);
}

/** Puts the lines into the editor. Those that are there already stay, with the caret that may stand in them. */
export function showLines(editor: HTMLElement, lines: readonly string[]): void {
  const before = [...editor.childNodes];
  const after = [...parseHtml(lines.join('') || '<div><br></div>').childNodes];
  const [start, end] = sameEnds(before, after, (one, other) => one.isEqualNode(other));
  for (const node of before.slice(start, before.length - end)) node.remove();
  const next = before[before.length - end] ?? null;
  for (const node of after.slice(start, after.length - end)) editor.insertBefore(node, next);
}
