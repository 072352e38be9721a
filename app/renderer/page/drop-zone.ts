import { showToast } from './toasts.ts';

/**
 * The host imports only paths that its own picker has handed out, so a drop only points the user to the picker: with a
 * hint, or by opening it.
 */
export function answerDrops(zone: HTMLElement, answer: string | ((event: DragEvent) => void)): void {
  zone.addEventListener('dragover', (event) => {
    event.preventDefault();
    zone.classList.add('drag-over');
  });
  for (const type of ['dragleave', 'dragend', 'drop']) {
    zone.addEventListener(type, () => zone.classList.remove('drag-over'));
  }
  zone.addEventListener('drop', (event) => {
    event.preventDefault();
    if (typeof answer === 'string') showToast(answer, 'info', 5000);
    else answer(event);
  });
}
