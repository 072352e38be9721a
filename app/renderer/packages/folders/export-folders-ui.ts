/*
 * Runs the settings pane in which the export folder tree is edited. A module-level `editor` holds
 * the working rules; the markup handlers pass its list to the functions of `folder-tree.ts`, which
 * return new lists, and `edit` or `editTree` puts the result back. Opening the pane loads the
 * stored rules, and nothing is written before Save, which merges the edits into what is stored by
 * then. `init` has to run first, because it sets `context` and registers the handlers.
 */
import { DEFAULT_EXPORT_FOLDER_RULES } from '../../../src/shared/document-types.ts';
import { readText } from '../../../src/shared/values/read.ts';
import { changeSettingOrThrow } from '../../page/change-setting.ts';
import type { PageContext } from '../../page/context.ts';
import { confirmAsync, confirmDiscard, showNotice } from '../../page/dialogs.ts';
import { el, icon, make } from '../../page/elements.ts';
import { keepFocus } from '../../page/keep-focus.ts';
import { onMarkup } from '../../page/markup.ts';
import { onListUnsaved } from '../../page/pending-edits.ts';
import { followSession, onSessionEnd } from '../../page/session.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { provideSettingsPane } from '../../settings/settings-shell.ts';
import { buildFolderRows } from './folder-rows.ts';
import {
  addFolder,
  changeRule,
  efAcceptsForFilter,
  efGetDescendants,
  efResolvePreview,
  findRule,
  indentFolder,
  mergeFolders,
  moveFolder,
  outdentFolder,
  type Rules,
  readStoredRules,
  removeFolder,
} from './folder-tree.ts';

interface Editor {
  /** `obsolete`: the stored rules use filters that the editor can't express; only a reset replaces them. */
  status: 'loading' | 'failed' | 'obsolete' | 'editable';
  rules: Rules;
  /** The stored rules that the user's changes are based on. A reset is based on none. */
  shown: Rules | null;
  isDirty: boolean;
  /** The folder that was just added, for as long as Escape takes it back. */
  fresh: { readonly id: string; readonly wasDirty: boolean; readonly addedBy: string } | null;
}

const newEditor = (): Editor => ({ status: 'loading', rules: [], shown: null, isDirty: false, fresh: null });

let context: Pick<PageContext, 'api' | 'showToast'>;
/** Replaced at every load, so that late answers can tell that they belong to an earlier one. */
let editor = newEditor();

/** The Export Folders pane: the folder tree into which a package's files are sorted. */
export const qelExportFoldersUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provideSettingsPane('export-folders', {
      async open() {
        if (!editor.isDirty || (await confirmDiscard())) await efInit();
      },
    });
    onListUnsaved(() => editor.isDirty && 'export folders');
    onSessionEnd(() => {
      // A new object, not cleared fields: a load or reset still waiting for its answer sees that
      // `editor` has changed and leaves the pane alone.
      editor = newEditor();
    });
    onMarkup('data-qel-action', {
      'ef-add-root': (button) => efAdd(null, button),
      'ef-add-child': (button) => efAdd(idOf(button), button),
      'ef-indent': (button) => editTree(indentFolder(editor.rules, idOf(button))),
      'ef-outdent': (button) => editTree(outdentFolder(editor.rules, idOf(button))),
      // The second half of a double click would delete the row that has moved up.
      'ef-delete': (button, { detail }) => detail <= 1 && efDelete(idOf(button)),
      'ef-reset': efReset,
      async 'ef-save'(button) {
        await runOnce(button, efSave);
        keepFocus(button); // Its bar is hidden until the next change.
      },
    });
    onMarkup('data-qel-input', {
      'ef-update-preview'(field: HTMLInputElement) {
        // Uses `edit`, not `editTree`: a redraw at every keystroke would replace the field being
        // typed in. The preview beside it is therefore updated by hand.
        edit(changeRule(editor.rules, idOf(field), { name: field.value }));
        el(`ef-prev-${idOf(field)}`).textContent = efResolvePreview(field.value);
      },
      'ef-set-filter': (select: HTMLSelectElement) =>
        edit(changeRule(editor.rules, idOf(select), { accepts: efAcceptsForFilter(select.value) })),
    });
    onMarkup('data-qel-change', { 'ef-rename': efRename });
    onMarkup('data-qel-keydown', { 'ef-name-key': answerFirstEditKey });
    onMarkup('data-qel-blur', {
      'ef-name-left'(field) {
        if (editor.fresh?.id === idOf(field)) editor.fresh = null;
      },
    });
  },
});

const idOf = (control: HTMLElement): string => control.closest<HTMLElement>('.ef-row')?.dataset.ruleId ?? '';

/** Nothing can be edited after a failed read: a save would replace the stored tree with one that the user never saw. */
async function efInit(): Promise<void> {
  // The answer is written to this object even if a second open or the end of the session has
  // replaced `editor` meanwhile; the check before the last redraw then ignores it.
  const loading = newEditor();
  editor = loading;
  efRender();
  try {
    const rules = readStoredRules((await context.api.settingsGet()).export_folder_rules);
    loading.status = rules ? 'editable' : 'obsolete';
    loading.rules = rules ?? [];
    loading.shown = rules;
  } catch (error) {
    console.error('The export folder rules could not be loaded.', error);
    loading.status = 'failed';
  }
  if (editor === loading) efRender();
}

function efRender(): void {
  const tree = el('ef-tree');
  const focused = tree.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null;
  focused?.blur(); // Commits a name now, not in the middle of the redraw.
  tree.replaceChildren(...treeContent());
  efSyncSaveBar();
  if (!focused) return;
  // The old element is detached, but its row still encloses it, so `idOf` works. An Outdent
  // button, for instance, is gone once its folder reaches the top level; focus then goes to the
  // name field, or to `ef-add-root` if that is gone too.
  const [same, name] = [focused.id, `ef-name-${idOf(focused)}`].map((id) => document.getElementById(id));
  (same ?? name ?? el('ef-add-root')).focus();
}

function treeContent(): HTMLElement[] {
  const alert = (tone: string, ...content: readonly (Node | string)[]) =>
    make('div', { class: `banner ${tone}`, role: 'alert' }, icon('triangle-exclamation'), ...content);
  if (editor.status === 'loading') return [make('p', { class: 'empty' }, 'Loading…')];
  if (editor.status === 'failed') {
    const retry = make(
      'button',
      { type: 'button', class: 'btn btn-sm', id: 'ef-retry', 'data-admin-self-service': '1' },
      'Retry',
    );
    retry.addEventListener('click', efInit);
    return [alert('tone-danger', 'The folder rules could not be loaded.', retry)];
  }
  if (editor.status === 'obsolete') {
    const problem = make(
      'strong',
      { class: 'block' },
      'These pre-release folder rules cannot be edited safely.',
    );
    const remedy =
      'QEL has preserved the saved configuration. Choose Reset to Default to replace it explicitly.';
    return [alert('tone-warning', make('p', {}, problem, remedy))];
  }
  const rows = buildFolderRows(editor.rules, (...move) => editTree(moveFolder(editor.rules, ...move)));
  return rows.length
    ? rows
    : [make('p', { class: 'empty' }, 'No folders yet. Click "Add root folder" to get started.')];
}

function efSyncSaveBar(): void {
  el('ef-save-bar').hidden = !editor.isDirty && editor.status !== 'obsolete';
  for (const id of ['ef-save', 'ef-add-root'])
    el<HTMLButtonElement>(id).disabled = editor.status !== 'editable';
}

function edit(rules: Rules): void {
  editor.rules = rules;
  editor.isDirty = true;
  efSyncSaveBar();
}

function editTree(rules: Rules): void {
  // The same list means that nothing moved, as when a folder is indented with none above it.
  // Returning here keeps such a click from marking the rules as changed.
  if (rules === editor.rules) return;
  edit(rules);
  efRender();
}

const efGenId = (): string => `ef_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`;

function efAdd(parentId: string | null, button: HTMLElement): void {
  // `wasDirty` has to be read before `editTree` sets the flag. The button is remembered by id,
  // since the redraw replaces those inside the tree.
  const fresh = { id: efGenId(), wasDirty: editor.isDirty, addedBy: button.id };
  editTree(addFolder(editor.rules, fresh.id, parentId));
  const field = el<HTMLInputElement>(`ef-name-${fresh.id}`);
  field.focus();
  field.select();
  editor.fresh = fresh;
}

/** Typing has already put the name into the rules; only an empty one is left to replace. */
function efRename(field: HTMLInputElement): void {
  // A redraw can blur a field whose folder is already gone, as after Escape. Without the
  // `findRule` check, that late event would mark the rules as changed again.
  if (field.value || !findRule(editor.rules, idOf(field))) return;
  field.value = 'folder';
  edit(changeRule(editor.rules, idOf(field), { name: field.value }));
}

function answerFirstEditKey(field: HTMLElement, event: KeyboardEvent): void {
  const { fresh } = editor;
  if (fresh?.id !== idOf(field) || event.isComposing) return;
  if (event.key === 'Enter') field.blur();
  if (event.key !== 'Escape') return;
  event.stopImmediatePropagation();
  // Set directly, since `editTree` would mark the rules as changed: a tree without unsaved edits
  // before the folder was added has none again.
  editor.rules = removeFolder(editor.rules, fresh.id);
  editor.isDirty = fresh.wasDirty;
  efRender();
  el(fresh.addedBy).focus();
}

async function efDelete(id: string): Promise<void> {
  // Leaves out the folder itself: with b in a and c in b, deleting a asks about 2 subfolders. A
  // folder without any goes without a question.
  const count = efGetDescendants(id, editor.rules).length;
  const name = readText(findRule(editor.rules, id)?.name) || 'folder';
  if (count && !(await confirmAsync(`Delete "${name}" and its ${count} subfolder(s)?`))) return;
  // The session may have ended or a new load begun while the dialog was open, so the status is
  // checked after the wait.
  if (editor.status === 'editable') editTree(removeFolder(editor.rules, id));
}

async function efReset(): Promise<void> {
  const asked = editor;
  const isConfirmed = await confirmAsync(
    'Reset to the default folder structure?',
    'Unsaved changes will be lost.',
  );
  if (!isConfirmed || editor !== asked) return;
  editor.status = 'editable';
  // Without a base, `efSave` doesn't merge: the defaults replace whatever is stored, including
  // another administrator's changes.
  editor.shown = null;
  // The copy matters when the defaults are already shown: `readStoredRules` can return that very
  // list, and `editTree` would ignore it.
  editTree([...DEFAULT_EXPORT_FOLDER_RULES]);
}

async function efSave(): Promise<void> {
  if (editor.status !== 'editable') {
    return context.showToast(
      'Reset the unsupported pre-release folder rules before saving.',
      'warning',
      7000,
    );
  }
  const saving = editor;
  const isSameSession = followSession();
  const rules = saving.rules.map((rule) => (readText(rule.name) ? rule : { ...rule, name: 'folder' }));
  // `map` has made a new list, so this marks the editor as changed and puts `rules` itself into
  // it; the comparison after the write relies on that.
  editTree(rules);
  let merged: Rules = rules;
  try {
    const isStored = await changeSettingOrThrow('export_folder_rules', (stored) => {
      const theirs = readStoredRules(stored);
      // Merges `rules` with what is stored now, with `shown` as the common base. After a reset, or
      // if the stored filters can't be expressed, the user's list is stored as it is.
      if (saving.shown && theirs) merged = mergeFolders(saving.shown, theirs, rules);
      return merged;
    });
    if (!isStored) return;
  } catch (error) {
    console.error('The export folder rules could not be saved.', error);
    if (isSameSession()) void showNotice('Failed to save folder rules.');
    return;
  }
  // The next save needs this as its base. With the old one, a folder added before this save would
  // count as new in both lists and be merged in twice.
  saving.shown = merged;
  saving.isDirty = saving.rules !== rules; // Edits made during the save aren't stored yet.
  if (!saving.isDirty) saving.rules = merged;
  if (editor === saving) efRender();
  context.showToast('Export folder rules saved', 'success');
}
