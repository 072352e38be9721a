import { nearestIndexOf } from '../../src/shared/text.ts';

/**
 * Draws in the shown view. Text that the user has selected there is selected again if its elements were replaced. What can
 * be edited keeps its own selection: the same words may stand in a colleague's line, and would be typed over.
 */
export function keepSelection(draw: () => void): void {
  const view = document.querySelector('.view.active');
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
  const text = range?.toString() ?? '';
  const isShown = view?.contains(range?.commonAncestorContainer ?? null);
  if (!view || !selection || !range || !text || !isShown || isEditable(range.commonAncestorContainer)) {
    draw();
    return;
  }
  const above = textsOf(view).filter((one) => range.comparePoint(one, one.length) < 0);
  const place = lengthOf(above) + (range.startContainer instanceof Text ? range.startOffset : 0);
  const isBackward =
    selection.anchorNode !== range.startContainer || selection.anchorOffset !== range.startOffset;

  draw();
  if (selection.rangeCount && selection.getRangeAt(0).toString() === text) return;
  const content = contentOf(view);
  const found = nearestIndexOf(content, text, place);
  if (found < 0) return;
  const [start, end] = [pointAt(view, found, 1), pointAt(view, found + text.length, 0)];
  if (isBackward) selection.setBaseAndExtent(...end, ...start);
  else selection.setBaseAndExtent(...start, ...end);
}

/** Enough text to tell a line from others like it. */
const LINE = 200;

/** Draws in a view that scrolls. The line at its top stays there if its elements were replaced. */
export function keepScrolled(view: HTMLElement, draw: () => void): void {
  const { top } = view.getBoundingClientRect();
  const texts = textsOf(view);
  const range = document.createRange();
  const topOf = (text: Node) => {
    range.selectNodeContents(text);
    return range.getBoundingClientRect().top;
  };
  const first = (view.scrollTop && texts.find((text) => topOf(text) >= top)) || view;
  const place = first instanceof Text ? lengthOf(texts.slice(0, texts.indexOf(first))) : 0;
  const [before, line] = [topOf(first), contentOf(view).slice(place, place + LINE)];

  draw();
  if (first.isConnected) return;
  const found = nearestIndexOf(contentOf(view), line, place);
  if (found >= 0) view.scrollTop += topOf(pointAt(view, found, 1)[0]) - before;
}

const EDITABLE = '[contenteditable]:not([contenteditable="false"])';

const isEditable = (node: Node): boolean =>
  Boolean((node instanceof Element ? node : node.parentElement)?.closest(EDITABLE));

/** The texts of an element, without those that can be edited in it. */
function textsOf(element: Element): readonly Text[] {
  const nodes = document.createTreeWalker(element, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) => {
    if (node instanceof Text) return NodeFilter.FILTER_ACCEPT;
    return (node as Element).matches(EDITABLE) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP;
  });
  const texts: Text[] = [];
  while (nodes.nextNode()) texts.push(nodes.currentNode as Text);
  return texts;
}

const lengthOf = (texts: readonly Text[]): number => texts.reduce((sum, { length }) => sum + length, 0);
const contentOf = (element: Element): string =>
  textsOf(element)
    .map(({ data }) => data)
    .join('');

/** The place in the element's text, with at least `rest` more characters behind it in the same node. */
export function pointAt(element: Element, offset: number, rest: number): [node: Node, offset: number] {
  let left = offset;
  for (const text of textsOf(element)) {
    if (left + rest <= text.length) return [text, left];
    left -= text.length;
  }
  return [element, element.childNodes.length];
}
