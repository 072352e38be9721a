/*
 * Builds page elements from the details that `reviewLinkedRecord` works out and opens them in a
 * popover for reading only. Without an open case nothing happens. The content is replaced before
 * the popover opens, and is handed to the photo watcher last, when the elements with the photo
 * attributes are in place.
 */
import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import type { PixelPoint } from '../../../src/shared/maps/projection.ts';
import { qelEntityPhotos } from '../../evidence/entity-photos.ts';
import { el, icon, make } from '../../page/elements.ts';
import { openBundle } from '../state.ts';
import { openPopover } from './popover.ts';
import { type RecordField, type RecordReview, reviewLinkedRecord } from './record-details.ts';

/**
 * The prominent look includes the class of the plain `mono` one.
 */
const LOOKS = { mono: 'mono', prominent: 'mono maps-record-prominent' };

/** Shows the record that a pin of a locked map stands for. */
export function openRecordReview(pin: MapItem, at?: PixelPoint): void {
  const bundle = openBundle();
  if (!bundle) return;
  const content = el('maps-record-popover-content');
  content.replaceChildren(...elementsOf(reviewLinkedRecord(pin, bundle)));
  openPopover('maps-record-popover', pin, at);
  qelEntityPhotos.watch(content);
}

function elementsOf({
  kind,
  title,
  detail,
  icon: sign,
  photo,
  fields,
}: RecordReview): readonly HTMLElement[] {
  const summary = make(
    'div',
    { class: 'line' },
    make('span', { class: 'maps-record-photo', ...(photo && qelEntityPhotos.attributes(photo)) }, icon(sign)),
    make(
      'div',
      { class: 'maps-record-names' },
      make('p', { class: 'field-hint' }, 'Current case record'),
      make('b', { dir: 'auto' }, title),
      make('p', { class: 'muted' }, kind),
    ),
  );
  const entryOf = ({ label, value, look }: RecordField) => [
    make('dt', {}, label),
    make('dd', { dir: 'auto', ...(look && { class: LOOKS[look] }) }, value),
  ];
  // A found record has no `detail` and the others have no `fields`; an empty part adds no element.
  return [
    summary,
    ...(detail ? [make('p', {}, detail)] : []),
    ...(fields.length ? [make('dl', { class: 'facts' }, ...fields.flatMap(entryOf))] : []),
  ];
}
