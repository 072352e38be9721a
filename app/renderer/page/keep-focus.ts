/**
 * When nothing has the focus any more: gives it back to this element, or to the shown view if that is gone. Otherwise
 * Tab would begin at the top of the page, and a screen reader would read nothing.
 */
export function keepFocus(lost: Element | null): void {
  for (const place of [lost, document.querySelector('.view.active')]) {
    if (!hasFocus()) (place as HTMLElement | null)?.focus({ preventScroll: true });
  }
}

/** Draws. If that replaces the focused element, the new one of the same markup gets the focus. */
export function keepFocusWhile(draw: () => void): void {
  const focused = document.activeElement as HTMLElement | null;
  draw();
  if (!focused || focused.isConnected) return;
  const markupOf = ({ id, dataset }: HTMLElement) => JSON.stringify([id, { ...dataset }]);
  const elements = document.querySelectorAll<HTMLElement>(`.view.active ${focused.localName}`);
  const same = [...elements].filter((one) => markupOf(one) === markupOf(focused));
  if (same[0] && same.length === 1) keepFocus(same[0]); // Never another row's button.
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
