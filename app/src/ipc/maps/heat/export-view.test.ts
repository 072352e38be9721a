import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  getGlobalHeatExportView,
  getGlobalHeatSnapshotSize,
  getHeatOnPage,
  getViewForBounds,
} from './export-view.ts';

const rounded = ({ lat, lng, zoom }: { lat: number; lng: number; zoom: number }) => [
  Math.round(lat * 100) / 100,
  Math.round(lng * 100) / 100,
  zoom,
];

test('fits bounds into a picture by whole zoom levels, also across the antimeridian', () => {
  const frame = { width: 1600, height: 900 };
  const rows = [
    [{ north: 49.3, south: 49.2, west: -123.2, east: -123 }, [49.25, -123.1, 12]],
    [{ north: 50, south: 40, west: 170, east: -170 }, [45.22, 180, 6]],
    [{ north: 10, south: 10, west: 20, east: 20 }, [10, 20, 19]],
  ] as const;
  for (const [bounds, expected] of rows) {
    const view = getViewForBounds(bounds, frame, 28);
    assert.ok(view);
    assert.deepEqual(rounded({ ...view, lng: Math.abs(view.lng) === 180 ? 180 : view.lng }), expected);
  }
  assert.equal(getViewForBounds({ north: 1, south: 'x', west: 0, east: 0 }, frame, 28), null);
});

test('without bounds, the picture shows the view of the page', () => {
  assert.deepEqual([{ width: 1700 }, {}, { width: 1000 }, { width: 1e9 }].map(getGlobalHeatSnapshotSize), [
    { width: 1972, height: 1147 },
    { width: 1740, height: 1012 },
    { width: 1700, height: 988 },
    { width: 4096, height: 2381 },
  ]);
  const zoomOf = (zoom: unknown) => getGlobalHeatExportView({ lat: 1, lng: 2, zoom }, {}).zoom;
  assert.deepEqual([20.4, 0, 'x', 11.6].map(zoomOf), [19, 12, 12, 12]);
});

test('in a picture that is larger than the page, the heat covers the same streets', () => {
  const visibleBounds = { north: 47, south: 46.9, west: 7.4, east: 7.6, paddingPx: 34 };
  const onPage = { lat: 46.95, lng: 7.5, zoom: 11.5 };
  const picture = getGlobalHeatExportView(onPage, { width: 1700, visibleBounds });
  const { radius, focus } = getHeatOnPage(picture, onPage, { visibleBounds }, 70);
  assert.deepEqual(
    [picture.zoom, radius, focus?.width, focus?.height].map((value) => Math.round(value ?? 0)),
    [13, 207, 1165, 853],
  );
  assert.equal(getHeatOnPage(picture, {}, {}, 70).focus, undefined);
});
