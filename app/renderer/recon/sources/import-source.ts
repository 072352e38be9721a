/*
 * Imports logs into the open reconstruction and removes them again. After an import the list of
 * sources is reloaded; then the log is either parsed at once with a saved template or handed to
 * the mapping drawer. `init` must run first, because it supplies the `context` through which the
 * host is called and messages are shown.
 */
import { assertCaseEditable } from '../../cases/case-changes.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { confirmIrreversible } from '../../page/dialogs.ts';
import { answerDrops } from '../../page/drop-zone.ts';
import { onMarkup } from '../../page/markup.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { isDrawerTypedIn } from '../drawer.ts';
import { isReconSessionShown, reloadRecon, reloadSource } from '../records.ts';
import { recon } from '../state.ts';
import { mappingOfImport, showMapping } from './mapping-drawer.ts';
import { parseSource } from './parse-source.ts';

let context: Pick<PageContext, 'api' | 'showToast'>;

/** Logs come in through the tiles of the first tab, and are removed in its list. */
export const qelReconImports = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'recon-import-source': (tile) => runOnce(tile, () => importSource(tile.dataset.cat ?? '')),
      'recon-remove-source': ({ dataset }) => removeSource(Number(dataset.sourceId)),
    });
    // Looked up once, so the tiles must be in the page when `init` runs.
    for (const tile of document.querySelectorAll<HTMLElement>('.recon-tile')) {
      answerDrops(tile, ({ dataTransfer }) => {
        if (/\.csv$/i.test(dataTransfer?.files[0]?.name ?? ''))
          context.showToast('Choose the dropped CSV in the secure import dialog to continue.', 'info', 5000);
        // The drop only starts the same import as a click on the tile; the dropped file is not
        // passed on.
        tile.click();
      });
    }
  },
});

async function importSource(category: string): Promise<void> {
  const { api, showToast } = context;
  if (!recon.session) return;
  // Kept because another session may be opened during the awaits below.
  const { id } = recon.session;
  try {
    const added = await api.reconSourceAdd(id, category);
    if (!added.ok) {
      // Canceling is the user's own choice and gets no message.
      if (!('canceled' in added))
        showToast(added.reason || 'Could not import the selected CSV.', 'error', 5000);
      return;
    }
    if (added.cleanupIncomplete)
      showToast('Import saved. Cleanup is incomplete; files have been retained.', 'warning', 5000);
    // Must come before `showMapping`, which looks the log up in `recon.sources` and takes one that
    // isn't there for removed.
    if (isReconSessionShown(id)) await reloadRecon('sources');
    if (added.autoParse && added.autoTemplate) {
      const isParsed = await parseSource(id, added.sourceId, {
        before: `Template "${added.autoTemplate}" applied. `,
        refused: 'The saved mapping could not be applied automatically. Review the mapping to continue.',
      });
      // If the template did not lead to a parsed log, the drawer opens below for mapping by hand.
      if (isParsed) return;
    }
    // Text typed into an open drawer is not replaced; the log stays imported either way.
    if (isReconSessionShown(id) && !isDrawerTypedIn()) showMapping(mappingOfImport(added));
  } catch (error) {
    const fallback = 'The source could not be imported. Please try again.';
    showToast(formatActionError('Importing the source', error, { fallback }), 'error', 6000);
  }
}

async function removeSource(sourceId: number): Promise<void> {
  const source = recon.sources.find(({ id }) => id === sourceId);
  const question = 'Remove this source and all its parsed events?';
  if (!source || !assertCaseEditable()) return;
  const detail = `${source.sourceName}\nThe original of the log is deleted from the workspace, too.`;
  if (!(await confirmIrreversible(question, detail, 'Remove'))) return;
  try {
    const { cleanupWarning } = await context.api.reconSourceRemove(sourceId);
    // The removal went through in spite of the warning, so the reload still follows.
    if (cleanupWarning) context.showToast(cleanupWarning, 'warning', 8000);
    await reloadSource(sourceId);
  } catch (error) {
    context.showToast(formatActionError('Removing the source', error), 'error', 7000);
  }
}
