import type { ReconClip } from '../../../src/shared/recon/recon-records.ts';
import { icon, make } from '../../page/elements.ts';
import { fileNameOf, nameOf } from '../clip-names.ts';
import { recon } from '../state.ts';
import type { ClipOnTimeline } from './active-clips.ts';
import type { GridPane } from './grid.ts';
import { type ClipMedia, mediaOf, reportUnplayable } from './media.ts';
import { showPaneTime } from './pane-time.ts';
import { keepInStep } from './player.ts';

interface Player {
  readonly video: HTMLVideoElement;
  readonly keepInStep: ReturnType<typeof keepInStep>;
  readonly time: HTMLElement;
  /** The part of the timeline that the clip covers; null until the clock has been followed. */
  span: ClipOnTimeline['span'];
  /** Where its picture stands in the video; NaN until that is known. */
  pictureMs: number;
}

interface PaneEvents {
  /** The video can go on, or has to wait. */
  onReadiness(): void;
  /** The host has taken the file away, for instance to restore a backup. */
  onEmptied(key: string): void;
}

/** The players on the page, by the id of their clip. */
const players = new Map<number, Player>();

/** The pane of a clip, for what is known of its video by now. */
export function videoPane({ clip }: ClipOnTimeline, events: PaneEvents): GridPane {
  const media = mediaOf(clip) ?? { state: 'loading' };
  const key = `video ${clip.id} ${media.state === 'playable' ? media.url : media.state}`;
  return {
    key,
    open() {
      const pane = make('div', { class: 'recon-video-pane' });
      if (media.state === 'playable') openPlayer(pane, clip, media.url, { ...events, key });
      else pane.append(noticeOf(clip, media));
      pane.append(make('span', { class: 'recon-pane-badge recon-pane-badge--cam' }));
      return pane;
    },
    draw(pane) {
      const name = make('span', { class: 'truncate', dir: 'auto' }, nameOf(clip));
      const pin = make('span', { title: 'Pinned' }, icon('thumbtack'));
      pane.querySelector('.recon-pane-badge--cam')?.replaceChildren(name, ...(clip.isPinned ? [pin] : []));
      if (media.state === 'preparing') drawProgress(pane, media.percent);
    },
    close() {
      if (media.state !== 'playable') return;
      const { video } = players.get(clip.id) ?? {};
      players.delete(clip.id);
      video?.removeAttribute('src'); // Releases the file and the decoder at once.
      video?.load();
    },
  };
}

function openPlayer(
  pane: HTMLElement,
  clip: ReconClip,
  src: string,
  { key, onReadiness, onEmptied }: PaneEvents & Pick<GridPane, 'key'>,
): void {
  const video = make('video', {
    src,
    preload: 'auto',
    tabindex: -1,
    'aria-hidden': 'true',
    disablepictureinpicture: true,
    disableremoteplayback: true,
  });
  const time = make('span', { class: 'recon-pane-badge recon-pane-badge--time' }, '--:--:--');
  const loading = make(
    'div',
    { class: 'recon-video-wait' },
    make('span', { class: 'spinner' }),
    'Loading video...',
  );
  pane.append(video, loading, time);

  const isShown = () => players.get(clip.id)?.video === video;
  const lookWhetherItWaits = () => {
    pane.classList.toggle('is-waiting', isWaiting(video));
    if (isShown()) onReadiness();
  };
  for (const event of ['waiting', 'stalled', 'loadeddata', 'canplay', 'playing', 'seeked']) {
    video.addEventListener(event, lookWhetherItWaits);
  }
  const fail = () => isShown() && reportUnplayable(clip);
  video.addEventListener('error', fail);
  // A browser that can't decode the picture plays the sound alone, and reports no error.
  video.addEventListener('loadedmetadata', () => video.videoWidth || fail());
  video.addEventListener('emptied', () => isShown() && !video.hasAttribute('src') && onEmptied(key));
  pane.classList.add('is-waiting');
  const player: Player = { video, keepInStep: keepInStep(video), time, span: null, pictureMs: Number.NaN };
  players.set(clip.id, player);
  followPicture(player);
}

/** After a seek, the next picture comes within this time, unless the video shows the same one again. */
const NEXT_PICTURE_MS = 200;

/** Keeps the time of the shown picture, which in a pause of the recording isn't the time that was sought. */
function followPicture(player: Player): void {
  const { video } = player;
  let before = Number.NaN;
  video.addEventListener('seeking', () => {
    if (!Number.isNaN(player.pictureMs)) before = player.pictureMs;
    player.pictureMs = Number.NaN;
  });
  video.addEventListener('seeked', () =>
    setTimeout(() => {
      if (Number.isNaN(player.pictureMs) && !video.seeking) player.pictureMs = before;
      drawTime(player);
    }, NEXT_PICTURE_MS),
  );
  video.requestVideoFrameCallback(function show(_now, { mediaTime }) {
    video.requestVideoFrameCallback(show);
    player.pictureMs = mediaTime * 1000;
    drawTime(player);
  });
}

const isWaiting = ({
  seeking,
  readyState,
  paused,
  HAVE_CURRENT_DATA,
  HAVE_FUTURE_DATA,
}: HTMLVideoElement): boolean => !seeking && readyState < (paused ? HAVE_CURRENT_DATA : HAVE_FUTURE_DATA);

/** Whether a picture of the clip is on the page, and the next ones are there. */
export function hasPicture({ id }: ReconClip): boolean {
  const { video } = players.get(id) ?? {};
  return video !== undefined && video.readyState >= video.HAVE_CURRENT_DATA && !isWaiting(video);
}

/** Brings the clip's player to the clock, if it has one. */
export function followClock({ clip, span }: ClipOnTimeline, isJump: boolean): void {
  const player = players.get(clip.id);
  if (!player || !span) return;
  player.span = span;
  player.keepInStep(span, isJump);
  drawTime(player);
}

function drawTime({ video, time, span, pictureMs }: Player): void {
  if (span) showPaneTime(time, span, recon.playheadMs, video.seeking ? Number.NaN : span.start + pictureMs);
}

const title = (text: string) => make('span', { class: 'empty-title' }, text);

function noticeOf(clip: ReconClip, media: ClipMedia): HTMLElement {
  const notice = make('div', { class: 'empty' });
  if (media.state === 'loading') notice.append(make('span', { class: 'spinner' }), title('Loading video...'));
  else if (media.state === 'failed') {
    const isUnsupported = clip.playbackUnavailable === true;
    notice.append(
      icon(isUnsupported ? 'file-circle-xmark' : 'circle-exclamation'),
      title(isUnsupported ? 'Unsupported video type' : 'Playback preparation failed'),
      make('p', {}, media.reason),
    );
    if (!isUnsupported) notice.append(retryButton(clip.id));
  } else {
    notice.append(
      make('span', { class: 'spinner' }),
      title('Preparing for playback...'),
      make('span', { class: 'mono truncate', title: fileNameOf(clip) }, fileNameOf(clip)),
      make('span', { class: 'progress' }, make('span', { class: 'progress-fill' })),
      make('span', { class: 'recon-video-phase' }, media.state === 'queued' ? 'Queued' : ''),
    );
  }
  return notice;
}

const retryButton = (clipId: number): HTMLElement =>
  make(
    'button',
    { type: 'button', class: 'btn btn-sm', 'data-qel-action': 'recon-retry-clip', 'data-clip-id': clipId },
    'Retry Prepare',
  );

function drawProgress(pane: HTMLElement, percent: number | null): void {
  const [bar, fill, phase] = ['.progress', '.progress-fill', '.recon-video-phase'].map((selector) =>
    pane.querySelector<HTMLElement>(selector),
  );
  bar?.classList.toggle('indeterminate', percent === null);
  fill?.style.setProperty('width', percent === null ? '' : `${percent}%`);
  if (phase) phase.textContent = percent === null ? 'Analyzing source...' : `${percent}%`;
}
