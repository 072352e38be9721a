/** Captions of the graph, cut alike on the page and in the PDF. Lengths count UTF-16 code units. */

/** The room that a printed node needs for its circle and two lines of caption, with its point at the centre. */
export const NODE_WIDTH = 184;
export const NODE_HEIGHT = 108;

const LINE = 22;
const SEPARATOR = /[\s_\-./]/;
/** The longest start of a text that ends with a separator and fits on a line, unless that line would be very short. */
const UP_TO_SEPARATOR = /^.{7,21}[\s_\-./]/s;

/** The start of a text. It is one unit shorter where it would otherwise end within a character. */
export const cutText = (text: string, length: number): string =>
  text.slice(0, length).replace(/[\ud800-\udbff]$/, '');

/** Breaks a label into at most two lines. Of a long one, the second line shows the end, which tells files apart. */
export function wrapCaption(label: string): readonly string[] {
  const text = label.trim();
  if (text.length <= LINE) return [text];

  const breakAfter = (start: string) => [start.trimEnd(), text.slice(start.length).trim()] as const;
  const fullLine = cutText(text, LINE);
  const lines = breakAfter(UP_TO_SEPARATOR.exec(text)?.[0] ?? fullLine);
  const [first, rest] = lines;
  if (rest.length <= LINE) return lines;
  if (text.length <= 2 * LINE) return breakAfter(fullLine);

  const end = rest.slice(1 - LINE).replace(/^[\udc00-\udfff]/, '');
  const separator = end.search(SEPARATOR);
  return [first, `…${separator < 8 ? end.slice(separator + 1) : end}`];
}
