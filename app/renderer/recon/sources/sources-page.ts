/*
 * Draws the list of logs, their number and the guide of five steps from the shared `recon` state.
 * Each change of the records redraws all three, while new shown events and the first playback
 * redraw only the steps. Nothing is stored here: the buttons of a row carry an action name and the
 * log's id, and have no listeners of their own.
 */
import { reconChannels } from '../../../src/shared/channels/recon.ts';
import type { ReconSource } from '../../../src/shared/recon/recon-records.ts';
import { el, icon, make } from '../../page/elements.ts';
import { showRows } from '../../page/growing-list.ts';
import { gateOf } from '../../page/role-gates.ts';
import { categoryDot, categoryLabel } from '../categories.ts';
import { onEventsShown, onReconChanged, onTimeMoved, type ReconTab, recon } from '../state.ts';

/** Whether anything has been played since the page was loaded. */
let hasPlayed = false;

/** The list of logs on the first tab, and the guide beside it. */
export const qelReconSourcesPage = Object.freeze({
  init(): void {
    onReconChanged(() => {
      const { sources } = recon;
      el('recon-source-list').hidden = !sources.length;
      el('recon-no-sources').hidden = sources.length > 0;
      showRows(
        el('recon-source-list'),
        sources.map((source) => ({ key: source.id, draw: () => sourceRow(source) })),
      );
      el('recon-source-count').textContent = String(sources.length);
      drawSteps();
    });
    // The align step depends on `recon.shown`, which `showEvents` replaces without announcing a
    // change of the records.
    onEventsShown(drawSteps);
    onTimeMoved((move) => {
      // Playback moves the time in each frame, so all but the first of these moves end here. The
      // flag isn't tied to a session and stays set when another one is opened.
      if (hasPlayed || move !== 'play') return;
      hasPlayed = true;
      drawSteps();
    });
  },
});

function sourceRow(source: ReconSource): HTMLElement {
  const { id, sourceName, category, eventCount, rowCount, timeZone } = source;
  const rows = `${rowCount.toLocaleString()} rows`;
  // The rows are added only if they outnumber the events: 1150 events from 1200 rows show both
  // figures, 1200 from 1200 only the events, and a log without events only its rows.
  const counts = eventCount
    ? [`${eventCount.toLocaleString()} events`, ...(rowCount > eventCount ? [rows] : [])]
    : [rows];
  const [tone, iconName, health] = healthOf(source);
  return make(
    'div',
    { class: 'list-row' },
    categoryDot(category),
    make(
      'span',
      { class: 'list-row-body' },
      make(
        'span',
        { class: 'list-row-title truncate block', title: sourceName },
        make('bdi', {}, sourceName),
      ),
      make(
        'span',
        { class: 'list-row-meta' },
        [categoryLabel(category), ...counts, ...(timeZone ? [`${timeZone} time`] : [])].join(' · '),
      ),
    ),
    make('i', {
      class: `fa-solid fa-${iconName} tone-${tone} tone-text`,
      title: health,
      role: 'img',
      'aria-label': health,
    }),
    make(
      'button',
      {
        type: 'button',
        class: 'btn btn-sm',
        title: 'Edit column mapping',
        'aria-label': `Map ${sourceName}`,
        'data-qel-action': 'recon-open-mapping',
        'data-source-id': id,
      },
      icon('table-columns'),
      'Map',
    ),
    make(
      'button',
      {
        type: 'button',
        class: 'icon-btn',
        title: 'Remove source',
        'aria-label': `Remove source ${sourceName}`,
        'data-qel-action': 'recon-remove-source',
        'data-source-id': id,
        ...gateOf(reconChannels.reconSourceRemove),
      },
      icon('xmark'),
    ),
  );
}

/**
 * Returns the tone, the icon and the text for a log's state. Events decide first, and the mapping
 * matters only without them, so a mapped log that gave no events also reads "Mapped, not parsed".
 */
function healthOf({ eventCount, parseWarnings, mappingConfidence }: ReconSource) {
  if (eventCount) {
    // A single empty warning joins to an empty string, and then the general text stands in, so
    // that the icon keeps a label.
    return parseWarnings.length
      ? (['warning', 'triangle-exclamation', parseWarnings.join(' ') || 'Parsed with warnings'] as const)
      : (['success', 'circle-check', 'Parsed clean'] as const);
  }
  return mappingConfidence
    ? (['warning', 'triangle-exclamation', 'Mapped, not parsed'] as const)
    : (['danger', 'circle-xmark', 'Not mapped'] as const);
}

/** The first step that isn't done comes next, and so does every other one that follows a done step. */
function drawSteps(): void {
  const { sources, session, clips, shown } = recon;
  // The order gives each step its number and its predecessor. Each name also has to match an
  // element `recon-step-…` on the page.
  const steps: readonly (readonly [ReconTab, boolean])[] = [
    ['sources', sources.length > 0],
    ['align', shown.rows.length > 0],
    [
      'trim',
      Boolean(
        session?.incidentStart ||
          session?.incidentEnd ||
          sources.some(({ activeStart, activeEnd }) => activeStart || activeEnd),
      ),
    ],
    ['clips', clips.length > 0],
    ['playback', hasPlayed],
  ];
  steps.forEach(([tab, isDone], index) => {
    // Looks only at the step before; the first has none and counts as following a done one. With
    // sources and trim done and the rest open, the five steps become done, next, done, next and
    // idle.
    const isNext = steps[index - 1]?.[1] ?? true;
    const step = el(`recon-step-${tab}`);
    // Replaces the whole class list, so a class that other code adds to a step is lost at the next
    // redraw.
    step.className = `recon-step recon-step--${isDone ? 'done' : isNext ? 'next' : 'idle'}`;
    step.querySelector('b')?.replaceChildren(isDone ? icon('check') : String(index + 1));
  });
}
