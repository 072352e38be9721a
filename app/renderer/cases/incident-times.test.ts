/*
 * Runs readIncidentTimes over a table of typed dates and times, with plain objects in place of the
 * input fields. A row holds the start, end and reported pairs, then the fields that must be
 * marked, the pattern of the message and the members that must come back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readIncidentTimes } from './incident-times.ts';

const DAY = '2026-03-05';
/**
 * The day before DAY. Where the typed start is refused, the stored start of 08:30 on this day
 * counts: an end at 8:30 on DAY passes, one at 8:29 on this day doesn't.
 */
const STORED_DAY = '2026-03-04';
/**
 * Becomes the value '' with badInput set, as a browser reports a date that is half typed.
 */
const PARTLY = 'typed only in part';

test('the times of an incident make sense together, or the user sees which one does not', () => {
  const blank = ['', ''] as const;
  const all = ['incidentStartAt', 'incidentEndAt', 'reportedAt'];
  // An end equal to the start is valid, and a report may lie before the incident, as the third row
  // shows.
  for (const [start, end, reported, marked, reason, valid] of [
    [blank, blank, blank, [], /^$/, all],
    [blank, [DAY, '8:30'], blank, [], /^$/, all],
    [[DAY, '8:30'], [DAY, '08:30'], ['2020-01-01', '00:00'], [], /^$/, all],
    [[DAY, '8:30'], [DAY, '8:29'], blank, ['end time'], /^Incident end must be/, ['reportedAt']],
    [
      [DAY, ''],
      ['', '8:30'],
      [DAY, '25:00'],
      ['start time', 'end date', 'reported time'],
      /^Enter the time/,
      [],
    ],
    [[DAY, ''], [DAY, '8:30'], blank, ['start time'], /^Enter the time/, ['incidentEndAt', 'reportedAt']],
    [[DAY, ''], [STORED_DAY, '8:29'], blank, ['start time', 'end time'], /^Enter the time/, ['reportedAt']],
    [blank, blank, [PARTLY, ''], ['reported date'], /^Enter the whole date/, all.slice(0, 2)],
  ] as const) {
    // The fields start out marked as invalid, so a row also fails if an old mark is not cleared.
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
    const stored = { incidentStartAt: `${STORED_DAY}T08:30:00`, incidentEndAt: '', reportedAt: '' };

    const { times, areAllValid } = readIncidentTimes(
      { incidentStartAt, incidentEndAt, reportedAt },
      message,
      stored,
    );
    // Has to follow the order of fields.flat(), because a mark is matched to its name by position.
    const places = ['start date', 'start time', 'end date', 'end time', 'reported date', 'reported time'];
    assert.deepEqual(
      places.filter((_, place) => fields.flat()[place]?.ariaInvalid === 'true'),
      marked,
    );
    assert.match(message.textContent ?? '', reason);
    assert.deepEqual([message.hidden, areAllValid], [!marked.length, !marked.length]);
    // The order counts too: the members come back in the order in which the fields were passed.
    assert.deepEqual(Object.keys(times), valid);
  }
});
