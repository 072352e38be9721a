/*
 * Edits the template by which files are named and previews a sample name after each change.
 * `readForm` joins the text fields, the switches and the dragged order into one normalised
 * settings object, from which both the preview and the save work. Dropping a chip changes only a
 * draft of the order; `store` writes the setting, clears the draft and loads the form again. The
 * values last loaded are kept in `shown`, so that a save passes on only what differs from them.
 */
import {
  formatTimeToken,
  initialsInNames,
  joinNameSegments,
  type NameValues,
  nameSegments,
  qelFormatFileNamingDateToken,
  separatorBefore,
} from '../../src/shared/evidence/name-template.ts';
import {
  DEFAULT_FILE_NAMING_SETTINGS,
  type FileNamePart,
  type FileNamingSettings,
  normalizeFileNamingSettings,
} from '../../src/shared/settings/file-naming.ts';
import { readList, readRecord, readText } from '../../src/shared/values/read.ts';
import { changeSetting } from '../page/change-setting.ts';
import { changedMembers } from '../page/changed-members.ts';
import type { PageContext } from '../page/context.ts';
import { confirmAsync } from '../page/dialogs.ts';
import { el, icon, make, setSwitch } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { getCurrentUser, onSessionEnd } from '../page/session.ts';
import { provideSettingsPane } from './settings-shell.ts';
import { watchDrag } from './watch-drag.ts';

/**
 * Pairs of a setting and its element id. Loading and reading the form both walk this list and the
 * next, so a setting without a pair would be neither shown nor read.
 */
const FIELDS = [
  ['defaultInitials', 'fn-def-initials'],
  ['dateFormat', 'fn-date-format'],
  ['separator', 'fn-separator'],
] as const;

const SWITCHES = [
  ['includeTime', 'fn-toggle-time'],
  ['joinLocationCase', 'fn-toggle-loccase-join'],
  ['autoSequence', 'fn-toggle-seq'],
  ['autoFolders', 'fn-toggle-folders'],
  ['lockAfterIntake', 'fn-toggle-lock'],
] as const;

let context: Pick<PageContext, 'state' | 'showToast'>;
/** The order between a drag and the save. It survives leaving the pane. */
let fileNamingTemplateOrderDraft: readonly FileNamePart[] | undefined;
/**
 * Undefined outside a drag that began on a chip, which lets the drop handlers ignore anything
 * else, such as a file from the desktop.
 */
let dragged: FileNamePart | undefined;

/** The template by which intake names files: its order, defaults and options, with a live preview. */
export const qelFileNamingSettingsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provideSettingsPane('file-naming', { open: qelLoadFileNamingForm });
    // Input events bubble, so one listener on the pane serves the fields. The switches only change
    // a class, and therefore call the preview themselves.
    el('stt-pane-file-naming').addEventListener('input', updateFileNamingPreview);
    onMarkup('data-qel-action', {
      'file-naming-toggle': (toggle) => {
        setSwitch(toggle, !toggle.classList.contains('on'));
        updateFileNamingPreview();
      },
      'file-naming-save': fileNamingSave,
      'file-naming-reset': fileNamingReset,
    });
    // An unsaved order belongs to the user who dragged it and must not turn up in the next
    // session.
    onSessionEnd(() => {
      fileNamingTemplateOrderDraft = undefined;
    });
  },
});

/** What the form showed first. */
let shown = DEFAULT_FILE_NAMING_SETTINGS;

const savedSettings = (): FileNamingSettings =>
  normalizeFileNamingSettings(context.state.settings.file_naming);

function qelLoadFileNamingForm(): void {
  const saved = savedSettings();
  for (const [key, id] of FIELDS) el<HTMLInputElement>(id).value = saved[key];
  for (const [key, id] of SWITCHES) setSwitch(el(id), saved[key]);
  // The basis for `changedMembers` at the next save. A pending drag is not part of it, so the new
  // order still counts as a change after the pane was left and opened again.
  shown = saved;
  updateFileNamingPreview();
}

/**
 * A pending drag order wins over the saved one; without a drag the saved order is passed through
 * unchanged to the normaliser.
 */
const readForm = (): FileNamingSettings =>
  normalizeFileNamingSettings({
    ...Object.fromEntries(FIELDS.map(([key, id]) => [key, el<HTMLInputElement>(id).value])),
    ...Object.fromEntries(SWITCHES.map(([key, id]) => [key, el(id).classList.contains('on')])),
    templateOrder: fileNamingTemplateOrderDraft ?? savedSettings().templateOrder,
  });

function exampleValues({ dateFormat, defaultInitials }: FileNamingSettings): NameValues {
  const now = new Date();
  // The first entry of a list serves as the sample. If it has no code, the preview shows a
  // placeholder in braces instead.
  const firstCode = (list: unknown) => readText(readRecord(readList(list)[0]).code);
  return {
    location: 'Loc',
    case: 'Case',
    date: qelFormatFileNamingDateToken(now, dateFormat),
    time: formatTimeToken(now),
    description: '{DESCRIPTION}',
    priority: firstCode(context.state.settings.priority_tags) || '{PRIORITY}',
    classification: firstCode(context.state.settings.classifications) || '{CLASSIFICATION}',
    initials: initialsInNames(defaultInitials, getCurrentUser()),
  };
}

function updateFileNamingPreview(): void {
  const form = readForm();
  const values = exampleValues(form);
  const segments = nameSegments(values, form);
  const separatorChip = (text: string) => (text ? [make('span', { class: 'stt-token-sep' }, text)] : []);
  const chips = form.templateOrder.flatMap((part, index, order) => {
    // A part that yields no segment in the name still gets a chip, marked as disabled, so that it
    // can be dragged to its place before it is used.
    const isUsed = segments.some((segment) => segment.part === part);
    // For the first part, `order[index - 1]` is undefined, as nothing stands before it.
    return [
      ...separatorChip(separatorBefore(part, order[index - 1], form)),
      tokenChip(part, values[part] || '{INITIALS}', isUsed),
    ];
  });
  el('fn-template-preview').replaceChildren(
    ...chips,
    ...separatorChip('.'),
    make('span', { class: 'stt-token ext' }, '{EXT}'),
  );
  el('fn-preview').textContent = `${joinNameSegments(segments, form)}.EXT`;
}

function tokenChip(part: FileNamePart, text: string, isUsed: boolean): HTMLElement {
  const chip = make(
    'span',
    { class: 'stt-token', 'data-key': part, draggable: 'true', title: 'Drag to reorder' },
    icon('grip-vertical'),
    text,
  );
  chip.classList.toggle('is-disabled', !isUsed);
  watchDrag(chip, (isDragged) => {
    dragged = isDragged ? part : undefined;
  });
  chip.addEventListener('dragover', (event) => {
    if (!dragged || dragged === part) return;
    // Browsers refuse a drop on an element unless its `dragover` event was cancelled.
    event.preventDefault();
    chip.classList.add('drag-over');
  });
  chip.addEventListener('dragleave', () => chip.classList.remove('drag-over'));
  chip.addEventListener('drop', (event) => {
    if (!dragged || dragged === part) return;
    event.preventDefault();
    // Takes the dragged part out first and then inserts it before the target. With the order A, B,
    // C, D, dropping A on C leaves B, C, D, where C has index 1, and the result is B, A, C, D.
    const others = readForm().templateOrder.filter((one) => one !== dragged);
    fileNamingTemplateOrderDraft = others.toSpliced(others.indexOf(part), 0, dragged);
    // Cleared here because the redraw below replaces the chips, and a chip that has left the page
    // may not get its end-of-drag event.
    dragged = undefined;
    updateFileNamingPreview();
  });
  return chip;
}

async function fileNamingSave(): Promise<void> {
  if (await store(changedMembers(readForm(), shown)))
    context.showToast('File naming settings saved.', 'success');
}

async function fileNamingReset(): Promise<void> {
  if (!(await confirmAsync('Reset file naming to defaults?'))) return;
  // Passes the complete defaults and not a difference, so that they overwrite the stored members
  // of the same names.
  if (await store(DEFAULT_FILE_NAMING_SETTINGS)) context.showToast('File naming reset to defaults.', 'info');
}

/**
 * Lays the given members over the value stored at that moment, so members that are not passed keep
 * what is stored. If nothing was stored, the form and the draft stay as they are for another try.
 * The draft has to be cleared before the form is loaded, because `readForm` would prefer it to the
 * saved order.
 */
async function store(settings: Partial<FileNamingSettings>): Promise<boolean> {
  const isStored = await changeSetting('file_naming', 'Saving the file naming', (stored) => ({
    ...readRecord(stored),
    ...settings,
  }));
  if (!isStored) return false;
  fileNamingTemplateOrderDraft = undefined;
  qelLoadFileNamingForm();
  return true;
}
