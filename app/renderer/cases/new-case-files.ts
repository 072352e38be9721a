import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { refuseDrops } from '../page/drop-zone.ts';
import { el, icon, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { runOnce } from '../page/shared-dialog.ts';

/** Tested against the extension; the first match counts. */
const ICONS: readonly (readonly [RegExp, string])[] = [
  [/pdf/, 'file-pdf'],
  [/jpg|jpeg|png|gif|webp/, 'file-image'],
  [/mp4|mov|avi|mkv/, 'file-video'],
  [/zip|7z|rar/, 'file-zipper'],
];

let context: Pick<PageContext, 'api' | 'showToast'>;
let queuedPaths: readonly string[] = [];

/** The last step of the new-case wizard: the files to import once the case exists. */
export const qelNewCaseFilesUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    refuseDrops(el('ncw-drop-zone'));
    onMarkup('data-qel-action', {
      'ncw-pick-files': (zone) => runOnce(zone, ncwPickFiles),
      'ncw-remove-file'({ dataset }) {
        setNcwFilePaths(queuedPaths.filter((path) => path !== dataset.ncwFileName));
        el('ncw-drop-zone').focus(); // The pressed button is gone.
      },
    });
  },
});

export const getNcwFilePaths = (): readonly string[] => queuedPaths;

export function setNcwFilePaths(paths: readonly string[]): void {
  queuedPaths = paths;
  el('ncw-skip-note').hidden = paths.length > 0;
  el('ncw-file-list').hidden = !paths.length;
  el('ncw-file-list').replaceChildren(...paths.map(fileRow));
}

async function ncwPickFiles(): Promise<void> {
  try {
    const chosen = await context.api.showOpenDialog({
      title: 'Queue Files for Intake',
      properties: ['openFile', 'multiSelections'],
      qelTrustForEvidenceImport: true,
    });
    // The wizard may have been closed while the picker was open.
    if (!chosen.canceled && !el('new-case-modal').hidden) setNcwFilePaths(chosen.filePaths);
  } catch (error) {
    context.showToast(formatActionError('Choosing files', error), 'error');
  }
}

function fileRow(path: string): HTMLElement {
  const name = showHiddenControls(path.split(/[\\/]/).at(-1) || 'file');
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase();
  const remove = {
    type: 'button',
    class: 'icon-btn danger',
    title: 'Remove file',
    'aria-label': `Remove file ${name}`,
    'data-qel-action': 'ncw-remove-file',
    'data-ncw-file-name': path,
  };
  return make(
    'li',
    { class: 'line' },
    icon(ICONS.find(([pattern]) => pattern.test(extension))?.[1] ?? 'file-lines'),
    make('span', { class: 'truncate', title: name }, name),
    make('button', remove, icon('xmark')),
  );
}
