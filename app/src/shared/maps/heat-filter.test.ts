/*
 * Tests which pins the heat map counts, how it describes the choice, and what weight it adds up.
 * Filtering and the split by map are separate steps, so each has its own table of rows. A row
 * changes a few fields of a shared pin or of shared filters and states whether that single pin
 * still counts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { GlobalHeatMapItem } from '../cases/map-records.ts';
import {
  describeGlobalHeatFilters,
  filterGlobalHeatItems,
  formatGlobalHeatWeight,
  type GlobalHeatFilters,
  getGlobalHeatWeight,
  partByMap,
} from './heat-filter.ts';

/**
 * Of the six times, only `createdAt` is filled, and it is the last one tried. Any other time that
 * a row sets therefore takes its place.
 */
const PIN: GlobalHeatMapItem = {
  id: 1,
  type: 'pin',
  label: '',
  iconKey: 'theft',
  iconSize: 'medium',
  lat: 1,
  lng: 1,
  weight: null,
  lockedWithoutMap: null,
  drawnOnMap: null,
  createdAt: '2024-05-05T12:00',
  updatedAt: '',
  caseId: 1,
  caseNo: '',
  caseTitle: '',
  caseType: '',
  casePriority: '',
  incidentStartAt: '',
  incidentEndAt: '',
  reportedAt: '',
  openedAt: '',
};
/**
 * The hours are set but switched off, so a row needs only `timeEnabled` to get a window from 18:00
 * to 06:00, which crosses midnight.
 */
const ALL: GlobalHeatFilters = {
  dateFrom: '',
  dateTo: '',
  timeEnabled: false,
  timeFrom: '18:00',
  timeTo: '06:00',
  pinTypes: [],
};

test('the heat map counts pins of the chosen types, days and hours', () => {
  const at = (reportedAt: string) => ({ reportedAt });
  const night = { timeEnabled: true };
  const day = { timeEnabled: true, timeFrom: '06:00', timeTo: '18:00' };
  const march = { dateFrom: '2024-03-01', dateTo: '2024-03-31' };
  // The first time that is not blank is used even if it cannot be parsed; `reportedAt` does not
  // step in. Such a pin drops out once a day or a complete window is set, but counts when `timeTo`
  // is empty, as no time is then checked.
  const unreadable = { incidentStartAt: 'last night', reportedAt: '2024-03-05T12:00' };
  // Both ends of a window count, and seconds are ignored: 06:00:59 is minute 360, just like 06:00,
  // while 06:01 is 361 and falls outside the night. An empty string among the pin types is
  // dropped, which leaves no restriction, and a last day that cannot be read sets no limit.
  const rows: readonly (readonly [
    item: Partial<GlobalHeatMapItem>,
    filters: Partial<GlobalHeatFilters>,
    counts: boolean,
  ])[] = [
    [{}, {}, true],
    [{ type: 'circle' }, {}, false],
    [{ lat: Number.NaN }, {}, false],
    [{ iconKey: 'woman' }, { pinTypes: ['person'] }, true],
    [{ iconKey: 'unknown' }, { pinTypes: ['theft'] }, false],
    [{}, { pinTypes: [''] }, true],
    [at('2024-02-29T23:59'), march, false],
    [at('2024-03-01T00:00'), march, true],
    [at('2024-03-31T23:59:59'), march, true],
    [at('2024-04-01T00:00'), march, false],
    [at('2024-03-05T12:00'), { dateTo: 'soon' }, true],
    [at('2024-03-05T05:59'), night, true],
    [at('2024-03-05T06:00:59'), night, true],
    [at('2024-03-05T06:01'), night, false],
    [at('2024-03-05T18:00'), night, true],
    [at('2024-03-05T18:00'), day, true],
    [at('2024-03-05T05:59'), day, false],
    [unreadable, march, false],
    [unreadable, { timeEnabled: true, timeTo: '' }, true],
  ];
  for (const [item, filters, counts] of rows) {
    const found = filterGlobalHeatItems([{ ...PIN, ...item }], { ...ALL, ...filters });
    assert.equal(found.length, counts ? 1 : 0, JSON.stringify([item, filters]));
  }
});

test('a typed time counts as typed, also in the hour that clocks skip in spring', (t) => {
  const { TZ } = process.env;
  t.after(() => {
    // Assigning undefined to an environment variable would store the text "undefined", so a zone
    // that was not set before has to be deleted.
    if (TZ === undefined) delete process.env.TZ;
    else process.env.TZ = TZ;
  });
  process.env.TZ = 'Europe/Berlin';
  // Berlin's clocks jump from 02:00 to 03:00 that night, so the parsed date reads 03:30. The hour
  // has to come from the typed text to fall between 02:00 and 03:00.
  const pin = { ...PIN, incidentStartAt: '2026-03-29T02:30:00' };
  const countBetween = (timeFrom: string, timeTo: string) =>
    filterGlobalHeatItems([pin], { ...ALL, timeEnabled: true, timeFrom, timeTo }).length;
  assert.deepEqual([countBetween('02:00', '03:00'), countBetween('03:00', '04:00')], [1, 0]);
});

test('a pin counts if it was drawn on a map, whatever is known of its map, and whether there is one now', () => {
  // The first value that is not null decides: `drawnOnMap`, then the opposite of
  // `lockedWithoutMap`, then `hasMap`. A 0 is an answer, not a gap, so [0, 0, true] leaves the pin
  // out.
  const rows: readonly (readonly [
    drawnOnMap: 0 | 1 | null,
    lockedWithoutMap: 0 | 1 | null,
    hasMap: boolean,
    counts: boolean,
  ])[] = [
    [1, 1, false, true],
    [0, 0, true, false],
    [null, 0, false, true],
    [null, 1, true, false],
    [null, null, true, true],
    [null, null, false, false],
  ];
  for (const [drawnOnMap, lockedWithoutMap, hasMap, counts] of rows) {
    const pin = { ...PIN, drawnOnMap, lockedWithoutMap };
    const { placed, leftOut } = partByMap([pin], hasMap);
    assert.deepEqual([placed.length, leftOut], counts ? [1, 0] : [0, 1], JSON.stringify([pin, hasMap]));
  }
});

test('a choice of pins reads the same on every computer', () => {
  const october = { dateFrom: '2026-10-01', dateTo: '2026-10-31', timeEnabled: true };
  // Labels follow the order of the filter options, not that of `pinTypes`, so camera and theft
  // come out as "Theft, Camera".
  assert.equal(
    describeGlobalHeatFilters({ ...ALL, ...october, pinTypes: ['camera', 'theft'] }),
    'Theft, Camera · from Oct 01, 2026 to Oct 31, 2026 · 18:00 to 06:00',
  );
  assert.equal(describeGlobalHeatFilters(ALL), '');
});

test('a pin weighs what it was given, or as its marker does', () => {
  // A weight of 0 is kept; only null falls back to the marker's 1.35.
  const weights = [0, 2.5, null].map((weight) => getGlobalHeatWeight({ ...PIN, weight }));
  assert.deepEqual(weights, [0, 2.5, 1.35]);
});

test('a sum reads the same whether or not each case was added up first', () => {
  const sum = (weights: readonly number[]) => weights.reduce((total, weight) => total + weight, 0);
  const ofCase = Array(3).fill([1.35, 1.8, 0.9, 0.8]).flat();
  // Both sums are 43.65 on paper but differ in their last binary digits, so `toFixed` alone rounds
  // them apart. The formatter adds a millionth to ten times the sum, which lifts both over the
  // half to 43.7 and leaves 43.64 at 43.6.
  const [atOnce, byCase] = [sum([ofCase, ofCase, ofCase].flat()), sum(Array(3).fill(sum(ofCase)))];
  assert.notEqual(atOnce.toFixed(1), byCase.toFixed(1));
  assert.deepEqual([atOnce, byCase, 43.64, 0].map(formatGlobalHeatWeight), ['43.7', '43.7', '43.6', '0.0']);
});
