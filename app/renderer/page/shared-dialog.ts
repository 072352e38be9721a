import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { icon, make } from './elements.ts';
import { hasTypedText, qelModalAccessibility } from './modal-accessibility.ts';
import { onSessionEnd } from './session.ts';

export interface DbModal {
  readonly title: string;
  /** A string is shown as one paragraph with its line breaks. */
  readonly body?: string | readonly HTMLElement[];
  readonly tone?: keyof typeof ICONS;
  readonly confirmLabel: string;
  readonly cancelLabel?: string;
  /**
   * Must hide the dialog, show the next one, or leave this one open for a correction. While it runs, the dialog can't
   * be dismissed: what it has asked of the host can't be withdrawn.
   */
  readonly onConfirm: () => unknown;
  /** Runs instead of hiding the dialog when the user dismisses it. */
  readonly onDismiss?: () => void;
  /** Runs once when the dialog is hidden or replaced by another. */
  readonly onHidden?: () => void;
  /** Whether Cancel, Escape and a click on the backdrop hide it. */
  readonly dismissible?: boolean;
  readonly showCancel?: boolean;
  readonly restoreFocus?: boolean;
  /** What the typed text is about, so that it outlasts a workstation lock (`page/modal-accessibility.ts`). */
  readonly about?: string;
}

/**
 * `warning` is for a step to think about, `danger` for a failure or for what can't be undone. Both open with the focus
 * on Cancel, unless there is a field to fill in.
 */
const ICONS = {
  accent: [],
  success: ['circle-check'],
  warning: ['triangle-exclamation'],
  danger: ['circle-exclamation'],
} as const;

let shown: (DbModal & { readonly isInterjected?: boolean }) | null = null;
const waitingForHidden: (() => void)[] = [];

// A lock keeps what was typed in the dialog behind a question, so that dialog returns before all dialogs close.
onSessionEnd(() => {
  while (shown?.isInterjected) shown.onDismiss?.();
});

/** What is asked where typed text would be dropped. */
export const DISCARD_QUESTION = {
  title: 'Discard what you typed?',
  body: 'It has not been saved.',
  tone: 'warning',
  confirmLabel: 'Discard',
} as const;

/** Shows the shared dialog for questions, notices and small editors, replacing the one on screen. */
export function showDbModal(dialog: DbModal): void {
  const replaced = shown;
  shown = dialog;
  const overlay = document.getElementById('db-modal') ?? addOverlay();
  overlay.replaceChildren(boxOf(dialog));
  qelModalAccessibility.open(overlay, {
    labelledBy: 'db-modal-title',
    about: dialog.about,
    initialFocus: `#db-modal-body :is(input, select, textarea, button, a), ${firstButton(dialog)}`,
    onEscape: leave,
    onClose() {
      overlay.remove();
      const gone = shown;
      shown = null;
      gone?.onHidden?.();
      for (const wake of waitingForHidden.splice(0)) wake();
    },
  });
  replaced?.onHidden?.();
}

/** Resolves when no shared dialog is shown, also not one that follows the present one at once. */
export async function whenDbModalIsFree(): Promise<void> {
  while (shown) {
    await new Promise((resolve) => waitingForHidden.push(() => setTimeout(resolve)));
  }
}

export function hideDbModal(reason = 'dismissed'): void {
  const overlay = document.getElementById('db-modal');
  if (overlay) qelModalAccessibility.close(overlay, { reason, restoreFocus: shown?.restoreFocus !== false });
}

const hasCancel = ({ dismissible = true, showCancel = true }: DbModal): boolean => dismissible && showCancel;

function firstButton(dialog: DbModal): string {
  const isRisky = dialog.tone === 'warning' || dialog.tone === 'danger';
  return isRisky && hasCancel(dialog) ? '.db-modal-footer .btn-ghost' : '#db-modal-confirm';
}

function dismiss(): void {
  const isWorking = document.getElementById('db-modal-confirm')?.ariaBusy === 'true';
  if (shown?.dismissible === false || isWorking) return;
  if (shown?.onDismiss) shown.onDismiss();
  else hideDbModal();
}

/**
 * Escape, or a press beside the dialog, drops typed text only after a question, which takes the dialog's place. The one
 * line of a prompt is quickly typed again.
 */
function leave(): void {
  const overlay = document.getElementById('db-modal');
  const isWorking = document.getElementById('db-modal-confirm')?.ariaBusy === 'true';
  const [field, ...others] = overlay?.querySelectorAll('input, textarea') ?? [];
  const isPrompt = field instanceof HTMLInputElement && !others.length;
  if (!shown || !overlay || isWorking || isPrompt || !hasTypedText()) {
    dismiss();
    return;
  }
  interjectDbModal({ ...DISCARD_QUESTION, onConfirm: () => hideDbModal() });
}

/** Asks a question in place of the open dialog, if there is one, which returns as it was unless the user confirms. */
export function interjectDbModal(question: DbModal): void {
  const overlay = document.getElementById('db-modal');
  const kept = shown;
  if (!overlay || !kept) {
    showDbModal(question);
    return;
  }
  const box = [...overlay.children];
  const focused = document.activeElement as HTMLElement;
  shown = {
    restoreFocus: kept.restoreFocus !== false,
    ...question,
    isInterjected: true,
    onHidden() {
      question.onHidden?.();
      kept.onHidden?.();
    },
    onDismiss() {
      shown = kept;
      overlay.replaceChildren(...box);
      focused.focus();
      question.onHidden?.();
    },
  };
  overlay.replaceChildren(boxOf(shown));
  overlay.querySelector<HTMLElement>(firstButton(shown))?.focus();
}

function addOverlay(): HTMLElement {
  const overlay = make('div', {
    class: 'modal',
    id: 'db-modal',
    'aria-describedby': 'db-modal-body',
    'data-qel-mousedown': 'dismiss-on-backdrop',
  });
  document.body.append(overlay);
  return overlay;
}

function boxOf(dialog: DbModal): HTMLElement {
  const { title, body = '', tone = 'accent', confirmLabel, cancelLabel = 'Cancel' } = dialog;
  const canCancel = hasCancel(dialog);
  const cancel = make('button', { type: 'button', class: 'btn btn-ghost', hidden: !canCancel }, cancelLabel);
  cancel.addEventListener('click', dismiss);
  // The red button is for irreversible actions, not for acknowledging a failure.
  const look = tone === 'danger' && canCancel ? 'btn-danger' : 'btn-primary';
  const confirm = make(
    'button',
    { type: 'button', class: `btn ${look} shows-busy`, id: 'db-modal-confirm' },
    confirmLabel,
  );
  confirm.addEventListener('click', () => runOnce(confirm, () => holdTexts(box, dialog.onConfirm)));

  const box = make(
    'div',
    { class: 'modal-box' },
    make(
      'div',
      { class: `modal-header tone-${tone}` },
      ...ICONS[tone].map(icon),
      make('h2', { class: 'modal-title', id: 'db-modal-title' }, showHiddenControls(title)),
    ),
    make(
      'div',
      { class: 'modal-body', id: 'db-modal-body' },
      ...(typeof body === 'string' ? [make('p', {}, showHiddenControls(body))] : body),
    ),
    make('div', { class: 'db-modal-footer' }, cancel, confirm),
  );
  return box;
}

/** What was typed since would be lost when the dialog closes. The work may still point to a field with a mistake. */
async function holdTexts(box: HTMLElement, work: () => unknown): Promise<void> {
  const fields = box.querySelectorAll<HTMLInputElement>(':is(input, textarea):not([readonly])');
  const hold = (isHeld: boolean) => {
    for (const field of fields) field.readOnly = isHeld;
  };
  hold(true);
  try {
    await work();
  } finally {
    hold(false);
  }
}

/**
 * For a button whose work takes a while: ignores further presses until the work has finished. The button keeps the
 * focus; with the class `shows-busy` it shows a spinner.
 */
export async function runOnce(button: HTMLElement, work: () => unknown): Promise<void> {
  if (button.ariaBusy) return;
  button.ariaBusy = 'true';
  try {
    await work();
  } finally {
    button.ariaBusy = null;
  }
}
