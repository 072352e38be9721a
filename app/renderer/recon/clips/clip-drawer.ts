/*
 * Builds the drawer for one clip around the form from `makeClipForm` and sends the user's changes
 * to the host. Drawing takes the clip from `recon.clips`, so saving and placing both reload the
 * clips once the host has stored the change. `opened` ties the clip's id to its drawer content,
 * which lets an answer that arrives late find out whether it still concerns that clip's drawer.
 */
import { reconChannels } from '../../../src/shared/channels/recon.ts';
import { codeOf } from '../../../src/shared/errors.ts';
import type { ReconClip } from '../../../src/shared/recon/recon-records.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { icon, make } from '../../page/elements.ts';
import { gateOf } from '../../page/role-gates.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { tellBothKept } from '../../page/tell-merged.ts';
import { nameOf } from '../clip-names.ts';
import { lengthOf } from '../clip-times.ts';
import {
  closeDrawer,
  closeStored,
  type DrawerContent,
  drawDrawer,
  isInDrawer,
  openDrawer,
  returnToDrawer,
} from '../drawer.ts';
import { onMediaChanged } from '../playback/media.ts';
import { reloadRecon } from '../records.ts';
import { recon } from '../state.ts';
import { showStatus } from '../status.ts';
import { fmtTs } from '../time-text.ts';
import { makeClipForm } from './clip-form.ts';
import { drawPlaceButton, makePlaceButton } from './place-button.ts';

let context: Pick<PageContext, 'api' | 'showToast'>;
let opened: { readonly clipId: number; readonly content: DrawerContent } | null = null;

/** Where a video is named, and placed on the timeline by an exact time. */
export const qelReconClipDrawer = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMediaChanged((clipId) => isOpen(clipId) && drawDrawer());
  },
});

/**
 * The id alone isn't enough: `opened` keeps its value after the drawer closes, so its content must
 * also still be in the drawer.
 */
const isOpen = (clipId: number): boolean => opened?.clipId === clipId && isInDrawer(opened.content);

export function closeClipDrawer(clipId: number): void {
  if (isOpen(clipId)) closeDrawer();
}

export async function openClipDrawer(clip: ReconClip): Promise<void> {
  const { id } = clip;
  const record = `video ${id}`;
  if (returnToDrawer(record)) return;
  const update = { type: 'button', ...gateOf(reconChannels.reconClipUpdate) };
  const remove = { type: 'button', ...gateOf(reconChannels.reconClipRemove) };
  // `form` is declared further down; the callback may name it because it runs only after the form
  // exists.
  const place = makePlaceButton(reconChannels.reconClipUpdate, (startMs) => placeClip(id, startMs, form));
  const save = make('button', { ...update, class: 'btn btn-primary shows-busy' }, icon('check'), 'Save');
  const form = makeClipForm(clip, place);
  const footer = make(
    'div',
    { class: 'drawer-footer' },
    make(
      'button',
      { ...remove, class: 'btn btn-danger', 'data-qel-action': 'recon-remove-clip', 'data-clip-id': id },
      'Remove',
    ),
    make('span', { class: 'spacer' }),
    make(
      'button',
      { type: 'button', class: 'btn btn-ghost', 'data-qel-action': 'recon-drawer-cancel' },
      'Cancel',
    ),
    save,
  );
  save.addEventListener('click', () => runOnce(save, () => saveClip(id, form)));

  const content: DrawerContent = {
    title: nameOf(clip),
    record,
    // A clip that has left the list keeps the form as it was. Form and footer are appended only
    // when the body lacks them, so a redraw doesn't move fields in use.
    draw(body) {
      drawPlaceButton(place);
      const stored = recon.clips.find((one) => one.id === id);
      if (stored) form.draw(stored);
      if (!body.contains(footer)) body.append(form.element, footer);
    },
    whyGone: () => (recon.clips.some((one) => one.id === id) ? '' : 'This video has been removed.'),
  };
  if (await openDrawer(content)) opened = { clipId: id, content };
}

type ClipForm = ReturnType<typeof makeClipForm>;

/** Returns whether the host has stored the start. */
async function placeClip(clipId: number, startMs: number, form: ClipForm): Promise<boolean> {
  const clip = recon.clips.find(({ id }) => id === clipId);
  // A clip of 90,000 ms placed at 10:00:00 ends at 10:01:30; with an unknown length, 0, the end is
  // stored as null.
  const length = clip && lengthOf(clip);
  try {
    await context.api.reconClipUpdate(clipId, {
      clipStartAt: new Date(startMs).toISOString(),
      clipEndAt: length ? new Date(startMs + length).toISOString() : null,
    });
    // Comes before the reload: `draw` keeps times that the user has changed, so typed ones would
    // otherwise hide the stored start.
    form.forgetTimes();
    showStatus(`Clip placed at ${fmtTs(startMs)}`, 'success', 2000);
    await reloadRecon('clips');
    return true;
  } catch (error) {
    context.showToast(formatActionError('Placing the clip', error), 'error');
    return false;
  }
}

async function saveClip(clipId: number, form: ClipForm): Promise<void> {
  const patch = form.readPatch();
  if (!patch) return;
  try {
    // An empty patch skips the host, yet the drawer still closes as after a save.
    if (Object.keys(patch).length && (await context.api.reconClipUpdate(clipId, patch)).hasConflict)
      tellBothKept();
  } catch (error) {
    context.showToast(formatActionError('Saving the clip', error), 'error');
    if (codeOf(error) !== 'QEL_CHANGED_MEANWHILE') return;
    // The reload brings the newer label into the field's default value, which `acceptLabel` then
    // records as seen. In the other order, the next try would still send the old label as the
    // expected one.
    await reloadRecon('clips');
    form.acceptLabel();
    return;
  }
  // Another clip may have been opened while the host was saving; its drawer stays.
  if (opened?.clipId === clipId) closeStored(opened.content);
  await reloadRecon('clips').catch(() =>
    context.showToast('Clip saved, but the view could not refresh. Reload the view to see it.', 'warning'),
  );
}
