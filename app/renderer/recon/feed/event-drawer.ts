import { MERGED_FIELDS, reconcileTexts } from '../../../src/shared/cases/note-merge.ts';
import { reconChannels } from '../../../src/shared/channels/recon.ts';
import { codeOf } from '../../../src/shared/errors.ts';
import type { ReconEventPatch } from '../../../src/shared/recon/recon-answers.ts';
import type { ReconEvent } from '../../../src/shared/recon/recon-records.ts';
import { QelTimeFormat } from '../../../src/shared/time-format.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { icon, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { createNewestAnswer } from '../../page/newest-answer.ts';
import { replaceText } from '../../page/replace-text.ts';
import { gateOf } from '../../page/role-gates.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { tellBothKept } from '../../page/tell-merged.ts';
import { categoryDot, categoryLabel } from '../categories.ts';
import { closeStored, type DrawerContent, openDrawer, returnToDrawer } from '../drawer.ts';
import { followReconSession, reloadEvent } from '../records.ts';
import { recon } from '../state.ts';
import { showStatus } from '../status.ts';

const FIELDS = [
  { name: 'eventType', id: 'recon-edit-type', label: 'Event Type' },
  { name: 'description', id: 'recon-edit-desc', label: 'Description', rows: 3 },
  { name: 'device', id: 'recon-edit-device', label: 'Device / Door / Sensor' },
  { name: 'person', id: 'recon-edit-person', label: 'Person / User' },
  { name: 'location', id: 'recon-edit-location', label: 'Location / Zone' },
  {
    name: 'reviewNote',
    id: 'recon-edit-note',
    label: 'Review Note',
    rows: 2,
    placeholder: 'Analyst note...',
  },
] as const;

const EVENT_GONE = 'This event is no longer in the log.';

let context: Pick<PageContext, 'api' | 'showToast'>;
const newestOpened = createNewestAnswer(followReconSession);
const newestCorrected = createNewestAnswer(followReconSession);

/** Where an analyst corrects an event, beside the row of the log that it came from. */
export const qelReconEventDrawer = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'recon-open-event': ({ dataset }) => openEventDrawer(Number(dataset.eventId)),
    });
  },
});

const recordOf = (eventId: number): string => `event ${eventId}`;

async function openEventDrawer(eventId: number): Promise<void> {
  if (returnToDrawer(recordOf(eventId))) return;
  const { showToast } = context;
  await newestOpened.draw(
    readEvent(eventId),
    (event) => (event ? showEvent(event) : showToast(EVENT_GONE, 'warning')),
    (error) => showToast(formatActionError('Opening the event', error), 'error'),
  );
}

async function readEvent(eventId: number): Promise<ReconEvent | undefined> {
  const answer = await context.api.reconEventList(recon.session?.id ?? 0, true, { eventId });
  return 'packed' in answer ? undefined : answer[0];
}

function showEvent(event: ReconEvent): void {
  const form = makeEventForm(event);
  const save = make(
    'button',
    { type: 'button', class: 'btn btn-primary shows-busy', ...gateOf(reconChannels.reconEventUpdate) },
    icon('check'),
    'Save Correction',
  );
  const parts = [
    categoryLine(event),
    ...form.parts,
    sourceData(event),
    make(
      'div',
      { class: 'drawer-footer' },
      make(
        'button',
        { type: 'button', class: 'btn btn-ghost', 'data-qel-action': 'recon-drawer-cancel' },
        'Cancel',
      ),
      save,
    ),
  ];
  let wasDrawn = false;
  const content: DrawerContent = {
    title: event.title || event.eventType || 'Event',
    record: recordOf(event.id),
    draw(body) {
      if (!body.childElementCount) body.append(...parts); // Drawn once, so that what is typed stays.
      if (wasDrawn) void readAgain();
      wasDrawn = true;
    },
    whyGone: () => (recon.events.id.includes(event.id) ? '' : EVENT_GONE),
  };
  /** A colleague may have corrected the event, too. */
  const readAgain = (isRefused = false) =>
    newestCorrected.draw(
      readEvent(event.id),
      (now) => now && form.draw(now, isRefused),
      (error) => console.error('The event could not be read again.', error),
    );
  save.addEventListener('click', () =>
    runOnce(save, async () => {
      if (!(await saveEvent(event.id, content, form.readPatch()))) await readAgain(true);
    }),
  );
  void openDrawer(content);
}

interface EventForm {
  readonly parts: readonly HTMLElement[];
  /**
   * Shows the event as it is stored now. A field in which the user has typed keeps their text; once the host has refused
   * that, and named the colleague's, the next try replaces it.
   */
  draw(now: ReconEvent, isRefused: boolean): void;
  /** What the user has changed, and the values that they saw before. */
  readPatch(): ReconEventPatch;
}

function makeEventForm(event: ReconEvent): EventForm {
  let seen = event;
  const fields = FIELDS.map(({ name, label, ...attributes }) => {
    const control =
      'rows' in attributes ? make('textarea', attributes) : make('input', { type: 'text', ...attributes });
    control.value = event[name];
    const element = make(
      'div',
      { class: 'field' },
      make('label', { class: 'field-label', for: control.id }, label),
      control,
    );
    return { name, control, element, drawn: control.value };
  });
  const excluded = make('input', { type: 'checkbox', id: 'recon-edit-excluded' });
  const correction = make('p', { class: 'field-hint' });
  drawState(event);

  function drawState({ isExcluded, editedAt, editedBy }: ReconEvent): void {
    if (excluded.checked === excluded.defaultChecked) excluded.checked = isExcluded;
    excluded.defaultChecked = isExcluded;
    correction.hidden = !editedAt;
    if (editedAt)
      correction.textContent = `Last corrected ${QelTimeFormat.formatLocalDateTime(editedAt)} by ${editedBy}`;
  }

  return {
    parts: [
      ...fields.map(({ element }) => element),
      make('label', { class: 'check-line' }, excluded, 'Exclude from reconstruction'),
      correction,
    ],

    draw(now, isRefused) {
      const replaced = fields.filter(
        ({ name, control, drawn }) => control.value === drawn || MERGED_FIELDS.has(name),
      );
      for (const field of replaced) {
        const { name, control, drawn } = field;
        field.drawn = textIn(control, now[name]);
        const { text, hasConflict } = reconcileTexts(drawn, field.drawn, control.value);
        if (text !== control.value) replaceText(control, text);
        if (hasConflict) tellBothKept();
      }
      const seenNow = isRefused ? fields : replaced;
      const values = Object.fromEntries(seenNow.map(({ name }) => [name, now[name]]));
      seen = { ...seen, isExcluded: now.isExcluded, ...values };
      drawState(now);
    },

    readPatch() {
      const changed = fields.filter(({ control, drawn }) => control.value !== drawn);
      const patch = {
        ...Object.fromEntries(changed.map(({ name, control }) => [name, control.value])),
        ...(excluded.checked !== excluded.defaultChecked && { isExcluded: excluded.checked }),
      };
      const names = Object.keys(patch) as (keyof typeof patch)[];
      return { ...patch, expected: Object.fromEntries(names.map((name) => [name, seen[name]])) };
    },
  };
}

/** What a field makes of a text: one of a single line drops line breaks, which is no change by the user. */
function textIn(control: HTMLInputElement | HTMLTextAreaElement, text: string): string {
  const copy = control.cloneNode() as typeof control;
  copy.value = text;
  return copy.value;
}

function categoryLine({ category, conflictFlag }: ReconEvent): HTMLElement {
  const conflict = icon('bolt');
  conflict.classList.add('tone-warning', 'tone-text');
  return make(
    'p',
    { class: 'line' },
    categoryDot(category),
    categoryLabel(category),
    ...(conflictFlag ? [' · ', conflict, 'Same-second conflict'] : []),
  );
}

function sourceData({ rawPayload, originalTs, parsedTs, reconTs }: ReconEvent): HTMLElement {
  const times = {
    'Original timestamp:': originalTs,
    'Parsed timestamp:': parsedTs,
    'Reconstruction timestamp:': reconTs,
  };
  return make(
    'details',
    {},
    make('summary', {}, 'View original source data'),
    make('pre', { class: 'mono', tabindex: 0 }, JSON.stringify(rawPayload, null, 2)),
    make(
      'dl',
      { class: 'facts' },
      ...Object.entries(times).flatMap(([label, text]) => [
        make('dt', {}, label),
        make('dd', { class: 'mono' }, text),
      ]),
    ),
  );
}

/** Returns false if a colleague has changed the same, and nothing was stored. */
async function saveEvent(eventId: number, drawn: DrawerContent, patch: ReconEventPatch): Promise<boolean> {
  const { api, showToast } = context;
  try {
    const { hasConflict } = await api.reconEventUpdate(eventId, patch);
    if (hasConflict) tellBothKept();
  } catch (error) {
    showToast(formatActionError('Saving the correction', error), 'error');
    return codeOf(error) !== 'QEL_CHANGED_MEANWHILE';
  }
  closeStored(drawn);
  showStatus('Event correction saved.', 'success', 3000);
  try {
    await reloadEvent(eventId);
  } catch (error) {
    showToast(formatActionError('Reading the event', error), 'error');
  }
  return true;
}
