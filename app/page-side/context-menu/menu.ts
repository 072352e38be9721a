export interface MenuItem {
  readonly label: string;
  readonly shortcut?: string;
  readonly isDisabled?: boolean;
  readonly run?: () => unknown;
}

/** Separators stand between the groups. */
export type MenuGroups = readonly (readonly MenuItem[])[];

export interface Point {
  readonly x: number;
  readonly y: number;
}

const WINDOW_MARGIN = 4;

/** The keyboard handler of the open menu. */
let handleKey: ((event: KeyboardEvent) => void) | undefined;

/** Call before the page adds listeners: an open menu must get each key first, or Escape would also close a dialog. */
export function listenForMenuKeys(): void {
  addEventListener('keydown', (event) => handleKey?.(event), true);
}

/**
 * Shows a menu until `lifetime` is aborted. The focus stays where it is, because fields save or close when they lose
 * it and editing commands need their selection; screen readers follow `aria-activedescendant` instead.
 */
export function showMenu(
  groups: MenuGroups,
  at: Point,
  lifetime: AbortController,
  isByKeyboard: boolean,
): void {
  const owner = document.activeElement ?? document.body;
  const menu = div('menu context-menu', 'menu');
  const enabled = new Map<HTMLElement, MenuItem>();
  let active: HTMLElement | undefined;

  for (const group of groups) {
    if (menu.hasChildNodes()) menu.append(div('menu-separator', 'separator'));
    for (const item of group) {
      const row = menu.appendChild(drawItem(item));
      row.addEventListener('pointermove', () => activate(enabled.has(row) ? row : undefined));
      row.addEventListener('click', () => choose(row));
      if (!item.isDisabled) enabled.set(row, item);
    }
  }
  const rows = [...enabled.keys()];

  function activate(row: HTMLElement | undefined): void {
    active?.classList.remove('active');
    active = row;
    row?.classList.add('active');
    owner.ariaActiveDescendantElement = row ?? null;
  }

  function choose(row: HTMLElement | undefined): void {
    const item = row && enabled.get(row);
    if (!item) return;
    lifetime.abort();
    item.run?.();
  }

  /** The row to which an arrow, Home, End or a label's first letter leads. */
  function rowFor(key: string): HTMLElement | undefined {
    const index = active ? rows.indexOf(active) : -1;
    const following = [...rows.slice(index + 1), ...rows.slice(0, index + 1)];
    if (key === 'ArrowDown') return following[0];
    if (key === 'ArrowUp') return rows.at(Math.max(index, 0) - 1);
    if (key === 'Home') return rows[0];
    if (key === 'End') return rows.at(-1);
    return following.find((row) => row.textContent[0]?.toLowerCase() === key.toLowerCase());
  }

  handleKey = (event) => {
    const { key } = event;
    if (event.ctrlKey || event.altKey || event.metaKey) return lifetime.abort(); // The shortcut works as usual.
    event.preventDefault();
    event.stopImmediatePropagation();
    if (key === 'Escape' || key === 'Tab') lifetime.abort();
    else if (key === 'Enter' || key === ' ') choose(active);
    else activate(rowFor(key) ?? active);
  };

  const previousDescendant = owner.getAttribute('aria-activedescendant');
  lifetime.signal.addEventListener('abort', () => {
    handleKey = undefined;
    menu.remove();
    activate(undefined);
    if (previousDescendant) owner.setAttribute('aria-activedescendant', previousDescendant);
  });
  menu.addEventListener('mousedown', (event) => event.preventDefault()); // Keeps the focus and the selection.
  // The page would take these for a click outside its field or panel.
  for (const type of ['pointerdown', 'mousedown', 'click']) {
    menu.addEventListener(type, (event) => event.stopPropagation());
  }

  menu.ariaLabel = 'Edit';
  menu.popover = 'manual'; // The top layer is above every dialog.
  // Inside an open dialog: screen readers ignore whatever is outside it.
  (owner.closest('[aria-modal="true"]') ?? document.body).append(menu);
  menu.showPopover();
  menu.style.left = `${fit(at.x, menu.offsetWidth, innerWidth)}px`;
  menu.style.top = `${fit(at.y, menu.offsetHeight, innerHeight)}px`;
  if (isByKeyboard) activate(rows[0]);
}

/** Where the menu starts on one axis: at the pointer, or before it if the window ends too soon. */
const fit = (pointer: number, size: number, windowSize: number): number =>
  pointer + size + WINDOW_MARGIN <= windowSize ? pointer : Math.max(WINDOW_MARGIN, pointer - size);

function drawItem({ label, shortcut, isDisabled }: MenuItem): HTMLElement {
  const row = div('menu-item', 'menuitem');
  row.append(label);
  if (isDisabled) row.ariaDisabled = 'true';
  if (shortcut) {
    row.ariaKeyShortcuts = shortcut.replace('Ctrl', 'Control');
    row.append(Object.assign(document.createElement('kbd'), { textContent: shortcut, ariaHidden: 'true' }));
  }
  return row;
}

const div = (className: string, role: string): HTMLElement =>
  Object.assign(document.createElement('div'), { className, role });
