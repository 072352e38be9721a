import { icon, make } from '../../page/elements.ts';
import { gateOf } from '../../page/role-gates.ts';
import { onTimeMoved, recon } from '../state.ts';
import { fmtTs } from '../time-text.ts';

/** The playhead's time, in the button of the open drawer: the clip may stand there already. */
const playheadText = document.createTextNode('');

export const qelReconPlaceButton = Object.freeze({
  init(): void {
    onTimeMoved(showPlayhead);
  },
});

function showPlayhead(): void {
  const text = ` (${fmtTs(recon.playheadMs)})`;
  if (playheadText.data !== text) playheadText.data = text;
}

/** The button of a drawer that lets its clip begin at the playhead. `channel` is the one that stores the place. */
export const makePlaceButton = (channel: Parameters<typeof gateOf>[0]): HTMLElement =>
  make(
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

/** To be called when the drawer is drawn: only one button at a time has the playhead's time. */
export function drawPlaceButton(button: HTMLElement): void {
  showPlayhead();
  button.querySelector('.number')?.append(playheadText);
}
