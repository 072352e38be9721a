import './host-constants.ts';

const CARET_KEYS = 'ArrowLeft ArrowRight ArrowUp ArrowDown Home End';

const withAndWithoutShift = (prefix: string, keys: string): string[] =>
  keys.split(' ').flatMap((key) => [`${prefix}${key}`, `${prefix}Shift+${key}`]);

/** Besides typed characters, only these reach the browser. Any other key may be one of its shortcuts. */
const ALWAYS_ALLOWED = new Set([
  // Editing, the caret and the focus
  ...withAndWithoutShift('', `${CARET_KEYS} PageUp PageDown Enter Tab Backspace Delete Insert`),
  ...withAndWithoutShift('Ctrl+', `${CARET_KEYS} V Z`),
  ...'Ctrl+C Ctrl+X Ctrl+Y Ctrl+Backspace Ctrl+Delete Ctrl+Insert'.split(' '),
  // Opening and closing a list, a date picker or our context menu
  ...'Escape Alt+ArrowDown Alt+ArrowUp ContextMenu Shift+F10'.split(' '),
  // Zoom
  ...withAndWithoutShift('Ctrl+', '+ = - 0'),
  // Windows handles these two after the page: close, and the window's system menu.
  'Alt+F4',
  'Alt+Space',
]);

const FORMAT_COMMANDS: Readonly<Record<string, string>> = {
  'Ctrl+B': 'bold',
  'Ctrl+I': 'italic',
  'Ctrl+U': 'underline',
};

/** Whether the browser may act on this key or shortcut. The page's own listeners get every key either way. */
export function mayReachBrowser(event: KeyboardEvent): boolean {
  if (isTyping(event)) return true;
  const shortcut = shortcutOf(event);
  const format = FORMAT_COMMANDS[shortcut];
  // Where the editor can't apply the format, the browser would take Ctrl+U for "View source".
  if (format) return document.queryCommandEnabled(format);
  if (shortcut === 'Ctrl+Shift+R') return !isReloadBlocked();
  if (shortcut === 'F12' || shortcut === 'Ctrl+Shift+I') return hostWindow.allowsDevtools;
  // Elsewhere, it would select every word of the window.
  if (shortcut === 'Ctrl+A')
    return event.target instanceof Element && event.target.matches('input, :read-write');
  return ALWAYS_ALLOWED.has(shortcut);
}

/** Markup sets `data-qel-blocks-reload` on content that a reload would lose for good, such as recovery codes. */
const isReloadBlocked = (): boolean =>
  [...document.querySelectorAll('[data-qel-blocks-reload]')].some((element) => element.checkVisibility());

function isTyping(event: KeyboardEvent): boolean {
  const { key, code, ctrlKey, altKey, metaKey } = event;
  if (key === 'Process') return true; // An input method has taken the key.
  // Key names such as "F5" start with a capital; a key may type several code points.
  const isCharacter = key === 'Dead' || !/^[A-Z][A-Za-z\d]+$/.test(key);
  if (event.getModifierState('AltGraph')) return isCharacter;
  if (metaKey) return false;
  // Windows types a character for Alt with digits of the number pad, and takes Ctrl+Alt for AltGr.
  if (altKey) return ctrlKey ? isCharacter && !/[a-z\d]/i.test(key) : /^Numpad\d$/.test(code);
  return isCharacter && !ctrlKey;
}

/** For example "Ctrl+Shift+Z". */
function shortcutOf({ key, keyCode, ctrlKey, altKey, shiftKey, metaKey }: KeyboardEvent): string {
  // Like the browser, go by `keyCode` for letters and digits: on a Cyrillic layout, the `key` of Ctrl+C isn't "c".
  const character = String.fromCharCode(keyCode);
  const name = /[A-Z\d]/.test(character) ? character : key.replace(' ', 'Space');
  return [metaKey && 'Meta', ctrlKey && 'Ctrl', altKey && 'Alt', shiftKey && 'Shift', name]
    .filter(Boolean)
    .join('+');
}
