/*
 * Runs `collectTakenAt` and `toOffsetIso` under several process time zones to pin which UTC offset
 * a typed time is stored with.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { collectTakenAt, toOffsetIso } from './taken-at.ts';

test('the time of a statement gets the local offset only when its digits change', (t) => {
  const { TZ } = process.env;
  t.after(() => {
    // Assigning undefined to an environment variable would store the text "undefined", so one that
    // was unset is deleted.
    if (TZ === undefined) delete process.env.TZ;
    else process.env.TZ = TZ;
  });
  // No zone below has the offset -05:00 on these dates, so a result that carries it can only be
  // the stored value.
  const stored = '2024-05-02T14:30:00-05:00';
  for (const [zone, date, time, expected] of [
    ['Europe/Berlin', '2024-05-02', '14:30', stored],
    ['Europe/Berlin', '2024-05-02', '9:05', '2024-05-02T09:05:00+02:00'],
    ['America/St_Johns', '2024-01-02', '14:30', '2024-01-02T14:30:00-03:30'],
    ['UTC', '2024-01-02', '14:30', '2024-01-02T14:30:00+00:00'],
    ['UTC', '', '', ''],
    ['UTC', '2024-05-02', '', null],
    ['UTC', '', '14:30', null],
    ['UTC', '2024-05-02', '25:00', null],
  ] as const) {
    process.env.TZ = zone;
    assert.equal(collectTakenAt(date, time, stored), expected);
  }
  process.env.TZ = 'Europe/Berlin';
  const secondPass = new Date('2024-10-27T01:10:00Z'); // Clocks have shown 02:10 an hour earlier, too.
  assert.equal(toOffsetIso('2024-10-27T02:10', secondPass), '2024-10-27T02:10:00+01:00');
});
