import type { ShellLink } from '../link.ts';
import { listenForMenuKeys, type MenuGroups, type MenuItem, showMenu } from './menu.ts';
import { wordAtCaret } from './word-at-caret.ts';

const MAX_SUGGESTIONS = 6;
const RIGHT_BUTTON = 2;

/** Fields that are `:read-write` but hold no free text. */
const PICKERS = ['date', 'time', 'datetime-local', 'month', 'week'];

/** Replaces the browser's context menu with ours. Markup sets `data-qel-own-menu` where a view shows a menu itself. */
export function installContextMenu(link: ShellLink): void {
  let current: AbortController | undefined;
  listenForMenuKeys();

  // In the capture phase, so that no listener of the page can let the browser's menu through by stopping the event.
  addEventListener(
    'contextmenu',
    async (event) => {
      event.preventDefault();
      // Only the user opens the menu: through Paste, a script could read the clipboard.
      if (!event.isTrusted || isInside(event, '.context-menu, [data-qel-own-menu]')) return;
      current?.abort();
      const lifetime = closeOnOtherInput();
      current = lifetime;
      const field = editableFieldOf(event.target);
      const groups = field ? await fieldMenu(field, link) : selectionMenu();
      if (!groups.length || lifetime.signal.aborted) return lifetime.abort();
      showMenu(groups, { x: event.clientX, y: event.clientY }, lifetime, event.button !== RIGHT_BUTTON);
    },
    true,
  );
}

const isInside = ({ target }: Event, selector: string): boolean =>
  target instanceof Element && !!target.closest(selector);

/** Aborted as soon as the user does something else, also while the menu still waits for the spelling check. */
function closeOnOtherInput(): AbortController {
  const lifetime = new AbortController();
  for (const type of ['pointerdown', 'wheel', 'keydown', 'input', 'blur', 'resize']) {
    const close = (event: Event) => isInside(event, '.context-menu') || lifetime.abort();
    addEventListener(type, close, { capture: true, signal: lifetime.signal });
  }
  return lifetime;
}

function editableFieldOf(target: EventTarget | null): HTMLElement | undefined {
  const field = document.activeElement;
  if (!(field instanceof HTMLElement) || !field.matches(':read-write')) return undefined;
  if (field instanceof HTMLInputElement && PICKERS.includes(field.type)) return undefined;
  return target instanceof Node && field.contains(target) ? field : undefined;
}

async function fieldMenu(field: HTMLElement, link: ShellLink): Promise<MenuGroups> {
  // The host presses the key for us: a page that reads the clipboard makes the browser ask for permission.
  const paste = (isPlainText: boolean) => () => link.send({ kind: 'paste', isPlainText });
  const editing = [
    [command('Undo', 'Ctrl+Z', 'undo'), command('Redo', 'Ctrl+Y', 'redo')],
    [
      command('Cut', 'Ctrl+X', 'cut'),
      command('Copy', 'Ctrl+C', 'copy'),
      { label: 'Paste', shortcut: 'Ctrl+V', run: paste(false) },
      { label: 'Paste and Match Style', shortcut: 'Ctrl+Shift+V', run: paste(true) },
      command('Select All', 'Ctrl+A', 'selectAll'),
    ],
  ];
  const word = wordAtCaret(field);
  // Without a dictionary the editing entries still work.
  const suggestions = word && (await link.checkSpelling(word.text).catch(reportError));
  if (!word || !suggestions) return editing;
  const corrections = suggestions
    .slice(0, MAX_SUGGESTIONS)
    .map((label) => ({ label, run: () => word.replaceWith(label) }));
  return [
    corrections.length ? corrections : [{ label: 'No suggestions', isDisabled: true }],
    ...editing,
    [{ label: `Add "${word.text}" to Dictionary`, run: () => link.addToDictionary(word.text) }],
  ];
}

function selectionMenu(): MenuGroups {
  if (!getSelection()?.toString().trim()) return [];
  return [[command('Copy', 'Ctrl+C', 'copy')], [command('Select All', 'Ctrl+A', 'selectAll')]];
}

const command = (label: string, shortcut: string, name: string): MenuItem => ({
  label,
  shortcut,
  isDisabled: !canRun(name),
  run: () => document.execCommand(name),
});

/** `queryCommandEnabled` allows Cut and Copy even without a selection, and in a password field. */
function canRun(name: string): boolean {
  if (name !== 'cut' && name !== 'copy') return true;
  return !!getSelection()?.toString() && !document.activeElement?.matches('[type="password"]');
}
