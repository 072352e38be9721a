import { el } from '../page/elements.ts';
import { onCaseLeft } from '../page/open-case.ts';

const EDGE_PX = 8;
/** A hint covers the tabs below its own, where somebody who only passes over this one wants to click. */
const REST_MS = 500;

/** The tab whose hint is shown. */
let shownTab: HTMLElement | null = null;
let resting: ReturnType<typeof setTimeout> | undefined;

/** The tooltips that tell the Evidence tab from the Files tab. The tabs are replaced with each case, so the document listens. */
export const qelTabHintsUi = Object.freeze({
  init(): void {
    document.addEventListener('pointerover', followPointer);
    document.addEventListener('focusin', ({ target }) => showHint(tabAt(target)));
    document.addEventListener('focusout', ({ target }) => target === shownTab && hideHint());
    document.addEventListener('click', ({ target }) => tabAt(target) && hideHint());
    document.addEventListener('keydown', ({ key }) => key === 'Escape' && hideHint());
    addEventListener('resize', hideHint);
    onCaseLeft(hideHint);
  },
});

const tabAt = (target: EventTarget | null): HTMLElement | null =>
  target instanceof Element ? target.closest('.tab[data-intake-hint]') : null;

const hintOf = (tab: HTMLElement): HTMLElement => el(tab.getAttribute('aria-describedby') ?? '');

function followPointer({ target, relatedTarget }: PointerEvent): void {
  const tab = tabAt(target);
  if (tab && tab === tabAt(relatedTarget)) return;
  clearTimeout(resting);
  if (tab) resting = setTimeout(showHint, REST_MS, tab);
  else if (shownTab && target !== hintOf(shownTab) && document.activeElement !== shownTab) hideHint();
}

function showHint(tab: HTMLElement | null): void {
  if (!tab) return;
  hideHint();
  shownTab = tab;
  const hint = hintOf(tab);
  hint.hidden = false;
  const { left, bottom } = tab.getBoundingClientRect();
  hint.style.left = `${Math.max(EDGE_PX, Math.min(left, innerWidth - hint.offsetWidth - EDGE_PX))}px`;
  hint.style.top = `${bottom}px`;
}

function hideHint(): void {
  clearTimeout(resting);
  if (shownTab) hintOf(shownTab).hidden = true;
  shownTab = null;
}
