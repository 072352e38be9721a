import type { PageMessage } from '../src/shared/page-messages.ts';
import { mayReachBrowser } from './allowed-keys.ts';
import './host-constants.ts';

type Send = (message: PageMessage) => void;

const BACK_BUTTON = 3;
const FORWARD_BUTTON = 4;

/** Makes the browser's window behave like an application's: no browser shortcuts, no navigation, a minimum size. */
export function installWindowBehaviour(send: Send): void {
  blockNavigation(send);
  preventWhen('keydown', (event) => !mayReachBrowser(event));
  preventWhen('mouseup', ({ button }) => button === BACK_BUTTON || button === FORWARD_BUTTON);
  preventWhen('click', opensLinkElsewhere);
  preventWhen('auxclick', opensLinkElsewhere);
  blockDrops();

  let resizeTimer: ReturnType<typeof setTimeout> | undefined;
  addEventListener('resize', () => {
    clearTimeout(resizeTimer);
    resizeTimer = setTimeout(enforceMinimumSize, 200); // Debounced, so as not to fight a drag of the border.
  });

  const reportFocus = () => send({ kind: 'focus', isFocused: document.hasFocus() });
  addEventListener('focus', reportFocus);
  addEventListener('blur', reportFocus);
  reportFocus();
}

/** Listens in the capture phase, so that no listener of the page can hide the event by stopping it. */
function preventWhen<Type extends keyof WindowEventMap>(
  type: Type,
  isBlocked: (event: WindowEventMap[Type]) => boolean,
): void {
  addEventListener(type, (event) => isBlocked(event) && event.preventDefault(), true);
}

function blockNavigation(send: Send): void {
  const [documentUrl] = location.href.split('#');
  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination;
    if (url.split('#')[0] === documentUrl) return;
    event.preventDefault();
    send({ kind: 'denied', url });
  });
}

/** A middle click on a link, or a click with a modifier key, opens a window even from a sandboxed page. */
function opensLinkElsewhere({ target, button, ctrlKey, shiftKey, altKey, metaKey }: MouseEvent): boolean {
  const isPlainClick = button === 0 && !(ctrlKey || shiftKey || altKey || metaKey);
  return !isPlainClick && target instanceof Element && !!target.closest('a[href]');
}

/** The browser opens a file or link that is dropped where the page doesn't accept it. */
function blockDrops(): void {
  preventWhen('drop', (event) => !isNativeDrop(event));
  // In the bubble phase: by now, a drop zone of the page has accepted the drag.
  addEventListener('dragover', (event) => {
    if (event.defaultPrevented || isNativeDrop(event)) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  });
}

/** Text dropped into a text field, or files on a file input. */
function isNativeDrop({ target, dataTransfer }: DragEvent): boolean {
  const accepting = dataTransfer?.types.includes('Files') ? 'input[type="file"]:enabled' : ':read-write';
  return target instanceof Element && target.matches(accepting);
}

function enforceMinimumSize(): void {
  const width = Math.max(outerWidth, Math.min(hostWindow.minimumWidth, screen.availWidth));
  const height = Math.max(outerHeight, Math.min(hostWindow.minimumHeight, screen.availHeight));
  if (!document.hidden && (width > outerWidth || height > outerHeight)) resizeTo(width, height);
}
