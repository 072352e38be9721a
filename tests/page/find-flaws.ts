import type { Page } from 'puppeteer-core';

/** What a person would find wrong with what the page shows now: texts cut or hard to read, controls without a name. */
export const findFlaws = (page: Page): Promise<string[]> => page.evaluate(flawsInDocument);

/** Runs in the page, and so it brings along everything that it needs. */
function flawsInDocument(): string[] {
  type Colour = readonly [red: number, green: number, blue: number, alpha: number];
  const brush = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });

  function colourOf(css: string): Colour {
    if (!brush) throw new Error('The page can read no colours.');
    brush.clearRect(0, 0, 1, 1);
    brush.fillStyle = css;
    brush.fillRect(0, 0, 1, 1);
    const [red = 0, green = 0, blue = 0, alpha = 0] = brush.getImageData(0, 0, 1, 1).data;
    return [red, green, blue, alpha / 255];
  }
  const mix = (over: Colour, under: Colour): Colour => {
    const part = (index: 0 | 1 | 2) => over[index] * over[3] + under[index] * (1 - over[3]);
    return [part(0), part(1), part(2), 1];
  };
  const groundOf = (element: Element | null): Colour => {
    if (!element) return [255, 255, 255, 1];
    const own = colourOf(getComputedStyle(element).backgroundColor);
    return own[3] === 1 ? own : mix(own, groundOf(element.parentElement));
  };
  function brightnessOf([red, green, blue]: Colour): number {
    const [r = 0, g = 0, b = 0] = [red, green, blue].map((part) => {
      const share = part / 255;
      return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
    });
    return 0.2126 * r + 0.7152 * g + 0.0722 * b;
  }

  const flaws: string[] = [];
  const nameOf = (element: Element) =>
    `${element.tagName.toLowerCase()}${element.id && `#${element.id}`} "${element.textContent?.trim().slice(0, 40)}"`;
  const isShown = (element: Element) =>
    element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) &&
    !element.closest('[inert]');
  const hasOwnText = (element: Element) =>
    [...element.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && node.textContent?.trim());

  if (document.documentElement.scrollWidth > innerWidth) flaws.push('the page scrolls sideways');
  for (const element of document.querySelectorAll<HTMLElement>('body *')) {
    if (!isShown(element)) continue;
    const style = getComputedStyle(element);
    const mayBeCut = style.textOverflow === 'ellipsis' || style.webkitLineClamp !== 'none';
    const isCut = element.clientWidth > 0 && element.scrollWidth > element.clientWidth + 1;
    if (element.getBoundingClientRect().right > innerWidth + 1)
      flaws.push(`beyond the edge: ${nameOf(element)}`);
    if (isCut && !mayBeCut && (element.matches('button, th, td') || style.overflowX !== 'visible'))
      flaws.push(`cut: ${nameOf(element)}`);

    if (!hasOwnText(element) || element.closest(':disabled, [aria-disabled="true"]')) continue;
    const ground = groundOf(element);
    const [dark = 0, light = 0] = [mix(colourOf(style.color), ground), ground]
      .map(brightnessOf)
      .sort((one, other) => one - other);
    const size = Number.parseFloat(style.fontSize);
    const isLarge = size >= 24 || (size >= 18.66 && Number(style.fontWeight) >= 700);
    const contrast = (light + 0.05) / (dark + 0.05);
    if (contrast < (isLarge ? 3 : 4.5)) flaws.push(`contrast ${contrast.toFixed(2)}: ${nameOf(element)}`);
  }

  const controls = document.querySelectorAll<HTMLElement>(
    'button, a, input, select, textarea, [tabindex="0"]',
  );
  for (const control of controls) {
    if (!isShown(control)) continue;
    const labels = 'labels' in control ? [...((control as HTMLInputElement).labels ?? [])] : [];
    const labelledBy = control.getAttribute('aria-labelledby')?.split(' ') ?? [];
    const texts = [
      control.ariaLabel,
      control.matches('input, select, textarea') ? '' : control.textContent,
      control.title,
      ...labels.map((label) => label.textContent),
      ...labelledBy.map((id) => document.getElementById(id)?.textContent),
    ];
    if (!texts.some((text) => text?.trim()))
      flaws.push(`a control without a name: ${control.outerHTML.slice(0, 120)}`);
  }
  return flaws;
}
