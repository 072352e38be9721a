import { onMarkup } from '../../page/markup.ts';
import { onMediaChanged } from '../playback/media.ts';
import {
  onEventsShown,
  onReconChanged,
  onReconSessionLeft,
  onTabShown,
  onTimeMoved,
  recon,
} from '../state.ts';
import { describeLane, followClock, openTimeline, redrawTimeline } from './canvas.ts';
import { drawClipBars } from './clip-bars.ts';
import { listenToTimeline } from './pointer.ts';
import { fitTimeline, prepareInitialPlaybackView, updateViewport } from './viewport.ts';

/** Whether playback of this session has already had a clip brought into view. */
let isFramed = false;

/** The ruler, the lane of events and the clips, which move under the playhead. */
export const qelReconTimeline = Object.freeze({
  init(): void {
    openTimeline();
    listenToTimeline();
    onMarkup('data-qel-action', { 'recon-fit': () => fitTimeline() });
    onMarkup('data-qel-change', { 'recon-fit': () => fitTimeline() });
    onTimeMoved((move) => (move === 'play' ? followClock() : redrawTimeline()));
    onEventsShown(() => {
      describeLane();
      redrawTimeline();
    });
    onReconSessionLeft(() => {
      isFramed = false;
    });
    onTabShown(() => {
      framePlayback();
      drawClips();
    });
    onReconChanged((by) => {
      if (recon.session) updateViewport(by === 'user');
      framePlayback();
      drawClips();
    });
    onMediaChanged(drawClips);
  },
});

function drawClips(): void {
  drawClipBars();
  redrawTimeline(); // Gives the bars their places.
}

function framePlayback(): void {
  if (recon.tab === 'playback' && !isFramed) isFramed = prepareInitialPlaybackView();
}
