import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readIncidentTimes } from './incident-times.ts';

const DAY = '2026-03-05';
const PARTLY = 'typed only in part';

test('the times of an incident make sense together, or the user sees which one does not', () => {
  const blank = ['', ''] as const;
  for (const [start, end, reported, wrong] of [
    [blank, blank, blank, null],
    [blank, [DAY, '8:30'], blank, null],
    [[DAY, '8:30'], [DAY, '08:30'], ['2020-01-01', '00:00'], null],
    [[DAY, '8:30'], [DAY, '8:29'], blank, ['end time', /^Incident end must be/]],
    [
      [DAY, ''],
      ['', '8:30'],
      [DAY, '25:00'],
      ['start time', /^Enter the time/],
    ],
    [blank, ['', '8:30'], [DAY, ''], ['end date', /^Enter the date/]],
    [blank, blank, [PARTLY, ''], ['reported date', /^Enter the whole date/]],
  ] as const) {
    const fields = [start, end, reported].map((pair) =>
      pair.map((value) => ({
        value: value === PARTLY ? '' : value,
        validity: { badInput: value === PARTLY },
        ariaInvalid: 'true',
      })),
    ) as unknown as [HTMLInputElement, HTMLInputElement][];
    const [incidentStartAt, incidentEndAt, reportedAt] = fields as [
      (typeof fields)[0],
      (typeof fields)[0],
      (typeof fields)[0],
    ];
    const message = { hidden: false, textContent: '' } as HTMLElement;

    const times = readIncidentTimes({ incidentStartAt, incidentEndAt, reportedAt }, message);
    const marked = fields.flat().map(({ ariaInvalid }) => ariaInvalid === 'true');
    const [place, expected] = wrong ?? [];
    const places = ['start date', 'start time', 'end date', 'end time', 'reported date', 'reported time'];
    assert.deepEqual(
      marked,
      places.map((one) => one === place),
    );
    assert.equal(message.hidden, !wrong);
    if (expected) assert.match(message.textContent ?? '', expected);
    assert.equal(times === undefined, wrong !== null);
  }
});
