/**
 * The page `verify_integrity.html` that every package carries. It runs in the recipient's own browser, loads nothing
 * and sends nothing.
 */
import { el } from '../renderer/page/elements.ts';
import { messageOf } from '../src/shared/errors.ts';
import type { ShowProgress } from './compare-files.ts';
import { collectDirectoryFiles, type FolderHandle, listChosenFiles } from './list-folder.ts';
import { openProgress } from './progress-view.ts';
import { renderResults } from './results-view.ts';
import { type VerificationOutcome, verifyFolder, verifyZip } from './verify-package.ts';

/**
 * May not exist at run time. Test it with typeof, which does not throw for an undeclared name.
 */
declare const showDirectoryPicker: ((options: { mode: 'read' }) => Promise<FolderHandle>) | undefined;

/** Not every browser hands out a dropped folder. */
type DroppedItem = DataTransferItem & { getAsFileSystemHandle?(): Promise<FolderHandle> };

const zipInput = el<HTMLInputElement>('zip-input');
const folderInput = el<HTMLInputElement>('folder-input');
const dropZone = el('drop-zone');
/** Only the latest run is shown: an earlier package's verdict must not appear after another was chosen. */
let latestRun: ReturnType<typeof openProgress> | null = null;

/**
 * An empty message hides the box again, which is how resetUI clears an earlier error.
 */
function showError(message: string): void {
  el('error').textContent = message;
  el('error').hidden = !message;
}

/**
 * Also abandons a run in progress: once latestRun is null, that run no longer recognizes itself as
 * the latest and stops at its next progress step.
 */
function resetUI(): void {
  latestRun?.close();
  latestRun = null;
  el('results').hidden = true;
  el('findings').replaceChildren();
  showError('');
  // Without this, choosing the same package again would not check it again.
  zipInput.value = '';
  folderInput.value = '';
}

/**
 * Makes its own progress display the latest run and compares against it after each wait. Errors
 * end up on the page, so callers need not await or catch the result.
 */
async function run(verify: (showProgress: ShowProgress) => Promise<VerificationOutcome>): Promise<void> {
  resetUI();
  const thisRun = openProgress();
  latestRun = thisRun;
  try {
    // Throwing here is what stops a replaced run's work. The error arrives in the catch below,
    // which drops it because the run is no longer the latest.
    const outcome = await verify(async (...step) => {
      if (thisRun !== latestRun) throw new Error('Another package was chosen.');
      await thisRun.show(...step);
    });
    // A run can be replaced after its last progress step, so the check is repeated before anything
    // is drawn.
    if (thisRun !== latestRun) return;
    thisRun.close();
    el('findings').replaceChildren(...renderResults(outcome));
    el('results').hidden = false;
    // Focus would scroll by itself, so that is switched off and the next line decides what comes
    // into view.
    el('verdict').focus({ preventScroll: true });
    el('results').scrollIntoView();
  } catch (error) {
    if (thisRun !== latestRun) return;
    thisRun.close();
    showError(`Verification failed: ${messageOf(error)}`);
    el('error').scrollIntoView({ block: 'nearest' });
  }
}

/**
 * The file is undefined when nothing was chosen or the drop held no file, and the page then stays
 * as it is.
 */
function handleZipFile(file: File | undefined): void {
  if (!file) return;
  if (/\.zip$/i.test(file.name)) void run((showProgress) => verifyZip(file, showProgress));
  else showError('Please select a .zip file.');
}

/**
 * The folder is listed inside the run, so that progress, errors and replacement by a later choice
 * work during listing too.
 */
const handleFolder = (folder: FolderHandle): Promise<void> =>
  run(async (showProgress) => verifyFolder(await collectDirectoryFiles(folder, showProgress), showProgress));

function handleChosenFiles(chosen: readonly File[]): void {
  if (chosen.length) void run((showProgress) => verifyFolder(listChosenFiles(chosen), showProgress));
}

async function handleDrop({ dataTransfer }: DragEvent): Promise<void> {
  // Further items of the same drop are ignored.
  const item: DroppedItem | undefined = dataTransfer?.items[0];
  if (!item?.webkitGetAsEntry()?.isDirectory) return handleZipFile(dataTransfer?.files[0]);
  if (!item.getAsFileSystemHandle) return showError('To verify a folder, choose Verify Extracted Folder.');
  // The handle has to be requested before any await, because the browser empties the drag data
  // once the drop event is over.
  await openFolder(item.getAsFileSystemHandle());
}

async function openFolder(choice: Promise<FolderHandle>): Promise<void> {
  try {
    // Not awaited, since run reports its own errors. The catch below is left with failures to
    // obtain the folder.
    void handleFolder(await choice);
  } catch (error) {
    // The browser reports a dismissed picker as AbortError, which is no failure to show.
    const isCancel = error instanceof DOMException && error.name === 'AbortError';
    if (!isCancel) showError(`Could not open folder: ${messageOf(error)}`);
  }
}

function chooseExportFolder(): void {
  if (typeof showDirectoryPicker === 'function') void openFolder(showDirectoryPicker({ mode: 'read' }));
  else folderInput.click();
}

zipInput.addEventListener('change', () => handleZipFile(zipInput.files?.[0]));
folderInput.addEventListener('change', () => handleChosenFiles([...(folderInput.files ?? [])]));
dropZone.addEventListener('click', () => zipInput.click());
// A package dropped beside the zone would otherwise replace this page.
document.addEventListener('dragover', (event) => {
  // Without this, the browser would not allow a drop here.
  event.preventDefault();
  dropZone.classList.add('drag-over');
});
document.addEventListener('dragleave', (event) => {
  // The event also fires when the pointer passes from one element to another. There is no related
  // target when it leaves the window.
  if (!event.relatedTarget) dropZone.classList.remove('drag-over');
});
document.addEventListener('drop', (event) => {
  event.preventDefault();
  dropZone.classList.remove('drag-over');
  void handleDrop(event);
});
el('choose-folder').addEventListener('click', chooseExportFolder);
el('verify-another').addEventListener('click', () => {
  resetUI();
  el('choose-zip').focus();
});

const prefersDark = matchMedia('(prefers-color-scheme: dark)');
function applyTheme(): void {
  document.documentElement.dataset.theme = prefersDark.matches ? 'dark' : 'light';
}
prefersDark.addEventListener('change', applyTheme);
// The change event reports later switches only, so the current setting is applied once at the
// start.
applyTheme();
