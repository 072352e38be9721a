/*
 * Checks how stored instants and typed times are shown, parsed and compared in several time zones.
 * Tests that expect a certain zone set `process.env.TZ` before they call a formatter, and a hook
 * restores it after each test. A value with an offset names an instant and is shown on the zone's
 * clock, while one without an offset keeps the time that was typed.
 */
import assert from 'node:assert/strict';
import { afterEach, describe, test } from 'node:test';
import { lastMomentOf, QelTimeFormat } from './time-format.ts';

const STORED = '2026-01-05T13:03:09.000Z';

const ownZone = process.env.TZ;
afterEach(() => {
  // Assigning undefined would store the text "undefined" as the zone, so a variable that was not
  // set has to be deleted.
  if (ownZone === undefined) delete process.env.TZ;
  else process.env.TZ = ownZone;
});

describe('a time as people read it', () => {
  // The offsets include quarter and half hours, and in St. John's the instant falls on the day
  // before. UTC itself is shown without an offset.
  const zones: [zone: string, value: string, shown: string][] = [
    ['Europe/Berlin', STORED, 'Jan 05, 2026, 14:03:09 UTC+01:00'],
    ['Europe/Berlin', '2026-07-05T13:03:09.000Z', 'Jul 05, 2026, 15:03:09 UTC+02:00'],
    ['UTC', STORED, 'Jan 05, 2026, 13:03:09 UTC'],
    ['Asia/Kathmandu', STORED, 'Jan 05, 2026, 18:48:09 UTC+05:45'],
    ['America/St_Johns', '2026-01-05T02:00:00Z', 'Jan 04, 2026, 22:30:00 UTC-03:30'],
  ];
  for (const [zone, value, shown] of zones) {
    test(`${value} in ${zone}`, () => {
      // Set inside the test, because the loop has registered all zones before the first test runs;
      // set outside, the last zone would apply to them all.
      process.env.TZ = zone;
      assert.equal(QelTimeFormat.formatLocalDateTimeWithOffset(value, { includeSeconds: true }), shown);
      assert.equal(QelTimeFormat.formatCaseLifecycleDateTime(value), shown);
      // A date without a time must not slip to the day before or after.
      assert.equal(QelTimeFormat.formatCaseLifecycleDateTime('2026-01-05'), 'Jan 05, 2026');
      // An incident's time is what was typed, also in the hour that the summer time of this zone leaves out.
      for (const [typed, printed] of [
        ['2026-03-29T02:30:00', '02:30'],
        ['2026-03-08T02:30:15', '02:30:15'],
      ]) {
        const text = QelTimeFormat.formatLocalDateTimeWithOffset(typed, { includeSeconds: true });
        // Both dates give a prefix of the same length, so what remains is the time alone. It shows
        // that no offset is added, and that seconds appear only if they were typed.
        assert.equal(text.slice('Mar 29, 2026, '.length), printed);
        assert.match(QelTimeFormat.formatLocalDateTime(typed), /^Mar \d\d, 2026, 02:30$/);
      }
    });
  }

  test('the same clock for a text, a number and a time object', () => {
    process.env.TZ = 'Europe/Berlin';
    for (const value of [STORED, Date.parse(STORED), new Date(STORED)]) {
      assert.equal(QelTimeFormat.formatLocalTime(value), '14:03');
    }
    assert.equal(QelTimeFormat.formatLocalDateTime(STORED, { includeTime: false }), 'Jan 05, 2026');
  });
});

test('what names no instant is shown as the fallback, or as it is', () => {
  // Taken off their object, these functions must work without `this`.
  const { formatLocalDateTime, formatLocalDateTimeWithOffset, formatCaseLifecycleDateTime } = QelTimeFormat;
  // A day or hour that doesn't exist counts as no instant, though it has the right form.
  // JavaScript's own Date may roll 30 February over into March.
  for (const value of ['Room 5', '2026-02-30T10:00:00Z', '2026-01-05T99:00Z']) {
    assert.equal(formatLocalDateTime(value), value);
    assert.equal(formatLocalDateTimeWithOffset(value, { fallback: '' }), '');
  }
  assert.equal(formatLocalDateTime(null), '-');
  assert.equal(formatCaseLifecycleDateTime('2026-02-30'), '');
  assert.equal(formatCaseLifecycleDateTime(null, { fallback: 'Open' }), 'Open');
});

test('typed times of day', () => {
  // Null means refused, while an empty text stays empty. An hour may have a single digit only
  // before a colon: 7:05 gives 0705, but 705 is refused.
  const rows: [typed: string, time: string | null, compact: string | null][] = [
    ['7:05', '07:05', '0705'],
    [' 23:59 ', '23:59', '2359'],
    ['0705', '07:05', '0705'],
    ['', '', ''],
    ...['24:00', '7:5', '07:60', '705', '2400', '2360'].map((typed): [string, null, null] => [
      typed,
      null,
      null,
    ]),
  ];
  for (const [typed, time, compact] of rows) {
    assert.equal(QelTimeFormat.normalizeTimeOfDay(typed), time, typed);
    assert.equal(QelTimeFormat.normalizeCompactTimeOfDay(typed), compact, typed);
  }
  assert.equal(QelTimeFormat.formatTimeOfDay('noon'), 'noon');
  assert.equal(QelTimeFormat.formatTimeOfDay('noon', { fallback: '-' }), '-');
});

test('a typed date is a day that exists', () => {
  // The last row is a real day, refused because month and day need two digits.
  const rows = { '2024-02-29': true, '2025-02-29': false, '2026-13-01': false, '2026-1-5': false };
  for (const [typed, exists] of Object.entries(rows)) {
    assert.equal(QelTimeFormat.normalizeDateOnly(typed), exists ? typed : null);
  }
});

describe('the time of an incident', () => {
  test('is an exact form', () => {
    // 09:00 UTC is 10:00 at +01:00, the instant that the first rows write with and without a colon
    // in the offset. The row without an offset is read in the zone of the computer that runs the
    // test.
    const noon = Date.parse('2026-01-05T09:00:00Z');
    const rows: [typed: string, timestamp: number | null][] = [
      ['2026-01-05T10:00+0100', noon],
      ['2026-01-05T10:00:00.000+01:00', noon],
      ['2026-01-05T10:00', new Date(2026, 0, 5, 10).getTime()],
      ['2026-01-05T10:00:00.0000Z', null],
      ['2026-01-05 10:00', null],
      ['2026-01-05T10:00z', null],
      ['2026-02-30T10:00Z', null],
    ];
    for (const [value, timestamp] of rows) {
      const expected = { valid: timestamp !== null, value, timestamp };
      assert.deepEqual(QelTimeFormat.parseIncidentTimestamp(value), expected);
    }
  });

  test('ends no earlier than it starts', () => {
    process.env.TZ = 'Europe/Berlin';
    const start = '2026-01-05T10:00Z';
    // An empty field stands for a valid pair, and if both times are unreadable the start is named.
    // On 25 October 02:50 can be 00:50 UTC and 02:10 can be 01:10 UTC, so that end is accepted,
    // but 01:59 comes only once. On 29 March Date would move the skipped 02:50 to 03:50, after
    // 03:10, so comparing those instants alone would refuse the last row.
    const rows: [start: string, end: string, field: string][] = [
      [start, '2026-01-05T09:59Z', 'end'],
      [start, '2026-01-05T11:00+01:00', ''],
      [start, '', ''],
      ['yesterday', 'today', 'start'],
      [start, 'today', 'end'],
      // In the night in which clocks are put back from 03:00 to 02:00, and in which they skip that hour.
      ['2026-10-25T02:50:00', '2026-10-25T02:10:00', ''],
      ['2026-10-25T02:50:00', '2026-10-25T01:59:00', 'end'],
      ['2026-10-25T00:50:00Z', '2026-10-25T00:10:00Z', 'end'],
      ['2026-10-26T02:50:00', '2026-10-26T02:10:00', 'end'],
      ['2026-03-29T02:50:00', '2026-03-29T03:10:00', ''],
    ];
    for (const [from, to, field] of rows) {
      const judged = QelTimeFormat.validateIncidentChronology(from, to);
      assert.deepEqual([judged.valid, judged.field], [field === '', field], `${from} to ${to}`);
    }
  });
});

test('the last moment of a time that clocks show twice', () => {
  // In Berlin 00:10 UTC is the first 02:10 of that night and 01:10 UTC the second. A time that is
  // shown once, or is already the second, comes back unchanged. On Lord Howe 01:45 returns after
  // 30 minutes, so a fixed hour would be wrong.
  for (const [zone, time, last] of [
    ['Europe/Berlin', '2026-10-25T00:10:00Z', '2026-10-25T01:10:00Z'],
    ['Europe/Berlin', '2026-10-25T01:10:00Z', '2026-10-25T01:10:00Z'],
    ['Europe/Berlin', '2026-10-24T23:59:00Z', '2026-10-24T23:59:00Z'],
    ['Europe/Berlin', '2026-03-29T00:59:00Z', '2026-03-29T00:59:00Z'],
    ['Australia/Lord_Howe', '2026-04-04T14:45:00Z', '2026-04-04T15:15:00Z'], // By half an hour.
  ] as const) {
    process.env.TZ = zone;
    assert.equal(lastMomentOf(Date.parse(time)), Date.parse(last), `${time} in ${zone}`);
  }
});
