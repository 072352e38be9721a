/**
 * When nothing has the focus any more: gives it back to this element, or to the shown view if that is gone. Otherwise
 * Tab would begin at the top of the page, and a screen reader would read nothing.
 */
export function keepFocus(lost: Element | null): void {
  for (const place of [lost, document.querySelector('.view.active')]) {
    if (document.activeElement === document.body)
      (place as HTMLElement | null)?.focus({ preventScroll: true });
  }
}
