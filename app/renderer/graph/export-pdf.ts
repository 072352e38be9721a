import type { GraphNodePosition } from '../../src/shared/graph/graph-data.ts';
import { isSavedOutput, savedOutputFeedback } from '../outputs/saved-output-feedback.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { onMarkup } from '../page/markup.ts';
import { provide } from '../page/operations.ts';
import { runOnce } from '../page/shared-dialog.ts';
import { isPlaced } from './layout/rings.ts';
import { loadNetwork } from './loading.ts';
import { graph } from './state.ts';

declare module '../page/operations.ts' {
  interface PageOperations {
    /**
     * Where the nodes of this case stand in Link Analysis, for documents that follow the user's arrangement; none
     * while it shows something else. Not provided until the view has first been opened.
     */
    linkAnalysisPositions(caseId: number): readonly GraphNodePosition[];
  }
}

let context: Pick<PageContext, 'api' | 'showToast' | 'reveal'>;

/** The document of what Link Analysis shows, and the places of its nodes. */
export const qelGraphExport = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provide({ linkAnalysisPositions: (caseId) => (caseId === graph.shownCaseId ? positions() : []) });
    onMarkup('data-qel-action', { 'graph-export-pdf': (button) => runOnce(button, exportPdf) });
  },
});

const positions = (): readonly GraphNodePosition[] =>
  graph.network.nodes.filter(isPlaced).map(({ id, x, y }) => ({ id, x, y }));

async function exportPdf(): Promise<void> {
  const { api, showToast, reveal } = context;
  // The paper shows the records as they are now, so the page must have shown them, and hidden what is to be hidden.
  if (!(await loadNetwork({ keepsPlaces: true }))) return;
  const { mode, caseId, caseIds, shownTypes, network } = graph;
  try {
    const answer = await api.graphExportPdf({
      caseId,
      mode,
      caseIds,
      expandedCaseIds: caseIds,
      nodeTypes: [...shownTypes],
      hiddenNodeIds: network.nodes.filter(({ isHidden }) => isHidden).map(({ id }) => id),
      nodePositions: positions(),
    });
    if (isSavedOutput(answer)) {
      const { tone, message } = savedOutputFeedback(answer, {
        saved: 'Link Analysis PDF exported and verified.',
        unverified: 'Link Analysis PDF saved, but it could not be verified.',
        incomplete: 'Link Analysis PDF saved; completion is incomplete.',
      });
      showToast(message, tone, tone === 'success' ? 7000 : 9000, reveal.folderButtonFor(answer.savedTo));
    } else if ('error' in answer) throw new Error(answer.error);
  } catch (error) {
    showToast(formatActionError('Exporting the link analysis PDF', error), 'error', 7000);
  }
}
