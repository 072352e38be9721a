import { messageOf } from '../../src/shared/errors.ts';
import { SELECTION_NOT_FOUND } from '../../src/shared/outputs/zip-exports.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { qelRevealPathUi } from '../page/reveal-path.ts';
import { getCurrentUser } from '../page/session.ts';

export type CompressContext = Pick<PageContext, 'api' | 'showToast' | 'roles'>;

interface CompressRequest {
  /** Null for a selection from any cases. */
  readonly caseId: number | null;
  readonly ids: readonly number[];
  readonly successMessage: (fileCount: number) => string;
}

/**
 * Has the host save the files as one ZIP, and tells the user how that ended. The button is busy meanwhile.
 * Returns `stale` when a selected item no longer exists.
 */
export async function compressFiles(
  context: CompressContext,
  button: HTMLElement,
  request: CompressRequest,
): Promise<'saved' | 'stale' | 'incomplete'> {
  const { showToast, roles } = context;
  if (button.ariaBusy || !roles.require('investigator', 'compress files')) return 'incomplete';
  if (!request.ids.length) {
    showToast('Select files to compress.', 'warning');
    return 'incomplete';
  }
  button.ariaBusy = 'true';
  try {
    return (await saveZip(context, request)) ? 'saved' : 'incomplete';
  } catch (error) {
    showToast(formatActionError('Compressing files', error), 'error');
    return messageOf(error).includes(SELECTION_NOT_FOUND) ? 'stale' : 'incomplete';
  } finally {
    button.ariaBusy = null;
  }
}

async function saveZip(
  { api, showToast }: CompressContext,
  { caseId, ids, successMessage }: CompressRequest,
): Promise<boolean> {
  const answer = await api.evidencePackage(caseId, ids, undefined, getCurrentUser());
  if (answer.reason === 'cancelled') {
    showToast('ZIP export cancelled.', 'warning');
  } else if (answer.reason === 'output_unverified') {
    showToast(answer.warning, 'error', 12_000);
    qelRevealPathUi.offerRevealPromptForPath(answer.zipPath, 'Unverified ZIP saved. Reveal in folder?');
  } else if (answer.ok) {
    showToast(successMessage(answer.fileCount), 'success');
  } else {
    showToast(answer.error ?? 'ZIP created, but its completion audit failed.', 'error', 10_000);
  }
  return answer.ok;
}
