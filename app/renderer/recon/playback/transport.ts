/*
 * Connects the transport buttons to playback and mirrors its state in them. Clicks change the
 * speed in the shared recon state or call into playback; draw then reads everything back from
 * there, so no copy of the state is kept here. It also runs whenever playback reports a change.
 */
import { el } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { recon } from '../state.ts';
import {
  choosePaneCount,
  chosenPanes,
  describePlayback,
  isBlocked,
  onPlaybackChanged,
  togglePlayback,
} from './playback.ts';

const SPEEDS = [0.25, 0.5, 1, 2, 4] as const;

/** The buttons below the timeline that play the session, and the line that tells what playback does. */
export const qelReconTransport = Object.freeze({
  init(): void {
    onMarkup('data-qel-action', {
      'recon-play-pause': togglePlayback,
      'recon-speed': ({ dataset }) => setSpeed(Number(dataset.speed)),
      'recon-panes'({ dataset: { panes } }) {
        // Any value but these three, a missing one included, means 'auto'.
        choosePaneCount(
          panes === '1' || panes === '2' || panes === '4' ? (Number(panes) as 1 | 2 | 4) : 'auto',
        );
        draw();
      },
    });
    onPlaybackChanged(draw);
    draw();
  },
});

/** One step faster or slower. */
export function changeSpeed(direction: 1 | -1): void {
  // Past either end the index finds nothing and the speed stays: from 4, a step up reads index 5,
  // which is undefined.
  const speed = SPEEDS[SPEEDS.indexOf(recon.speed as (typeof SPEEDS)[number]) + direction];
  if (speed) setSpeed(speed);
}

/**
 * Running videos need no call, as their players read recon.speed with each picture.
 */
function setSpeed(speed: number): void {
  recon.speed = speed;
  draw();
}

function draw(): void {
  const { isPlaying, speed } = recon;
  const button = el<HTMLButtonElement>('recon-play-btn');
  // While playing, the button stays enabled so that it can still pause.
  const isOff = !isPlaying && isBlocked();
  const label = isPlaying ? 'Pause' : 'Play';
  button.disabled = isOff;
  button.title = isOff ? 'Playback unavailable for the active video' : label;
  button.querySelector('i')?.setAttribute('class', `fa-solid fa-${isPlaying ? 'pause' : 'play'}`);
  for (const text of button.querySelectorAll('span')) text.textContent = label;
  press('speed', String(speed));
  press('panes', String(chosenPanes()));
  const status = el('recon-playback-status');
  const text = describePlayback();
  if (status.textContent !== text) status.textContent = text; // Read aloud at each change.
}

/**
 * Values are compared as text, so the markup must write them as String does: 0.5, not 0.50.
 */
function press(name: 'speed' | 'panes', value: string): void {
  for (const choice of el('recon-transport-bar').querySelectorAll<HTMLElement>(`[data-${name}]`)) {
    choice.ariaPressed = String(choice.dataset[name] === value);
  }
}
