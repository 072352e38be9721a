import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { el, icon, make } from './elements.ts';
import { isTextField } from './role-gates.ts';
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

export const qelToasts = Object.freeze({
  init: () => document.addEventListener('selectionchange', placeToasts),
});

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
  placeToasts();
  setTimeout(() => {
    toast.ariaHidden = 'true';
    toast.style.opacity = '0';
    setTimeout(() => toast.remove(), FADE_MS);
  }, duration);
}

/** Toasts stand at the bottom of the window, but at its top while the user types in the lower half. */
function placeToasts(): void {
  const field = document.activeElement as HTMLElement | null;
  const isTyping = field !== null && isTextField(field);
  const { top, bottom } = isTyping ? placeOfCaret(field) : { top: 0, bottom: 0 };
  el('toast-container').classList.toggle('at-top', top + bottom > innerHeight);
}

/** In a long text, the line that holds the caret; otherwise the field. */
function placeOfCaret(field: HTMLElement): DOMRect {
  const selection = field.isContentEditable ? getSelection() : null;
  const line = selection?.rangeCount ? selection.getRangeAt(0).getBoundingClientRect() : undefined;
  if (line?.height) return line;
  const node = selection?.anchorNode; // An empty line has no caret to measure.
  return (node instanceof HTMLElement ? node : field).getBoundingClientRect();
}

function actionButton({ label, run }: ResultAction): HTMLElement {
  const button = make('button', { type: 'button', class: 'btn btn-sm' }, label);
  button.addEventListener('click', () => void run());
  return button;
}
