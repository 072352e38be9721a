import { icon, make } from '../../page/elements.ts';
import { gateOf } from '../../page/role-gates.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { isRecordOpen } from '../drawer.ts';
import { isAt, placeClips } from '../playback/active-clips.ts';
import { onClockSwitched } from '../playback/clock.ts';
import { moveTime, onReconSessionLeft, onTimeMoved, recon } from '../state.ts';
import { showStatus } from '../status.ts';
import { fmtTs } from '../time-text.ts';

/** Where the user has last set the playhead, which the page moves, too; null until they have. */
let chosenMs: number | null = null;
/** Whether the page has brought the playhead to where it stands. Playing from there chooses no time either. */
let isVisiting = true;

/** The chosen time, in the button of the open drawer: the clip may stand there already. */
const chosenText = document.createTextNode('');

export const qelReconPlaceButton = Object.freeze({
  init(): void {
    onTimeMoved((move) => {
      const isChosen = move === 'jump' || move === 'drag';
      if (isChosen) isVisiting = false;
      else if (move === 'visit') isVisiting = true;
      else if (move === 'show' || move === 'pan') isVisiting ||= recon.playheadMs !== chosenMs;
      if (isChosen || (move === 'play' && !isVisiting)) chosenMs = recon.playheadMs;
      showChosen();
    });
    onClockSwitched(() => {
      if (recon.isPlaying && isUnplacedWatched()) isVisiting = true;
    });
    onReconSessionLeft(() => {
      chosenMs = null;
      isVisiting = true;
    });
  },
});

/** Of the videos at the playhead, the one in the drawer is watched, or else those that have a time. */
function isUnplacedWatched(): boolean {
  const seen = placeClips(recon.clips).filter(({ span }) => isAt(span, recon.playheadMs));
  const opened = seen.find(({ clip }) => isRecordOpen(`video ${clip.id}`));
  const watched = opened ?? seen.find(({ span }) => !span?.isAssumed) ?? seen[0];
  return watched?.span?.isAssumed === true;
}

function showChosen(): void {
  const text = chosenMs === null ? '' : ` (${fmtTs(chosenMs)})`;
  if (chosenText.data !== text) chosenText.data = text;
}

/**
 * The button of a drawer that lets its clip begin where the user has set the playhead. `channel` is the one that stores
 * the place; `store` returns whether it has.
 */
export function makePlaceButton(
  channel: Parameters<typeof gateOf>[0],
  store: (startMs: number) => Promise<boolean>,
): HTMLElement {
  const button = make(
    'button',
    {
      type: 'button',
      class: 'btn btn-sm shows-busy',
      title: 'Set start to current playhead',
      ...gateOf(channel),
    },
    icon('crosshairs'),
    make('span', { class: 'number' }, 'Place at Playhead'),
  );
  button.addEventListener('click', () => runOnce(button, () => place(store)));
  return button;
}

async function place(store: (startMs: number) => Promise<boolean>): Promise<void> {
  const startMs = chosenMs;
  if (startMs === null) {
    showStatus('Press an event or the timeline where the clip begins, or type its start.', 'warning', 5000);
    return;
  }
  // The user may have moved on while the host stored it. Who plays the clip now only checks it.
  if ((await store(startMs)) && chosenMs === startMs) moveTime('visit', { playheadMs: startMs });
}

/** To be called when the drawer is drawn: only one button at a time has the chosen time. */
export function drawPlaceButton(button: HTMLElement): void {
  showChosen();
  button.querySelector('.number')?.append(chosenText);
}
