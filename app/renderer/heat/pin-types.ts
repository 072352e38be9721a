/*
 * Offers a checkbox for each pin type among the loaded pins and turns the ticks into the
 * `pinTypes` filter. The filter decides, not the boxes: a click goes through `filterBy`, whose
 * event makes `drawPinTypes` set the boxes from the filter again. There, null stands for all types
 * and an empty list for none.
 */
import { getMarker, HEAT_FILTER_OPTIONS } from '../../src/shared/maps/markers.ts';
import { el, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { globalHeat } from './heat-data.ts';
import { filterBy } from './sidebar.ts';
import { onHeatChanged } from './state.ts';

const boxes = (): HTMLInputElement[] => [...el('ghm-pin-type-list').querySelectorAll('input')];

/** The choice of pin types. Once the user has chosen some, a type that appears later starts unselected. */
export const qelHeatPinTypes = Object.freeze({
  init(): void {
    onHeatChanged(drawPinTypes);
    onMarkup('data-qel-action', {
      'ghm-all-types': () => filterBy({ pinTypes: null }),
      'ghm-no-types': () => filterBy({ pinTypes: [] }),
    });
    // Reads all boxes, not just the clicked one: if the filter is null and one of five is
    // unticked, the other four become the choice.
    onMarkup('data-qel-change', {
      'ghm-pin-type': () =>
        filterBy({
          pinTypes: boxes()
            .filter(({ checked }) => checked)
            .map(({ value }) => value),
        }),
    });
  },
});

function drawPinTypes(): void {
  const options = HEAT_FILTER_OPTIONS.filter(({ value }) => globalHeat.presentTypes.has(value));
  const isSame =
    boxes()
      .map(({ value }) => value)
      .join() === options.map(({ value }) => value).join();
  // Boxes that stay keep the focus.
  if (!isSame || !options.length) {
    // Without options, both joined texts are empty and count as the same, so the second condition
    // is what brings the notice.
    el('ghm-pin-type-list').replaceChildren(
      ...(options.length ? options.map(pinTypeBox) : ['No pin types in the current data.']),
    );
  }
  const { pinTypes } = globalHeat.filters;
  for (const box of boxes()) box.checked = pinTypes?.includes(box.value) ?? true;
  const selected = boxes().filter(({ checked }) => checked);
  el('ghm-pin-types-summary').textContent = `${selected.length} of ${options.length} selected`;
}

const pinTypeBox = ({ value, label, markerKey }: (typeof HEAT_FILTER_OPTIONS)[number]): HTMLElement =>
  make(
    'label',
    { class: 'check-line' },
    make('input', { type: 'checkbox', value, 'data-qel-change': 'ghm-pin-type' }),
    make('img', { src: getMarker(markerKey).assetUrl, alt: '', draggable: 'false' }),
    label,
  );
