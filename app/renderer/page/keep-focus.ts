/**
 * When nothing has the focus any more: gives it back to this element, or to the shown view if that is gone. Otherwise
 * Tab would begin at the top of the page, and a screen reader would read nothing.
 */
export function keepFocus(lost: Element | null): void {
  for (const place of [lost, document.querySelector('.view.active')]) {
    if (!hasFocus()) (place as HTMLElement | null)?.focus({ preventScroll: true });
  }
}

/** What has just been hidden or disabled loses the focus only with the next frame. */
function hasFocus(): boolean {
  const focused = document.activeElement;
  if (!focused || focused === document.body) return false;
  return focused.checkVisibility() && !focused.matches(':disabled');
}

/**
 * For buttons that are disabled or hidden as soon as they are pressed, and so drop the focus: gives it to the nearest other
 * one of the group. `focused` had it before the buttons were drawn.
 */
export function passFocusOn(focused: Element | null, group: HTMLElement): void {
  if (!group.contains(focused) || !focused?.matches(':disabled, [hidden]')) return;
  const next = 'button:enabled:not([hidden])';
  const nearest = focused.parentElement?.querySelector<HTMLElement>(next);
  (nearest ?? group.querySelector<HTMLElement>(next))?.focus({ preventScroll: true });
}
