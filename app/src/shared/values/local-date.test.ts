/*
 * Checks that dates and instants become the right local calendar days, whatever zone the machine
 * is in. The tests set process.env.TZ, which Node applies to later Date calls, so a zone must be
 * set before the local times that depend on it are made. The setting is shared by the whole
 * process and stays from one test to the next.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import {
  formatLocalDateInput,
  formatLocalDateLabel,
  formatLocalDateTimeInput,
  getRelativeLocalDayLabel,
  isOverdue,
  parseLocalDateValue,
  toLocalParts,
} from './local-date.ts';

const ownZone = process.env.TZ;
// An unset variable has to be deleted, since assigning undefined would store the text "undefined".
after(() => {
  if (ownZone === undefined) delete process.env.TZ;
  else process.env.TZ = ownZone;
});

test('a date is the day it spells, an instant the local day in which it falls', () => {
  // Berlin is an hour ahead of UTC in early March, so there this is 00:30 on 6 March.
  const late = '2024-03-05T23:30:00Z';
  for (const [zone, value, day] of [
    ['Pacific/Auckland', '2024-03-05', '2024-03-05'],
    ['America/Los_Angeles', ' 2024-03-05 ', '2024-03-05'],
    ['Europe/Berlin', late, '2024-03-06'],
    ['UTC', late, '2024-03-05'],
    ['America/Los_Angeles', '2024-03-05T23:30', '2024-03-05'],
    ['UTC', '2024-02-30', '2024-03-01'],
  ] as const) {
    process.env.TZ = zone;
    const parts = (end?: boolean | { endOfDay: boolean }) => toLocalParts(parseLocalDateValue(value, end));
    assert.deepEqual(parts(), { date: day, time: '00:00:00' }, `${value} in ${zone}`);
    assert.deepEqual(parts(true), { date: day, time: '23:59:59' });
    assert.deepEqual(parts({ endOfDay: true }), { date: day, time: '23:59:59' });
    assert.deepEqual(parts({ endOfDay: false }), { date: day, time: '00:00:00' });
  }
});

test('what is no date gives nothing', () => {
  // The last text begins like a date with a time and fails only because there is no hour 99.
  for (const value of ['', null, undefined, 'soon', 'Room 5', '12', '2024-03-05T99:00']) {
    assert.equal(parseLocalDateValue(value), null);
    assert.equal(formatLocalDateLabel(value), '');
    assert.equal(getRelativeLocalDayLabel(value), '');
    assert.equal(isOverdue(value), false);
    assert.deepEqual(toLocalParts(value), { date: '', time: '' });
  }
  assert.equal(formatLocalDateInput(new Date('never')), '');
  assert.equal(formatLocalDateTimeInput('never'), '');
});

test('days are counted by the calendar, also when a clock changes between them', () => {
  process.env.TZ = 'Europe/Berlin';
  const now = new Date(2024, 2, 31, 23, 59); // The day that has 23 hours.
  for (const [date, label, overdue] of [
    ['2024-04-01', 'Today', false],
    ['2024-03-31', 'Today', false],
    ['2024-03-30', '1 day ago', true],
    ['2024-03-01', '30 days ago', true],
  ] as const) {
    assert.equal(getRelativeLocalDayLabel(date, now), label);
    assert.equal(isOverdue(date, now), overdue, date);
  }
  // These midnights lie 23 hours apart: 23 / 24 is about 0.96, which rounds to 1 day.
  assert.equal(getRelativeLocalDayLabel('2024-03-31', new Date(2024, 3, 1)), '1 day ago');
});

test('date fields get local time, without its seconds', () => {
  const time = new Date(2024, 2, 5, 9, 7, 59);
  assert.equal(formatLocalDateInput(time), '2024-03-05');
  assert.equal(formatLocalDateTimeInput(time.toISOString()), '2024-03-05T09:07');
  process.env.TZ = 'Europe/Berlin'; // Where clocks skip this hour.
  // As an instant this would become 03:30; the typed digits are kept instead.
  assert.equal(formatLocalDateTimeInput('2024-03-31T02:30'), '2024-03-31T02:30');
  assert.equal(formatLocalDateLabel(time.getTime(), { year: 'numeric' }), '2024');
});
