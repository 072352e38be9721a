import { el } from '../../page/elements.ts';
import { listenToGestures } from '../../page/pointer-gestures.ts';
import { recon } from '../state.ts';

const NARROWEST = 180;
/** What is left for the pictures, or for the panel beside the list. */
const REST = 160;
const KEY_STEP = 20;

/** The edge by which the user makes the list of events wider. */
export const qelReconPanelWidth = Object.freeze({
  init(): void {
    const edge = el('recon-feed-resize');
    listenToGestures(edge, {
      press(start, { button }) {
        // The edge moves with the pointer, so `start` keeps its place in it.
        return button === 0 ? { move: ({ x }) => setWidth(widthOfPanel() + start.x - x) } : undefined;
      },
    });
    edge.addEventListener('keydown', (event) => {
      const step = { ArrowLeft: KEY_STEP, ArrowRight: -KEY_STEP }[event.key];
      if (!step) return;
      event.preventDefault();
      setWidth(widthOfPanel() + step);
    });
  },
});

const widthOfPanel = (): number => (el('recon-feed-resize').parentElement as HTMLElement).offsetWidth;

function setWidth(wanted: number): void {
  const split = el('recon-main-split');
  const width = Math.max(NARROWEST, Math.min(split.clientWidth - REST, wanted));
  // The pictures want more room than the panels of the other tabs.
  const name = recon.tab === 'playback' ? '--recon-feed-width' : '--recon-list-width';
  split.style.setProperty(name, `${width}px`);
  el('recon-feed-resize').ariaValueNow = String(Math.round((100 * width) / split.clientWidth));
}
