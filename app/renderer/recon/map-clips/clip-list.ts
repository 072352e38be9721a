import { reconChannels } from '../../../src/shared/channels/recon.ts';
import type { ReconMapClip } from '../../../src/shared/recon/recon-records.ts';
import { el, icon, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { gateOf } from '../../page/role-gates.ts';
import { runOnce } from '../../page/shared-dialog.ts';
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
          const clip = mapClipOf(Number(button.dataset.mapClipId));
          return clip && togglePin(clip);
        }),
      'recon-remove-map-clip': ({ dataset }) => removeMapClip(Number(dataset.mapClipId)),
    });
  },
});

/** "12:05", or "42s" for less than a minute. */
export function mapClipLength({ durationMs }: Pick<ReconMapClip, 'durationMs'>): string {
  const seconds = Math.round(durationMs / 1000);
  return seconds < 60
    ? `${seconds}s`
    : `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

function draw(): void {
  const { mapClips } = recon;
  el('recon-map-clip-count').textContent = String(mapClips.length);
  el('recon-map-clip-empty').hidden = mapClips.length > 0;
  const list = el('recon-map-clip-list');
  const focused = list.contains(document.activeElement)
    ? (document.activeElement as HTMLElement).dataset
    : null;
  list.replaceChildren(...mapClips.map(drawRow));
  const again = [...list.querySelectorAll('button')].find(
    ({ dataset }) => dataset.qelAction === focused?.qelAction && dataset.mapClipId === focused?.mapClipId,
  );
  again?.focus();
}

function drawRow(clip: ReconMapClip): HTMLElement {
  const { id, label, isPinned } = clip;
  const start = startOf(clip);
  const place = start === null ? 'Not placed' : fmtTs(start);
  const pin = isPinned ? 'Unpin' : 'Pin';
  return make(
    'div',
    { class: 'list-row' },
    icon('map-location-dot'),
    make(
      'button',
      {
        type: 'button',
        class: 'list-row-body',
        title: start === null ? 'Configure map clip placement' : `Open map clip at ${place}`,
        'data-qel-action': 'recon-open-map-clip',
        'data-map-clip-id': id,
      },
      make('span', { class: 'list-row-title truncate block', dir: 'auto' }, label || 'Incident Map'),
      make('span', { class: 'list-row-meta' }, `${place} · ${mapClipLength(clip)}`),
    ),
    make(
      'button',
      {
        type: 'button',
        class: 'icon-btn',
        title: pin,
        'aria-label': `${pin} clip`,
        'aria-pressed': String(isPinned),
        'data-qel-action': 'recon-pin-map-clip',
        'data-map-clip-id': id,
        ...gateOf(reconChannels.reconMapClipUpdate),
      },
      icon('thumbtack'),
    ),
    make(
      'button',
      {
        type: 'button',
        class: 'icon-btn',
        title: 'Remove map clip',
        'aria-label': 'Remove map clip',
        'data-qel-action': 'recon-remove-map-clip',
        'data-map-clip-id': id,
        ...gateOf(reconChannels.reconMapClipRemove),
      },
      icon('xmark'),
    ),
  );
}
