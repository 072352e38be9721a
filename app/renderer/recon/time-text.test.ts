/*
 * Checks how times are written, read back, completed with an offset and labelled on the ruler.
 * Local results depend on the computer's time zone, so those cases run inside `inZone`, which sets
 * a zone for one synchronous callback. Most tests walk a table of inputs and expected results,
 * with dates chosen around clock changes and limits.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  dateTime24InputToMs,
  fmtTick,
  fmtTs,
  msToDateTime24Input,
  niceTickInterval,
  offsetText,
  withLocalOffset,
} from './time-text.ts';

/** Runs in another time zone. */
function inZone(zone: string, run: () => void): void {
  // Node applies a new `TZ` to later dates at once. The old zone returns as soon as `run` does, so
  // an asynchronous callback would go on in the wrong one.
  const before = process.env.TZ;
  process.env.TZ = zone;
  try {
    run();
  } finally {
    // Assigning undefined would store the text "undefined" as the zone.
    if (before === undefined) delete process.env.TZ;
    else process.env.TZ = before;
  }
}

test('an exact time is read back as it was written, also in the hour that the clocks repeat', () => {
  inZone('Europe/Berlin', () => {
    // Berlin sets its clocks back at 01:00 UTC on this day, so both instants read 02:30 and only
    // the offset tells them apart.
    for (const [ms, text] of [
      [Date.UTC(2024, 9, 27, 0, 30), '2024-10-27 02:30:00 +02:00'],
      [Date.UTC(2024, 9, 27, 1, 30), '2024-10-27 02:30:00 +01:00'],
    ] as const) {
      assert.equal(msToDateTime24Input(ms), text);
      assert.equal(dateTime24InputToMs(` ${text} `), ms);
    }
  });
  inZone('America/St_Johns', () => {
    assert.equal(msToDateTime24Input(Date.UTC(2024, 0, 15, 12)), '2024-01-15 08:30:00 -03:30');
  });
  // A `Date` reaches only to 8.64e15 milliseconds, so 9e15 is a number but no time.
  for (const missing of [null, Number.NaN, 9e15]) assert.equal(msToDateTime24Input(missing), '');
});

test('every offset of the times is named, and no other', () => {
  const january = Date.UTC(2024, 0, 1, 12);
  const day = 86_400_000;
  // Spreads half a million times over 365 days, about 63 seconds apart, so that a long list is
  // covered too.
  const fullYear = Float64Array.from(
    { length: 500_000 },
    (_, event) => january + (event / 500_000) * 365 * day,
  );
  inZone('America/New_York', () => {
    // Days 0 and 364 are both in winter. Summer time lies between them, but may be named only if
    // an event falls in it, as the one on day 186 does.
    for (const [times, text] of [
      [[], ''],
      [[Number.NaN], ''],
      [[Number.NaN, january], 'Times in UTC-05:00'],
      [[january, january + 364 * day], 'Times in UTC-05:00'],
      [[january, january + 186 * day, january + 364 * day], 'Times in UTC-05:00 and UTC-04:00'],
      [fullYear, 'Times in UTC-05:00 and UTC-04:00'],
    ] as const) {
      assert.equal(offsetText(Float64Array.from(times)), text);
    }
  });
});

test('a text that is no exact time is refused', () => {
  const leapDay = Date.UTC(2024, 1, 29, 12);
  // Offsets end at 14 hours: noon at +14:00 is 22:00 UTC on the day before, while +14:01 is
  // refused. 2023 has no 29 February.
  for (const [text, ms] of [
    ['2024-02-29 12:00:00 -00:00', leapDay],
    ['2024-02-29 12:00:00 +14:00', leapDay - 14 * 3_600_000],
    ['2024-02-29 12:00:00 +14:01', null],
    ['2023-02-29 12:00:00 +00:00', null],
    ['2024-13-01 12:00:00 +00:00', null],
    ['2024-02-29 24:00:00 +00:00', null],
    ['2024-02-29 12:00 +00:00', null],
    ['2024-02-29T12:00:00 +00:00', null],
    ['2024-02-29 12:00:00', null],
    ['0099-02-28 12:00:00 +00:00', null],
    ['', null],
  ] as const) {
    assert.equal(dateTime24InputToMs(text), ms, text);
  }
});

test('a time that was typed without an offset gets the one that this computer has at that time', () => {
  const winter = '2026-12-12 22:14:02 -08:00';
  // The last entry is the text before the edit. Its -08:00 is Los Angeles' own offset in December,
  // so it follows the date to -07:00 in July. In London the same offset isn't the computer's, and
  // stays as typed.
  for (const [zone, typed, full, before] of [
    ['America/Los_Angeles', '2026-12-12 22:14:02', winter],
    ['America/Los_Angeles', '2026-12-12 22:14', '2026-12-12 22:14:00 -08:00'],
    // The date was corrected, and then the hour.
    ['America/Los_Angeles', '2026-07-12 22:14:02 -08:00', '2026-07-12 22:14:02 -07:00', winter],
    ['Europe/London', '2026-07-12 22:14:02 -08:00', '2026-07-12 22:14:02 -08:00', winter],
    ['Europe/London', '\u00a02026-07-12  22:14:02 ', '2026-07-12 22:14:02 +01:00'],
    ['Europe/London', '2026-07-12 22:14:02 +00:00', '2026-07-12 22:14:02 +00:00'],
    // Clocks skip the first, show the second twice, and never showed the third.
    ['America/Los_Angeles', '2026-03-08 02:30:00', '2026-03-08 02:30:00'],
    ['Europe/London', '2026-10-25 01:30:00', '2026-10-25 01:30:00'],
    ['Europe/London', '2026-02-30 12:00:00', '2026-02-30 12:00:00'],
  ] as const satisfies (readonly [zone: string, typed: string, full: string, before?: string])[]) {
    inZone(zone, () => assert.equal(withLocalOffset(typed, before), full));
  }
});

test('the ruler has round intervals, and labels that tell its ticks apart', () => {
  const [minute, hour, year] = [60_000, 3_600_000, 365 * 86_400_000];
  // The range is divided by the ticks and rounded up to a round step: 45 minutes in 3 ticks need
  // 15, which becomes 30. An empty range gives one second.
  for (const [range, ticks, interval] of [
    [0, 10, 1000],
    [hour, 12, 5 * minute],
    [45 * minute, 3, 30 * minute],
    [3 * year, 1, 5 * year],
    [11 * year, 1, 20 * year],
  ] as const) {
    assert.equal(niceTickInterval(range, ticks), interval);
  }
  inZone('Asia/Kolkata', () => {
    const noon = Date.UTC(2024, 0, 5, 12);
    // Noon UTC is 17:30 in Kolkata. Steps below a minute add seconds, a range of two days adds the
    // date, and steps of a whole day leave out the time.
    for (const [interval, range, label] of [
      [hour, 6 * hour, '17:30'],
      [10_000, minute, '17:30:00'],
      [hour / 2, 48 * hour, 'Jan 5, 2024 17:30'],
      [24 * hour, 96 * hour, 'Jan 5, 2024'],
    ] as const) {
      assert.equal(fmtTick(noon, interval, range), label);
    }
    assert.equal(fmtTs(noon), '01/05 17:30:00');
    assert.equal(fmtTs(Number.NaN), '--');
  });
});
