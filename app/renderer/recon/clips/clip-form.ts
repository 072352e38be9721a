import { reconcileTexts } from '../../../src/shared/cases/note-merge.ts';
import { reconChannels } from '../../../src/shared/channels/recon.ts';
import type { ReconClipPatch } from '../../../src/shared/recon/recon-answers.ts';
import type { ReconClip } from '../../../src/shared/recon/recon-records.ts';
import { icon, make } from '../../page/elements.ts';
import { replaceText } from '../../page/replace-text.ts';
import { gateOf } from '../../page/role-gates.ts';
import { tellBothKept } from '../../page/tell-merged.ts';
import { fileNameOf } from '../clip-names.ts';
import { givenStartOf, lengthOf } from '../clip-times.ts';
import { forgetTyped } from '../drawer.ts';
import { canRetry } from '../playback/media.ts';
import { timeOf } from '../state.ts';
import { showStatus } from '../status.ts';
import { dateTime24InputToMs, msToDateTime24Input, withLocalOffset } from '../time-text.ts';
import { preparationText } from './clip-status.ts';

interface ClipForm {
  readonly element: HTMLElement;
  /** Shows the clip as it is stored, except in fields that the user has changed. */
  draw(clip: ReconClip): void;
  /** Shows the stored times again, whatever was typed. */
  forgetTimes(): void;
  /** To be called when a refusal has named the stored label: the next try replaces it. */
  acceptLabel(): void;
  /** What the user has changed; null, after telling the user, if a time can't be read. */
  readPatch(): ReconClipPatch | null;
}

type Field = HTMLInputElement | HTMLTextAreaElement;

export const hasChanged = (field: Field): boolean => field.value !== field.defaultValue;

/** Shows a stored text, unless the user has typed another one. `data-seen` is the last one that they saw in the field. */
export function showStored(field: Field, value: string): void {
  const isKept = hasChanged(field);
  field.defaultValue = value;
  if (isKept) return;
  field.value = value;
  field.dataset.seen = value;
}

/** What the user saw in the field before they typed. */
export const seenIn = ({ dataset }: Field): string => dataset.seen ?? '';

/** To be called when a refusal has named the stored label: the next try replaces it. */
export function acceptLabel(field: HTMLInputElement): void {
  field.dataset.seen = field.defaultValue;
}

/**
 * A field for an exact time. One that is typed without an offset gets this computer's. `owner` is the attribute that
 * names the clip.
 */
export function timeField(id: string, owner: Readonly<Record<string, number>>): HTMLInputElement {
  const field = make('input', {
    type: 'text',
    id,
    class: 'mono',
    placeholder: 'YYYY-MM-DD HH:mm:ss',
    title:
      "Enter a date and 24-hour time as YYYY-MM-DD HH:mm:ss. This computer's UTC offset is added. To give another one, enter it after the time, such as +02:00.",
    ...owner,
  });
  let shown = '';
  field.addEventListener('focus', () => {
    shown = field.value;
  });
  field.addEventListener('beforeinput', () => {
    const isOffsetTyped = (field.selectionEnd ?? 0) > field.value.length - '-08:00'.length;
    if (isOffsetTyped) shown = '';
  });
  field.addEventListener('blur', () => {
    if (document.activeElement === field) return; // Only the window was left.
    const full = withLocalOffset(field.value, shown);
    if (full === field.value) return;
    field.value = full;
    field.dispatchEvent(new Event('input')); // The end of the clip follows its start.
  });
  return field;
}

export const labelled = (control: HTMLElement, label: string, hint = ''): HTMLElement =>
  make(
    'div',
    { class: 'field' },
    make('label', { for: control.id }, label),
    control,
    ...(hint ? [make('span', { class: 'field-hint' }, hint)] : []),
  );

/** What can be set of a clip. `place` is the button below its start. */
export function makeClipForm(opened: ReconClip, place: HTMLElement): ClipForm {
  const gate = gateOf(reconChannels.reconClipUpdate);
  const start = timeField('recon-clip-start', { 'data-clip-id': opened.id });
  const end = timeField('recon-clip-end', { 'data-clip-id': opened.id });
  const label = make('input', { type: 'text', id: 'recon-clip-label' });
  const notes = make('textarea', { id: 'recon-clip-notes', rows: 2 });
  const pin = make('input', { type: 'checkbox', id: 'recon-clip-pin', ...gate });
  const facts = make('p', { class: 'line muted' });
  const notice = make(
    'p',
    { class: 'banner tone-info' },
    icon('circle-info'),
    make(
      'span',
      {},
      make('b', {}, 'Not placed yet.'),
      ' Drag the clip bar on the timeline or click ',
      make('em', {}, 'Place at Playhead'),
      ' to set its start time. The end time is calculated automatically from the duration.',
    ),
  );
  const retry = make(
    'button',
    { type: 'button', class: 'btn btn-sm', 'data-qel-action': 'recon-retry-clip', 'data-clip-id': opened.id },
    icon('rotate'),
    'Retry Prepare',
  );
  let clip = opened;

  start.addEventListener('input', () => {
    const time = dateTime24InputToMs(start.value);
    const length = lengthOf(clip);
    if (time !== null && length) end.value = msToDateTime24Input(time + length);
  });

  return {
    element: make(
      'div',
      { class: 'recon-clip-form' },
      facts,
      notice,
      labelled(start, 'Timeline Start', 'When does this recording begin?'),
      place,
      make('p', { class: 'field-hint' }, 'Or drag the teal bar on the timeline. Scroll-wheel to zoom.'),
      labelled(end, 'Timeline End', 'Auto-set from duration'),
      labelled(label, 'Display Label'),
      labelled(notes, 'Notes'),
      make('label', { class: 'check-line' }, pin, 'Pin — keep this clip locked in the grid at all times'),
      retry,
    ),

    draw(stored) {
      clip = stored;
      showStored(start, msToDateTime24Input(timeOf(clip.clipStartAt)));
      showStored(end, msToDateTime24Input(timeOf(clip.clipEndAt)));
      showStored(label, clip.label);
      // Another user may have written, too.
      const { text, hasConflict } = reconcileTexts(notes.defaultValue, clip.notes, notes.value);
      notes.defaultValue = clip.notes;
      if (notes.value !== text) replaceText(notes, text);
      if (hasConflict) tellBothKept();
      if (pin.checked === pin.defaultChecked) pin.checked = clip.isPinned;
      pin.defaultChecked = clip.isPinned;
      end.readOnly = clip.durationMs > 0;
      notice.hidden = givenStartOf(clip) !== null;
      retry.hidden = !canRetry(clip);
      const preparation = preparationText(clip);
      facts.replaceChildren(
        make('span', { class: 'truncate', title: fileNameOf(clip), dir: 'auto' }, fileNameOf(clip)),
        make('span', { class: 'number' }, lengthText(lengthOf(clip))),
        ...(preparation ? [preparation] : []),
      );
    },

    forgetTimes() {
      for (const field of [start, end]) {
        field.value = field.defaultValue;
        forgetTyped(field);
      }
    },

    acceptLabel: () => acceptLabel(label),

    readPatch() {
      const times = hasChanged(start) || hasChanged(end) ? readTimes() : {};
      const expected = {
        ...(hasChanged(label) && { label: seenIn(label) }),
        ...(hasChanged(notes) && { notes: notes.defaultValue }),
      };
      return (
        times && {
          ...(hasChanged(label) && { label: label.value }),
          ...(hasChanged(notes) && { notes: notes.value }),
          ...(Object.keys(expected).length > 0 && { expected }),
          ...(pin.checked !== pin.defaultChecked && { isPinned: pin.checked }),
          ...times,
        }
      );
    },
  };

  function readTimes(): ReconClipPatch | null {
    // Emptied, the field takes the clip off the timeline.
    if (!start.value.trim()) return hasChanged(start) ? { clipStartAt: null, clipEndAt: null } : {};
    // The fields show no milliseconds, so a time that is left as it was is taken from the clip.
    const startMs = hasChanged(start) ? dateTime24InputToMs(start.value) : timeOf(clip.clipStartAt);
    if (startMs === null) return refuse(start, 'start');
    let endMs = clip.durationMs ? startMs + clip.durationMs : null;
    if (endMs === null && end.value.trim()) {
      endMs = hasChanged(end) ? dateTime24InputToMs(end.value) : timeOf(clip.clipEndAt);
      if (endMs === null) return refuse(end, 'end');
      if (endMs <= startMs) return refuse(end, 'end', 'Clip end must be after clip start.');
    }
    return {
      clipStartAt: new Date(startMs).toISOString(),
      clipEndAt: endMs === null ? null : new Date(endMs).toISOString(),
    };
  }
}

function refuse(
  field: HTMLInputElement,
  which: string,
  message = `Enter a valid 24-hour clip ${which} with its UTC offset.`,
): null {
  field.focus();
  showStatus(message, 'warning');
  return null;
}

function lengthText(ms: number): string {
  if (!ms) return 'Unknown duration';
  const seconds = Math.floor(ms / 1000);
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  return `${hours ? `${hours}h ` : ''}${hours || minutes ? `${minutes}m ` : ''}${seconds % 60}s`;
}
