/*
 * Opens a popover menu for one node and carries out the chosen action on it. Opening stores the
 * node's id, words the buttons after the current state, places the popover and then listens on the
 * window for use elsewhere; closing ends that listening. The actions look the node up by id when
 * they run, because a reload replaces the node objects.
 */
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { redraw } from './canvas.ts';
import { expandNode } from './expansion.ts';
import { toggleHidden } from './hiding.ts';
import { toggleInspector } from './inspector.ts';
import { startLink } from './links.ts';
import type { NetworkNode } from './network.ts';
import { graph, nodeById } from './state.ts';

const WINDOW_MARGIN = 4;

/** The node on which the menu was opened. */
let nodeId = '';
let lifetime: AbortController | undefined;

const menu = () => el('graph-menu');

/** The menu of a node. */
export const qelGraphMenu = Object.freeze({
  init(_context: PageContext): void {
    onMarkup('data-qel-action', {
      'graph-menu-expand': () => onNode(expandNode),
      'graph-menu-link': () => onNode(startLink),
      'graph-menu-pin': () =>
        onNode((node) => {
          node.isPinned = !node.isPinned;
        }),
      'graph-menu-hide': () => onNode((node) => toggleHidden(graph.network, node)),
      'graph-menu-letters': () => {
        graph.hasTypeLetters = !graph.hasTypeLetters;
        redraw();
      },
      'graph-menu-inspector': toggleInspector,
    });
    // Clicks on the items bubble up to here, so choosing one also closes the menu. Closing leaves
    // `nodeId` set, so the action finds its node whichever of the two runs first.
    menu().addEventListener('click', closeMenu);
    menu().addEventListener('keydown', moveFocus);
  },
});

function onNode(work: (node: NetworkNode) => unknown): void {
  const node = nodeById(nodeId);
  if (node) work(node);
  redraw();
}

export const isMenuOpen = (): boolean => menu().matches(':popover-open');

export function closeMenu(): void {
  lifetime?.abort();
  if (isMenuOpen()) menu().hidePopover();
}

/** Opens the menu at a place in the window. */
export function openMenu(node: NetworkNode, { clientX, clientY }: MouseEvent): void {
  // Ends the listeners of an earlier opening, whose controller is overwritten below and could then
  // no longer be aborted.
  closeMenu();
  nodeId = node.id;
  el('graph-menu-pin').textContent = node.isPinned ? 'Unpin node' : 'Pin node';
  el('graph-menu-hide').textContent = node.isHidden ? 'Unhide node' : 'Hide node';
  el('graph-menu-letters').textContent = graph.hasTypeLetters ? 'Hide Type Labels' : 'Show Type Labels';
  menu().showPopover();
  // The size can be measured only now, as a hidden popover has none. In a window 1000 wide, a menu
  // of 200 opened at 900 is moved to 796.
  const { offsetWidth, offsetHeight, style } = menu();
  style.left = `${Math.min(clientX, innerWidth - offsetWidth - WINDOW_MARGIN)}px`;
  style.top = `${Math.min(clientY, innerHeight - offsetHeight - WINDOW_MARGIN)}px`;
  menu().querySelector('button')?.focus({ preventScroll: true });
  // A popover that closes by itself would do so when the button that has opened it is released.
  lifetime = new AbortController();
  const { signal } = lifetime;
  // A press or focus inside the menu must leave it open, or an item would vanish before its click
  // arrives.
  const close = ({ target }: Event) => menu().contains(target as Node) || closeMenu();
  const elsewhere = ['pointerdown', 'focusin', 'wheel', 'resize', 'blur'];
  for (const type of elsewhere) addEventListener(type, close, { signal });
}

function moveFocus(event: KeyboardEvent): void {
  const items = [...menu().querySelectorAll('button')].filter((item) => item.checkVisibility());
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  event.preventDefault();
  // Wraps round at both ends: among five items, down from the last gives 5 % 5 = 0, and up from
  // the first gives -1, which `at` reads as the last.
  items.at((items.indexOf(document.activeElement as HTMLButtonElement) + step) % items.length)?.focus();
}
