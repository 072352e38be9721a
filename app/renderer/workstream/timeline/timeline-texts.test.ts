/*
 * Checks the two text builders whose rules are easiest to upset: the order of sources for an event
 * summary, and the placing and labelling of axis ticks. Both tests run tables of inputs against
 * exact results, without a page or a host.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getEventSummary, getMetadataText } from './event-summary.ts';
import { axisTicksOf } from './timeline-labels.ts';

// The cases pin the precedence: blank prose is skipped, an unreadable change list yields ''
// despite a file name, and `originalName` beats `storedName` whatever their order in the metadata.
test('a summary comes from prose, else from the changes, else from a file name', () => {
  const cases = [
    [{ note: ' ', reason: 'For\n  the court', fileName: 'a.jpg' }, 'For the court'],
    [
      {
        changes: [
          { field: 'Status', from: 'Open', to: 'Closed' },
          { label: 'Hours', after: 0 },
          { after: 'x' },
        ],
      },
      'Status changed from Open to Closed. Hours changed to 0. Value changed to x.',
    ],
    [
      { changes: [{ label: 'incident start', after: '2026-12-20T22:10:00' }] },
      'incident start changed to Dec 20, 2026, 22:10.',
    ],
    [{ changes: [{ label: 'Reviewer', before: 'Ana', after: '' }] }, 'Reviewer cleared (was Ana).'],
    [
      { changes: [{ label: 'organisations', before: '[]', after: '[{"name":"A"}]' }] },
      'organisations: A added.',
    ],
    [
      { personId: 7, patch: { role: 'Witness', phone: '' }, cleared: ['phone'] },
      'role: Witness · phone cleared',
    ],
    [
      {
        personId: 7,
        patch: { role: 'Suspect', phone: '' },
        was: { role: 'Witness', phone: '555-0147' },
        cleared: ['phone'],
      },
      'role changed from Witness to Suspect · phone cleared (was 555-0147)',
    ],
    [{ changes: [null, { field: 'Owner' }], fileName: 'a.jpg' }, ''],
    [{ changes: [], storedName: 'b.jpg', originalName: 'a.jpg' }, 'a.jpg'],
    [{ label: 'Gate', sourceName: 'gate.mp4' }, 'gate.mp4'],
    [['summary'], ''],
  ] as const;
  for (const [meta, summary] of cases)
    assert.equal(getEventSummary({ meta_json: JSON.stringify(meta) }), summary);
  // Cut-off JSON must not throw: it gives no summary, and the metadata text returns it unchanged.
  const broken = { meta_json: '{"note": ' };
  assert.deepEqual([getEventSummary(broken), getMetadataText(broken)], ['', broken.meta_json]);
});

test('the axis has at most eight ticks, and names a year where it changes', () => {
  const ticksOf = (length: number) =>
    axisTicksOf(
      'day',
      Array.from({ length }, (_, index) => {
        // Days past 31 roll over into January, so index 0 is 2025-12-29 and index 3 is 2026-01-01.
        const date = new Date(Date.UTC(2025, 11, 29 + index)).toISOString().slice(0, 10);
        return { startDate: date, endDate: date, count: 0 };
      }),
    );
  // Maps the number of bars to the expected tick indexes. The 8 and 62 cases keep a tick at the
  // last bar; with 22 it would crowd its neighbour.
  const cases = {
    0: '',
    1: '0',
    8: '0,2,4,6,7',
    13: '0,2,4,6,8,10,12',
    22: '0,4,8,12,16,20',
    62: '0,9,18,27,36,45,54,61',
  };
  for (const [bars, indexes] of Object.entries(cases)) {
    assert.equal(
      ticksOf(Number(bars))
        .map(({ index }) => index)
        .join(),
      indexes,
    );
  }
  // Eight bars have ticks at 0, 2, 4, 6 and 7. Index 4 is January 2, the first tick in 2026, so
  // the year appears there.
  assert.deepEqual(
    ticksOf(8).map(({ label }) => /202\d/.exec(label)?.[0]),
    ['2025', undefined, '2026', undefined, undefined],
  );
});
