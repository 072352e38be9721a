/** Drops the numbers that the points of a list have anyway, so that it counts on when somebody adds one. */
export function dropCountedNumbers(list: Element): void {
  let next = Number(list.getAttribute('start') ?? 1);
  for (const point of list.querySelectorAll(':scope > li')) {
    const number = Number(point.getAttribute('value') ?? next);
    if (number === next) point.removeAttribute('value');
    next = number + 1;
  }
}

/** For Enter in a list: the browser gives the new point the number of the one that it splits. */
export function countOnAfterEnter(editor: HTMLElement): void {
  const { anchorNode } = getSelection() ?? {};
  const within = anchorNode instanceof Element ? anchorNode : anchorNode?.parentElement;
  const list = within?.closest('ol');
  if (!list || !editor.contains(list)) return;
  dropCountedNumbers(list);
  const points = new Set<Element | null>(list.children);
  const dropSecond = () => {
    for (const point of list.querySelectorAll(':scope > li[value]')) {
      const above = point.previousElementSibling;
      const isSplit = !points.has(point) || !points.has(above);
      if (isSplit && above?.getAttribute('value') === point.getAttribute('value')) {
        point.removeAttribute('value');
      }
    }
  };
  // Runs before the note is read for saving.
  editor.addEventListener('input', dropSecond, { capture: true, once: true });
}
