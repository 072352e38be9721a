import { reconChannels } from '../../../src/shared/channels/recon.ts';
import type { ReconClip } from '../../../src/shared/recon/recon-records.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { confirmAsync } from '../../page/dialogs.ts';
import { el, icon, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { gateOf } from '../../page/role-gates.ts';
import { placeChildren } from '../../page/windowed-list.ts';
import { nameOf } from '../clip-names.ts';
import { spanOf, startOf } from '../clip-times.ts';
import { onMediaChanged } from '../playback/media.ts';
import { reloadRecon } from '../records.ts';
import { showStatus } from '../status.ts';
import { onReconChanged, onTabShown, onTimeMoved, recon, seekTo } from '../state.ts';
import { fmtTs } from '../time-text.ts';
import { closeClipDrawer, openClipDrawer } from './clip-drawer.ts';
import { placementText, preparationText } from './clip-status.ts';

let context: Pick<PageContext, 'api'>;
/** The rows on the page, with the part of the timeline that each clip covers. */
let rows: readonly { readonly span: ReturnType<typeof spanOf>; readonly row: HTMLElement }[] = [];

/** The session's videos, beside the timeline. */
export const qelReconClipList = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'recon-show-clip': onClip(showClip),
      'recon-open-clip': onClip(openClipDrawer),
      'recon-pin-clip': onClip(togglePin),
      'recon-remove-clip': onClip(removeClip),
    });
    onReconChanged(draw);
    onTabShown(draw);
    onMediaChanged((clipId) => {
      const clip = recon.clips.find(({ id }) => id === clipId);
      const status = document.querySelector(`.recon-clip-entry[data-clip-id="${clipId}"] .list-row-meta`);
      if (clip) status?.replaceChildren(...statusOf(clip));
    });
    onTimeMoved(markActive);
  },
});

/** For a control that names its clip. */
export const onClip = (act: (clip: ReconClip) => unknown) => (control: HTMLElement) => {
  const clip = recon.clips.find(({ id }) => id === Number(control.dataset.clipId));
  return clip && act(clip);
};

function draw(): void {
  if (recon.tab !== 'clips') return;
  const before = rows;
  rows = recon.clips.map((clip) => {
    const row = rowOf(clip);
    // A row that stays the same element keeps the focus.
    return { span: spanOf(clip), row: before.find((one) => one.row.isEqualNode(row))?.row ?? row };
  });
  placeChildren(
    el('recon-clip-list'),
    rows.map(({ row }) => row),
  );
  el('recon-clip-count').textContent = String(recon.clips.length);
  el('recon-no-clips').hidden = recon.clips.length > 0;
  markActive();
}

function markActive(): void {
  if (recon.tab !== 'clips') return;
  const { playheadMs } = recon;
  for (const { span, row } of rows) {
    const isActive = span !== null && playheadMs >= span.start && playheadMs <= span.end;
    if (row.classList.contains('active') !== isActive) row.classList.toggle('active', isActive);
  }
}
