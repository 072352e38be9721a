import type { PageMessage } from '../src/shared/page-messages.ts';
import './host-constants.ts';

/** Keys that, pressed with Ctrl, open, save or print something of the browser's own, or close the window. */
const BROWSER_KEYS = new Set(
  'n t o s p j h d w f4 shift+n shift+t shift+i shift+j shift+c shift+w'.split(' '),
);
/** And those pressed without it: F5 would sign the user out. */
const OTHER_BROWSER_KEYS = new Set(['f5', 'f12', 'shift+escape']);

/** Makes a browser window behave as the application's: what a browser would do besides, it leaves. */
export function keepWindowManners(tell: (message: PageMessage) => void): void {
  const [here] = location.href.split('#');

  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination;
    if (event.downloadRequest === null && url.split('#')[0] === here) return;
    event.preventDefault();
    tell(offeredFile(event) ?? { kind: 'denied', url });
  });

  addEventListener('keydown', (event) => {
    const key = `${event.shiftKey ? 'shift+' : ''}${event.key.toLowerCase()}`;
    if ((event.ctrlKey ? BROWSER_KEYS : OTHER_BROWSER_KEYS).has(key)) event.preventDefault();
  });

  // The browser's own menu helps with text; elsewhere it offers nothing that belongs here.
  addEventListener('contextmenu', (event) => {
    const isText = event.target instanceof Element && event.target.matches(':read-write');
    if (!isText && !getSelection()?.toString().trim()) event.preventDefault();
  });

  let settling: ReturnType<typeof setTimeout> | undefined;
  addEventListener('resize', () => {
    clearTimeout(settling);
    settling = setTimeout(keepMinimumSize, 200); // While the user drags the border, the window follows the hand.
  });

  const tellFocus = () => tell({ kind: 'focus', isFocused: document.hasFocus() });
  addEventListener('focus', tellFocus);
  addEventListener('blur', tellFocus);
  tellFocus();
}

function keepMinimumSize(): void {
  const width = Math.max(outerWidth, Math.min(hostSizes.minimumWidth, screen.availWidth));
  const height = Math.max(outerHeight, Math.min(hostSizes.minimumHeight, screen.availHeight));
  if (!document.hidden && (width > outerWidth || height > outerHeight)) resizeTo(width, height);
}

/** A text that the page gives to the user: a link with `download` whose address carries it. */
function offeredFile({ destination, downloadRequest: name }: NavigateEvent): PageMessage | undefined {
  const [, text] = /^data:text\/[^,]*,(.*)/s.exec(destination.url) ?? [];
  if (name === null || text === undefined) return undefined;
  return { kind: 'file', name, text: decodeURIComponent(text) };
}
