/*
 * A click on the add button asks the host to import videos, then reports what was refused, reloads
 * the clips and shows what came in. The session is captured before the first wait; the signed-in
 * user and the session on show are checked again after the waits, so that a late answer doesn't
 * touch another session's view. A lone new clip opens its drawer unless something is typed there,
 * while several get a status line.
 */
import type { ReconClipAddResult } from '../../../src/shared/recon/recon-answers.ts';
import { countOf } from '../../../src/shared/text.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { onMarkup } from '../../page/markup.ts';
import { followUser } from '../../page/session.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { showBusy } from '../busy.ts';
import { isDrawerTypedIn } from '../drawer.ts';
import { loadCopiesAhead } from '../playback/media.ts';
import { isReconSessionShown, reloadRecon } from '../records.ts';
import { recon } from '../state.ts';
import { showStatus } from '../status.ts';
import { openClipDrawer } from './clip-drawer.ts';

let context: Pick<PageContext, 'api' | 'showToast'>;

/** Brings videos into the session. The timeline shows them from the playhead on until somebody gives their times. */
export const qelReconClipImports = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', { 'recon-add-clip': (button) => runOnce(button, addClips) });
  },
});

async function addClips(): Promise<void> {
  const { api, showToast } = context;
  const { session } = recon;
  if (!session) return;
  const isSameUser = followUser();
  const isShown = () => isReconSessionShown(session.id);
  // Does nothing until progress arrives, so the `finally` block can call it even if the import was
  // cancelled or failed early.
  let endBusy = () => {};
  const endProgress = api.onReconClipImportProgress(({ sessionId, fileCount }) => {
    if (sessionId !== session.id || !isShown()) return;
    endBusy = showBusy('Adding clips...', `Reading metadata for ${countOf(fileCount, 'video file')}.`);
  });
  try {
    // A playhead of 0 counts as unset, and the current time is sent instead.
    const answer = await api.reconClipAdd(session.id, recon.playheadMs || Date.now());
    if (answer.canceled || !isSameUser()) return;
    tellRejected(answer);
    // `showAdded` looks the ids up in `recon.clips`, so the reload has to come first; as that
    // waits, the session is checked once more.
    if (isShown()) await reloadRecon('clips');
    if (isShown()) showAdded(answer.ids);
  } catch (error) {
    if (isSameUser()) showToast(formatActionError('Adding video clips', error), 'error', 6000);
  } finally {
    // Unsubscribes first, so that no late progress message can start a new busy job after this one
    // has ended.
    endProgress();
    endBusy();
  }
}

/** The host's two sentences for a file that is no video. Others say what the user can do. */
const UNSUPPORTED = ['The file is not a supported or readable video.', 'The file could not be read safely.'];

function tellRejected({ ids, rejected, reason, cleanupIncomplete }: ReconClipAddResult): void {
  const { showToast } = context;
  if (rejected.length) {
    // With five rejected files, the message names three and adds "and 2 more".
    const names = rejected.slice(0, 3).map(({ fileName }) => fileName);
    const others = rejected.length > 3 ? ` and ${rejected.length - 3} more` : '';
    // The first reason outside `UNSUPPORTED` is appended, and its presence turns "unsupported
    // video" into plain "video".
    const advice = rejected.find((one) => !UNSUPPORTED.includes(one.reason))?.reason;
    const what = countOf(rejected.length, advice ? 'video' : 'unsupported video');
    showToast(`Skipped ${what}: ${names.join(', ')}${others}.${advice ? ` ${advice}` : ''}`, 'warning', 6000);
  } else if (!ids.length) showToast(reason ?? 'No supported video clips were added.', 'warning', 5000);
  if (ids.length && cleanupIncomplete) {
    showToast('Import saved. Cleanup is incomplete; files have been retained.', 'warning', 5000);
  }
}

function showAdded(ids: readonly number[]): void {
  const findClip = (id: number) => recon.clips.find((clip) => clip.id === id);
  const [first, ...others] = ids.flatMap((id) => findClip(id) ?? []);
  if (!first) return;
  if (others.length) showStatus(`${ids.length} clips added.`, 'info', 3000);
  else if (!isDrawerTypedIn()) void openClipDrawer(first);
  void loadCopiesAhead([first, ...others]);
}
