import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { setPaneState } from '../page/panes.ts';
import { onReconChanged, onReconSessionLeft, onTabShown } from './state.ts';

/** What the drawer beside the timeline shows: one record, or a choice. */
export interface DrawerContent {
  readonly title: string;
  readonly isWide?: true;
  /** Fills the body, also again after a change of the session's records: what is being typed must stay. */
  draw(body: HTMLElement): void;
}

let shown: DrawerContent | null = null;
let returnFocus: Element | null = null;

/** The one drawer of Timeline Reconstruction. */
export const qelReconDrawer = Object.freeze({
  init(): void {
    onMarkup('data-qel-action', { 'recon-drawer-close': closeDrawer });
    onReconChanged(drawDrawer);
    onReconSessionLeft(closeDrawer);
    onTabShown(closeDrawer);
  },
});

export function openDrawer(content: DrawerContent): void {
  const drawer = el('recon-drawer');
  if (!drawer.contains(document.activeElement)) returnFocus = document.activeElement;
  shown = content;
  el('recon-drawer-title').textContent = content.title;
  el('recon-drawer-body').replaceChildren();
  drawer.classList.toggle('is-wide', content.isWide === true);
  setPaneState(drawer, true);
  drawDrawer();
  drawer.focus();
}

export function closeDrawer(): void {
  if (!shown) return;
  const drawer = el('recon-drawer');
  const hadFocus = drawer.contains(document.activeElement);
  shown = null;
  setPaneState(drawer, false);
  el('recon-drawer-body').replaceChildren();
  if (hadFocus && returnFocus instanceof HTMLElement) returnFocus.focus();
}

/** To be checked after an await, before the drawer is drawn or closed for this content. */
export const isInDrawer = (content: DrawerContent): boolean => shown === content;

export function drawDrawer(): void {
  shown?.draw(el('recon-drawer-body'));
}
