/*
 * Draws the list of a session's incident maps anew after each change of the shared `recon` state,
 * with its count and the note for an empty list. The rows carry no listeners of their own: each
 * button names its action and clip id in data attributes, and the handlers set up in `init` read
 * the id back and pass it to the functions in `changes.ts`. The list keeps no copy of the clips,
 * so what it shows follows from `recon.mapClips` alone.
 */
import { reconChannels } from '../../../src/shared/channels/recon.ts';
import type { ReconMapClip } from '../../../src/shared/recon/recon-records.ts';
import { el, icon, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { gateOf } from '../../page/role-gates.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { placeRows } from '../../page/windowed-list.ts';
import { startOf } from '../clip-times.ts';
import { onReconChanged, recon } from '../state.ts';
import { fmtTs } from '../time-text.ts';
import { mapClipOf, removeMapClip, togglePin } from './changes.ts';

/** The incident maps of a session, below its videos. */
export const qelReconMapClipList = Object.freeze({
  init(): void {
    onReconChanged(draw);
    onMarkup('data-qel-action', {
      'recon-pin-map-clip': (button) =>
        runOnce(button, () => {
          // The attribute holds text, so the id becomes a number again. The clip is looked up at
          // the time of the click, and nothing is done if it has gone by then.
          const clip = mapClipOf(Number(button.dataset.mapClipId));
          return clip && togglePin(clip);
        }),
      'recon-remove-map-clip': ({ dataset }) => removeMapClip(Number(dataset.mapClipId)),
    });
  },
});

/** "12:05", or "42s" for less than a minute. */
export function mapClipLength({ durationMs }: Pick<ReconMapClip, 'durationMs'>): string {
  // Rounding comes before the choice of format, so 59,600 ms gives 60 seconds and "1:00", never
  // "60s". Hours aren't split off: 75 minutes read "75:00".
  const seconds = Math.round(durationMs / 1000);
  return seconds < 60
    ? `${seconds}s`
    : `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

function draw(): void {
  const { mapClips } = recon;
  const list = el('recon-map-clip-list');
  const before = [...list.children] as HTMLElement[];
  placeRows(
    list,
    mapClips.map((clip) => {
      const row = drawRow(clip);
      // A row equal to one on the page gives way to the old element. That is possible because rows
      // differ only in their markup.
      return before.find((known) => known.isEqualNode(row)) ?? row; // It may have the focus.
    }),
  );
  el('recon-map-clip-count').textContent = String(mapClips.length);
  el('recon-no-map-clips').hidden = mapClips.length > 0;
}

function drawRow(clip: ReconMapClip): HTMLElement {
  const { id, label, isPinned } = clip;
  // Null means that the clip has no place on the timeline yet. The row then offers to configure
  // it.
  const start = startOf(clip);
  const place = start === null ? 'Not placed' : fmtTs(start);
  const button = (name: string, title: string, attributes: Readonly<Record<string, string>>) =>
    make(
      'button',
      { type: 'button', title, 'aria-label': title, 'data-map-clip-id': id, ...attributes },
      icon(name),
    );
  return make(
    'div',
    { class: 'list-row recon-clip-entry' },
    make(
      'button',
      {
        type: 'button',
        class: 'recon-clip-open',
        title: start === null ? 'Configure map clip placement' : `Open map clip at ${place}`,
        'data-qel-action': 'recon-open-map-clip',
        'data-map-clip-id': id,
      },
      make('span', { class: 'list-row-title truncate', dir: 'auto' }, label || 'Incident Map'),
      make('span', { class: 'list-row-meta' }, `${place} · ${mapClipLength(clip)}`),
    ),
    button('thumbtack', isPinned ? 'Unpin clip' : 'Pin clip', {
      class: 'icon-btn',
      'aria-pressed': String(isPinned),
      'data-qel-action': 'recon-pin-map-clip',
      ...gateOf(reconChannels.reconMapClipUpdate),
    }),
    button('trash-can', 'Remove map clip', {
      class: 'icon-btn danger',
      'data-qel-action': 'recon-remove-map-clip',
      ...gateOf(reconChannels.reconMapClipRemove),
    }),
  );
}
