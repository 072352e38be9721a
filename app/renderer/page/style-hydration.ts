/** Carries an element's style in markup that was written as text: the page's policy allows no style attributes there. */
const STYLE = 'data-qel-style';

/** Gives the styles to their elements, now and whenever such markup comes into the page. */
export function startStyleHydration(): void {
  hydrateStyles(document.documentElement);
  const observer = new MutationObserver((changes) => {
    for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
      if (node instanceof Element) hydrateStyles(node);
    }
  });
  observer.observe(document.documentElement, { childList: true, subtree: true });
}

function hydrateStyles(root: Element): void {
  for (const element of [root, ...root.querySelectorAll(`[${STYLE}]`)] as (HTMLElement | SVGElement)[]) {
    const style = element.getAttribute(STYLE);
    if (style === null) continue;
    element.style.cssText = style;
    element.removeAttribute(STYLE);
  }
}
