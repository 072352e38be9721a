import { el } from './elements.ts';
import { keepPresses } from './keep-press.ts';
import { holdKeyboardChoices } from './keyboard-choices.ts';
import { answerMarkup, type MarkupEvents } from './markup.ts';
import { keepKeysInModal } from './modal-accessibility.ts';
import { GUARDED_EVENTS, guardControl } from './role-actions.ts';
import { completeShortYears } from './short-years.ts';
import { answerShortcut } from './shortcuts.ts';

/**
 * Installs the delegated listeners. Order matters, because an earlier one can stop the event: first a press whose control
 * has moved, then the role guard, the open dialog, and controls nested in a clickable element.
 */
export function listenToMarkup(): void {
  keepPresses();
  for (const type of GUARDED_EVENTS) document.addEventListener(type, guardControl, true);
  document.addEventListener('keydown', ignoreHeldEnter, true);
  completeShortYears(); // Before the date is saved.
  holdKeyboardChoices();
  document.addEventListener('keydown', keepKeysInModal, true);
  document.addEventListener('click', answerInnerControl, true);

  document.addEventListener('click', (event) => answerNearest('data-qel-action', event));
  document.addEventListener('click', openCalendar);
  document.addEventListener('keydown', openCalendar);
  document.addEventListener('mousedown', (event) => answerNearest('data-qel-mousedown', event));
  document.addEventListener('keydown', (event) => answerTarget('data-qel-keydown', event));
  document.addEventListener('keydown', activateByKey);
  document.addEventListener('keydown', answerShortcut);
  document.addEventListener('change', (event) => answerTarget('data-qel-change', event));
  document.addEventListener('beforeinput', (event) => answerNearest('data-qel-beforeinput', event));
  document.addEventListener('input', (event) => answerTarget('data-qel-input', event));
  document.addEventListener('wheel', keepNumber, { capture: true, passive: true });
  document.addEventListener('blur', (event) => answerTarget('data-qel-blur', event), true); // `blur` doesn't bubble,
  document.addEventListener('error', replaceImage, true); // and neither does `error`.
}

/**
 * The nearest element that carries the attribute. Text in an editor may come from a mail or a web page, so none of its
 * elements is a control.
 */
function findControl(attribute: string, from: Element): HTMLElement | null {
  const control = from.closest<HTMLElement>(`[${attribute}]`);
  const editor = control?.parentElement?.closest('[contenteditable]');
  return editor ? findControl(attribute, editor) : control;
}

function answerTarget<Attribute extends keyof MarkupEvents>(
  attribute: Attribute,
  event: MarkupEvents[Attribute],
): void {
  const { target } = event;
  if (!(target instanceof HTMLElement) || findControl(attribute, target) !== target) return;
  void answerMarkup(attribute, target, event);
}

function answerNearest<Attribute extends keyof MarkupEvents>(
  attribute: Attribute,
  event: MarkupEvents[Attribute],
): void {
  const control = event.target instanceof Element && findControl(attribute, event.target);
  if (control) void answerMarkup(attribute, control, event);
}

/**
 * Stops the click from reaching the clickable element around the control, also when it lands between the controls of
 * a group.
 */
function answerInnerControl(event: MouseEvent): void {
  if (!(event.target instanceof Element)) return;
  const control = findControl('data-bridge-action', event.target);
  if (control || event.target.closest('[data-bridge-stop-prop]')) event.stopPropagation();
  if (!control) return;
  event.preventDefault();
  void answerMarkup('data-bridge-action', control, event);
}

const CALENDAR_WIDTH = 28;

/** A click on the calendar in a date field, or Alt and the down arrow, opens the browser's calendar. */
function openCalendar(event: MouseEvent | KeyboardEvent): void {
  const { target } = event;
  if (!(target instanceof HTMLInputElement) || !/^date/.test(target.type)) return;
  if (!target.matches(':enabled:read-write')) return;
  const isWanted =
    event instanceof KeyboardEvent
      ? event.altKey && event.key === 'ArrowDown'
      : event.offsetX > target.clientWidth - CALENDAR_WIDTH;
  if (!isWanted) return;
  event.preventDefault();
  target.showPicker();
}

/** The wheel would count a number field up or down that has the focus, while the user only wants to scroll. */
function keepNumber({ target }: WheelEvent): void {
  if (target instanceof HTMLInputElement && target.type === 'number') target.blur();
}

/** An Enter held too long would press the button that a new dialog gives the focus to. Only text takes its repeats. */
function ignoreHeldEnter(event: KeyboardEvent): void {
  if (event.key !== 'Enter' || !event.repeat || !(event.target instanceof HTMLElement)) return;
  if (event.target.isContentEditable || event.target instanceof HTMLTextAreaElement) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** Enter and Space click an element that acts as a button. Keys pressed in a control nested in it are left alone. */
function activateByKey(event: KeyboardEvent): void {
  const { key, target } = event;
  if ((key !== 'Enter' && key !== ' ') || !(target instanceof HTMLElement)) return;
  if (target.dataset.qelActivatable !== 'true') return;
  event.preventDefault();
  if (!event.repeat) target.click();
}

/** Hides an image that fails to load, and shows its fallback. */
function replaceImage({ target }: Event): void {
  if (!(target instanceof HTMLImageElement)) return;
  const { qelHideOnError, qelImageFallback } = target.dataset;
  target.hidden ||= qelHideOnError === 'true' || qelImageFallback !== undefined;
  if (qelImageFallback) el(qelImageFallback).hidden = false;
}
