/*
 * Lets users choose the evidence folder, the size limit and the manifest switch, and clears the
 * playback cache. Opening the pane fills the form from `state.settings.storage` and records in
 * `shown` what it was filled with. Saving compares the form with `shown`, merges just the
 * differences into the stored settings, then loads the form again around any field edited during
 * the wait. `init` has to run first, because it sets the `context` that the other functions read.
 */
import {
  DEFAULT_STORAGE_SETTINGS,
  normalizeStorageRules,
  type StorageSettings,
} from '../../src/shared/settings/storage-settings.ts';
import { countOf } from '../../src/shared/text.ts';
import { readRecord, readText } from '../../src/shared/values/read.ts';
import { formatActionError } from '../page/action-error.ts';
import { changeSetting } from '../page/change-setting.ts';
import { changedMembers } from '../page/changed-members.ts';
import type { PageContext } from '../page/context.ts';
import { confirmAsync } from '../page/dialogs.ts';
import { el, setSwitch } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { runOnce } from '../page/shared-dialog.ts';
import { pathInDataFolder } from './data-folder.ts';
import { drawRetentionPeriods } from './retention-periods.ts';
import { provideSettingsPane } from './settings-shell.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;

/** Where evidence is stored, what intake accepts and packages carry, and the cache of playable videos. */
export const qelStoragePaneUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    // Each opening loads the form without `edits`, so all three fields go back to what is stored.
    provideSettingsPane('storage', {
      open() {
        loadStorageForm();
        drawRetentionPeriods();
      },
    });
    // A switch holds its state in the class `on`, which `readStorageForm` reads back. Toggling it
    // stores nothing until the form is saved.
    onMarkup('data-qel-action', {
      'toggle-on-class': (toggle) => setSwitch(toggle, !toggle.classList.contains('on')),
      'storage-browse-evidence-root': (button) => runOnce(button, storageBrowseEvidenceRoot),
      'storage-settings-save': (button) =>
        runOnce(button, () => store(readEdits(), 'Storage settings saved.')),
      'storage-settings-reset-defaults': () =>
        store(DEFAULT_STORAGE_SETTINGS, 'Storage settings reset to defaults.'),
      'recon-cache-clear': (button) => runOnce(button, reconClearPlaybackCache),
    });
  },
});

/** What the form showed first. */
let shown = DEFAULT_STORAGE_SETTINGS;

const rootField = () => el<HTMLInputElement>('st-evidence-root');
const sizeSelect = () => el<HTMLSelectElement>('st-max-filesize');
const manifestToggle = () => el('st-toggle-manifest');

const getDefaultEvidenceRootPath = (): string => pathInDataFolder(context.state.paths, 'evidence');

/** Shows what is stored, but leaves the fields of `edits` alone. */
function loadStorageForm(edits: Partial<StorageSettings> = {}): void {
  const stored = readRecord(context.state.settings.storage);
  const { maxFileSize, includeManifest } = normalizeStorageRules(stored);
  // The host ignores a stored path that isn't marked as custom.
  const customRoot = stored.useCustomEvidenceRoot ? readText(stored.evidenceRoot) : '';
  // The field shows the default folder rather than staying empty. A stored `evidenceRoot` with
  // `useCustomEvidenceRoot: false` also ends up here as the default path.
  const evidenceRoot = customRoot || getDefaultEvidenceRootPath();
  // `in` asks whether the field was edited, not what it holds: an edit to `false` or to an empty
  // path counts as well.
  if (!('evidenceRoot' in edits)) rootField().value = evidenceRoot;
  if (!('maxFileSize' in edits)) sizeSelect().value = maxFileSize;
  if (!('includeManifest' in edits)) setSwitch(manifestToggle(), includeManifest);
  // The stored values go over what the form holds. A field that was left alone because of `edits`
  // therefore still differs from `shown`, and the next save sends it.
  shown = { ...readStorageForm(), evidenceRoot, maxFileSize, includeManifest };
}

/**
 * Members without a control here take their defaults. They are the same in `shown`, so they don't
 * turn up as edits.
 */
function readStorageForm(): StorageSettings {
  return {
    ...DEFAULT_STORAGE_SETTINGS,
    evidenceRoot: rootField().value.trim(),
    useCustomEvidenceRoot: true, // The host clears it for an empty path and for any spelling of the default one.
    maxFileSize: sizeSelect().value || DEFAULT_STORAGE_SETTINGS.maxFileSize,
    includeManifest: manifestToggle().classList.contains('on'),
  };
}

/** Only what the user has changed. A folder goes with the mark that it was chosen. */
function readEdits(): Partial<StorageSettings> {
  // The mark is true both in the form and in a loaded `shown`, so comparing would not yield it. It
  // is taken out here and added by hand when the folder differs. A cleared folder is `''`, not
  // `undefined`, so it is sent with the mark too.
  const { useCustomEvidenceRoot, ...form } = readStorageForm();
  const edits = changedMembers<Partial<StorageSettings>>(form, shown);
  return edits.evidenceRoot === undefined ? edits : { ...edits, useCustomEvidenceRoot };
}

/** After a refusal the form stays as it was edited. */
async function store(change: Partial<StorageSettings>, success: string): Promise<void> {
  // Both are taken before the wait. `loadStorageForm` assigns a new object to `shown`, so a
  // changed identity tells that the form was filled again; otherwise `sent` is the base for
  // finding later edits. On a reset, `sent` includes the unsaved edits, so they don't count as
  // made meanwhile and the defaults replace them.
  const [before, sent] = [shown, readStorageForm()];
  // Merging into the value handed to the callback keeps stored members that `change` doesn't name.
  const isStored = await changeSetting('storage', 'Saving storage settings', (stored) => ({
    ...readRecord(stored),
    ...change,
  }));
  if (!isStored) return;
  // The form may have been loaded again meanwhile.
  const editsMeanwhile = changedMembers(readStorageForm(), shown === before ? sent : shown);
  loadStorageForm(editsMeanwhile);
  // With edits left over, a plain success message would suggest that the whole form had been
  // stored.
  if (!Object.keys(editsMeanwhile).length) context.showToast(success, 'success');
  else context.showToast(`${success} Other changes in this form are not saved yet.`, 'warning');
}

async function storageBrowseEvidenceRoot(): Promise<void> {
  try {
    const chosen = await context.api.pickDirectory('Choose Evidence Root Folder');
    // The choice just fills the field; it is stored with the next save, like a typed path.
    // Cancelling leaves the field as it was.
    if (!chosen.canceled) rootField().value = chosen.filePath;
  } catch (error) {
    console.error('Browsing for a storage folder failed.', error);
    const fallback = 'Unable to browse for a folder right now.';
    context.showToast(formatActionError('Browsing for a storage folder', error, { fallback }), 'error', 6500);
  }
}

async function reconClearPlaybackCache(): Promise<void> {
  const question = 'Clear prepared Timeline Recon playback files for this Windows user?';
  if (!(await confirmAsync(question, 'Source videos and case data will not be removed.'))) return;
  try {
    const { purged, errors } = await context.api.reconPurgeProxyCache();
    // Thrown inside the `try`, so a partly cleared cache is reported the same way as a failed
    // call, without the count of files removed.
    if (errors) throw new Error('Some playback cache files could not be removed.');
    context.showToast(`Playback cache cleared (${countOf(purged, 'file')}).`, 'success');
  } catch (error) {
    context.showToast(formatActionError('Clearing the playback cache', error), 'error', 7000);
  }
}
