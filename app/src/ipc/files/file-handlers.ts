/*
 * Answers the page's requests for folder, save and open dialogs, and for cancelling a file job.
 * What the page sends arrives as unknown values, so the readers at the end turn it into plain
 * titles, paths, filters and choices before a dialog opens. Registration also ties the review
 * copies to the session hooks and to quitting, and passes the progress of file jobs on to the
 * windows.
 */
import { homedir } from 'node:os';
import { basename, isAbsolute, join } from 'node:path';
import { fileChannels } from '../../shared/channels/files.ts';
import { readList, readRecord, readText } from '../../shared/values/read.ts';
import type { FileFilter, OpenDialog, SaveDialog } from '../../shell/shell.ts';
import { cancelFileJob, onFileJobEvent } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { isForeignShare } from '../../utils/storage/managed-storage.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { reviewCopyRegistry } from './review-copy-registry.ts';
import { registerTrustedFileSelection } from './trusted-file-selection.ts';

/** The file dialogs, and the cancelling of file jobs. */
export function registerFileHandlers({
  attach,
  shell,
  sessionHooks,
  beforeQuit,
}: Pick<IpcHandlerContext, 'attach' | 'shell' | 'sessionHooks' | 'beforeQuit'>): void {
  sessionHooks.addPendingChecks(reviewCopyRegistry);
  // Quitting runs this hook to dispose of the review copies; an incomplete cleanup is only logged,
  // not thrown.
  beforeQuit(async () => {
    const { cleanupIncomplete } = await reviewCopyRegistry.dispose();
    if (cleanupIncomplete) logFor('files').warn('Review copy shutdown retained incomplete cleanup.');
  });
  // Events go to every open window without a filter, so a page has to pick out the jobs that
  // concern it.
  onFileJobEvent((event) => {
    for (const window of shell.windows) window.send('file-job:progress', event);
  });

  attach(fileChannels, {
    'fileJob:cancel': ({ jobId }) => ({ ok: cancelFileJob(readText(jobId)) }),

    'dialog:pickDirectory': async ({ title }, { request }) => {
      const dialog: OpenDialog = { title: readLine(title) || 'Choose Folder', choose: 'folder' };
      // An empty selection leaves `filePath` undefined, which is reported as canceled.
      const [filePath] = (await shell.dialogs.showOpenDialog(dialog, request.window)).filePaths;
      return filePath ? { canceled: false, filePath } : { canceled: true };
    },

    'dialog:showSave': async (payload, { request }) => {
      const { filePath } = await shell.dialogs.showSaveDialog(readDialog(payload), request.window);
      return filePath ? { canceled: false, filePath } : { canceled: true };
    },

    'dialog:showOpen': async (payload, { request }) => {
      const dialog: OpenDialog = { ...readDialog(payload), choose: readChoice(payload.properties) };
      const { filePaths } = await shell.dialogs.showOpenDialog(dialog, request.window);
      if (!filePaths.length) return { canceled: true };
      // The flag wins over a purpose given as text, and only a literal `true` sets it.
      const purpose =
        payload.qelTrustForEvidenceImport === true ? 'evidence_import' : readText(payload.qelTrustPurpose);
      // Registered before the answer goes out, so the page can't use the paths earlier than that.
      // Without a purpose, nothing is registered.
      if (purpose) registerTrustedFileSelection(filePaths, purpose);
      return { canceled: false, filePaths };
    },
  });
}

const readDialog = (given: { readonly [Key in keyof SaveDialog]?: unknown }): SaveDialog => ({
  title: readLine(given.title),
  buttonLabel: readLine(given.buttonLabel),
  defaultPath: readSuggestedPath(given.defaultPath),
  filters: readList(given.filters).map(readFilter),
});

/** A text that a system program can take on its command line. */
const readLine = (value: unknown): string =>
  readText(value)
    .replace(/[^ -\uffff]/g, ' ')
    .slice(0, 260);

function readSuggestedPath(value: unknown): string {
  // Cleaned and shortened first, so that the checks below see the same text that is returned.
  const path = readLine(value);
  // Opening a network folder would send the user's Windows credentials to that computer.
  if (!path || isForeignShare(path)) return '';
  // A relative path keeps just its last part: `plans/report.pdf` becomes `report.pdf` in the
  // Downloads folder.
  return isAbsolute(path) ? path : join(homedir(), 'Downloads', basename(path));
}

function readFilter(value: unknown): FileFilter {
  const { name, extensions } = readRecord(value);
  // Drops extensions with other characters or over 20 long. From `pdf` and `a b` only `pdf` stays;
  // if none stays, the filter shows all files.
  const known = readList(extensions)
    .map(readText)
    .filter((extension) => /^(\*|[\w.-]{1,20})$/.test(extension));
  return { name: readLine(name), extensions: known.length ? known : ['*'] };
}

/**
 * A folder request takes precedence over multiple selection, and anything unrecognized means a
 * single file.
 */
function readChoice(properties: unknown): OpenDialog['choose'] {
  const wanted = readList(properties);
  if (wanted.includes('openDirectory')) return 'folder';
  return wanted.includes('multiSelections') ? 'files' : 'file';
}
