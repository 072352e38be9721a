import assert from 'node:assert/strict';
import { test } from 'node:test';
import { collectTakenAt } from './taken-at.ts';

test('the time of a statement gets the local offset only when its digits change', (t) => {
  const { TZ } = process.env;
  t.after(() => {
    if (TZ === undefined) delete process.env.TZ;
    else process.env.TZ = TZ;
  });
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
});
