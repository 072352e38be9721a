import type { GlobalHeatMapItem } from '../cases/map-records.ts';
import { countOf } from '../text.ts';
import { QelTimeFormat, typedTimeOf } from '../time-format.ts';
import { parseLocalDateValue } from '../values/local-date.ts';
import { getHeatFilterKey, getMarker, HEAT_FILTER_OPTIONS } from './markers.ts';

/** Which pins the heat map counts, and what it calls them, on the page and in its PDF. */

export interface GlobalHeatFilters {
  /** The first and the last day, as a date field has them; '' for none. */
  readonly dateFrom: string;
  readonly dateTo: string;
  /** With both times set, only what happened between them counts; from 18:00 to 06:00 means by night. */
  readonly timeEnabled: boolean;
  readonly timeFrom: string;
  readonly timeTo: string;
  /** The heat filter keys of the markers. An empty list stands for all. */
  readonly pinTypes: readonly string[];
}

/** What the heat adds up for a pin. */
export function getGlobalHeatWeight({
  weight,
  iconKey,
}: Pick<GlobalHeatMapItem, 'weight' | 'iconKey'>): number {
  return weight ?? getMarker(iconKey).heatWeight;
}

/** A sum to one decimal, the same in whichever order the weights were added up. */
export const formatGlobalHeatWeight = (sum: number): string => (Math.round(sum * 10 + 1e-6) / 10).toFixed(1);

/** What a pin is called among those of all cases: "C-1 · Broken window". */
export const getGlobalHeatPinTitle = ({
  caseNo,
  label,
  iconKey,
}: Pick<GlobalHeatMapItem, 'caseNo' | 'label' | 'iconKey'>): string =>
  `${caseNo || 'Case'} · ${label || getMarker(iconKey).label}`;

const TIMES = [
  'incidentStartAt',
  'incidentEndAt',
  'reportedAt',
  'openedAt',
  'updatedAt',
  'createdAt',
] as const;

/** The first time that is given, whether or not it can be read. */
function timeOf(item: Pick<GlobalHeatMapItem, (typeof TIMES)[number]>): string {
  const name = TIMES.find((time) => item[time].trim());
  return name ? item[name].trim() : '';
}

export function filterGlobalHeatItems<Item extends GlobalHeatMapItem>(
  items: readonly Item[],
  filters: GlobalHeatFilters,
): Item[] {
  const pinTypes = new Set(filters.pinTypes.filter(Boolean));
  const isInTime = timeFilter(filters);
  return items.filter(
    (item) =>
      item.type.toLowerCase() === 'pin' &&
      Number.isFinite(item.lat) &&
      Number.isFinite(item.lng) &&
      (!pinTypes.size || pinTypes.has(getHeatFilterKey(item.iconKey))) &&
      isInTime(item),
  );
}

/** Tells the pins that were drawn on a map from those whose coordinates say nothing. `isPlacedOnMap` has the rule. */
export function partByMap<Item extends Pick<GlobalHeatMapItem, 'drawnOnMap' | 'lockedWithoutMap'>>(
  items: readonly Item[],
  hasMap: boolean,
): { readonly placed: readonly Item[]; readonly leftOut: number } {
  const placed = items.filter(
    ({ drawnOnMap, lockedWithoutMap }) => drawnOnMap ?? !(lockedWithoutMap ?? !hasMap),
  );
  return { placed, leftOut: items.length - placed.length };
}

/** "2 pins drawn without a map are left out."; '' for none. */
export const describeLeftOut = (count: number, noun = 'pin'): string =>
  count ? `${countOf(count, noun)} drawn without a map ${count === 1 ? 'is' : 'are'} left out.` : '';

/** "Theft, Camera · from Oct 01, 2026 to Oct 31, 2026 · 18:00 to 06:00"; '' if all pins count. */
export function describeGlobalHeatFilters(filters: GlobalHeatFilters): string {
  const { dateFrom, dateTo, timeEnabled, timeFrom, timeTo, pinTypes } = filters;
  const types = HEAT_FILTER_OPTIONS.filter(({ value }) => pinTypes.includes(value));
  const dayOf = (date: string) => QelTimeFormat.formatLocalDateTimeWithOffset(date);
  return [
    types.map(({ label }) => label).join(', '),
    [dateFrom && `from ${dayOf(dateFrom)}`, dateTo && `to ${dayOf(dateTo)}`].filter(Boolean).join(' '),
    timeEnabled && timeFrom && timeTo && `${timeFrom} to ${timeTo}`,
  ]
    .filter(Boolean)
    .join(' · ');
}

function timeFilter({ dateFrom, dateTo, timeEnabled, timeFrom, timeTo }: GlobalHeatFilters) {
  const hasWindow = timeEnabled && Boolean(timeFrom && timeTo);
  if (!dateFrom && !dateTo && !hasWindow) return () => true;
  const first = parseLocalDateValue(dateFrom)?.getTime() ?? Number.NEGATIVE_INFINITY;
  const last = parseLocalDateValue(dateTo, true)?.getTime() ?? Number.POSITIVE_INFINITY;
  const [from, to] = [minuteOf(timeFrom), minuteOf(timeTo)];

  return (item: GlobalHeatMapItem): boolean => {
    const text = timeOf(item);
    const time = Date.parse(text);
    if (Number.isNaN(time) || time < first || time > last) return false;
    if (!hasWindow) return true;
    const minute = minuteOf(typedTimeOf(text) ?? QelTimeFormat.formatLocalTime(time));
    return from <= to ? minute >= from && minute <= to : minute >= from || minute <= to;
  };
}

function minuteOf(time: string): number {
  const [hours = 0, minutes = 0] = time.split(':').map((part) => Number(part) || 0);
  return hours * 60 + minutes;
}
