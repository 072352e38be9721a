import { nearestIndexOf } from '../../src/shared/text.ts';

/** Draws in the shown view. Text that the user has selected there is selected again if its elements were replaced. */
export function keepSelection(draw: () => void): void {
  const view = document.querySelector('.view.active');
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
  const text = range?.toString() ?? '';
  if (!view || !selection || !range || !text || !view.contains(range.commonAncestorContainer)) {
    draw();
    return;
  }
  const above = document.createRange();
  above.setStart(view, 0);
  above.setEnd(range.startContainer, range.startOffset);
  const place = above.toString().length;
  const isBackward =
    selection.anchorNode !== range.startContainer || selection.anchorOffset !== range.startOffset;

  draw();
  if (selection.rangeCount && selection.getRangeAt(0).toString() === text) return;
  const content = view.textContent;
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
  const texts = document.createTreeWalker(view, NodeFilter.SHOW_TEXT);
  const range = document.createRange();
  const topOf = (text: Node) => {
    range.selectNodeContents(text);
    return range.getBoundingClientRect().top;
  };
  let place = 0;
  while (view.scrollTop && texts.nextNode() && topOf(texts.currentNode) < top) {
    place += (texts.currentNode as Text).length;
  }
  const first = texts.currentNode;
  const [before, line] = [topOf(first), view.textContent.slice(place, place + LINE)];

  draw();
  if (first.isConnected) return;
  const found = nearestIndexOf(view.textContent, line, place);
  if (found >= 0) view.scrollTop += topOf(pointAt(view, found, 1)[0]) - before;
}

/** The place in the element's text, with at least `rest` more characters behind it in the same node. */
function pointAt(element: Element, offset: number, rest: number): [node: Node, offset: number] {
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  let left = offset;
  while (texts.nextNode()) {
    const { length } = texts.currentNode as Text;
    if (left + rest <= length) return [texts.currentNode, left];
    left -= length;
  }
  return [element, element.childNodes.length];
}
