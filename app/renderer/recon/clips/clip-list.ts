import { reconChannels } from '../../../src/shared/channels/recon.ts';
import type { ReconClip } from '../../../src/shared/recon/recon-records.ts';
import { assertCaseEditable } from '../../cases/case-changes.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { confirmIrreversible } from '../../page/dialogs.ts';
import { el, icon, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { gateOf } from '../../page/role-gates.ts';
import { placeRows } from '../../page/windowed-list.ts';
import { nameOf } from '../clip-names.ts';
import { givenStartOf, spanOf, startOf } from '../clip-times.ts';
import { isAt } from '../playback/active-clips.ts';
import { onMediaChanged, retryMedia } from '../playback/media.ts';
import { reloadRecon } from '../records.ts';
import { drawRecon, moveTime, onReconChanged, onTabShown, onTimeMoved, recon } from '../state.ts';
import { showStatus } from '../status.ts';
import { fmtTs } from '../time-text.ts';
import { closeClipDrawer, openClipDrawer } from './clip-drawer.ts';
import { placementText, preparationText } from './clip-status.ts';

let context: Pick<PageContext, 'api' | 'showToast'>;
/** The rows on the page, by the id of their clip, with the part of the timeline that it covers. */
let rows = new Map<number, { readonly span: ReturnType<typeof spanOf>; readonly row: HTMLElement }>();

/** The session's videos, beside the timeline. */
export const qelReconClipList = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'recon-show-clip': onClip(showClip),
      'recon-open-clip': onClip(openClipDrawer),
      'recon-pin-clip': onClip(togglePin),
      'recon-remove-clip': onClip(removeClip),
      'recon-retry-clip': onClip((clip) => {
        retryMedia(clip);
        showStatus('Playback preparation restarted.', 'info', 2500);
      }),
    });
    onReconChanged(draw);
    onTabShown(draw);
    onTimeMoved(markActive);
    onMediaChanged((clipId) => {
      const clip = recon.clips.find(({ id }) => id === clipId);
      const status = rows.get(clipId)?.row.querySelector('.list-row-meta');
      if (clip) status?.replaceChildren(...statusOf(clip));
    });
  },
});

/** For a control that names its clip. */
const onClip = (act: (clip: ReconClip) => unknown) => (control: HTMLElement) => {
  const clip = recon.clips.find(({ id }) => id === Number(control.dataset.clipId));
  return clip && act(clip);
};

function draw(): void {
  if (recon.tab !== 'clips') return;
  const before = rows;
  rows = new Map(
    recon.clips.map((clip) => {
      const span = spanOf(clip);
      const drawn = drawRow(clip, isAt(span, recon.playheadMs));
      const known = before.get(clip.id)?.row;
      return [clip.id, { span, row: known?.isEqualNode(drawn) ? known : drawn }]; // It may have the focus.
    }),
  );
  placeRows(
    el('recon-clip-list'),
    [...rows.values()].map(({ row }) => row),
  );
  el('recon-clip-count').textContent = String(rows.size);
  el('recon-no-clips').hidden = rows.size > 0;
}

/** The clips that can be seen at the playhead. */
function markActive(): void {
  if (recon.tab !== 'clips') return;
  for (const { span, row } of rows.values()) row.classList.toggle('active', isAt(span, recon.playheadMs));
}

function drawRow(clip: ReconClip, isActive: boolean): HTMLElement {
  const { id, isPinned, filePath } = clip;
  const start = givenStartOf(clip);
  const button = (name: string, label: string, attributes: Record<string, string>) =>
    make(
      'button',
      { type: 'button', title: label, 'aria-label': label, 'data-clip-id': id, ...attributes },
      icon(name),
    );
  return make(
    'div',
    { class: `list-row recon-clip-entry${isActive ? ' active' : ''}` },
    make(
      'button',
      {
        type: 'button',
        class: 'recon-clip-open',
        title: start === null ? 'Click to configure clip' : `Jump to ${fmtTs(start)}`,
        'data-qel-action': 'recon-show-clip',
        'data-clip-id': id,
      },
      make('span', { class: 'list-row-title truncate', title: filePath, dir: 'auto' }, nameOf(clip)),
      make('span', { class: 'list-row-meta' }, ...statusOf(clip)),
    ),
    button('thumbtack', isPinned ? 'Unpin clip' : 'Pin clip', {
      class: 'icon-btn',
      'aria-pressed': String(isPinned),
      'data-qel-action': 'recon-pin-clip',
      ...gateOf(reconChannels.reconClipUpdate),
    }),
    button('trash-can', 'Remove clip', {
      class: 'icon-btn danger',
      'data-qel-action': 'recon-remove-clip',
      ...gateOf(reconChannels.reconClipRemove),
    }),
  );
}

function statusOf(clip: ReconClip): readonly (HTMLElement | string)[] {
  const preparation = preparationText(clip);
  return [placementText(clip), ...(preparation ? [' | ', preparation] : [])];
}

function showClip(clip: ReconClip): void {
  const start = startOf(clip);
  const isPlaced = givenStartOf(clip) !== null;
  void openClipDrawer(clip); // Before the move, since it ends the look at another clip.
  // Stored in whole milliseconds. Where the playhead stands already, its user has brought it.
  const isThere = start === Math.trunc(recon.playheadMs);
  if (isPlaced && start !== null) moveTime('open', isThere ? {} : { playheadMs: start });
  else if (start !== null && !isThere) moveTime('look', { playheadMs: start });
  if (!isPlaced) {
    showStatus('Clip not yet placed on timeline. Set its start time below.', 'info', 3500);
  }
}

async function togglePin({ id, isPinned }: ReconClip): Promise<void> {
  try {
    await context.api.reconClipUpdate(id, { isPinned: !isPinned });
    await reloadRecon('clips');
    showStatus(isPinned ? 'Clip unpinned.' : 'Clip pinned. It always shows in the grid.', 'success', 2000);
  } catch (error) {
    context.showToast(formatActionError('Changing the clip pin', error), 'error');
  }
}

async function removeClip(clip: ReconClip): Promise<void> {
  const { id } = clip;
  const detail = `${nameOf(clip)}\nThe original of the video is deleted from the workspace, too.`;
  if (!assertCaseEditable() || !(await confirmIrreversible('Remove this clip?', detail, 'Remove'))) return;
  try {
    const { cleanupWarning } = await context.api.reconClipRemove(id);
    if (cleanupWarning) context.showToast(cleanupWarning, 'warning', 8000);
    closeClipDrawer(id);
    await reloadRecon('clips');
  } catch (error) {
    context.showToast(formatActionError('Removing the clip', error), 'error');
    drawRecon(); // The host has emptied the players.
  }
}
