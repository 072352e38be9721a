/**
 * "Place at Playhead" places a clip at the time that its user has last chosen:
 * - by pressing an event or the timeline, by dragging the timeline or the list of events, or by a key;
 * - by a pause, after playing a clip that has its time, or on from a chosen time.
 *
 * Watching a recording without a time, in its drawer or on a tab with videos, is no such choice. The pause counts only if a
 * clip with a time is open in the drawer, or has played along. Even if it has played along, the pause doesn't count
 * - after a press, a drag or a key, since the next camera of an incident begins there, too. That ends with a pause that counts,
 *   or once a clip has been opened in the list that has its time and doesn't cover the chosen one;
 * - if the page had gone there because the recording was opened in the list.
 *
 * Where the page moves the playhead by itself, no time is chosen either.
 */
import type { ReconClip, ReconMapClip, ReconSource } from '../../../src/shared/recon/recon-records.ts';
import { icon, make } from '../../page/elements.ts';
import { gateOf } from '../../page/role-gates.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { type ClipSpan, spanOf } from '../clip-times.ts';
import { isRecordOpen } from '../drawer.ts';
import { onClockSwitched } from '../playback/clock.ts';
import { areVideosShown } from '../playback/playback.ts';
import { moveTime, onReconChanged, onReconSessionLeft, onTimeMoved, recon } from '../state.ts';
import { showStatus } from '../status.ts';
import { fmtTs } from '../time-text.ts';

interface Place {
  /** As the drawer names it. */
  readonly record: string;
  readonly span: ClipSpan;
}

/** By a press, a drag, a key or the last pause. Null until there is one. */
let chosenMs: number | null = null;
/** What the button offers: the chosen time, or during playback the one that a pause would choose. */
let offeredMs: number | null = null;
/** Whether the offered time moves on with the playhead during playback. */
let goesAlong = false;
/** Whether the chosen time was pressed, dragged or set by a key. */
let isPressed = false;
/** Whether the user has since opened a clip in the list that doesn't cover that time, and goes on there. */
let isElsewhere = false;
const NOTHING = { timed: false, watched: false };
/** What has been played since the clock was started or the playhead was moved. */
let played = { ...NOTHING };
/** Whether the page has last gone to a recording without a time, because its user opened that in the list. */
let isLook = false;
/** The clips that have their time, and the recordings that have none, with the places where they lie. */
let timed: readonly Place[] = [];
let untimed: readonly Place[] = [];
/** How each log's times are read, by its id. */
let clocks = new Map<number, string>();

/** The offered time, in the button of the open drawer: the clip may stand there already. */
const offeredText = document.createTextNode('');

export const qelReconPlaceButton = Object.freeze({
  init(): void {
    onTimeMoved((move) => {
      if (move === 'play') goesAlong = judgePlayed() && goesAlong;
      else if (move !== 'zoom') {
        const isChosen = move === 'jump' || move === 'drag';
        chosenMs = isChosen ? recon.playheadMs : offeredMs;
        isPressed ||= isChosen;
        if (isChosen) isElsewhere = false;
        else if (move === 'open') isElsewhere = !timed.some(coversChosen);
        isLook = move === 'look';
        played = { ...NOTHING };
        // Where the page has gone during playback, only a pause chooses the time.
        goesAlong = recon.playheadMs === chosenMs;
      }
      showOffered();
    });
    onClockSwitched(() => {
      if (recon.isPlaying) {
        findPlaces();
        played = { ...NOTHING };
        isLook &&= untimed.some(isOpen);
      }
      goesAlong = judgePlayed() && (goesAlong || played.timed);
      showOffered();
      if (recon.isPlaying) return;
      chosenMs = offeredMs;
      if (goesAlong) isPressed = false;
    });
    onReconChanged((by) => {
      // What a colleague places beside the watched recording doesn't make watching it a choice.
      if (by === 'user' || !recon.isPlaying) findPlaces();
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
  isPressed = false;
  played = { ...NOTHING };
  showOffered();
}

function findPlaces(): void {
  const placesOf = (kind: string, clips: readonly (ReconClip | ReconMapClip)[]) =>
    clips.flatMap((clip) => {
      const span = spanOf(clip);
      return span ? { record: `${kind} ${clip.id}`, span } : [];
    });
  const places = [...placesOf('video', recon.clips), ...placesOf('map', recon.mapClips)];
  timed = places.filter(({ span }) => !span.isAssumed);
  untimed = places.filter(({ span }) => span.isAssumed);
}

const isAtPlayhead = ({ span }: Place): boolean =>
  span.start <= recon.playheadMs && recon.playheadMs < span.end; // Where it ends, the next one may begin.
/** Whether a clip that begins at the playhead goes on to the chosen time. Starts are stored in whole milliseconds. */
const coversChosen = ({ span }: Place): boolean =>
  span.start === Math.trunc(recon.playheadMs) &&
  chosenMs !== null &&
  span.start <= chosenMs &&
  chosenMs < span.end;
const isOpen = ({ record }: Place): boolean => isRecordOpen(record);

/** Adds what is played now, and returns whether a pause may choose its time: see above. */
function judgePlayed(): boolean {
  // Leaving a tab pauses, too, and by then the next one is shown.
  if (recon.isPlaying) {
    const isShown = (areVideosShown() && !timed.some(isOpen)) || untimed.some(isOpen);
    played.timed ||= timed.some(isAtPlayhead);
    played.watched ||= isShown && untimed.some(isAtPlayhead);
  }
  return !played.watched || (played.timed && (!isPressed || isElsewhere) && !isLook);
}

function showOffered(): void {
  offeredMs = goesAlong ? recon.playheadMs : chosenMs;
  const text = offeredMs === null ? '' : ` (${fmtTs(offeredMs)})`;
  if (offeredText.data !== text) offeredText.data = text;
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
  button.addEventListener('click', () => runOnce(button, () => place(button, store)));
  isLook = false; // A clip that is opened by its bar leaves the playhead, and so its user's time, where it is.
  return button;
}

async function place(button: HTMLElement, store: (startMs: number) => Promise<boolean>): Promise<void> {
  const startMs = offeredMs;
  if (startMs === null) {
    showStatus('Press an event or the timeline where the clip begins, or type its start.', 'warning', 5000);
    return;
  }
  const { playheadMs } = recon;
  if (!(await store(startMs))) return;
  // The user may have moved on, or opened another clip, while the host stored it.
  if (button.isConnected && recon.playheadMs === playheadMs) moveTime('show', { playheadMs: startMs });
}

/** To be called when the drawer is drawn: only one button at a time has the offered time. */
export function drawPlaceButton(button: HTMLElement): void {
  showOffered();
  button.querySelector('.number')?.append(offeredText);
}
