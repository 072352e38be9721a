/**
 * "Place at Playhead" places a clip at the time to which its user has last brought the playhead:
 * - by pressing an event or the timeline, by dragging the timeline or the list of events, or by a key;
 * - by playing on from there, or from a clip that has its time.
 *
 * The page itself chooses no time when it moves the playhead: a clip is opened or placed, Playback opens, "Fit", a clip is
 * dragged past the edge. Nor does it count to play a clip without a time that was opened in the list.
 */
import type { ReconSource } from '../../../src/shared/recon/recon-records.ts';
import { el, icon, make } from '../../page/elements.ts';
import { gateOf } from '../../page/role-gates.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { givenStartOf, spanOf } from '../clip-times.ts';
import { isRecordOpen } from '../drawer.ts';
import { onClockSwitched } from '../playback/clock.ts';
import { moveTime, onReconChanged, onReconSessionLeft, onTimeMoved, recon } from '../state.ts';
import { showStatus } from '../status.ts';
import { fmtTs } from '../time-text.ts';

/** Null until the user has brought the playhead anywhere. */
let chosenMs: number | null = null;
/** Whether the chosen time goes along when the playhead plays on. */
let goesAlong = false;
/** Whether the page has last gone to a clip without a time, because its user opened that in the list. */
let isLook = false;
/** How each log's times are read, by its id. */
let clocks = new Map<number, string>();

/** The chosen time, in the button of the open drawer: the clip may stand there already. */
const chosenText = document.createTextNode('');

export const qelReconPlaceButton = Object.freeze({
  init(): void {
    onTimeMoved((move) => {
      const isChosen = move === 'jump' || move === 'drag' || (move === 'play' && goesAlong);
      if (isChosen) chosenMs = recon.playheadMs;
      if (move !== 'play' && move !== 'zoom') {
        isLook = move === 'look';
        // Where the page has gone during playback, only a pause chooses the time.
        goesAlong = recon.playheadMs === chosenMs;
      }
      showChosen();
    });
    onClockSwitched(() => {
      goesAlong ||= isAtTimedClip();
      if (goesAlong) chosenMs = recon.playheadMs;
      showChosen();
    });
    onReconChanged(() => {
      const before = clocks;
      clocks = new Map(
        recon.sources.filter(({ eventCount }) => eventCount).map((log) => [log.id, clockOf(log)]),
      );
      // The event that was pressed may have another time now.
      if ([...clocks].some(([id, clock]) => clock !== (before.get(id) ?? clock))) forgetChosen();
    });
    onReconSessionLeft(forgetChosen);
  },
});

const clockOf = ({ timeOffsetSeconds, timeZone, dateOrder }: ReconSource): string =>
  [timeOffsetSeconds, timeZone, dateOrder].join();

function forgetChosen(): void {
  chosenMs = null;
  goesAlong = false;
  showChosen();
}

/** Whether a clip is played that has its time, and not only beside the one that its user looks at. */
function isAtTimedClip(): boolean {
  const { playheadMs, clips, mapClips } = recon;
  const here = [...clips, ...mapClips].filter((clip) => {
    const { start, end } = spanOf(clip) ?? { start: 0, end: 0 };
    return start <= playheadMs && playheadMs < end; // Where it ends, the next one may begin.
  });
  const isLookedAt = (clip: (typeof here)[number]) =>
    givenStartOf(clip) === null && isRecordOpen(`video ${clip.id}`);
  return here.some((clip) => givenStartOf(clip) !== null) && !(isLook && here.some(isLookedAt));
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
      title: 'Set start to where you last moved the playhead',
      ...gateOf(channel),
    },
    icon('crosshairs'),
    make('span', { class: 'number' }, 'Place at Playhead'),
  );
  button.addEventListener('click', ({ detail }) => {
    // After a click, Space is to play, and not to press the button again.
    if (detail) el('recon-drawer').focus({ preventScroll: true });
    void runOnce(button, () => place(button, store));
  });
  isLook = false; // A clip that is opened by its bar leaves the playhead, and so its user's time, where it is.
  return button;
}

async function place(button: HTMLElement, store: (startMs: number) => Promise<boolean>): Promise<void> {
  const startMs = chosenMs;
  if (startMs === null) {
    showStatus('Press an event or the timeline where the clip begins, or type its start.', 'warning', 5000);
    return;
  }
  const { playheadMs } = recon;
  if (!(await store(startMs))) return;
  // The user may have moved on, or opened another clip, while the host stored it.
  if (button.isConnected && recon.playheadMs === playheadMs) moveTime('show', { playheadMs: startMs });
}

/** To be called when the drawer is drawn: only one button at a time has the chosen time. */
export function drawPlaceButton(button: HTMLElement): void {
  showChosen();
  button.querySelector('.number')?.append(chosenText);
}
