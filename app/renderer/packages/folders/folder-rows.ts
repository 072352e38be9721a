/*
 * Draws the ordered folder rules as a flat list of rows, in which a spacer's width shows the
 * depth, and makes the movable ones draggable. Buttons and fields carry `data-qel-` names for
 * handlers registered elsewhere, and their ids contain the rule's id, by which they can be found
 * again after a redraw. The rows share `draggedId`: the dragged row sets it and the row under the
 * pointer reads it. A drop changes no rules here; it reports both ids and the side to `onDrop`.
 */
import { settingsChannels } from '../../../src/shared/channels/settings.ts';
import { readText } from '../../../src/shared/values/read.ts';
import { icon, make } from '../../page/elements.ts';
import { gateOf } from '../../page/role-gates.ts';
import { watchDrag } from '../../settings/watch-drag.ts';
import {
  efBuildOrdered,
  efNormalizeFilter,
  efResolvePreview,
  FILTER_CHOICES,
  findRowAbove,
  isSystemRoot,
  type Rules,
  type TreeRow,
} from './folder-tree.ts';

type OnDrop = (id: string, targetId: string, side: 'before' | 'after') => void;

const GATE = gateOf(settingsChannels.settingsSet);
const INDENT_PX = 22;

/**
 * Null while no folder row is being dragged, so that a file or text dragged over the rows is not
 * accepted.
 */
let draggedId: string | null = null;

export function buildFolderRows(rules: Rules, onDrop: OnDrop): HTMLElement[] {
  const rows = efBuildOrdered(rules);
  return rows.map((row) => {
    const element = folderRow(row, rows);
    // The system root gets no drag listeners at all. It is thus no drop target either, and a
    // folder can't become its sibling by a drop on it.
    if (!isSystemRoot(row.rule)) makeDraggable(element, row.rule.id, onDrop);
    return element;
  });
}

function folderRow({ rule, depth }: TreeRow, rows: readonly TreeRow[]): HTMLElement {
  const { id } = rule;
  const name = readText(rule.name);
  const isFixed = isSystemRoot(rule);
  const hasChildren = rows.some((row) => row.rule.parentId === id);

  function button(action: string, title: string, symbol: string, isOffered = true): HTMLElement {
    if (!isOffered) return make('span'); // Keeps the other buttons in their columns.
    const look = action === 'ef-delete' ? 'icon-btn danger' : 'icon-btn';
    const attributes = {
      type: 'button',
      class: look,
      id: `${action}-${id}`,
      title,
      'data-qel-action': action,
    };
    return make('button', { ...attributes, ...GATE }, icon(symbol));
  }

  const spacer = make('span', { class: 'ef-spacer' });
  // Depth 2 gives 44 px.
  spacer.style.width = `${depth * INDENT_PX}px`;
  const routes = make(
    'select',
    { id: `ef-routes-${id}`, disabled: isFixed, 'data-qel-input': 'ef-set-filter' },
    ...FILTER_CHOICES.map(({ value, label }) => make('option', { value }, label)),
  );
  // Set after the options exist, since a select can't take a value that none of them has. A stored
  // `doc:IMG` selects `route:images`; the system root shows `all` whatever it accepts.
  routes.value = isFixed ? 'all' : (efNormalizeFilter(rule.accepts) ?? 'all');

  return make(
    'div',
    {
      class: depth ? 'ef-row' : 'ef-row ef-root',
      id: `ef-row-${id}`,
      'data-rule-id': id,
      role: 'group',
      'aria-label': name,
    },
    make(
      'span',
      { class: 'ef-handle', title: !isFixed && 'Drag to reorder' },
      isFixed ? '' : icon('grip-vertical'),
    ),
    make(
      'div',
      { class: 'ef-folder' },
      spacer,
      icon(hasChildren ? 'folder-open' : 'folder'),
      isFixed ? fixedName(name) : nameField(id, name),
      make(
        'span',
        { class: 'mono muted', id: `ef-prev-${id}`, title: 'Preview with sample case data' },
        efResolvePreview(name),
      ),
    ),
    make('label', { class: 'field-hint', for: routes.id }, 'Routes'),
    routes,
    make(
      'span',
      { class: 'row-slots' },
      button('ef-add-child', 'Add subfolder', 'folder-plus'),
      button(
        'ef-indent',
        'Indent (nest under folder above)',
        'indent',
        depth > 0 && Boolean(findRowAbove(rows, id)),
      ),
      button('ef-outdent', 'Outdent (move up a level)', 'outdent', depth > 0),
      button('ef-delete', hasChildren ? 'Delete (and all subfolders)' : 'Delete', 'trash', !isFixed),
    ),
  );
}

const fixedName = (name: string): HTMLElement =>
  make(
    'span',
    { class: 'ef-fixed mono', title: 'Root folder — fixed by export engine' },
    `${name}/`,
    icon('lock'),
  );

/**
 * Typing stores the name at once, the change event fills in an empty one, and the key and blur
 * handlers matter while the folder is newly added.
 */
const nameField = (id: string, value: string): HTMLElement =>
  make('input', {
    type: 'text',
    class: 'mono',
    id: `ef-name-${id}`,
    value,
    placeholder: 'folder name',
    'aria-label': 'Folder name',
    autocomplete: 'off',
    spellcheck: 'false',
    'data-qel-input': 'ef-update-preview',
    'data-qel-change': 'ef-rename',
    'data-qel-keydown': 'ef-name-key',
    'data-qel-blur': 'ef-name-left',
    ...GATE,
  });

function makeDraggable(row: HTMLElement, id: string, onDrop: OnDrop): void {
  function sideOf({ clientY }: DragEvent): 'before' | 'after' {
    const { top, height } = row.getBoundingClientRect();
    // With a top of 100 and a height of 40, 119 is before and 120 is after.
    return clientY < top + height / 2 ? 'before' : 'after';
  }
  row.draggable = true;
  // A drag that begins in the name field selects text; it doesn't move the row.
  row.addEventListener('mousedown', ({ target }) => {
    if (!(target instanceof HTMLInputElement) || !row.draggable) return;
    row.draggable = false;
    // Listens on the window, as the button may be released outside the row, which would otherwise
    // stay undraggable.
    addEventListener('mouseup', () => row.setAttribute('draggable', 'true'), { once: true });
  });
  watchDrag(row, (isDragged) => {
    draggedId = isDragged ? id : null;
  });
  row.addEventListener('dragover', (event) => {
    // Without `preventDefault` the browser refuses the drop, so this return rules out the row
    // itself and foreign drags.
    if (draggedId === null || draggedId === id) return;
    event.preventDefault();
    row.dataset.drop = sideOf(event);
  });
  row.addEventListener('dragleave', () => delete row.dataset.drop);
  row.addEventListener('drop', (event) => {
    delete row.dataset.drop;
    if (draggedId === null) return;
    event.preventDefault();
    const movedId = draggedId;
    draggedId = null; // The redraw removes the dragged row, which then gets no `dragend`.
    onDrop(movedId, id, sideOf(event));
  });
}
