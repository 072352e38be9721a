/*
 * Checks the geometry of the timeline and of the feed's list with plain numbers, without drawing
 * anything: which events are found, where ticks, bars and stubs stand, and which rows a scroll
 * position shows. Tables of cases pass their key or name as the message, so a failure tells which
 * case broke. One test changes the time zone of the whole process and has to put it back for the
 * others.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ReconClip } from '../../../src/shared/recon/recon-records.ts';
import { nearestEventIndex } from '../event-search.ts';
import { findRowsInView, heightOf, scrollTopFor } from '../feed/feed-scroll.ts';
import { findStubPlaces, getClipBarLayout, stackClips } from './clip-bars.ts';
import { findSeenEvents, markedTimeAt } from './lane.ts';
import { findTicks } from './ruler.ts';

const [MINUTE, HOUR, DAY] = [60_000, 3_600_000, 86_400_000];

test('the nearest event is the earlier one half-way, and the first one at its time', () => {
  // The leading minus infinity must not be found, even as the only entry: then the answer is -1.
  const times = Float64Array.of(Number.NEGATIVE_INFINITY, 10, 20, 20, 30, 30);
  const cases = { 5: 1, 15: 1, 16: 2, 24: 2, 25: 2, 26: 4, 40: 4 };
  for (const [time, index] of Object.entries(cases)) {
    assert.equal(nearestEventIndex(times, Number(time)), index, time);
  }
  assert.equal(nearestEventIndex(times.subarray(0, 1), 5), -1);
});

test('of a million events the lane draws those on top, and of a few all', () => {
  const view = { start: 1000, spanMs: 1000, width: 100 };
  // With 400 events per ms and 10 ms per pixel, a column holds 4000 events, of which the last five
  // stay. The first of the 104 columns ends at 990 ms, before index 396,000, and the last at 2020
  // ms, before index 808,000.
  const crowd = Float64Array.from({ length: 1_000_000 }, (_, index) => index / 400);
  const seen = findSeenEvents(crowd, view);
  assert.deepEqual([seen.length, seen[0], seen.at(-1)], [5 * 104, 395_995, 807_999]);
  // A mark whose middle is up to two pixels outside still reaches into the lane.
  assert.deepEqual(findSeenEvents(Float64Array.of(979, 981, 1500, 1500, 2019, 2021), view), [1, 2, 3, 4]);
});

test("a press on a mark means its event's time, and that of the nearest one in a crowd", () => {
  const view = { start: 1000, spanMs: 1000, width: 100 };
  const times = Float64Array.of(Number.NEGATIVE_INFINITY, 1203, 1207, 1500);
  // A press reaches less than 2 px, here 20 ms, from the middle of its pixel: 17 means 1175, too
  // far from 1203, but 18 means 1185. Pixel 20 means 1205, half-way to 1207, so the earlier event
  // wins.
  const cases = {
    17: undefined,
    18: 1203,
    20: 1203,
    21: 1207,
    22: 1207,
    23: undefined,
    47: undefined,
    48: 1500,
    51: 1500,
    52: undefined,
  };
  for (const [x, time] of Object.entries(cases)) assert.equal(markedTimeAt(times, view, Number(x)), time, x);
  assert.equal(markedTimeAt(times.subarray(0, 1), view, 50), undefined);
});

test('ticks of days stand at midnight, also in the night in which the clocks change', (t) => {
  const { TZ } = process.env;
  t.after(() => {
    // Assigning undefined would store the text "undefined" as the time zone.
    if (TZ === undefined) delete process.env.TZ;
    else process.env.TZ = TZ;
  });
  process.env.TZ = 'Europe/Berlin';
  // The clocks go back in the night to 25 October, so that day has 25 hours, and a plain step of
  // 24 would end at 23:00.
  const start = new Date(2026, 9, 24, 12).getTime();
  const days = findTicks({ start, spanMs: 3 * DAY, width: 400 }).ticks;
  assert.deepEqual(
    days,
    [25, 26, 27].map((day) => new Date(2026, 9, day).getTime()),
  );
  process.env.TZ = 'Asia/Kolkata';
  // Midnight UTC is 05:30 here, so the first tick belongs at 06:00.
  const hours = findTicks({ start: Date.UTC(2026, 2, 4), spanMs: 6 * HOUR, width: 600 });
  assert.deepEqual([hours.interval, new Date(hours.ticks[0] ?? 0).getMinutes()], [HOUR, 0]);
});

test('a bar is at least 8 px wide, and stays in sight at the edge beside its clip', () => {
  const view = { start: 10 * HOUR, spanMs: HOUR, width: 1000 };
  // An unknown length counts as 2 % of the view, but at least a minute: 72 s of an hour make 20
  // px, and 60 s of ten minutes 100 px.
  const cases = [
    { name: 'of unknown length', start: 10 * HOUR, length: 0, left: 0, width: 20 },
    { name: 'in a short view', start: 10 * HOUR, length: 0, left: 0, width: 100, spanMs: 10 * MINUTE },
    { name: 'before the view', start: HOUR, length: HOUR, left: 0, width: 8 },
    { name: 'after the view', start: 20 * HOUR, length: HOUR, left: 992, width: 8 },
    { name: 'reaching into the view', start: 9 * HOUR, length: 1.5 * HOUR, left: 0, width: 500 },
    { name: 'very short', start: 10.5 * HOUR, length: 1000, left: 500, width: 8 },
  ];
  for (const { name, start, length, left, width, spanMs = HOUR } of cases) {
    assert.deepEqual(getClipBarLayout(start, length, { ...view, spanMs }), { left, width }, name);
  }
});

test('the stubs of a row stand side by side, up to a dozen', () => {
  assert.deepEqual(findStubPlaces([0, 0, 1, 0]), [0, 10, 0, 20]);
  assert.equal(findStubPlaces(Array(100).fill(0)).at(-1), 110);
});

test('every row of the list can be reached, also of one taller than a browser allows', () => {
  const short = { count: 1000, height: 400, padding: 0 };
  assert.deepEqual(findRowsInView(1000, short), { first: 23, last: 36, top: 920 });
  // At 40 px each, these rows would need 80,000,000 px, far above the bound asserted below.
  const playback = { count: 2_000_000, height: 400, padding: 180 };
  const end = heightOf(playback) - playback.height;
  assert.ok(end < 33_554_432);
  assert.equal(findRowsInView(end, playback).last, 1_999_999);
  const { first, top } = findRowsInView(scrollTopFor(1_234_567 * 40, playback), playback);
  const place = top + (1_234_567 - first) * 40 - scrollTopFor(1_234_567 * 40, playback);
  assert.equal(Math.round(place), 180); // In the middle of the visible part.
});

test('clips that run at the same time stand below each other', () => {
  const clip = (start: number | null, minutes: number) =>
    ({
      clipStartAt: start === null ? null : new Date(10 * DAY + start * MINUTE).toISOString(),
      durationMs: minutes * MINUTE,
    }) as ReconClip;
  // The clip at 10 reuses row 0, whose first clip ends at that very minute. The one without a
  // start takes no room and gets row 0.
  const clips = [clip(5, 10), clip(0, 10), clip(10, 5), clip(null, 5), clip(15, 5)];
  assert.deepEqual(stackClips(clips), [1, 0, 0, 0, 0]);
  // All four rows are still taken when the fifth clip starts, so it shares the one that ends
  // first.
  assert.deepEqual(stackClips(Array.from({ length: 5 }, (_none, start) => clip(start, 60))), [0, 1, 2, 3, 0]);
});
