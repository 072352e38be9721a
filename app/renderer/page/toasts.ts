import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { el, icon, make } from './elements.ts';
import { isLocked } from './session.ts';

const ICONS = {
  success: 'circle-check',
  error: 'circle-xmark',
  warning: 'triangle-exclamation',
  info: 'circle-info',
} as const;

const FADE_MS = 320;

/** A button that stands beside the message of a toast, or in a row of File activity. */
export interface ResultAction {
  readonly label: string;
  readonly run: () => unknown;
}

/** Tells the user about an outcome, for a few seconds. */
export function showToast(
  message: string,
  type: keyof typeof ICONS = 'info',
  duration = 4000,
  action?: ResultAction,
): void {
  if (isLocked()) return; // Work that ends now is shown in File activity when its user returns.
  const text = showHiddenControls(message); // The message may quote a file name.
  const toast = make(
    'div',
    { class: `toast ${type}`, role: 'status', 'aria-live': 'polite', 'aria-atomic': 'true' },
    icon(ICONS[type]),
    make('span', {}, text),
  );
  if (action) toast.append(actionButton(action));
  const container = el('toast-container');
  // Said again, it takes the place of the earlier one and has its full time.
  for (const shown of [...container.children]) {
    if (shown.className === toast.className && shown.textContent === toast.textContent) shown.remove();
  }
  container.append(toast);
  setTimeout(() => {
    toast.ariaHidden = 'true';
    toast.style.opacity = '0';
    setTimeout(() => toast.remove(), FADE_MS);
  }, duration);
}

function actionButton({ label, run }: ResultAction): HTMLElement {
  const button = make('button', { type: 'button', class: 'btn btn-sm' }, label);
  button.addEventListener('click', () => void run());
  return button;
}
