/*
 * Draws the findings as cards that open an editor below themselves, and handles the buttons of
 * both. A press on a card goes through `editor.toggle`, which builds the form with `editorOf` and
 * asks for a redraw; `renderWorkstreamFindings` then places that same form behind its card. The
 * shared `editor` holds the single open form, so drawing and button handling must both go through
 * it.
 */
import type { CaseFinding } from '../../src/shared/cases/case-bundle.ts';
import { workstreamChannels } from '../../src/shared/channels/workstream.ts';
import { severityBadge } from '../cases/case-state.ts';
import { el, icon, make } from '../page/elements.ts';
import { showRows } from '../page/growing-list.ts';
import { onMarkup } from '../page/markup.ts';
import { perform } from '../page/operations.ts';
import { gateOf } from '../page/role-gates.ts';
import { choiceField, createRowEditor, labelled } from './entry-forms.ts';
import { actionButton, creationStamp, orEmptyState } from './entry-parts.ts';
import { deleteFinding, entryAt, idAt, updateFinding } from './workstream-changes.ts';
import { selectFindings } from './workstream-filters.ts';

const SEVERITIES = ['Critical', 'High', 'Medium', 'Low'];
const STATUSES = ['Open', 'In Progress', 'Under Review', 'Resolved', 'Closed'];

/**
 * The last function finds the card that gets the focus back when its editor closes, so its id must
 * match the one set in `cardOf`.
 */
const editor = createRowEditor(
  'findings',
  () => perform('renderWorkstreamFull'),
  (id) => document.getElementById(`wkst-finding-${id}`),
);

/**
 * Closing needs only the id from the button, because a finding that another user deleted can no
 * longer be looked up in the list.
 */
export const qelFindingsListUi = Object.freeze({
  init(): void {
    onMarkup('data-bridge-action', {
      async 'edit-finding'(card) {
        const finding = entryAt('findings', card);
        // No form comes back if the press closed the editor or the user kept unsaved edits; the
        // focus then stays alone. Otherwise the redraw has already run, so the notes can take the
        // focus.
        const form = finding && (await editor.toggle(finding, editorOf));
        const notes = form?.querySelector('textarea');
        notes?.focus();
        // Puts the caret behind the existing notes, ready for more text.
        notes?.setSelectionRange(notes.value.length, notes.value.length);
      },
      'save-finding': () => editor.save(updateFinding),
      async 'delete-finding'(button) {
        const finding = entryAt('findings', button);
        // Closes the editor only after a successful deletion. `close` ignores an id that isn't the
        // open one.
        if (finding && (await deleteFinding(finding))) editor.close(finding.id);
      },
      'close-finding': (button) => editor.close(idAt('findings', button)),
    });
  },
});

export function renderWorkstreamFindings(findings: readonly CaseFinding[], filter: string): void {
  // `rowsOfDeleted` needs all findings: given the filtered ones, it would report an edited finding
  // as deleted as soon as the filter hid it.
  const rows = [
    ...editor.rowsOfDeleted('finding', findings),
    ...selectFindings(findings, filter).flatMap((finding) => [
      { key: finding.id, draw: () => cardOf(finding) },
      ...editor.rowsFor(finding.id),
    ]),
  ];
  const none = filter === 'all' ? 'No findings yet.' : 'No findings match the current filter.';
  showRows(el('wkst-findings'), orEmptyState(rows, 'magnifying-glass-chart', none));
}

/**
 * The whole card is one button. Its `aria-expanded` is read while drawing, so it is right only if
 * the list is redrawn after each opening or closing.
 */
function cardOf({ id, title, description, severity, status, createdAt }: CaseFinding): HTMLElement {
  const { cls, label } = severityBadge(severity);
  const attributes = {
    class: `wkst-finding ${cls}`,
    id: `wkst-finding-${id}`,
    'data-finding-id': id,
    'aria-expanded': String(editor.isOpen(id)),
  };
  return actionButton(
    'edit-finding',
    attributes,
    make('span', { class: 'wkst-title' }, title),
    make('span', { class: `sev-badge ${cls}` }, label),
    make('span', { class: 'wkst-finding-status truncate' }, status || 'Open'),
    make('span', { class: 'wkst-meta' }, creationStamp(createdAt)),
    ...(description ? [make('span', { class: 'wkst-finding-notes' }, description)] : []),
  );
}

/**
 * An empty severity shows as "Medium" and an empty status as "Open". The editor reads its initial
 * values from the finished form, so these defaults don't count as edits, and saving new notes
 * alone doesn't store them.
 */
function editorOf({ id, description, severity, status }: CaseFinding): HTMLElement {
  const gate = gateOf(workstreamChannels.findingsUpdate);
  const notes = { name: 'description', rows: 3, placeholder: 'Add notes for this finding…', ...gate };
  const remove = { class: 'icon-btn danger', title: 'Delete finding' };
  return make(
    'div',
    { class: 'wkst-editor wkst-finding-editor', 'data-finding-id': id },
    labelled('Notes', make('textarea', notes, description)),
    make(
      'div',
      { class: 'wkst-form-row' },
      labelled('Severity', choiceField({ name: 'severity', ...gate }, SEVERITIES, severity || 'Medium')),
      labelled('Status', choiceField({ name: 'status', ...gate }, STATUSES, status || 'Open')),
      make('span', { class: 'spacer' }),
      actionButton(
        'delete-finding',
        { ...remove, ...gateOf(workstreamChannels.findingsDelete) },
        icon('trash-can'),
      ),
      actionButton('save-finding', { class: 'btn btn-primary', ...gate }, 'Save'),
    ),
  );
}
