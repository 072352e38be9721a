import { icon, make } from '../../page/elements.ts';
import { categoryDot } from '../categories.ts';
import { recon } from '../state.ts';
import { fmtTs } from '../time-text.ts';

/** The row of an event. `row` is its place in the session's columns. */
export function drawFeedRow(row: number): HTMLElement {
  const { events, conflicts } = recon;
  const textOf = (name: 'category' | 'eventType' | 'title' | 'description' | 'device' | 'person') =>
    events.texts[events[name][row] ?? -1] ?? '';
  const cell = (name: string, text: string, title = text) =>
    make('span', { class: `recon-feed-${name}`, title, dir: 'auto' }, text);

  const category = textOf('category');
  const conflict = icon('bolt');
  conflict.classList.add('tone-warning', 'tone-text');
  conflict.title = 'Same-second conflict';
  const type = cell('type', textOf('eventType') || category, textOf('eventType'));
  if (conflicts[row]) type.append(' ', conflict);
  return make(
    'div',
    {
      class: `recon-feed-row${events.isExcluded[row] ? ' is-excluded' : ''}`,
      role: 'listitem',
      'data-event-id': events.id[row],
    },
    make('span', { class: 'mono' }, fmtTs(events.time[row] ?? null)),
    categoryDot(category),
    make(
      'div',
      { class: 'recon-feed-text' },
      type,
      make(
        'div',
        { class: 'recon-feed-facts' },
        cell('person', textOf('person')),
        cell('device', textOf('device')),
        cell('description', textOf('description') || textOf('title'), textOf('description')),
      ),
    ),
    make(
      'button',
      {
        type: 'button',
        class: 'icon-btn',
        title: 'Correct event',
        'aria-label': 'Correct event',
        'data-qel-action': 'recon-open-event',
        'data-event-id': events.id[row],
      },
      icon('pen'),
    ),
  );
}
