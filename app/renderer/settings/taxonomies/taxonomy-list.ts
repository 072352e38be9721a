/*
 * Draws one settings list as a table and lets its rows be edited, deleted and dragged to a new
 * place. `draw` reads the entries from `state` and rebuilds the rows when their content differs
 * from `drawn`; the usage counts are filled in on every call. Edits, deletions and moves go to the
 * stored setting and don't touch the rows themselves: these follow with the next `draw`. The
 * objects in `drawn` also identify the rows during a drag.
 */
import { changeSetting } from '../../page/change-setting.ts';
import { el, icon, make } from '../../page/elements.ts';
import { keepFocus } from '../../page/keep-focus.ts';
import type { PageState } from '../../page/state.ts';
import { showToast } from '../../page/toasts.ts';
import { deleteButton, editButton } from '../row-buttons.ts';
import { watchDrag } from '../watch-drag.ts';
import { openEntryDialog } from './entry-dialog.ts';
import { entriesOf, moveEntry, removeEntry } from './list-changes.ts';
import { CLASSIFICATIONS, type Entry, PRIORITY_TAGS, type Taxonomy } from './taxonomy-table.ts';
import { describeUsage, type Usage } from './usage-counts.ts';

const CELL_CLASSES = { name: 'stt-list-name', code: 'stt-code-tag mono', detail: 'stt-list-meta' } as const;

const COLOUR_CHIPS: ReadonlyMap<string, readonly [label: string, tone: string]> = new Map([
  ['red', ['Red', 'tone-danger']],
  ['amber', ['Amber', 'tone-warning']],
  ['yellow', ['Yellow', 'tone-yellow']],
  ['muted', ['Grey', 'tone-neutral']],
  ['accent', ['Blue', 'tone-info']],
]);

/** One list of Settings: its rows, their buttons, and reordering by drag and drop. */
export function createTaxonomyList(taxonomy: Taxonomy, state: Pick<PageState, 'settings'>) {
  const noun = taxonomy.noun.toLowerCase();
  const body = make('tbody');
  el(taxonomy.listId).replaceChildren(make('thead', {}, headerRow(taxonomy)), body);
  // Undefined until the first `draw`, so that even an empty list differs from it and gets its
  // "empty" row.
  let drawn: readonly Entry[] | undefined;
  // One of the objects in `drawn`, compared by identity. Each list has its own, so a row dragged
  // from another list isn't accepted here.
  let dragged: Entry | undefined;

  /** Unchanged rows stay in the page, so that a redraw ends no drag and takes no focus. */
  function draw(usage: Usage | null): void {
    const entries = entriesOf(taxonomy, state.settings[taxonomy.key]);
    // `entriesOf` makes new objects at every call, hence the comparison by content. If nothing
    // differs, the old objects stay in `drawn`, and the rows' handlers still find theirs there.
    if (JSON.stringify(entries) !== JSON.stringify(drawn)) {
      drawn = entries;
      dragged = undefined;
      body.replaceChildren(...(entries.length ? entries.map(entryRow) : [emptyRow(taxonomy)]));
    }
    // Cells and entries are in the same order, so the index joins them. An empty list has no such
    // cell, and without `usage` the counts are blank.
    for (const [index, cell] of body.querySelectorAll<HTMLElement>('.stt-list-count').entries()) {
      const { text = '', title = '' } = usage ? describeUsage(taxonomy, entries[index] as Entry, usage) : {};
      Object.assign(cell, { textContent: text, title });
    }
  }

  function entryRow(entry: Entry, index: number): HTMLElement {
    const name = entry.name || entry.code;
    const edit = editButton({ title: 'Edit', label: `Edit ${name}` }, async () => {
      await openEntryDialog(taxonomy, { edited: entry });
      focusSuccessor(index, 'Edit');
    });
    const remove = deleteButton({ title: 'Delete', label: `Delete ${name}` }, async () => {
      await deleteEntry(entry);
      focusSuccessor(index, 'Delete');
    });
    const row = make(
      'tr',
      { class: 'stt-list-row', draggable: 'true' },
      make('td', { class: 'dt-drag-handle', title: 'Drag to reorder' }, icon('grip-vertical')),
      ...taxonomy.columns.map(([, part]) => valueCell(taxonomy, entry, part)),
      make('td', { class: 'stt-list-count number' }),
      make('td', { class: 'stt-list-actions' }, make('span', { class: 'row-actions' }, edit, remove)),
    );
    attachDragHandlers(row, entry);
    return row;
  }

  async function deleteEntry(entry: Entry): Promise<void> {
    // The entry is matched again in the list that the callback receives, so an index that has
    // shifted meanwhile doesn't matter.
    const isStored = await changeSetting(taxonomy.key, `Deleting the ${noun}`, (stored) =>
      removeEntry(taxonomy, stored, entry),
    );
    // The host adds missing built-in classifications at every read.
    if (isStored && taxonomy === CLASSIFICATIONS && drawn?.some(({ code }) => code === entry.code)) {
      showToast(`${entry.code} is a built-in classification and stays in the list.`, 'info');
    }
  }

  /** A redraw has replaced the focused button: its successor in the same place takes over. */
  function focusSuccessor(index: number, title: string): void {
    // If a control has the focus, it is left there, as when a cancelled dialog has returned it to
    // a button.
    if (document.activeElement?.closest('button, input, select, textarea')) return;
    const buttons = body.querySelectorAll<HTMLElement>(`button[title="${title}"]`);
    // After the last of three rows is deleted, index 2 is limited to 1, the new last row. With no
    // rows the index is -1 and nothing is focused.
    buttons[Math.min(index, buttons.length - 1)]?.focus();
    keepFocus(null); // The list is empty.
  }

  function attachDragHandlers(row: HTMLElement, entry: Entry): void {
    watchDrag(row, (isDragged) => {
      dragged = isDragged ? entry : undefined;
    });
    // Browsers allow a drop only where `dragover` is cancelled. A row therefore refuses itself and
    // anything that isn't a row of this list.
    row.addEventListener('dragover', (event) => {
      if (!dragged || dragged === entry) return;
      event.preventDefault();
      // Mirrors `moveEntry`, which puts an entry moved down after the target and one moved up
      // before it. The mark must show the place where the row will land.
      const isMovingDown = drawn && drawn.indexOf(dragged) < drawn.indexOf(entry);
      row.dataset.drop = isMovingDown ? 'after' : 'before';
    });
    // This also fires when the pointer passes between cells of the row; the next `dragover` sets
    // the mark again.
    row.addEventListener('dragleave', () => delete row.dataset.drop);
    row.addEventListener('drop', (event) => {
      // Kept in a constant because the end of the drag or a redraw clears `dragged`, possibly
      // before the callback runs.
      const moved = dragged;
      if (!moved || moved === entry) return;
      event.preventDefault();
      delete row.dataset.drop;
      void changeSetting(taxonomy.key, `Moving the ${noun}`, (stored) =>
        moveEntry(taxonomy, stored, moved, entry),
      );
    });
  }

  return { draw };
}

const headerRow = ({ columns, usageHeader }: Taxonomy): HTMLElement =>
  make(
    'tr',
    { class: 'stt-list-header' },
    make('td', { class: 'dt-drag-handle' }),
    ...columns.map(([header, part]) => make('th', { 'data-part': part }, header)),
    make('th', { class: 'number' }, usageHeader),
    make('td', { class: 'stt-list-actions' }),
  );

/**
 * The three extra columns are the drag handle, the usage count and the actions. A taxonomy with
 * two columns spans 5.
 */
const emptyRow = ({ columns, emptyText }: Taxonomy): HTMLElement =>
  make('tr', {}, make('td', { colspan: columns.length + 3 }, make('div', { class: 'empty' }, emptyText)));

function valueCell(taxonomy: Taxonomy, entry: Entry, part: keyof Entry): HTMLElement {
  const value = entry[part];
  if (taxonomy !== PRIORITY_TAGS || part !== 'detail')
    return make('td', { class: CELL_CLASSES[part] }, value);
  // A colour without a chip shows its stored text in the "info" tone, so an unexpected value stays
  // visible.
  const [label, tone] = COLOUR_CHIPS.get(value) ?? [value, 'tone-info'];
  return make(
    'td',
    {},
    make('span', { class: `chip stt-pill ${tone}`, 'data-color': value }, icon('circle'), label),
  );
}
