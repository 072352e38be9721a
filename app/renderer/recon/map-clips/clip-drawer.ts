import { reconChannels } from '../../../src/shared/channels/recon.ts';
import type { ReconMapClipPatch } from '../../../src/shared/recon/recon-answers.ts';
import type { ReconMapClip } from '../../../src/shared/recon/recon-records.ts';
import type { PageContext } from '../../page/context.ts';
import { make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { gateOf } from '../../page/role-gates.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { startOf } from '../clip-times.ts';
import { closeDrawer, type DrawerContent, drawDrawer, isInDrawer, openDrawer } from '../drawer.ts';
import { recon, seekTo, timeOf } from '../state.ts';
import { dateTime24InputToMs, fmtTs, msToDateTime24Input } from '../time-text.ts';
import { mapClipOf, placeMapClip, removeMapClip, updateMapClip } from './changes.ts';
import { mapClipLength } from './clip-list.ts';

let context: Pick<PageContext, 'showToast'>;

/** The drawer of one map clip: where it begins, and what it is called. */
export const qelReconMapClipDrawer = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'recon-open-map-clip'({ dataset }) {
        const clip = mapClipOf(Number(dataset.mapClipId));
        const start = clip && startOf(clip);
        if (start) seekTo(start);
        openMapClip(Number(dataset.mapClipId));
      },
    });
  },
});

const EXACT_TIME = {
  type: 'text',
  class: 'mono',
  inputmode: 'numeric',
  placeholder: 'YYYY-MM-DD HH:mm:ss -07:00',
} as const;

/** Shows a stored text, unless the user has typed another one. */
function showStored(field: HTMLInputElement, text: string): void {
  if (field.value === field.defaultValue) field.value = text;
  field.defaultValue = text;
}

export function openMapClip(mapClipId: number): void {
  if (!mapClipOf(mapClipId)) return;
  const facts = make('p', { class: 'field-hint mono' });
  const start = make('input', { ...EXACT_TIME, id: 'recon-map-clip-start', 'data-map-clip-id': mapClipId });
  const end = make('input', { ...EXACT_TIME, id: 'recon-map-clip-end', readonly: true });
  const label = make('input', { type: 'text', id: 'recon-map-clip-label', maxlength: 160 });
  const pin = make('input', {
    type: 'checkbox',
    id: 'recon-map-clip-pin',
    ...gateOf(reconChannels.reconMapClipUpdate),
  });
  const button = (look: string, text: string, channel?: Parameters<typeof gateOf>[0]) =>
    make('button', { type: 'button', class: `btn ${look}`, ...(channel && gateOf(channel)) }, text);
  const placeHere = button('btn-sm', 'Place at Playhead', reconChannels.reconMapClipUpdate);
  const remove = button('btn-danger', 'Remove', reconChannels.reconMapClipRemove);
  const cancel = button('btn-ghost', 'Cancel');
  const save = button('btn-primary shows-busy', 'Save', reconChannels.reconMapClipUpdate);
  const field = (input: HTMLElement, name: string, ...others: readonly HTMLElement[]) =>
    make('div', { class: 'field' }, make('label', { for: input.id }, name), input, ...others);
  const hint = (text: string) => make('span', { class: 'field-hint' }, text);
  const parts = [
    facts,
    field(
      start,
      'Timeline Start',
      make('div', { class: 'line' }, placeHere, hint('Or drag the blue bar on the timeline.')),
    ),
    field(end, 'Timeline End', hint('calculated from map movement')),
    field(label, 'Display Label'),
    make('label', { class: 'check-line' }, pin, 'Pin this map in the playback grid'),
    make('div', { class: 'drawer-footer' }, remove, make('span', { class: 'spacer' }), cancel, save),
  ];

  function drawEnd(clip: ReconMapClip): void {
    const isStored = start.value === start.defaultValue;
    const startMs = isStored ? timeOf(clip.clipStartAt) : dateTime24InputToMs(start.value);
    if (startMs !== null) end.value = msToDateTime24Input(startMs + clip.durationMs);
    else if (!start.value.trim()) end.value = '';
  }

  const content: DrawerContent = {
    title: 'Incident Map Clip',
    draw(body) {
      const clip = mapClipOf(mapClipId);
      if (!clip) return closeDrawer(); // It has been removed.
      if (!body.childElementCount) body.append(...parts);
      facts.textContent = `${clip.mapArtifactId} · ${mapClipLength(clip)}`;
      showStored(start, msToDateTime24Input(timeOf(clip.clipStartAt)));
      showStored(label, clip.label);
      if (pin.checked === pin.defaultChecked) pin.checked = clip.isPinned;
      pin.defaultChecked = clip.isPinned;
      drawEnd(clip);
    },
  };

  start.addEventListener('input', () => {
    start.setCustomValidity('');
    const clip = mapClipOf(mapClipId);
    if (clip) drawEnd(clip);
  });
  placeHere.addEventListener('click', () =>
    runOnce(placeHere, async () => {
      const startMs = recon.playheadMs;
      if (!(await placeMapClip(mapClipId, startMs))) return;
      start.value = start.defaultValue;
      if (isInDrawer(content)) drawDrawer();
      context.showToast(`Map clip placed at ${fmtTs(startMs)}`, 'success', 2000);
    }),
  );
  remove.addEventListener('click', () => removeMapClip(mapClipId));
  cancel.addEventListener('click', closeDrawer);
  save.addEventListener('click', () =>
    runOnce(save, async () => {
      const patch = readPatch({ start, label, pin });
      if (!patch) {
        const notice = 'Enter a valid 24-hour map clip start with its UTC offset.';
        context.showToast(notice, 'warning');
        return;
      }
      const isDone = !Object.keys(patch).length || (await updateMapClip(mapClipId, patch));
      if (isDone && isInDrawer(content)) closeDrawer();
    }),
  );
  openDrawer(content);
}

/**
 * Returns only what the user has changed: the start's field holds whole seconds, so that sending it with a new label
 * would move the clip. Null for a start that can't be read.
 */
function readPatch({
  start,
  label,
  pin,
}: Readonly<Record<'start' | 'label' | 'pin', HTMLInputElement>>): ReconMapClipPatch | null {
  const startMs = dateTime24InputToMs(start.value);
  if (start.value.trim() && startMs === null) {
    start.setCustomValidity('Enter the map clip start as YYYY-MM-DD HH:mm:ss with its UTC offset.');
    start.reportValidity();
    start.focus();
    return null;
  }
  return {
    ...(start.value !== start.defaultValue && {
      clipStartAt: startMs === null ? null : new Date(startMs).toISOString(),
    }),
    ...(label.value !== label.defaultValue && { label: label.value }),
    ...(pin.checked !== pin.defaultChecked && { isPinned: pin.checked }),
  };
}
