/*
 * Sends additions, updates and removals of map clips to the host by one shared path, `change`,
 * which waits for the request, has the clips loaded again and turns a refusal into a toast. The
 * functions built on it differ in their request, in how they word a refusal and in what they
 * return. None of them edits `recon.mapClips`; the new state comes in by the reload. `init` has to
 * run before the first request, since it supplies `context`.
 */
import { codeOf } from '../../../src/shared/errors.ts';
import type { ReconMapClipPatch } from '../../../src/shared/recon/recon-answers.ts';
import type { ReconMapClip } from '../../../src/shared/recon/recon-records.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { confirmAsync } from '../../page/dialogs.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { followReconSession, reloadRecon } from '../records.ts';
import { recon } from '../state.ts';
import { showStatus } from '../status.ts';

let context: Pick<PageContext, 'api' | 'showToast'>;

/** Stores changes of map clips, and tells which the host refuses. */
export const qelReconMapClipChanges = Object.freeze({
  init(given: typeof context): void {
    context = given;
  },
});

export const mapClipOf = (mapClipId: number): ReconMapClip | undefined =>
  recon.mapClips.find(({ id }) => id === mapClipId);

/** Returns what the host has answered, or null if it refused the change or another session is shown by now. */
async function change<Answer>(
  request: Promise<Answer>,
  wordRefusal: (error: unknown) => string,
): Promise<Answer | null> {
  // Taken before the first wait, so that it stands for the session in which the change was asked
  // for.
  const isSame = followReconSession();
  let answer: Answer;
  try {
    answer = await request;
  } catch (error) {
    if (!isSame()) return null;
    context.showToast(wordRefusal(error), 'error', 7000);
    // With this code the clips on screen are out of date, so they are fetched again. Other
    // refusals leave them as they are.
    if (codeOf(error) === 'QEL_CHANGED_MEANWHILE') await reloadRecon('mapClips');
    return null;
  }
  // The host has stored the change by now. A failed reload therefore only warns, and the answer is
  // still returned as a success.
  await reloadRecon('mapClips').catch(() => {
    if (!isSame()) return;
    const notice = 'Map clip saved, but the view could not refresh. Reload the view to see it.';
    context.showToast(notice, 'warning', 7000);
  });
  return isSame() ? answer : null;
}

/**
 * Recognises the refusal by its wording, which has to match the host's message exactly. Null lets
 * the callers fall back on words of their own with `??`.
 */
const overlapOf = (error: unknown): string | null =>
  hostMessageOf(error).includes('Timeline Recon map clips cannot overlap.')
    ? "Only one map can play at a time. Place this map at or after the previous map's calculated end, or before the next map without overlapping it."
    : null;

/** Words the refusal of a new place on the timeline. */
export const wordMapPlacement = (error: unknown): string =>
  `Map clip could not be placed: ${overlapOf(error) ?? hostMessageOf(error)}`;

/** Returns the new clip's id, or null. */
export async function addMapClip(mapArtifactId: string): Promise<number | null> {
  if (!recon.session) return null;
  const fallback = 'The Incident Map could not be added. Please try again.';
  const answer = await change(context.api.reconMapClipAdd(recon.session.id, mapArtifactId), (error) =>
    formatActionError('Adding the Incident Map', error, { fallback }),
  );
  return answer?.id ?? null;
}

export async function updateMapClip(
  mapClipId: number,
  patch: ReconMapClipPatch,
  action = 'Saving the map clip',
): Promise<boolean> {
  const fallback = 'The map clip could not be changed. Please try again.';
  const answer = await change(
    context.api.reconMapClipUpdate(mapClipId, patch),
    (error) => overlapOf(error) ?? formatActionError(action, error, { fallback }),
  );
  // Compared with null, not tested for truth, so that an empty answer still counts as stored.
  return answer !== null;
}

/** Lets the clip begin at this time. Returns whether it does; if not, the user has been told why. */
export async function placeMapClip(mapClipId: number, startMs: number): Promise<boolean> {
  // `toISOString` throws on a time that isn't finite, so `startMs` has to be a real time.
  const clipStartAt = new Date(startMs).toISOString();
  const answer = await change(context.api.reconMapClipUpdate(mapClipId, { clipStartAt }), wordMapPlacement);
  return answer !== null;
}

export async function togglePin({ id, isPinned }: ReconMapClip): Promise<void> {
  if (!(await updateMapClip(id, { isPinned: !isPinned }, 'Changing the map clip pin'))) return;
  // `isPinned` is still the value from before the change, hence the reversed words.
  showStatus(isPinned ? 'Map clip unpinned.' : 'Map clip pinned.', 'success', 2000);
}

export async function removeMapClip(mapClipId: number): Promise<void> {
  if (!(await confirmAsync('Remove this Incident Map clip?'))) return;
  await change(
    context.api.reconMapClipRemove(mapClipId),
    (error) => `Map clip could not be removed: ${hostMessageOf(error)}`,
  );
}
