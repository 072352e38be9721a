/*
 * Links a marker to the path whose popover is open, and sets its pace and starting delay. The
 * chosen pin drives the form: opening the popover or picking another pin refills pace, delay and
 * buttons from that pin. Path and pin are looked up anew at each step rather than kept, so saving
 * and unlinking act on the items as they are then.
 */
import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import { MAP_MOTION_MAX_DELAY_MS } from '../../../src/shared/maps/map-items.ts';
import { getMarker } from '../../../src/shared/maps/markers.ts';
import { MAP_MOTION_PACE_OPTIONS } from '../../../src/shared/maps/motion.ts';
import type { PixelPoint } from '../../../src/shared/maps/projection.ts';
import { el, icon, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { configureMapMotion, unlinkMapMotion } from '../changes.ts';
import { mapItems } from '../items.ts';
import { closePopover, openPopover, shownItem } from './popover.ts';

const pinSelect = () => el<HTMLSelectElement>('maps-motion-pin-select');
const paceSelect = () => el<HTMLSelectElement>('maps-motion-pace-select');
const delayField = () => el<HTMLInputElement>('maps-motion-delay-input');

/** Which marker follows a path, how fast, and when it starts. */
export const qelPathMotionPopover = Object.freeze({
  init(): void {
    paceSelect().replaceChildren(
      ...MAP_MOTION_PACE_OPTIONS.map(({ value, label }) => make('option', { value }, label)),
    );
    onMarkup('data-qel-input', { 'maps-motion-pin': fillMotion });
    onMarkup('data-qel-action', {
      'maps-motion-save': (button) => runOnce(button, save),
      'maps-motion-unlink': (button) => runOnce(button, unlink),
    });
  },
});

const pins = (): readonly MapItem[] => mapItems().filter(({ type }) => type === 'pin');
/**
 * Option values are strings while item ids are numbers, hence the conversion. A pin that was
 * removed in the meantime gives undefined.
 */
const chosenPin = (): MapItem | undefined => pins().find(({ id }) => id === Number(pinSelect().value));

/** How a marker travels unless the user chooses otherwise. */
export const getDefaultMotionPaceForPin = (pin: MapItem | undefined): string =>
  pin && ['vehicle', 'emergency'].includes(getMarker(pin.iconKey).family)
    ? 'vehicle-medium'
    : 'person-medium';

export function openPathMotionPopover(path: MapItem, at?: PixelPoint): void {
  el('maps-path-popover-title').textContent = path.label || 'Path playback';
  const markers = pins();
  const first = markers.length ? 'Select marker' : 'No markers available';
  pinSelect().replaceChildren(
    make('option', { value: '' }, first),
    ...markers.map((pin) => make('option', { value: pin.id }, pin.label || getMarker(pin.iconKey).label)),
  );
  pinSelect().disabled = !markers.length;
  // Preselects the first pin that already follows this path; without one, the empty value selects
  // the placeholder option.
  pinSelect().value = String(markers.find(({ motionPathId }) => motionPathId === path.id)?.id ?? '');
  openPopover('maps-path-popover', path, at);
  // Must follow openPopover, which sets the item that shownItem returns; before that, no path
  // would be known and a linked pin would look unlinked.
  fillMotion();
}

/** Shows how the chosen marker follows this path, or how it would. */
function fillMotion(): void {
  const [path, pin] = [shownItem(), chosenPin()];
  // A pin that follows another path counts as not linked here, so the form shows the default pace
  // and no delay instead of that path's settings.
  const linked = pin && pin.motionPathId === path?.id ? pin : undefined;
  paceSelect().value = linked?.motionSpeed || getDefaultMotionPaceForPin(pin);
  // Stored in milliseconds but shown in whole seconds: 2500 appears as 3.
  delayField().value = String(Math.round((linked?.motionDelayMs ?? 0) / 1000));
  for (const control of [paceSelect(), delayField(), el<HTMLButtonElement>('maps-motion-save')]) {
    control.disabled = !pin;
  }
  el('maps-motion-save').replaceChildren(
    icon(linked ? 'check' : 'link'),
    linked ? 'Update Motion' : 'Link Marker',
  );
  el('maps-motion-unlink').hidden = !linked;
}

async function save(): Promise<void> {
  const [path, pin] = [shownItem(), chosenPin()];
  if (!path || !pin) return;
  // An empty field reads as NaN and becomes 0. An entry of 1.5 gives 1500 ms, and -2 gives -2000,
  // which the next line raises to 0.
  const delay = Math.round((delayField().valueAsNumber || 0) * 1000);
  const delayMs = Math.min(MAP_MOTION_MAX_DELAY_MS, Math.max(0, delay));
  if (await configureMapMotion(path, pin, paceSelect().value, delayMs)) closePopover();
}

async function unlink(): Promise<void> {
  const pin = chosenPin();
  // The popover stays open after unlinking and is refilled, so the same pin can be linked again.
  // It may have closed during the wait, hence the check of shownItem.
  if (pin && (await unlinkMapMotion(pin)) && shownItem()) fillMotion();
}
