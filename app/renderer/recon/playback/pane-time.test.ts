/*
 * Checks describePaneTime against a ten-minute clip, with the playhead inside it, after its end
 * and before its start, and then against the same clip with an assumed time.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { describePaneTime } from './pane-time.ts';

test('a pane names the time of its picture when that isn’t the playhead’s', () => {
  // Date carries minutes over the hour and the day, so at(-1) is 19:59:00 and at(24 * 60) is
  // 20:00:00 on the next day, which brings the date into the notice.
  const at = (minute: number, second = 0) => new Date(2026, 2, 4, 20, minute, second).getTime();
  const clip = { start: at(0), end: at(10) };
  const rows: [playheadMs: number, pictureMs: number, says: object][] = [
    [at(5), at(5), { elapsed: '00:05:00' }],
    [at(5), Number.NaN, { elapsed: '00:05:00' }],
    [at(5), at(2, 30), { notice: 'Picture of 20:02:30' }],
    [at(5), at(7), { notice: 'Picture of 20:07:00' }],
    [at(12), at(10), { notice: 'Ended 20:10:00', isOff: true }],
    [at(24 * 60), at(10), { notice: 'Ended 03/04 20:10:00', isOff: true }],
    [at(-1), at(0), { notice: 'Starts 20:00:00', isOff: true }],
  ];
  for (const [playheadMs, pictureMs, says] of rows) {
    assert.deepEqual(describePaneTime(clip, playheadMs, pictureMs), says);
  }
  // Here the time counts from the clip's start to the picture, not to the playhead.
  const assumed = { ...clip, isAssumed: true };
  assert.deepEqual(
    [describePaneTime(assumed, at(5), at(2, 30)), describePaneTime(assumed, at(12), at(10))],
    [
      { notice: 'Not placed · 00:02:30', isOff: false },
      { notice: 'Not placed', isOff: true },
    ],
  );
});
