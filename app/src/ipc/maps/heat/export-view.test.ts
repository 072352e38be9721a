/*
 * Checks the size, scale and focus of the heat map's exported picture, first with the bounds of a
 * page and then without usable ones. The bounds are made with createMapFrame from a page of known
 * size, so the focus has to come back as that size, to the whole pixel.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMapFrame } from '../../../shared/maps/map-frame.ts';
import { getGlobalHeatExportView, getGlobalHeatSnapshotSize } from './export-view.ts';

test('the picture shows all that the page shows, as large as it fits', () => {
  // In the first row the picture has 1972 by 1147 pixels. Less 72 of padding, the height allows
  // 1075 / 614 = 1.7508, in eighths 1.75, and 1972 / 1.75 gives 1128 as a multiple of eight. The
  // third row's page reaches across the 180th meridian.
  const rows = [
    [{ lat: 46.95, lng: 7.5, zoom: 13 }, [616, 614], [1128, 656, 1.75]],
    [{ lat: 46.95, lng: 7.5, zoom: 11.6 }, [1330, 800], [1576, 920, 1.25]],
    [{ lat: 10, lng: 180, zoom: 6 }, [900, 1400], [2632, 1528, 0.75]],
  ] as const;
  for (const [onPage, [width, height], expected] of rows) {
    const { toMap } = createMapFrame(onPage, { width, height });
    const [corner, opposite] = [toMap({ x: 0, y: 0 }), toMap({ x: width, y: height })];
    const visibleBounds = { north: corner.lat, west: corner.lng, south: opposite.lat, east: opposite.lng };
    const { view, scale, focus } = getGlobalHeatExportView(onPage, { width: 1700, visibleBounds });
    assert.deepEqual([view.width, view.height, scale], expected);
    assert.deepEqual({ lat: view.lat, lng: view.lng, zoom: view.zoom }, onPage);
    assert.deepEqual(
      [focus?.width, focus?.height].map((side) => Math.round(side ?? 0)),
      [width, height],
    );
  }
});

test('without bounds, the picture is larger than the page', () => {
  assert.deepEqual([{ width: 1700 }, {}, { width: 1000 }, { width: 1e9 }].map(getGlobalHeatSnapshotSize), [
    { width: 1972, height: 1147 },
    { width: 1740, height: 1012 },
    { width: 1700, height: 988 },
    { width: 4096, height: 2381 },
  ]);
  const exported = (zoom: unknown, visibleBounds: unknown) =>
    getGlobalHeatExportView({ lat: 1, lng: 2, zoom }, { visibleBounds });
  // Zoom 0 is falsy and so falls back to 12, like a zoom that is no number.
  assert.deepEqual(
    [20.4, 0, 'x', 11.6].map((zoom) => exported(zoom, null).view.zoom),
    [19, 12, 12, 11.6],
  );
  const unreadable = exported(5, { north: 1, south: 'x', west: 0, east: 0 });
  assert.deepEqual([unreadable.scale, unreadable.view.width, unreadable.focus], [1, 1740, undefined]);
});
