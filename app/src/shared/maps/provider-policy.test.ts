/*
 * Checks which map data a view is given, depending on the offline state. That state is shared by
 * the whole module: each test sets it first, and then the dataset choice, the provider's
 * properties and the question of whether a map is drawn without ground all answer from it. The
 * cases run from online datasets through an installed package to having no usable map at all.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import type { OfflineMapConfiguration } from './offline-map-configuration.ts';
import {
  isDrawnWithoutMap,
  MAP_VECTOR_PROVIDER,
  resolveMapProviderOptions,
  selectMapDataset,
  setOfflineState,
} from './provider-policy.ts';

// Without this reset, the state set by one test would decide the results of the next.
afterEach(() => setOfflineState(null));

/**
 * Strips the common prefix and the zoom suffix from online ids. The ids of the installed package
 * below match neither pattern and stay whole.
 */
const selectedAt = (lat: number, lng: number, zoom: number): string =>
  selectMapDataset({ lat, lng, zoom }).id.replace(/^protomaps-v4-20260821-|-z0-\d+$/g, '');

test('picks the online dataset that covers the view', () => {
  // The same place gets the overview at zoom 8 and a regional dataset at 15. A zoom that is not a
  // number falls back to the overview.
  const cases: readonly (readonly [number, number, number, string])[] = [
    [49.28, -123.12, 15, 'north-america'],
    [49.28, -123.12, 8, 'global-overview'],
    [60, 175, 12, 'north-america'],
    [60, -175, 12, 'global-overview'],
    [34, 0, 9, 'europe'],
    [30, -40, 14, 'global-overview'],
    [49.28, -123.12, Number.NaN, 'global-overview'],
  ];
  for (const [lat, lng, zoom, dataset] of cases) assert.equal(selectedAt(lat, lng, zoom), dataset);
});

const installed: OfflineMapConfiguration = {
  enabled: true,
  digest: 'd1',
  installationId: 'i1',
  map: {
    id: 'm1',
    name: '',
    version: '',
    dataDate: '',
    attribution: '',
    datasets: [
      { id: 'world', role: 'overview', bounds: [-180, -85, 180, 85], minZoom: 0, maxZoom: 8 },
      { id: 'town', role: 'detail', bounds: [10, 50, 11, 51], minZoom: 9, maxZoom: 15 },
    ],
  },
};

test('stays with the installed package while offline maps are chosen', () => {
  setOfflineState(installed);
  // Archive zooms lie one below the application's: view zoom 9 reads level 8, the last of `world`,
  // and 10 reads level 9, the first of `town`.
  assert.equal(selectedAt(50.5, 10.5, 9), 'world');
  assert.equal(selectedAt(50.5, 10.5, 10), 'town');
  assert.equal(selectedAt(0, 0, 9), 'world');
  // Level 9 is beyond `world`, and this point lies outside `town`. The answer is marked
  // unavailable, with no online dataset in its place.
  const outside = selectMapDataset({ lat: 0, lng: 0, zoom: 10 });
  assert.deepEqual([outside.id, outside.unavailable], ['outside-coverage', true]);
  assert.deepEqual(resolveMapProviderOptions({ lat: 50.5, lng: 10.5, zoom: 12 }), {
    mapSetId: 'offline-d1',
    datasetId: 'town',
    archiveUrl: 'qel-map://offline/i1/ranges/town.pmtiles',
  });
  assert.equal(MAP_VECTOR_PROVIDER.spriteUrl, 'qel-map://offline/i1/sprites/v4/light');
});

test('coordinates count where there is a map, also while it cannot be used', () => {
  // The last two cases differ only in `code`: a chosen package that can't be used still counts as
  // a map, whereas having no package does not.
  const cases: readonly (readonly [state: OfflineMapConfiguration, isWithoutMap: boolean])[] = [
    [{ enabled: false }, false],
    [{ enabled: false, hasGateway: false }, true],
    [{ enabled: true, map: null }, true],
    [{ enabled: true, map: null, code: 'map_publisher_signature' }, false],
  ];
  for (const [state, isWithoutMap] of cases) {
    setOfflineState(state);
    assert.equal(isDrawnWithoutMap({ lockedWithoutMap: null }), isWithoutMap, JSON.stringify(state));
  }
});

test('names no online address without a package or without a gateway', () => {
  for (const state of [{ enabled: true }, { enabled: false, hasGateway: false }]) {
    setOfflineState(state);
    // Read again for each state, because the same object gives other values once the state
    // changes.
    const { id, mapSetId, datasets, glyphsUrl, spriteUrl } = MAP_VECTOR_PROVIDER;
    assert.deepEqual([id, mapSetId, datasets], ['offline-unavailable', 'offline-unavailable', []]);
    for (const url of [glyphsUrl, spriteUrl, selectMapDataset({ lat: 0, lng: 0, zoom: 2 }).archiveUrl]) {
      assert.match(url, /^qel-map:\/\/offline\/unavailable\//);
    }
  }
});
