/**
 * The page `verify_integrity.html` that every package carries. It runs in the recipient's own browser, loads nothing
 * and sends nothing.
 */
import { el } from '../renderer/page/elements.ts';
import { messageOf } from '../src/shared/errors.ts';
import type { ShowProgress } from './compare-files.ts';
import { collectDirectoryFiles, type FolderHandle, listChosenFiles } from './list-folder.ts';
import { renderResults } from './results-view.ts';
import { type FolderListing, type VerificationOutcome, verifyFolder, verifyZip } from './verify-package.ts';

declare const showDirectoryPicker: ((options: { mode: 'read' }) => Promise<FolderHandle>) | undefined;

const DRAW_INTERVAL_MS = 100;

const zipInput = el<HTMLInputElement>('zip-input');
const folderInput = el<HTMLInputElement>('folder-input');
const dropZone = el('drop-zone');
/** Only the latest run is shown: an earlier package's verdict must not appear after another was chosen. */
let latestRun = 0;

function showError(message: string): void {
  el('error').textContent = message;
  el('error').hidden = !message;
}

function resetUI(): void {
  latestRun++;
  el('results').hidden = true;
  el('findings').replaceChildren();
  el('progress').hidden = true;
  showError('');
  // Without this, choosing the same package again would not check it again.
  zipInput.value = '';
  folderInput.value = '';
}

/** Lets the browser draw. A timer would be slowed down in a background tab. */
const nextTask = (): Promise<unknown> =>
  new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = resolve;
    port2.postMessage(null);
  });

async function run(verify: (showProgress: ShowProgress) => Promise<VerificationOutcome>): Promise<void> {
  resetUI();
  const thisRun = latestRun;
  let lastDrawn = Number.NEGATIVE_INFINITY;
  const showProgress: ShowProgress = async (label, percent) => {
    if (thisRun !== latestRun) throw new Error('Another package was chosen.');
    if (performance.now() - lastDrawn < DRAW_INTERVAL_MS) return;
    lastDrawn = performance.now();
    el('progress').hidden = false;
    el('progress-label').textContent = label;
    el('progress-fill').style.width = `${percent}%`;
    await nextTask();
  };
  try {
    const outcome = await verify(showProgress);
    if (thisRun !== latestRun) return;
    el('findings').replaceChildren(...renderResults(outcome));
    el('progress').hidden = true;
    el('results').hidden = false;
    el('verdict').focus({ preventScroll: true });
    el('results').scrollIntoView();
  } catch (error) {
    if (thisRun !== latestRun) return;
    el('progress').hidden = true;
    showError(`Verification failed: ${messageOf(error)}`);
    el('error').scrollIntoView({ block: 'nearest' });
  }
}

function handleZipFile(file: File | undefined): void {
  if (!file) return;
  if (/\.zip$/i.test(file.name)) void run((showProgress) => verifyZip(file, showProgress));
  else showError('Please select a .zip file.');
}

function handleFolderSelection(listing: FolderListing): void {
  if (listing.files.length || listing.unlistedFolders.length)
    void run((showProgress) => verifyFolder(listing, showProgress));
}

async function chooseExportFolder(): Promise<void> {
  if (typeof showDirectoryPicker !== 'function') return folderInput.click();
  try {
    handleFolderSelection(await collectDirectoryFiles(await showDirectoryPicker({ mode: 'read' })));
  } catch (error) {
    const isCancel = error instanceof DOMException && error.name === 'AbortError';
    if (!isCancel) showError(`Could not open folder: ${messageOf(error)}`);
  }
}

zipInput.addEventListener('change', () => handleZipFile(zipInput.files?.[0]));
folderInput.addEventListener('change', () =>
  handleFolderSelection(listChosenFiles([...(folderInput.files ?? [])])),
);
dropZone.addEventListener('click', () => zipInput.click());
dropZone.addEventListener('dragover', (event) => {
  event.preventDefault();
  dropZone.classList.add('drag-over');
});
dropZone.addEventListener('dragleave', () => dropZone.classList.remove('drag-over'));
dropZone.addEventListener('drop', (event) => {
  event.preventDefault();
  dropZone.classList.remove('drag-over');
  handleZipFile(event.dataTransfer?.files[0]);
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
applyTheme();
