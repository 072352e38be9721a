/** The markers of map pins, for page and host. A pin stores only its marker's key. */

/** In pixels. */
interface SizeLimits {
  readonly min: number;
  readonly base: number;
  readonly max: number;
  readonly selectedMax: number;
}

type MarkerFamily = 'general' | 'incident' | 'person' | 'vehicle' | 'emergency';

export interface MapMarkerEntry {
  readonly value: string;
  readonly label: string;
  /** In the folder `map-markers` of the application's assets. */
  readonly file: string;
  /** The image as the page reaches it. */
  readonly assetUrl: string;
  readonly family: MarkerFamily;
  /** Whether a moving pin's icon turns with its bearing. */
  readonly rotatesWithTravel: boolean;
  /** Added to the bearing: vehicles are drawn heading up, people heading down. */
  readonly travelRotationOffsetDeg: number;
  /** The share of the icon's height, from its top, that stands on the pin's point. */
  readonly anchorY: number;
  readonly heatWeight: number;
  /** The name in the heat map's filter and legend. */
  readonly heatLabel: string;
  readonly size: SizeLimits;
}

/** Relative to the page. */
export const MARKER_FOLDER = '../assets/map-markers/';

const DEFAULT_SIZE: SizeLimits = { min: 38, base: 46, max: 54, selectedMax: 64 };
const PERSON_SIZE: SizeLimits = { min: 40, base: 48, max: 56, selectedMax: 64 };
const VEHICLE_SIZE: SizeLimits = { min: 44, base: 54, max: 62, selectedMax: 72 };
const EMERGENCY_SIZE: SizeLimits = { min: 48, base: 58, max: 68, selectedMax: 76 };

const ofFamily =
  (family: MarkerFamily, size: SizeLimits, travelRotationOffsetDeg?: number) =>
  (value: string, label: string, given: Partial<MapMarkerEntry> = {}): MapMarkerEntry => {
    const file = given.file ?? `${value}.png`;
    return Object.freeze({
      value,
      label,
      file,
      assetUrl: MARKER_FOLDER + file,
      family,
      rotatesWithTravel: travelRotationOffsetDeg !== undefined,
      travelRotationOffsetDeg: travelRotationOffsetDeg ?? 0,
      anchorY: 0.5,
      heatWeight: 1,
      heatLabel: label,
      size: Object.freeze(size),
      ...given,
    });
  };

const general = ofFamily('general', DEFAULT_SIZE);
const incident = ofFamily('incident', DEFAULT_SIZE);
const person = ofFamily('person', PERSON_SIZE, 180);
const vehicle = ofFamily('vehicle', VEHICLE_SIZE, 0);
const emergency = ofFamily('emergency', EMERGENCY_SIZE, 0);

/** Stands for every unknown key. */
const INCIDENT = general('incident', 'Incident Pin', { anchorY: 0.91, heatLabel: 'Incident' });

export const MARKERS: readonly MapMarkerEntry[] = Object.freeze([
  INCIDENT,
  incident('break-enter', 'Break & Enter', { heatWeight: 1.55 }),
  incident('theft', 'Theft', { heatWeight: 1.35 }),
  incident('camera', 'Security Camera', { heatWeight: 0.8, heatLabel: 'Camera' }),
  incident('smash', 'Smash / Damage', { heatWeight: 1.3, heatLabel: 'Damage' }),
  incident('evidence', 'Evidence Marker', { heatWeight: 1.2, heatLabel: 'Evidence' }),
  incident('fire', 'Fire', { heatWeight: 1.8 }),
  incident('siren', 'Siren / Alert', { heatWeight: 1.55, heatLabel: 'Alert' }),
  general('note', 'Map Note', { heatWeight: 0.7, heatLabel: 'Note' }),
  person('man', 'Man', { file: 'person.png', heatWeight: 0.9 }),
  person('woman', 'Woman', { heatWeight: 0.9 }),
  person('suspect', 'Suspect / Person of Interest', { heatWeight: 1.1 }),
  person('guard', 'Guard', { heatWeight: 0.9 }),
  person('police-officer', 'Police Officer', { heatWeight: 1.1 }),
  vehicle('vehicle', 'Car', { file: 'car.png' }),
  vehicle('suv', 'SUV'),
  vehicle('pickup-truck', 'Pickup Truck'),
  vehicle('guard-vehicle', 'Guard Vehicle'),
  emergency('police', 'Police Vehicle', {
    file: 'police-vehicle.png',
    heatWeight: 1.25,
    heatLabel: 'Police',
  }),
  emergency('ambulance', 'Ambulance', { heatWeight: 1.35 }),
  emergency('fire-truck', 'Fire Truck', { heatWeight: 1.45 }),
]);

const markersByKey = new Map(MARKERS.map((marker) => [marker.value, marker]));
/** Earlier versions stored this key for a man. */
const LEGACY_MAN = 'person';

/** Drawn at the end of an arrow. The image points up. */
export const DIRECTION_ARROW = Object.freeze({
  file: 'direction-arrow.png',
  assetUrl: `${MARKER_FOLDER}direction-arrow.png`,
  size: Object.freeze({ min: 28, base: 34, max: 42, selectedMax: 48 }),
});

interface HeatFilterOption {
  readonly value: string;
  readonly label: string;
  readonly markerKey: string;
}

/** The pin types of the heat map's filter. All people are one type. */
export const HEAT_FILTER_OPTIONS: readonly HeatFilterOption[] = Object.freeze([
  Object.freeze({ value: 'person', label: 'Person', markerKey: 'man' }),
  ...MARKERS.filter(({ family }) => family !== 'person').map(({ value, heatLabel }) =>
    Object.freeze({ value, label: heatLabel, markerKey: value }),
  ),
]);

export function getMarker(value: string): MapMarkerEntry {
  const key = value.trim();
  return markersByKey.get(key === LEGACY_MAN ? 'man' : key) ?? INCIDENT;
}

export function getHeatFilterKey(value: string): string {
  const marker = getMarker(value);
  return marker.family === 'person' ? 'person' : marker.value;
}

const sizeAt = ({ min, base, max }: SizeLimits, zoom: number): number =>
  Math.min(max, Math.max(min, base + (zoom - 15) * 2));

/** The icon's size in whole pixels. */
export function getMarkerSize(
  value: string,
  zoom = 15,
  selected = false,
  viewMode = 'geographic',
  sizePreset = 'medium',
): number {
  const limits = getMarker(value).size;
  const normal = sizeAt(limits, zoom);
  const shown = selected ? Math.min(limits.selectedMax, normal + 10) : normal;
  const size = viewMode === 'interior' ? Math.max(30, Math.round(shown * 0.75)) : Math.round(shown);
  if (sizePreset === 'small') return Math.round(size * 0.8);
  return sizePreset === 'large' ? Math.round(size * 1.25) : size;
}

export function getDirectionArrowSize(zoom = 15, selected = false): number {
  const normal = sizeAt(DIRECTION_ARROW.size, zoom);
  return Math.round(selected ? Math.min(DIRECTION_ARROW.size.selectedMax, normal + 6) : normal);
}
