import { keepDraft, readTexts, restoreDraft } from './dialog-drafts.ts';
import { keepFocus } from './keep-focus.ts';
import { onMarkup } from './markup.ts';
import { onListUnsaved } from './pending-edits.ts';
import { onSessionEnd } from './session.ts';

interface ModalOptions {
  /** Selector of the element to focus first. Defaults to the first control. */
  readonly initialFocus?: string;
  /** The element to focus after closing. Defaults to the one focused before. */
  readonly returnFocus?: HTMLElement;
  /** The id of the dialog's title. */
  readonly labelledBy?: string;
  /** Escape does nothing while this returns true. */
  readonly staysOpen?: () => boolean;
  /** Called instead of closing the dialog on Escape, or on a press beside it. */
  readonly onEscape?: () => void;
  /** Whether closing the dialog would lose something. Defaults to whether the user has typed text into it. */
  readonly isEdited?: () => boolean;
  /**
   * What the user writes about here, such as "custody event 12". What was typed when the workstation locked comes back
   * when the same user opens a dialog about the same thing.
   */
  readonly about?: string | undefined;
  readonly onClose?: (reason: string) => void;
}

interface OpenModal extends ModalOptions {
  readonly modal: HTMLElement;
  readonly returnFocus: HTMLElement;
  /** What each field held when it first got the focus. */
  readonly textsBefore: Map<TextField, string>;
  /** What its fields held when it opened. */
  readonly shownFirst: ReturnType<typeof readTexts>;
}

type TextField = HTMLInputElement | HTMLTextAreaElement;

/** Fields whose text is a part of the record. A search or a password is quickly typed again. */
const TEXT_FIELDS = ':is(input:not([type="search"], [type="password"], [role="combobox"]), textarea)';

/** In the order in which they were opened: the last one is on top. */
let openModals: readonly OpenModal[] = [];
/** The elements made inert behind the top dialog. */
const isolated = new Set<HTMLElement>();

interface Needs {
  /** Asks before typed text is dropped. */
  readonly confirmDiscard: () => Promise<boolean>;
  /** Shows typed text that can't be stored any more. */
  readonly giveBack: (reason: string, typed: string) => unknown;
}

/** Passed in, since they show dialogs themselves. */
let needs: Needs;

const TAB_STOPS =
  ':is(:is(button, input, select, textarea):enabled, a[href], summary, [contenteditable="true"], [tabindex]):not([tabindex="-1"])';

/**
 * Accessible dialogs: the page behind is inert, Tab stays inside, Escape closes the top one, and the focus returns to
 * where it was. Markup closes a dialog with the action `dismiss-dialog`, and at a press on its backdrop with
 * `dismiss-on-backdrop`.
 */
export const qelModalAccessibility = Object.freeze({
  init(given: Needs): void {
    needs = given;
    onSessionEnd(() => {
      for (const { modal } of openModals.toReversed()) {
        closeModal(modal, { reason: 'session-end', restoreFocus: false });
      }
    });
    onListUnsaved(() => {
      const top = openModals.at(-1);
      return top !== undefined && isEdited(top) && 'what you typed in the open dialog';
    });
    document.addEventListener('focusin', ({ target }) => {
      if (target instanceof Element) noteTextBefore(target);
    });
    onMarkup('data-qel-action', {
      'dismiss-dialog': (button) => closeModal(button.closest('.modal') as HTMLElement),
    });
    onMarkup('data-qel-mousedown', {
      'dismiss-on-backdrop'(modal, event) {
        // The second half of a double click lands here when the first one has opened the dialog.
        if (event.target !== modal || event.detail > 1) return;
        event.preventDefault(); // Otherwise the click would take the focus from the element that it returns to.
        return leaveTopModal();
      },
    });
  },
  open: openModal,
  close: closeModal,
  getActiveModal: (): HTMLElement | null => openModals.at(-1)?.modal ?? null,
});

function noteTextBefore(field: Element): void {
  const texts = openModals.at(-1)?.textsBefore;
  if (!field.matches(TEXT_FIELDS) || texts?.has(field as TextField)) return;
  texts?.set(field as TextField, (field as TextField).value);
}

/** Shows a dialog, a child of the body, on top of the others. Returns a function that closes it. */
function openModal(modal: HTMLElement, options: ModalOptions = {}): () => void {
  if (!openModals.some((one) => one.modal === modal)) {
    const { returnFocus = document.activeElement as HTMLElement } = options;
    const shownFirst = readTexts(modal);
    openModals = [...openModals, { ...options, modal, returnFocus, textsBefore: new Map(), shownFirst }];
    modal.hidden = false;
    // A dialog opened over another one is drawn over it, wherever the two stand in the document.
    modal.style.zIndex = openModals.length > 1 ? `calc(var(--layer-dialog) + ${openModals.length})` : '';
    modal.role = 'dialog';
    modal.ariaModal = 'true';
    modal.tabIndex = -1;
    if (options.labelledBy) modal.setAttribute('aria-labelledby', options.labelledBy);
    isolateTopModal();
    const left = options.about && restoreDraft(options.about, noteTextBefore);
    const title = document.getElementById(options.labelledBy ?? '')?.textContent;
    if (left) needs.giveBack(`This has changed since you typed in “${title}”.`, left);
  }
  if (!modal.contains(document.activeElement)) focusFirst(modal, options.initialFocus);
  return () => void closeModal(modal);
}

/** Returns false for a dialog that isn't open. */
function closeModal(modal: HTMLElement, { reason = 'close', restoreFocus = true } = {}): boolean {
  const closed = openModals.find((one) => one.modal === modal);
  if (!closed) return false;
  openModals = openModals.filter((one) => one !== closed);
  if (closed.about && reason === 'session-end') keepDraft(closed.about, modal, closed.shownFirst);
  // A hidden field would keep the focus until the next frame and swallow the next shortcut.
  if (modal.contains(document.activeElement)) (document.activeElement as HTMLElement).blur();
  modal.hidden = true;
  releaseDialog(modal); // The work may go on behind it, and it can open again at once.
  isolateTopModal();
  try {
    closed.onClose?.(reason);
  } catch (error) {
    console.error('Modal close callback failed', error);
  }
  if (restoreFocus) {
    const { returnFocus } = closed;
    // If the element was redrawn meanwhile, find it by its id.
    const target = returnFocus.isConnected ? returnFocus : document.getElementById(returnFocus.id);
    target?.focus({ preventScroll: true });
    // If it is gone or disabled, focus the dialog beneath.
    const top = openModals.at(-1);
    if (!top) keepFocus(null);
    else if (!top.modal.contains(document.activeElement)) focusFirst(top.modal, top.initialFocus);
  }
  return true;
}

/** Toasts are not made inert, so that screen readers still announce them. */
function isolateTopModal(): void {
  for (const element of isolated) element.inert = false;
  isolated.clear();
  const top = openModals.at(-1)?.modal;
  if (!top) return;
  for (const element of document.body.children as HTMLCollectionOf<HTMLElement>) {
    if (element.inert || element === top || element.id === 'toast-container') continue;
    element.inert = true;
    isolated.add(element);
  }
}

function focusFirst(modal: HTMLElement, initialFocus?: string): void {
  const first = initialFocus ? modal.querySelector<HTMLElement>(initialFocus) : tabStopsOf(modal)[0];
  (first ?? modal).focus({ preventScroll: true });
}

const tabStopsOf = (modal: HTMLElement): readonly HTMLElement[] =>
  [...modal.querySelectorAll<HTMLElement>(TAB_STOPS)].filter(
    (one) => one.checkVisibility({ visibilityProperty: true }) && !one.closest('[inert]'),
  );

const boxOf = (modal: HTMLElement) => modal.querySelector<HTMLElement>(':scope > .modal-box');

/**
 * For the work of a dialog's Save button: the dialog stays open and as it is until the work has ended. What it has asked
 * of the host can't be withdrawn, and what was typed since would be lost when the dialog closes.
 */
export async function holdDialog<Result>(modal: HTMLElement, work: () => Result): Promise<Awaited<Result>> {
  const box = boxOf(modal) as HTMLElement;
  const focused = document.activeElement as HTMLElement;
  modal.focus({ preventScroll: true }); // An element that becomes inert loses the focus to the page behind.
  box.inert = true;
  try {
    return await work();
  } finally {
    releaseDialog(modal);
    if (document.activeElement === modal) focused.focus({ preventScroll: true });
  }
}

function releaseDialog(modal: HTMLElement): void {
  const box = boxOf(modal);
  if (box) box.inert = false;
}

/** Whether the user has typed text into the top dialog. A read-only field is being stored. */
export const hasTypedText = (): boolean =>
  [...(openModals.at(-1)?.textsBefore ?? [])].some(
    ([field, before]) => field.isConnected && !field.readOnly && field.value.trim() !== before.trim(),
  );

const isEdited = (top: OpenModal): boolean => (top.isEdited ?? hasTypedText)();

/**
 * Escape, or a press beside the dialog, often happens by mistake, so it drops typed text only after a question. Cancel
 * drops it at once.
 */
async function leaveTopModal(): Promise<void> {
  const top = openModals.at(-1);
  if (!top || top.staysOpen?.() || boxOf(top.modal)?.inert) return;
  if (top.onEscape) return top.onEscape();
  if (isEdited(top) && !(await needs.confirmDiscard())) return;
  if (openModals.at(-1) === top) closeModal(top.modal, { reason: 'escape' });
}

/** Runs in the capture phase, before the page's key listeners. */
export function keepKeysInModal(event: KeyboardEvent): void {
  const top = openModals.at(-1);
  // The open list of a select has the focus on an option, and handles Escape and Tab itself.
  if (!top || event.target instanceof HTMLOptionElement) return;
  if (event.key === 'Escape') {
    void leaveTopModal();
    if (openModals.at(-1) !== top) consume(event);
  }
  if (event.key !== 'Tab') return;
  const stops = tabStopsOf(top.modal);
  const at = stops.indexOf(document.activeElement as HTMLElement);
  const isLeaving = event.shiftKey ? at <= 0 : at === -1 || at === stops.length - 1;
  if (!isLeaving) return;
  consume(event);
  (stops.at(event.shiftKey ? -1 : 0) ?? top.modal).focus();
}

/** Stops the event for all other listeners. */
function consume(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
