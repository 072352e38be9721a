import { reconChannels } from '../../../src/shared/channels/recon.ts';
import type { ReconEventPatch } from '../../../src/shared/recon/recon-answers.ts';
import type { ReconEvent } from '../../../src/shared/recon/recon-records.ts';
import { QelTimeFormat } from '../../../src/shared/time-format.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { icon, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { createNewestAnswer } from '../../page/newest-answer.ts';
import { gateOf } from '../../page/role-gates.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { categoryDot, categoryLabel } from '../categories.ts';
import { closeDrawer, type DrawerContent, isInDrawer, openDrawer } from '../drawer.ts';
import { followReconSession, reloadEvent } from '../records.ts';
import { recon } from '../state.ts';
import { showStatus } from '../status.ts';

const FIELDS = [
  { name: 'eventType', id: 'recon-edit-type', label: 'Event Type' },
  { name: 'description', id: 'recon-edit-desc', label: 'Description', rows: 3 },
  { name: 'device', id: 'recon-edit-device', label: 'Device / Door / Sensor' },
  { name: 'person', id: 'recon-edit-person', label: 'Person / User' },
  { name: 'location', id: 'recon-edit-location', label: 'Location / Zone' },
  { name: 'reviewNote', id: 'recon-edit-note', label: 'Review Note', placeholder: 'Analyst note...' },
] as const;

const EVENT_GONE = 'This event is no longer in the log.';

let context: Pick<PageContext, 'api' | 'showToast'>;
const newestEvent = createNewestAnswer(followReconSession);

/** Where an analyst corrects an event, beside the row of the log that it came from. */
export const qelReconEventDrawer = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'recon-open-event': ({ dataset }) => openEventDrawer(Number(dataset.eventId)),
    });
  },
});

async function openEventDrawer(eventId: number): Promise<void> {
  const { api, showToast } = context;
  if (!recon.session) return;
  await newestEvent.draw(
    api.reconEventList(recon.session.id, true, { eventId }),
    (answer) => {
      const [event] = 'packed' in answer ? [] : answer;
      if (event) showEvent(event);
      else showToast(EVENT_GONE, 'warning');
    },
    (error) => showToast(formatActionError('Opening the event', error), 'error'),
  );
}

function showEvent(event: ReconEvent): void {
  const controls = FIELDS.map(({ name, label, ...attributes }) => {
    const control =
      'rows' in attributes ? make('textarea', attributes) : make('input', { type: 'text', ...attributes });
    control.value = event[name];
    // What the control makes of it: a field of one line drops line breaks, which is no change by the user.
    return { name, label, control, drawn: control.value };
  });
  const excluded = make('input', { type: 'checkbox', id: 'recon-edit-excluded', checked: event.isExcluded });
  const save = make(
    'button',
    { type: 'button', class: 'btn btn-primary shows-busy', ...gateOf(reconChannels.reconEventUpdate) },
    icon('check'),
    'Save Correction',
  );
  const parts = [
    categoryLine(event),
    ...controls.map(({ label, control }) =>
      make(
        'div',
        { class: 'field' },
        make('label', { class: 'field-label', for: control.id }, label),
        control,
      ),
    ),
    make('label', { class: 'check-line' }, excluded, 'Exclude from reconstruction'),
    ...lastCorrection(event),
    sourceData(event),
    make(
      'div',
      { class: 'drawer-footer' },
      make(
        'button',
        { type: 'button', class: 'btn btn-ghost', 'data-qel-action': 'recon-drawer-close' },
        'Cancel',
      ),
      save,
    ),
  ];
  const content: DrawerContent = {
    title: event.title || event.eventType || 'Event',
    draw(body) {
      if (!body.childElementCount) body.append(...parts); // Drawn once, so that what is typed stays.
    },
    whyGone: () => (recon.events.id.includes(event.id) ? '' : EVENT_GONE),
  };
  save.addEventListener('click', () =>
    runOnce(save, () => {
      const changed = controls.filter(({ control, drawn }) => control.value !== drawn);
      return saveEvent(event.id, content, {
        ...Object.fromEntries(changed.map(({ name, control }) => [name, control.value])),
        ...(excluded.checked !== event.isExcluded && { isExcluded: excluded.checked }),
      });
    }),
  );
  void openDrawer(content);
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

const lastCorrection = ({ editedAt, editedBy }: ReconEvent): HTMLElement[] =>
  editedAt
    ? [
        make(
          'p',
          { class: 'field-hint' },
          `Last corrected ${QelTimeFormat.formatLocalDateTime(editedAt)} by ${editedBy}`,
        ),
      ]
    : [];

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

async function saveEvent(eventId: number, drawn: DrawerContent, patch: ReconEventPatch): Promise<void> {
  const { api, showToast } = context;
  try {
    await api.reconEventUpdate(eventId, patch);
  } catch (error) {
    return showToast(formatActionError('Saving the correction', error), 'error');
  }
  if (isInDrawer(drawn)) closeDrawer();
  showStatus('Event correction saved.', 'success', 3000);
  try {
    await reloadEvent(eventId);
  } catch (error) {
    showToast(formatActionError('Reading the event', error), 'error');
  }
}
