import type { PageContext } from '../page/context.ts';
import { getCurrentView } from '../page/switch-view.ts';
import { leaveDrawer } from './drawer.ts';
import { stepBack, stepForward } from './feed/feed.ts';
import { togglePlayback } from './playback/playback.ts';
import { changeSpeed } from './playback/transport.ts';
import { recon, seekTo } from './state.ts';

const STEP_MS = 5000;

let context: Pick<PageContext, 'modals'>;
/** Whether the user has clicked since they last pressed Tab. Buttons and tabs then leave the keys to playback. */
let hasClicked = false;

/** The keys of Timeline Reconstruction, which act while it is shown and no dialog is open. */
export const qelReconKeys = Object.freeze({
  init(given: typeof context): void {
    context = given;
    // A screen reader's press has no detail: its user goes on by keyboard.
    document.addEventListener('mousedown', ({ detail }) => (hasClicked = detail > 0), true);
    document.addEventListener('keydown', answerEarly, true);
    document.addEventListener('keydown', answerKey);
  },
});

/** In the capture phase, before a tab would answer the arrow keys. */
function answerEarly(event: KeyboardEvent): void {
  if (event.key === 'Tab') hasClicked = false;
  if (hasClicked && (event.target as Element).role === 'tab') answerKey(event);
}

function answerKey(event: KeyboardEvent): void {
  if (getCurrentView() !== 'recon' || !recon.session || context.modals.getActiveModal()) return;
  const answer = KEYS[event.key.toLowerCase()];
  if (!answer || event.defaultPrevented || isUsed(event)) return;
  event.preventDefault();
  void answer();
}

/** Keys belong to the control that has the focus, and commands to the browser and the page. */
function isUsed({ key, target, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  if (ctrlKey || altKey || metaKey) return true;
  if (!(target instanceof HTMLElement)) return false;
  // An open list has the focus on an option. A closed one has no use for Escape, which closes the drawer.
  if (target.matches('select')) return key !== 'Escape';
  if (target.isContentEditable || target.matches('input, textarea, option, [role="separator"]')) return true;
  return key === ' ' && !hasClicked && target.matches('button, a, summary, [role="button"]');
}

/** The playhead stands in the middle of the timeline, so its ends are half a span away. */
const move = (direction: 1 | -1) => (): void =>
  seekTo(recon.playheadMs + direction * Math.min(STEP_MS, recon.spanMs / 2));

const KEYS: Readonly<Record<string, () => unknown>> = {
  ' ': togglePlayback,
  j: () => changeSpeed(-1),
  k: () => changeSpeed(1),
  arrowright: move(1),
  arrowleft: move(-1),
  l: stepForward,
  h: stepBack,
  escape: leaveDrawer,
};
