import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type Axe from 'axe-core';
import type { Page } from 'puppeteer-core';
import { finishAnimations } from '../pictures.ts';

declare const axe: typeof Axe;

/** Returns what is wrong with what the page shows now: violations of axe-core's rules, and content that is cut off. */
export async function findFlaws(page: Page): Promise<string[]> {
  if (!(await page.evaluate('"axe" in globalThis'))) {
    const script = createRequire(import.meta.url).resolve('axe-core/axe.min.js');
    await page.evaluate(`${readFileSync(script, 'utf8')}; undefined`);
  }
  await finishAnimations(page);
  return [...(await page.evaluate(findViolations)), ...(await page.evaluate(findCutContent))];
}

/** Runs in the page. */
async function findViolations(): Promise<string[]> {
  const { violations } = await axe.run({
    runOnly: ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa', 'best-practice'],
    resultTypes: ['violations'],
    preload: false, // Preloading fetches the style sheets, which the page may not do.
  });
  return violations.flatMap(({ id, nodes }) =>
    nodes.map(({ target, failureSummary }) => `${id}: ${target}: ${failureSummary?.split('\n')[1]?.trim()}`),
  );
}

/** Runs in the page. axe-core has no rules for layout. */
function findCutContent(): string[] {
  const flaws: string[] = [];
  const nameOf = (element: Element) =>
    `${element.tagName.toLowerCase()}${element.id && `#${element.id}`} "${element.textContent?.trim().slice(0, 40)}"`;
  const isShown = (element: Element) =>
    element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) &&
    !element.closest('[inert]');

  if (document.documentElement.scrollWidth > innerWidth) flaws.push('the page scrolls sideways');
  const sidebar = document.querySelector('.sidebar');
  const isFolded = sidebar !== null && sidebar.clientWidth < 100; // It shows its icons alone.
  for (const element of document.querySelectorAll<HTMLElement>('body *')) {
    if (!isShown(element) || (isFolded && sidebar.contains(element))) continue;
    const style = getComputedStyle(element);
    const mayBeCut = style.textOverflow === 'ellipsis' || style.webkitLineClamp !== 'none';
    const isCut = element.clientWidth > 0 && element.scrollWidth > element.clientWidth + 1;
    if (element.getBoundingClientRect().right > innerWidth + 1)
      flaws.push(`beyond the edge: ${nameOf(element)}`);
    if (isCut && !mayBeCut && (element.matches('button, th, td') || style.overflowX !== 'visible'))
      flaws.push(`cut: ${nameOf(element)}`);
  }
  return flaws;
}
