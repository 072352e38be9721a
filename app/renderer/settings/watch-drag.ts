/** Reports the start and end of the element's drag, and gives it the class `dragging` in between. */
export function watchDrag(element: HTMLElement, onChange: (isDragged: boolean) => void): void {
  let frame = 0;
  element.addEventListener('dragstart', ({ target }) => {
    if (target !== element) return; // Selected text inside the element is being dragged.
    onChange(true);
    frame = requestAnimationFrame(() => element.classList.add('dragging')); // After the drag image is taken.
  });
  element.addEventListener('dragend', () => {
    onChange(false);
    cancelAnimationFrame(frame);
    element.classList.remove('dragging');
  });
}
