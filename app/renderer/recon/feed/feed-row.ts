/*
 * Builds the elements of a row once and afterwards rewrites only their text, classes and titles.
 * The object that `createFeedRow` returns keeps hold of the text nodes and cells, while `show`
 * reads straight from the columns of `recon.events`. A row stores no copy of an event's fields to
 * compare with, so after a change of the data it stays as it was until `show` is called again.
 */
import { normalizeReconSourceCategory } from '../../../src/shared/recon/source-categories.ts';
import { icon, make } from '../../page/elements.ts';
import { recon } from '../state.ts';
import { fmtTs } from '../time-text.ts';

/** A row of the list, which can show one event after the other: that is far quicker than a new row for each. */
export interface FeedRow {
  readonly element: HTMLElement;
  /** `place` is that of the event in the session's columns. */
  show(place: number): void;
}

export function createFeedRow(): FeedRow {
  const time = document.createTextNode('');
  const dot = make('span');
  const conflict = icon('bolt');
  conflict.classList.add('tone-warning', 'tone-text');
  conflict.title = 'Same-second conflict';
  const type = createCell('type');
  type.element.append(' ', conflict);
  const person = createCell('person');
  const device = createCell('device');
  const description = createCell('description');
  const edit = make(
    'button',
    {
      type: 'button',
      class: 'icon-btn',
      title: 'Correct event',
      'data-qel-action': 'recon-open-event',
    },
    icon('pen'),
  );
  const facts = [person, device, description].map(({ element }) => element);
  const element = make(
    'div',
    { class: 'recon-feed-row', role: 'listitem' },
    make('span', { class: 'mono' }, time),
    dot,
    make(
      'div',
      { class: 'recon-feed-text' },
      type.element,
      make('div', { class: 'recon-feed-facts' }, ...facts),
    ),
    edit,
  );

  return {
    element,
    show(place) {
      const { events, conflicts } = recon;
      // A column holds positions in the shared `texts`: if `person[7]` is 3, the person of event 7
      // is `texts[3]`. A missing position becomes -1, which finds nothing and so ends as an empty
      // string.
      const textOf = (
        name: 'category' | 'eventType' | 'title' | 'description' | 'device' | 'person' | 'location',
      ) => events.texts[events[name][place] ?? -1] ?? '';
      time.data = fmtTs(events.time[place] ?? null);
      dot.className = `recon-cat cat-${normalizeReconSourceCategory(textOf('category'))}`;
      type.show(textOf('eventType'));
      element.classList.toggle('is-untyped', !textOf('eventType'));
      conflict.style.visibility = conflicts[place] ? '' : 'hidden'; // Quicker than taking it out of the layout.
      person.show(textOf('person'));
      // The set drops a location equal to the device, and the filter drops empty texts, so 'Gate'
      // with no location gives 'Gate' without a dot.
      device.show([...new Set([textOf('device'), textOf('location')])].filter(Boolean).join(' · '));
      // The title stands in for a missing description, but the tooltip is then left empty.
      description.show(textOf('description') || textOf('title'), textOf('description'));
      edit.dataset.eventId = String(events.id[place]);
      // Reads `time.data`, so the time must have been set before.
      edit.ariaLabel = `Correct event: ${time.data} ${textOf('eventType') || textOf('title')}`.trimEnd();
      element.classList.toggle('is-excluded', Boolean(events.isExcluded[place]));
    },
  };
}

function createCell(name: string) {
  const shown = document.createTextNode('');
  const element = make('span', { class: `recon-feed-${name}`, dir: 'auto' }, shown);
  return {
    element,
    show(text: string, title = text): void {
      shown.data = text;
      element.title = title;
    },
  };
}
