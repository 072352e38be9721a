/*
 * Has the host write a list of chosen file ids into one ZIP and reports the outcome.
 * `compressFiles` checks the busy button, the role and the selection, lets `confirmUnseenFiles`
 * ask about files the user may not know of, then begins a deferred operation and passes its id to
 * `saveZip`. From there the operation has two ways to end: `saveZip` settles it for an answer of
 * the host, and the `catch` in `compressFiles` settles it for an error thrown on the way.
 */
import { codeOf, messageOf } from '../../src/shared/errors.ts';
import { SELECTION_NOT_FOUND } from '../../src/shared/outputs/zip-exports.ts';
import { countOf } from '../../src/shared/text.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { ask } from '../page/dialogs.ts';
import { getCurrentUser } from '../page/session.ts';

/** Files of a ZIP that its user may not know of, and why. */
export interface UnseenFiles {
  readonly why: string;
  readonly names: readonly string[];
}

export type CompressContext = Pick<PageContext, 'api' | 'showToast' | 'roles' | 'operations' | 'reveal'>;

const CANCELLED = 'ZIP export cancelled.';

interface CompressRequest {
  /** Null for a selection from any cases. */
  readonly caseId: number | null;
  readonly ids: readonly number[];
  readonly unseen: readonly UnseenFiles[];
  /**
   * Gets the file count that the host reports, not the length of `ids`.
   */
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
  const { showToast, roles, operations } = context;
  // `ariaBusy` is null while the button is idle, so a click during a running export ends here
  // without a message.
  if (button.ariaBusy || !roles.require('investigator', 'compress files')) return 'incomplete';
  if (!request.ids.length) {
    showToast('Select files to compress.', 'warning');
    return 'incomplete';
  }
  // Asked before the operation begins and the button turns busy, so a "no" leaves neither to be
  // undone.
  if (!(await confirmUnseenFiles(request.ids.length, request.unseen))) return 'incomplete';
  button.ariaBusy = 'true';
  const operationId = operations.beginDeferred({
    kind: 'compress-files',
    title: 'Compressing files',
    waitForResult: true,
  });
  try {
    // The `await` has to stay: without it a rejection would bypass the `catch` below, and
    // `finally` would free the button while the host is still working.
    return (await saveZip(context, request, operationId)) ? 'saved' : 'incomplete';
  } catch (error) {
    // A cancelled export can arrive as this error or as an answer with the reason `cancelled`,
    // which `saveZip` handles. Neither counts as a failure.
    if (codeOf(error) === 'FILE_JOB_CANCELED') {
      operations.cancel(operationId, CANCELLED);
      return 'incomplete';
    }
    operations.fail(operationId, error);
    showToast(formatActionError('Compressing files', error), 'error');
    // A stale selection is recognised by its message text, so the host's message has to contain
    // the shared constant.
    return messageOf(error).includes(SELECTION_NOT_FOUND) ? 'stale' : 'incomplete';
  } finally {
    button.ariaBusy = null;
  }
}

/** Names the files that the user may not know of, and asks whether the ZIP is to hold them. */
export async function confirmUnseenFiles(count: number, groups: readonly UnseenFiles[]): Promise<boolean> {
  // Groups without names are dropped first, so two empty groups raise no question at all.
  const unseen = groups.filter(({ names }) => names.length);
  if (!unseen.length) return true;
  // Each group becomes its reason followed by one bulleted line per name; a blank line separates
  // the groups.
  const lists = unseen.map(({ why, names }) => [why, ...names.map((name) => `• ${name}`)].join('\n'));
  const question = {
    title: `Export all ${countOf(count, 'file')}?`,
    body: lists.join('\n\n'),
    tone: 'warning',
    confirmLabel: 'Export all',
  } as const;
  // A dialog that ends without an answer counts as "no".
  return (await ask(question, () => true)) ?? false;
}

async function saveZip(
  { api, showToast, operations, reveal }: CompressContext,
  { caseId, ids, successMessage }: CompressRequest,
  operationId: string,
): Promise<boolean> {
  const answer = await api.evidencePackage(caseId, ids, undefined, getCurrentUser(), { operationId });
  if (answer.reason === 'cancelled') {
    operations.cancel(operationId, CANCELLED);
    showToast(CANCELLED, 'warning');
    return false;
  }
  const action = reveal.folderButtonFor(answer.zipPath);
  // Tested before `ok`, so an unverified ZIP is reported as an error whatever `ok` says. The
  // return value still follows `ok`.
  if (answer.reason === 'output_unverified') {
    operations.fail(operationId, answer.warning, { action });
    showToast(answer.warning, 'error', 12_000, action);
  } else if (answer.ok) {
    const message = successMessage(answer.fileCount);
    operations.complete(operationId, message, { action });
    showToast(message, 'success', 7000, action);
  } else {
    const message = answer.error ?? 'ZIP created, but its completion audit failed.';
    operations.fail(operationId, message, { action });
    showToast(message, 'error', 10_000, action);
  }
  return answer.ok;
}
