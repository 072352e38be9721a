/*
 * Maps key presses to page actions from one table, which also supplies the lines of the help
 * dialog. A press counts only once a user is signed in, and apart from the quick search only
 * outside text fields and with no modal open. `init` has to hand over the page's context before
 * the shortcuts are used.
 */
import { qelCommandPalette } from './command-palette.ts';
import type { PageContext } from './context.ts';
import { make } from './elements.ts';
import { isProvided, perform } from './operations.ts';
import { currentSession } from './session.ts';
import { hideDbModal, showDbModal } from './shared-dialog.ts';

let context: Pick<PageContext, 'state' | 'switchView' | 'modals' | 'roles'>;

interface Shortcut {
  /** As it is shown; the letter is pressed without Shift. */
  readonly keys: string;
  /** Its line in the help, if it has one. */
  readonly label?: string;
  readonly press: () => unknown;
  /**
   * Read by the help alone, which leaves the line out when it returns false.
   */
  readonly isOffered?: () => boolean;
}

/**
 * Has a name of its own because `answerShortcut` compares against this very object to exempt it
 * from the checks.
 */
const QUICK_SEARCH: Shortcut = {
  keys: 'Ctrl+K',
  label: 'Quick search',
  press: qelCommandPalette.toggle,
};

const SHORTCUTS: readonly Shortcut[] = [
  QUICK_SEARCH,
  {
    keys: 'Ctrl+N',
    label: 'New Case',
    press: () => perform('openNewCaseWizard'),
    isOffered: () => isProvided('openNewCaseWizard'),
  },
  { keys: 'Ctrl+E', label: 'Export Preview', press: showExportPreview },
  { keys: 'Ctrl+,', label: 'Settings', press: () => context.switchView('settings') },
  { keys: 'Ctrl+D', label: 'Dashboard', press: () => context.switchView('dashboard') },
  { keys: 'Ctrl+R', press: () => context.switchView('reports') },
  { keys: '?', label: 'Show shortcuts', press: showKeyboardShortcutsHelp },
];

export const qelShortcutsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
  },
});

/** Handles the keys that no other listener has consumed. */
export function answerShortcut(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey } = event;
  if (!currentSession()) return;
  const isCommand = ctrlKey || metaKey;
  // Cmd counts as Ctrl. Only the table's side is put in lower case: Ctrl and N give "ctrl+n",
  // which matches, while Shift makes it "ctrl+N", which doesn't.
  const shortcut = SHORTCUTS.find(({ keys }) => keys.toLowerCase() === (isCommand ? `ctrl+${key}` : key));
  if (!shortcut) return;
  if (isCommand) event.preventDefault(); // Also inside a field, where the browser would reload the page.
  // The search opens from everywhere, also while the user types, and closes itself the same way.
  if (shortcut !== QUICK_SEARCH && (isTyping(event) || context.modals.getActiveModal())) return;
  shortcut.press();
}

/**
 * Looks at the whole path of the event, so a press on an element nested inside an editable one
 * counts as typing too.
 */
const isTyping = (event: KeyboardEvent): boolean =>
  event
    .composedPath()
    .some(
      (node) =>
        node instanceof HTMLElement &&
        (node.isContentEditable || node.matches('input, textarea, select, [role="textbox"]')),
    );

function showExportPreview(): void {
  const { state, roles, switchView } = context;
  if (!state.activeCaseId) return;
  if (roles.require('investigator', 'export cases')) switchView('export-preview');
}

export function showKeyboardShortcutsHelp(): void {
  // Entries without a label, such as Ctrl+R, work but aren't listed; those without `isOffered`
  // count as offered.
  const offered = SHORTCUTS.filter(({ label, isOffered }) => label && (isOffered?.() ?? true));
  const lines = offered.flatMap(({ keys, label = '' }) => [
    make('dt', {}, make('kbd', {}, keys)),
    make('dd', {}, label),
  ]);
  showDbModal({
    title: 'Keyboard Shortcuts',
    body: [make('dl', { class: 'facts' }, ...lines)],
    confirmLabel: 'Close',
    showCancel: false,
    onConfirm: () => hideDbModal('confirmed'),
  });
}
