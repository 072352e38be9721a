import { showToast } from './toasts.ts';

/** The host imports only paths that its own picker has handed out, so a drop only points the user to the picker. */
export function answerDrops(zone: HTMLElement, hint: string): void {
  zone.addEventListener('dragover', (event) => {
    event.preventDefault();
    zone.classList.add('drag-over');
  });
  for (const type of ['dragleave', 'dragend', 'drop']) {
    zone.addEventListener(type, () => zone.classList.remove('drag-over'));
  }
  zone.addEventListener('drop', (event) => {
    event.preventDefault();
    showToast(hint, 'info', 5000);
  });
}
