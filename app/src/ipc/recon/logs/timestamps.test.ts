/*
 * Pins down how time texts become instants, what is reported as assumed about them, and what a
 * series of dates proves about the order of day and month. The first two tests pass a clock for a
 * fixed zone to `parseTimestamp`, so their results don't depend on the zone of the computer that
 * runs them. The third feeds dates one by one to an inference, which needs no clock and gives its
 * verdict at the end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DateOrder } from '../../../shared/recon/recon-records.ts';
import { createDateOrderInference, parseTimestamp } from './timestamps.ts';
import { createZoneClock } from './zone-clock.ts';

/** What a device in Berlin wrote, and the instant; '' for what is no time. */
const TIMES: readonly (readonly [raw: string, instant: string, order?: DateOrder])[] = [
  // With a zone
  ['2024-01-15T14:30:00Z', '2024-01-15T14:30:00.000Z'],
  ['2024-01-15 14:30:00 UTC', '2024-01-15T14:30:00.000Z'],
  ['2024-01-15 09:30:00 est', '2024-01-15T14:30:00.000Z'],
  ['2024-01-15T14:30:00+05:30', '2024-01-15T09:00:00.000Z'],
  ['2024-01-15T14:30:00+0530', '2024-01-15T09:00:00.000Z'],
  ['2024-01-15T14:30:00+14:00', '2024-01-15T00:30:00.000Z'],
  ['2024-01-15T14:30:00+1500', ''],
  ['2024-01-15 08:30-09:45', ''],
  ['2024-01-15 14:30:00 GMT+0100', '2024-01-15T13:30:00.000Z'],
  ['2024-01-15 14:30:00.123456+01', '2024-01-15T13:30:00.123Z'],
  ['15/01/2024 14:30:15(UTC+0)', '2024-01-15T14:30:15.000Z'],
  ['1/15/2024 2:30:15 PM (UTC-3:30)', '2024-01-15T18:00:15.000Z'],
  ['15/01/2024 14:30:15 GMT+1', '2024-01-15T13:30:15.000Z'],
  ['15/01/2024 14:30:15 (UTC)', '2024-01-15T14:30:15.000Z'],
  ['15/01/2024 14:30+1', ''],
  // Unix time
  ['1705329000', '2024-01-15T14:30:00.000Z'],
  ['1705329000000', '2024-01-15T14:30:00.000Z'],
  ['818900095', ''],
  ['946681200', '1999-12-31T23:00:00.000Z'], // Midnight of 2000 in Berlin.
  ['20240115', ''],
  ['240115143000', ''],
  // The device's own clock
  ['2024/1/5', '2024-01-04T23:00:00.000Z'],
  [' 2024-01-15 14:30:00,5 ', '2024-01-15T13:30:00.500Z'],
  ['03/04/2024', '2024-04-02T22:00:00.000Z'],
  ['03/04/2024', '2024-03-03T23:00:00.000Z', 'mdy'],
  ['04/25/2024', '2024-04-24T22:00:00.000Z'],
  ['04/25/2024', '', 'dmy'],
  ['15-01-2024', '2024-01-14T23:00:00.000Z'],
  ['15.01.2024 14:30', '2024-01-15T13:30:00.000Z'],
  ['15/01/2024-13:30', '2024-01-15T12:30:00.000Z'],
  ['15/Jan/2024:13:30:00 -0500', '2024-01-15T18:30:00.000Z'],
  ['24-01-15', '2024-01-14T23:00:00.000Z', 'ymd'],
  ['15-Jan-24 14:30:00', '2024-01-15T13:30:00.000Z'],
  ['15/01/49', '2049-01-14T23:00:00.000Z'],
  ['15/01/51', '1951-01-14T23:00:00.000Z'],
  ['1/15/2024 2:30 PM', '2024-01-15T13:30:00.000Z', 'mdy'],
  ['1/15/2024 12:05 a.m.', '2024-01-14T23:05:00.000Z'],
  ['1/15/2024 13:00 PM', ''],
  ['1/15/2024 0:30 AM', ''],
  ['Monday, January 15, 2024 2:30 PM', '2024-01-15T13:30:00.000Z'],
  ['15 marras 2024 14:30', '2024-11-15T13:30:00.000Z'],
  ['Jan. 15, 2024', '2024-01-14T23:00:00.000Z'],
  ['2024 Jan 15', '2024-01-14T23:00:00.000Z'],
  ['Mon 15 Jan 2024 14:30:00', '2024-01-15T13:30:00.000Z'],
  ['1/15/2024, 2:30:00\u202fPM', '2024-01-15T13:30:00.000Z'],
  ['03/04/2024, 14:30', '2024-03-04T13:30:00.000Z', 'mdy'],
  ['Mon 01/15/2024 14:30', '2024-01-15T13:30:00.000Z'],
  ['2024.01.15  14:30:00', '2024-01-15T13:30:00.000Z'],
  ['2024-01-15T14:30:00.123456', '2024-01-15T13:30:00.123Z'],
  ['2024-01-15 14:30:00.1234567', '2024-01-15T13:30:00.123Z'],
  ['2024/01/15:14:30:00', '2024-01-15T13:30:00.000Z'],
  ['25/01/24:22:14:35', '2024-01-25T21:14:35.000Z'],
  ['25-Jan-24:22:14:35.5', '2024-01-25T21:14:35.500Z'],
  // Without a year, whose place the hour would take
  ['Jan 15 22:14:15', ''],
  ['Mon Jan 15 22:14:15.123 EST', ''],
  ['Jan 15 10:14:15 PM', ''],
  ['15-Jan 14:05:30', ''],
  ['01/15-14:05:09', ''],
  ['Jan 15 22:14:15:12', ''],
  ['01/15-14:05:09:12', ''],
  // What neither the calendar nor the clock has
  ['31/02/2024', ''],
  ['2023-02-29', ''],
  ['2024-01-15 24:00', ''],
  ['2024-01-15 14:60', ''],
  ['0099-01-15', ''],
  ['2024-03-31 02:30', ''],
  ['2024-10-27 02:30', '2024-10-27T00:30:00.000Z'],
  ['2024-01', ''],
  // What a general reader of dates would take for one
  ['Door 5', ''],
  ['May 5', ''],
  ['15 Foo 2024', ''],
  ['Logged out', ''],
  [`Mon${' '.repeat(1_000_000)}x`, ''],
  ['', ''],
];

// Berlin is one hour ahead of UTC in winter and two in summer, so 14:30 on 15 January is 13:30Z,
// while midnight of 3 April is 22:00Z on the day before. On 31 March 2024 its clocks skip from
// 02:00 to 03:00, so 02:30 is no time at all. On 27 October 02:30 comes twice, and the first pass,
// still in summer time, gives 00:30Z.
test('a time is read as its device wrote it', () => {
  const clock = createZoneClock('Europe/Berlin');
  for (const [raw, instant, order = 'auto'] of TIMES) {
    // Rows without an order are read with 'auto', which takes 03/04/2024 as 3 April but still
    // accepts 04/25/2024 as 25 April. A stated order is binding: with 'dmy' the latter is no time.
    const found = parseTimestamp(raw, order, clock);
    // A refused text gives null, which the table writes as ''. The label is cut because one of the
    // texts holds a million blanks.
    assert.equal(found === null ? '' : new Date(found.instant).toISOString(), instant, raw.slice(0, 50));
  }
});

test('what was assumed of a time is told', () => {
  // On 3 November 2024 clocks in New York go back from 02:00 to 01:00, so the hour from 01:00
  // occurs twice, while 00:59:59 and 02:00 occur once.
  const clock = createZoneClock('America/New_York');
  // The last two cases expect no flag although both lie in the repeated hour: EST settles which
  // pass is meant, and 1730610000 is 05:00Z, an exact instant that needs no zone.
  const cases: readonly (readonly [raw: string, ...assumed: string[]])[] = [
    ['2024-11-03 00:59:59', 'isZoneAssumed'],
    ['2024-11-03 01:00', 'isZoneAssumed', 'isRepeated'],
    ['2024-11-03 02:00', 'isZoneAssumed'],
    ['2024-11-03', 'isZoneAssumed', 'isDateOnly'],
    ['2024-11-03 01:00 EST'],
    ['1730610000'],
  ];
  for (const [raw, ...assumed] of cases) {
    const told = Object.entries(parseTimestamp(raw, 'auto', clock) ?? {});
    // Only flags that are true remain, so the instant and false flags drop out. The comparison
    // also minds order: the names must be listed as the result's properties are.
    assert.deepEqual(
      told.filter(([, value]) => value === true).map(([name]) => name),
      assumed,
      raw,
    );
  }
});

test('the order of day and month is taken from the dates that prove it', () => {
  // One date with a number above 12 in the place of day or month can settle the order for the
  // whole series, as 30/12/24 does for 01/01/25. Two that disagree make a 'conflict'. 24-01-15
  // stays 'ambiguous', since 24 may be a day or a year, and 03/04 followed by only a time counts
  // as no date.
  const cases: readonly (readonly [dates: string, order: string])[] = [
    ['15/01/2024 03/04/2024', 'dmy'],
    ['01/15/2024T10:00', 'mdy'],
    ['Mon,\u00a001/15/2024', 'mdy'],
    ['01/15/2024 15/01/2024', 'conflict'],
    ['03/04/2024', 'ambiguous'],
    ['2024-01-15 1705329000', 'none'],
    ['24-01-15 24-01-16', 'ambiguous'],
    ['24-01-15', 'ambiguous'],
    ['03/04-14:05:09', 'none'],
    ['03/04/2024:14:05:09', 'ambiguous'],
    ['25/04/24:14:05:09 26/04/24:14:05:09', 'dmy'],
    ['30/12/24 31/12/24 01/01/25', 'dmy'],
  ];
  for (const [dates, order] of cases) {
    // An inference gathers evidence from each date added, so every case needs a new one.
    const inference = createDateOrderInference();
    // Only plain spaces part the dates; the no-break space after "Mon," keeps that weekday and its
    // date together as one text.
    for (const date of dates.split(' ')) inference.add(date);
    assert.equal(inference.result(), order, dates);
  }
});
