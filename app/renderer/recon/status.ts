import { el } from '../page/elements.ts';
import { showToast } from '../page/toasts.ts';

let shown: Element | null = null;

/** Shows a short message on what happens in the session, in place of the one before. */
export function showStatus(...toast: Parameters<typeof showToast>): void {
  shown?.remove();
  showToast(...toast);
  shown = el('toast-container').lastElementChild;
}
