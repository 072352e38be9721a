/** The system message boxes of an import. */
import type { BlockedImport } from '../../../shared/evidence/import-result.ts';
import { shortenMiddle } from '../../../shared/text.ts';
import type { Shell, SystemDialogs } from '../../../shell/shell.ts';
import type { FileOperation } from '../../../utils/files/index.ts';

/** A system box can't scroll: with every name of a large selection its buttons would be off the screen. */
const MAX_LISTED_NAMES = 15;

export interface ImportPrompts {
  showBlockedFiles(blocked: readonly BlockedImport[], limitBytes: number): Promise<void>;
  askAboutDuplicateNames(names: readonly string[]): Promise<'import' | 'skip' | 'cancel'>;
  /** `skipAll` also answers for the rest of the import. */
  askAboutSameContent(
    existingName: string,
    newName: string,
    sha256: string,
  ): Promise<'import' | 'skip' | 'skipAll'>;
}

interface BoxShell extends Pick<Shell, 'windows'> {
  readonly dialogs: Pick<SystemDialogs, 'showMessageBox'>;
}

/**
 * On Linux, a box may lie behind the application's window, so File activity tells that it is open. Cancelling the import
 * closes it.
 */
export const toldInFileActivity = (
  { dialogs, windows }: BoxShell,
  { signal, reportProgress }: Pick<FileOperation, 'signal' | 'reportProgress'>,
): BoxShell => ({
  windows,
  dialogs: {
    async showMessageBox(box, owner) {
      reportProgress({ currentStep: 'Waiting for your answer in another window' });
      try {
        return await dialogs.showMessageBox(box, owner, signal);
      } finally {
        reportProgress({});
      }
    },
  },
});

export const createImportPrompts = (shell: BoxShell): ImportPrompts => ({
  async showBlockedFiles(blocked, limitBytes) {
    const files = blocked.map(
      ({ originalName, sizeBytes }) => `• ${shortenMiddle(originalName)} (${formatBytesShort(sizeBytes)})`,
    );
    await shell.dialogs.showMessageBox({
      type: 'warning',
      title: 'Files Skipped — Max File Size Exceeded',
      message: 'Some files exceeded the configured Max File Size and were skipped.',
      detail: `Configured limit: ${formatBytesShort(limitBytes)}\n\nSkipped:\n${shortened(files).join('\n')}`,
      buttons: ['OK'],
      defaultId: 0,
      cancelId: 0,
    });
  },

  async askAboutDuplicateNames(names) {
    const pressed = await shell.dialogs.showMessageBox({
      type: 'warning',
      title: 'Possible Duplicate Files',
      message: `The following file(s) appear to already exist in this case:\n\n${shortened(names.map(shortenMiddle)).join(', ')}\n\nDo you want to import them anyway?`,
      buttons: ['Import Anyway', 'Skip Duplicates', 'Cancel'],
      defaultId: 0,
      cancelId: 2,
    });
    return (['import', 'skip'] as const)[pressed] ?? 'cancel';
  },

  async askAboutSameContent(existingName, newName, sha256) {
    const pressed = await shell.dialogs.showMessageBox(
      {
        type: 'warning',
        title: 'Duplicate File Detected',
        message: 'A file with identical content already exists in this case.',
        detail: `Existing: ${shortenMiddle(existingName)}\nNew: ${shortenMiddle(newName)}\n\nSHA-256: ${sha256.slice(0, 32)}...`,
        buttons: ['Import Anyway', 'Skip', 'Skip All'],
        defaultId: 1,
        cancelId: 1,
      },
      shell.windows[0],
    );
    return (['import', 'skip', 'skipAll'] as const)[pressed] ?? 'skip';
  },
});

function shortened(lines: readonly string[]): readonly string[] {
  const more = lines.length - MAX_LISTED_NAMES;
  return more > 0 ? [...lines.slice(0, MAX_LISTED_NAMES), `… and ${more} more`] : lines;
}

/** More exact than the page's `fmtBytes`, so that a file just over the limit reads as larger than the limit. */
function formatBytesShort(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  const step = Math.min(Math.floor(Math.log2(bytes) / 10), 4);
  return `${(bytes / 1024 ** step).toFixed(step > 2 ? 2 : 1)} ${' KMGT'[step]}B`;
}
