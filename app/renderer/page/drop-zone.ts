import { showToast } from './toasts.ts';

/**
 * The host imports only paths that its own picker has handed out, so a drop can only open the picker. The zone is
 * highlighted while something is dragged over it.
 */
export function answerDrops(zone: HTMLElement, answer: (event: DragEvent) => void): void {
  zone.addEventListener('dragover', (event) => {
    event.preventDefault();
    zone.classList.add('drag-over');
  });
  for (const type of ['dragleave', 'dragend', 'drop']) {
    zone.addEventListener(type, () => zone.classList.remove('drag-over'));
  }
  zone.addEventListener('drop', (event) => {
    event.preventDefault();
    answer(event);
  });
}

/** For a zone that opens the picker only by a click: tells so whoever drops a file on it. */
export function refuseDrops(zone: HTMLElement): void {
  zone.addEventListener('dragover', (event) => event.preventDefault()); // Otherwise nothing would hear of the drop.
  zone.addEventListener('drop', (event) => {
    event.preventDefault();
    showToast('Files can’t be dropped here. Click to choose them.', 'info', 5000);
  });
}
