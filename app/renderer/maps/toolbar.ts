/*
 * Draws the controls around the map from the shared `maps` state and the open case bundle: the
 * workspace list and its buttons, the selection summary, the path buttons, the empty-map overlay
 * and the status line. `init` has `drawToolbar` run at each map change, and it sets these parts
 * anew, so nothing is remembered here between two drawings. Presses of the path and zoom buttons
 * go straight to functions of other modules, and the bar follows once the map reports a change.
 */
import { getMapItemSummary } from '../../src/shared/maps/item-texts.ts';
import { countOf } from '../../src/shared/text.ts';
import { el, make } from '../page/elements.ts';
import { isBeingChosen } from '../page/keyboard-choices.ts';
import { onMarkup } from '../page/markup.ts';
import { basemap } from './canvas.ts';
import { cancelMapPath, finishMapPath } from './changes.ts';
import { mapItems, selectedMapItem } from './items.ts';
import { zoomMap } from './plan/plan-focus.ts';
import { isPlanViewEnabled, renderedPlan } from './plan/shown-plan.ts';
import { isEditable, isWithoutMap, type MapMode, maps, onMapChanged, openBundle } from './state.ts';

/** What the present tool does, for the line at the map's lower edge. */
const STATUS: Readonly<Record<MapMode, string>> = {
  select: 'Use the cursor to select a map item, edit its details, or drag a pin to move it.',
  pan: 'Hand tool pans the map. Scroll to zoom.',
  pin: 'Click map to drop a pin or map note',
  circle: 'Click and drag to draw a red circle',
  rect: 'Click and drag to draw a red box',
  arrow: 'Click and drag to draw a red arrow',
  path: 'Click each corner of the route, then choose Finish Path',
  fov: 'Click and drag to draw a field of view. Use Cursor to move it or adjust its handles.',
};
/** On a locked map, and for those who may only look. */
const READ_ONLY = 'Use the cursor to select a map item and see its details. Scroll to zoom.';
const INCOMPLETE_BASEMAP =
  'Some map tiles could not be loaded. Incident pins and shapes still render, but the basemap may be incomplete.';

/** The bar above the map, and what lies over its edges. */
export const qelMapsToolbar = Object.freeze({
  init(): void {
    onMapChanged(drawToolbar);
    onMarkup('data-qel-action', {
      'maps-finish-path': finishMapPath,
      'maps-cancel-path': cancelMapPath,
      'maps-zoom-in': () => zoomMap(1),
      'maps-zoom-out': () => zoomMap(-1),
    });
  },
});

function drawToolbar(): void {
  drawWorkspaces();
  const items = mapItems();
  el('maps-canvas').dataset.mode = maps.mode;
  el('maps-selection-summary').textContent = summary();
  // Leaving the path tool doesn't hide these buttons while points remain, so a begun path can
  // still be finished or cancelled. With one point and the `select` tool the row shows, but Finish
  // stays disabled because a path needs two.
  el('maps-path-actions').hidden = !isEditable() || (maps.mode !== 'path' && !maps.pathPoints.length);
  el<HTMLButtonElement>('maps-finish-path').disabled = maps.pathPoints.length < 2;
  const hasPlan = renderedPlan() !== null && isPlanViewEnabled();
  // Anything visible hides the overlay: a shown plan, stored items, unstored ones, or the points
  // of a path just begun.
  el('maps-empty-overlay').hidden = hasPlan || items.length + maps.unstored.size + maps.pathPoints.length > 0;
  // Panning alters nothing on the map, so its hint also holds where editing isn't allowed.
  const status = isEditable() || maps.mode === 'pan' ? STATUS[maps.mode] : READ_ONLY;
  el('maps-status-strip').textContent = `${status} ${basemap.describeFault(INCOMPLETE_BASEMAP)}`.trim();
}

function summary(): string {
  // Comes first because the items at hand still belong to the old map during a switch.
  if (maps.switchingTo) return `Loading ${maps.switchingTo.name}...`;
  const selected = selectedMapItem();
  return selected
    ? getMapItemSummary(selected, isWithoutMap(selected))
    : `${countOf(mapItems().length, 'item')} on map`;
}

function drawWorkspaces(): void {
  const { mapWorkspaces = [], mapWorkspace } = openBundle() ?? {};
  const isSwitching = maps.switchingTo !== null;
  el('view-maps').ariaBusy = isSwitching ? 'true' : null;
  const select = el<HTMLSelectElement>('maps-workspace-select');
  const wanted = mapWorkspaces.map(({ id, name, locked }) => ({
    id,
    text: `${name} [${locked ? 'Locked' : 'Draft'}]`,
  }));
  // The lengths must be compared too: with three options and two wanted, `every` would pass and
  // leave a stale third one.
  const isSame =
    select.options.length === wanted.length &&
    wanted.every(({ id, text }, index) => {
      const option = select.options[index];
      return option?.value === id && option.text === text;
    });
  // An open list would close if its options were replaced.
  if (!isSame) select.replaceChildren(...wanted.map(({ id, text }) => make('option', { value: id }, text)));
  // The map being loaded is shown before the open one. If the switch fails, `switchingTo` is null
  // at the next drawing and the list falls back to the open map.
  if (!isBeingChosen(select)) select.value = maps.switchingTo?.id ?? mapWorkspace?.id ?? '';
  select.disabled = isSwitching;

  const isLocked = mapWorkspaces.find(({ id }) => id === mapWorkspace?.id)?.locked ?? false;
  const button = (id: string) => el<HTMLButtonElement>(id);
  button('maps-workspace-add').disabled = isSwitching;
  button('maps-workspace-rename').disabled = isSwitching || isLocked;
  button('maps-workspace-remove').disabled = isSwitching || isLocked || mapWorkspaces.length <= 1;
}
