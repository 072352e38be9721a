/*
 * Draws the list of revisions from the rows and the selected id it is given. Each call rebuilds
 * the entries and keeps no state of its own, so the caller must sort the rows first and call again
 * whenever the rows or the selection change.
 */
import { revisionName, type StatementRecord } from '../../src/shared/statements/statement-record.ts';
import { el, make } from '../page/elements.ts';
import { providerLabel, statusChip } from './statement-words.ts';

export function showStatementCount(count: number): void {
  el('statement-tab-count').textContent = String(count);
}

/** Draws the revisions, and the empty state that stands beside them while none is selected. */
export function renderList(rows: readonly StatementRecord[], selectedId: number | undefined): void {
  // Counts distinct statement numbers, not revisions: rows numbered 2, 2 and 1 show 2.
  showStatementCount(new Set(rows.map(({ statementNumber }) => statementNumber)).size);
  const list = el('statement-list');
  // Must be read before the entries are replaced, since removing the focused button loses the
  // focus.
  const focusedId = list.contains(document.activeElement) && document.activeElement?.id;
  list.replaceChildren(...rows.map((row) => listEntry(row, row.id === selectedId)));
  if (!rows.length) list.append(make('p', { class: 'muted' }, 'No Statements recorded.'));
  // The new button has the same id, built from the record's id; if that row is gone, nothing is
  // focused.
  if (focusedId) document.getElementById(focusedId)?.focus({ preventScroll: true });

  el('statement-empty-state').hidden = selectedId !== undefined;
  el('statement-empty-title').textContent = rows.length ? 'Select a Statement' : 'No Statements yet';
  el('statement-empty-text').textContent = rows.length
    ? 'Choose a Statement from the list to review it.'
    : 'Use New to draft one or Attach to add an existing signed document.';
}

function listEntry(row: StatementRecord, isSelected: boolean): HTMLElement {
  return make(
    'button',
    {
      type: 'button',
      class: isSelected ? 'list-row active' : 'list-row',
      id: `statement-row-${row.id}`,
      'aria-current': isSelected && 'true',
      'data-qel-action': 'select-statement',
      'data-statement-id': row.id,
    },
    make('span', { class: 'list-row-title mono' }, revisionName(row)),
    statusChip(row.status),
    make('span', { class: 'list-row-meta' }, providerLabel(row.providerName)),
  );
}
