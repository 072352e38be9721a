/** Captions of the graph, cut and placed alike on the page and in the PDF. Lengths count UTF-16 code units. */
import { withoutNumber } from '../cases/namesakes.ts';
import type { Point } from './geometry.ts';

/** The room that a printed node needs for its circle and two lines of caption, with its point at the centre. */
export const NODE_WIDTH = 184;
export const NODE_HEIGHT = 108;

const LINE = 22;
const SEPARATOR = /[\s_\-./]/;

/** The start of a text. It is one unit shorter where it would otherwise end within a character. */
export const cutText = (text: string, length: number): string =>
  text.slice(0, length).replace(/[\ud800-\udbff]$/, '');

/**
 * Breaks a label into at most two lines. Of a long one, the second line shows the end, which tells files apart. The number
 * of a namesake, as in "Unknown Male (no. 16)", stays whole.
 */
export function wrapCaption(label: string, longest = LINE): readonly string[] {
  const text = label.trim();
  if (text.length <= longest) return [text];
  const name = withoutNumber(text);
  const isNumbered = name !== text;
  if (isNumbered && name.length <= longest) return [name, text.slice(name.length).trim()];

  const breakAfter = (start: string) => [start.trimEnd(), text.slice(start.length).trim()] as const;
  const fullLine = cutText(text, longest);
  const shortest = Math.ceil(longest / 3);
  const upToSeparator = new RegExp(`^.{${shortest - 1},${longest - 1}}${SEPARATOR.source}`, 's');
  const lines = breakAfter(upToSeparator.exec(text)?.[0] ?? fullLine);
  const [first, rest] = lines;
  if (rest.length <= longest) return lines;
  if (text.length <= 2 * longest && !isNumbered) return breakAfter(fullLine);

  const end = rest.slice(1 - longest).replace(/^[\udc00-\udfff]/, '');
  const separator = end.search(SEPARATOR);
  return [first, `…${separator < shortest ? end.slice(separator + 1) : end}`];
}

/** An edge that leaves its node less steeply passes beside the node's caption. */
const STEEP = 0.3;

/** Whether a node's edges leave it only downwards: its caption then stands above it, where none of them crosses it. */
export function captionStandsAbove(node: Point, otherEnds: Iterable<Point>): boolean {
  let leadsDown = false;
  for (const { x, y } of otherEnds) {
    const steepness = (y - node.y) / Math.abs(x - node.x);
    if (steepness < -STEEP) return false;
    leadsDown ||= steepness > STEEP;
  }
  return leadsDown;
}
