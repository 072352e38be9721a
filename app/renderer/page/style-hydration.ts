/** Carries an element's style in HTML text, where the content security policy forbids style attributes. */
const STYLE = 'data-qel-style';

/** Applies those styles, now and whenever such markup is added. */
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
