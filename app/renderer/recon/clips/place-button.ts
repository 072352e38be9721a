/**
 * "Place at Playhead" places a clip at the time to which its user has last brought the playhead:
 * - by pressing an event or the timeline, by dragging the timeline or the list of events, or by a key;
 * - by playing on from there, or from a clip that has its time.
 *
 * Playing a clip without a time brings it nowhere, nor does any move of the page itself: a clip is opened or placed,
 * Playback opens, "Fit", a clip is dragged past the edge.
 */
import type { ReconSource } from '../../../src/shared/recon/recon-records.ts';
import { icon, make } from '../../page/elements.ts';
import { gateOf } from '../../page/role-gates.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { spanOf } from '../clip-times.ts';
import { isRecordOpen } from '../drawer.ts';
import { isAt } from '../playback/active-clips.ts';
import { moveTime, onReconChanged, onReconSessionLeft, onTimeMoved, recon } from '../state.ts';
import { showStatus } from '../status.ts';
import { fmtTs } from '../time-text.ts';

/** Null until the user has brought the playhead anywhere. */
let chosenMs: number | null = null;
/** Whether the chosen time goes along when the playhead plays on. */
let goesAlong = false;
/** Whether the playhead has been moved since it last played. */
let hasJumped = true;

/** What lies on the timeline. Finding out takes longer than a frame of playback can wait. */
let placed: readonly { readonly record: string; readonly span: ReturnType<typeof spanOf> }[] = [];
/** How each log's times are read, by its id. */
let clocks = new Map<number, string>();

/** The chosen time, in the button of the open drawer: the clip may stand there already. */
const chosenText = document.createTextNode('');

export const qelReconPlaceButton = Object.freeze({
  init(): void {
    onTimeMoved((move) => {
      if (move === 'jump' || move === 'drag') chosenMs = recon.playheadMs;
      if (move === 'play') playOn();
      else if (move !== 'zoom') {
        goesAlong = recon.playheadMs === chosenMs;
        hasJumped = true;
      }
      showChosen();
    });
    onReconChanged(() => {
      placed = [
        ...recon.clips.map((clip) => ({ record: `video ${clip.id}`, span: spanOf(clip) })),
        ...recon.mapClips.map((clip) => ({ record: `map ${clip.id}`, span: spanOf(clip) })),
      ];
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

/** Whoever has opened a clip without a time watches that, and so does whoever goes where there are only such clips. */
function playOn(): void {
  const seen = placed.filter(({ span }) => isAt(span, recon.playheadMs));
  const untimed = seen.filter(({ span }) => span?.isAssumed);
  const isUntimedOpen = untimed.some(({ record }) => isRecordOpen(record));
  if (seen.length > untimed.length) goesAlong ||= !isUntimedOpen;
  else if (isUntimedOpen || (hasJumped && untimed.length)) goesAlong = false;
  hasJumped = false;
  if (goesAlong) chosenMs = recon.playheadMs;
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
  button.addEventListener('click', () => runOnce(button, () => place(store)));
  return button;
}

async function place(store: (startMs: number) => Promise<boolean>): Promise<void> {
  const startMs = chosenMs;
  if (startMs === null) {
    showStatus('Press an event or the timeline where the clip begins, or type its start.', 'warning', 5000);
    return;
  }
  // The user may have moved on while the host stored it.
  if ((await store(startMs)) && chosenMs === startMs) moveTime('show', { playheadMs: startMs });
}

/** To be called when the drawer is drawn: only one button at a time has the chosen time. */
export function drawPlaceButton(button: HTMLElement): void {
  showChosen();
  button.querySelector('.number')?.append(chosenText);
}
