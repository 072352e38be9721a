import type { ReconClip } from '../../../src/shared/recon/recon-records.ts';
import { make } from '../../page/elements.ts';
import { givenStartOf } from '../clip-times.ts';
import { mediaOf } from '../playback/media.ts';
import { fmtTs } from '../time-text.ts';

/** How far a clip's video is from being played; null if there is nothing to tell. */
export function preparationText(clip: ReconClip): HTMLElement | null {
  const media = mediaOf(clip);
  if (clip.playbackUnavailable) return warning('Unsupported video type - remove and re-import');
  if (media?.state === 'failed') return warning('Playback prep failed');
  if (media?.state === 'queued') return warning('Queued');
  if (media?.state === 'preparing') {
    return warning(media.percent === null ? 'Analyzing source...' : `Preparing playback ${media.percent}%`);
  }
  return media?.state === 'playable' && media.isCopy ? make('span', {}, 'Prepared for scrubbing') : null;
}

export function placementText(clip: ReconClip): HTMLElement {
  const start = givenStartOf(clip);
  return start === null
    ? warning('Not placed - click to configure')
    : make('span', { class: 'number' }, fmtTs(start));
}

const warning = (text: string): HTMLElement => make('span', { class: 'tone-warning tone-text' }, text);
