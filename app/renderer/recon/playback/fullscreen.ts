import type { PageContext } from '../../page/context.ts';
import { el } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { closeDrawer, mayLeaveDrawer } from '../drawer.ts';
import { onReconSessionLeft, onTabShown, onTimeMoved, recon } from '../state.ts';
import { formatPlayheadTime } from '../timeline/ruler.ts';

const HIDE_MS = 2200;
const HIDE_AFTER_LEAVING_MS = 900;

let context: Pick<PageContext, 'modals'>;
let returnFocus: Element | null = null;
let hiding: ReturnType<typeof setTimeout> | undefined;

/** Gives the whole window to the pictures and the events. The transport shows while the user does something. */
export const qelReconFullscreen = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', { 'recon-fullscreen': () => (isFullscreen() ? leave() : enter()) });
    onTabShown(leave);
    onReconSessionLeft(leave);
    onTimeMoved(showTime);
    const chrome = el('recon-chrome');
    for (const event of ['pointermove', 'pointerdown', 'focusin']) {
      chrome.addEventListener(event, () => showTransport());
    }
    chrome.addEventListener('pointerleave', () => showTransport(HIDE_AFTER_LEAVING_MS));
    // Before all others, also in a field: there must always be a way out.
    document.addEventListener('keydown', answerKey, { capture: true });
  },
});

const isFullscreen = (): boolean => 'fullscreen' in el('recon-chrome').dataset;

async function enter(): Promise<void> {
  if (!recon.session || recon.tab !== 'playback' || !(await mayLeaveDrawer())) return;
  closeDrawer();
  returnFocus = document.activeElement;
  el('recon-chrome').dataset.fullscreen = '';
  el('view-recon').focus(); // So that the keys play, and don't press the button that led here.
  showTransport();
  showTime();
}

/** The timeline, which names the playhead's time, is out of sight. */
function showTime(): void {
  if (isFullscreen()) el('recon-fullscreen-time').textContent = formatPlayheadTime(recon.playheadMs);
}

function leave(): void {
  if (!isFullscreen()) return;
  clearTimeout(hiding);
  delete el('recon-chrome').dataset.fullscreen;
  if (returnFocus instanceof HTMLElement) returnFocus.focus();
}

function answerKey(event: KeyboardEvent): void {
  if (!isFullscreen() || context.modals.getActiveModal()) return;
  showTransport();
  if (event.key !== 'Escape') return;
  event.preventDefault();
  event.stopPropagation();
  leave();
}

function showTransport(forMs = HIDE_MS): void {
  if (!isFullscreen()) return;
  clearTimeout(hiding);
  el('recon-chrome').dataset.fullscreen = '';
  hiding = setTimeout(() => {
    el('recon-chrome').dataset.fullscreen = 'quiet';
  }, forMs);
}
