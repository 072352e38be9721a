/*
 * Builds a form for one map clip, shows it in the drawer and sends back only what the user has
 * changed. Opening creates the fields once; each `draw` then brings them up to date from the
 * current record, which may have been reloaded meanwhile. What is stored and what is typed are
 * kept apart in the fields themselves, and `readPatch` turns the difference into a patch when the
 * user saves. The place button goes another way: it stores a new start at once, without Save.
 */
import { reconChannels } from '../../../src/shared/channels/recon.ts';
import type { ReconMapClipPatch } from '../../../src/shared/recon/recon-answers.ts';
import type { ReconMapClip } from '../../../src/shared/recon/recon-records.ts';
import { icon, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { gateOf } from '../../page/role-gates.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { startOf } from '../clip-times.ts';
import { acceptLabel, hasChanged, labelled, seenIn, showStored, timeField } from '../clips/clip-form.ts';
import { drawPlaceButton, makePlaceButton } from '../clips/place-button.ts';
import {
  closeDrawer,
  type DrawerContent,
  drawDrawer,
  forgetTyped,
  isInDrawer,
  openDrawer,
  returnToDrawer,
} from '../drawer.ts';
import { moveTime, timeOf } from '../state.ts';
import { showStatus } from '../status.ts';
import { dateTime24InputToMs, fmtTs, msToDateTime24Input } from '../time-text.ts';
import { mapClipOf, placeMapClip, updateMapClip } from './changes.ts';
import { mapClipLength } from './clip-list.ts';

/** The drawer of one map clip: where it begins, and what it is called. */
export const qelReconMapClipDrawer = Object.freeze({
  init(): void {
    onMarkup('data-qel-action', {
      'recon-open-map-clip'({ dataset }) {
        const clip = mapClipOf(Number(dataset.mapClipId));
        const start = clip && startOf(clip);
        // A clip without a start leaves the playhead where it is, but its drawer opens all the
        // same.
        if (start) moveTime('open', { playheadMs: start });
        openMapClip(Number(dataset.mapClipId));
      },
    });
  },
});

/**
 * Both time fields carry the clip's id. The end can't be typed, since `drawEnd` works it out from
 * the start and the clip's duration.
 */
function makeFields(mapClipId: number) {
  const owner = { 'data-map-clip-id': mapClipId };
  const update = gateOf(reconChannels.reconMapClipUpdate);
  const end = timeField('recon-map-clip-end', owner);
  end.readOnly = true;
  return {
    start: timeField('recon-map-clip-start', owner),
    end,
    label: make('input', { type: 'text', id: 'recon-map-clip-label', maxlength: 160 }),
    pin: make('input', { type: 'checkbox', id: 'recon-map-clip-pin', ...update }),
  };
}
type Fields = ReturnType<typeof makeFields>;

export function openMapClip(mapClipId: number): void {
  const record = `map ${mapClipId}`;
  // Nothing opens for a clip that doesn't exist. If the drawer could return to this record, no
  // second form is built.
  if (!mapClipOf(mapClipId) || returnToDrawer(record)) return;
  const fields = makeFields(mapClipId);
  const { start, end, label, pin } = fields;
  const update = { type: 'button', ...gateOf(reconChannels.reconMapClipUpdate) };
  const remove = {
    type: 'button',
    'data-qel-action': 'recon-remove-map-clip',
    'data-map-clip-id': mapClipId,
    ...gateOf(reconChannels.reconMapClipRemove),
  };
  const cancel = { type: 'button', 'data-qel-action': 'recon-drawer-cancel' };
  const place = makePlaceButton(reconChannels.reconMapClipUpdate, async (startMs) => {
    if (!(await placeMapClip(mapClipId, startMs))) return false;
    // The start just stored replaces whatever was typed, so the field goes back to its default
    // before the drawer is drawn. Otherwise the old text would still count as a change, and Save
    // would send it.
    start.value = start.defaultValue;
    forgetTyped(start);
    // The drawer may show something else by the time the host has answered.
    if (isInDrawer(content)) drawDrawer();
    showStatus(`Map clip placed at ${fmtTs(startMs)}`, 'success', 2000);
    return true;
  });
  const save = make('button', { ...update, class: 'btn btn-primary shows-busy' }, icon('check'), 'Save');
  const facts = make('p', { class: 'field-hint mono' });
  const form = make(
    'div',
    { class: 'recon-clip-form' },
    facts,
    labelled(start, 'Timeline Start', 'Or drag the blue bar on the timeline.'),
    place,
    labelled(end, 'Timeline End', 'Calculated from map movement'),
    labelled(label, 'Display Label'),
    make('label', { class: 'check-line' }, pin, 'Pin this map in the playback grid'),
  );
  const footer = make(
    'div',
    { class: 'drawer-footer' },
    make('button', { ...remove, class: 'btn btn-danger' }, 'Remove'),
    make('span', { class: 'spacer' }),
    make('button', { ...cancel, class: 'btn btn-ghost' }, 'Cancel'),
    save,
  );

  const content: DrawerContent = {
    title: 'Incident Map Clip',
    record,
    draw(body) {
      drawPlaceButton(place);
      const clip = mapClipOf(mapClipId);
      // The clip can vanish while its form is open. The fields then stay as they are, and
      // `whyGone` supplies the reason.
      if (!clip) return;
      facts.textContent = `${clip.mapArtifactId} · ${mapClipLength(clip)}`;
      showStored(start, msToDateTime24Input(timeOf(clip.clipStartAt)));
      showStored(label, clip.label);
      // The comparison has to come before the default is renewed. Say the stored pin is off and
      // the user has ticked the box: the two differ, so the tick stays. An untouched box takes
      // over the record's value. If the record has meanwhile been pinned as well, box and default
      // agree again, and `readPatch` leaves the pin out.
      if (pin.checked === pin.defaultChecked) pin.checked = clip.isPinned;
      pin.defaultChecked = clip.isPinned;
      // Needs the start field to be filled first, because it reads from it.
      drawEnd(fields, clip);
      // Appended on the first drawing only; later ones keep the same elements in place.
      if (!body.contains(footer)) body.append(form, footer);
    },
    whyGone: () => (mapClipOf(mapClipId) ? '' : 'This map clip has been removed.'),
  };
  start.addEventListener('input', () => {
    const clip = mapClipOf(mapClipId);
    if (clip) drawEnd(fields, clip);
  });
  save.addEventListener('click', () =>
    runOnce(save, async () => {
      const patch = readPatch(fields);
      if (!patch) return;
      // An empty patch counts as stored without a request, so Save then simply closes the drawer.
      const isStored = !Object.keys(patch).length || (await updateMapClip(mapClipId, patch));
      if (!isStored) acceptLabel(label);
      else if (isInDrawer(content)) closeDrawer();
    }),
  );
  void openDrawer(content);
}

function drawEnd({ start, end }: Fields, { clipStartAt, durationMs }: ReconMapClip): void {
  // An untouched field gives way to the record's exact time, as the field drops the milliseconds.
  // A clip that starts at 10:00:00.400 and lasts 1,700 ms ends at 10:00:02.100; counted from the
  // field it would end at 10:00:01.700.
  const startMs = hasChanged(start) ? dateTime24InputToMs(start.value) : timeOf(clipStartAt);
  // Text that can't be read, such as a half-typed time, leaves the last end standing. Only an
  // empty start clears it.
  if (startMs !== null) end.value = msToDateTime24Input(startMs + durationMs);
  else if (!start.value.trim()) end.value = '';
}

/**
 * Returns what the user has changed; null, after telling the user, if the start can't be read. Its field shows no
 * milliseconds, so that sending it with a new label would move the clip.
 */
function readPatch({ start, label, pin }: Fields): ReconMapClipPatch | null {
  const startMs = dateTime24InputToMs(start.value);
  // An empty field also gives null but is a valid wish, so only text that can't be read is turned
  // down.
  if (start.value.trim() && startMs === null) {
    start.focus();
    showStatus('Enter a valid 24-hour map clip start with its UTC offset.', 'warning');
    return null;
  }
  // A condition that is false spreads to nothing, so an untouched form gives `{}`. The label is
  // sent together with the text the user saw before changing it.
  return {
    // An empty field takes the clip off the timeline.
    ...(hasChanged(start) && { clipStartAt: startMs === null ? null : new Date(startMs).toISOString() }),
    ...(hasChanged(label) && { label: label.value, expected: { label: seenIn(label) } }),
    ...(pin.checked !== pin.defaultChecked && { isPinned: pin.checked }),
  };
}
