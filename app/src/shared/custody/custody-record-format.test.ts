/*
 * Tests how stored custody events are turned into labelled rows, an integrity summary and a chain
 * overview. Events are built from a small base with only the members that a case needs, and the
 * expected texts are compared word for word. Observations come from the shared sample, and
 * `newerOriginals` supplies the list of replaced originals just as the description expects it. Row
 * order and chain order are part of what is checked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CustodyEvent } from './custody-event.ts';
import { newerOriginals } from './custody-observation.ts';
import {
  describeCustodyEvent,
  sortCustodyEventsChronologically,
  summarizeCustodyChain,
} from './custody-record-format.ts';
import { BASELINE, CHECKED_AT, MISSING, sampleObservation } from './test-observation.ts';

/**
 * The cast permits events that lack required members, as most cases set only what they test. Given
 * members come last and so override the base.
 */
const event = (given: object) =>
  ({
    id: 1,
    eventType: 'received',
    resultingState: '',
    actor: 'Ana',
    createdAt: CHECKED_AT,
    ...given,
  }) as CustodyEvent;

/**
 * The same text under all three keys, so only the event type can decide which label the single row
 * gets.
 */
const THREEFOLD = { reference: 'R', courtRef: 'R', authorization: 'R' };

test('facts become rows, and a value that two facts share is shown once', () => {
  // Each case holds the event's columns, its details and the expected rows. In the first,
  // `fromLocation` and the column give 'Van → Safe', and the detail `location` gets no row because
  // it repeats 'Safe'. The equal prior state gives '(unchanged)', and the purpose loses its outer
  // spaces. When two facts differ, as with Bo and Cy, both are shown.
  const cases: [object, object, string[]][] = [
    [
      { eventType: 'move', toCustodian: 'Ana', toLocation: 'Safe', resultingState: 'in_custody' },
      { fromLocation: 'Van', priorState: 'in_custody', purpose: ' Night ', location: 'Safe' },
      ['Custody: Ana', 'Location: Van → Safe', 'State: In Custody (unchanged)', 'Reason: Night'],
    ],
    [{ toCustodian: 'Bo' }, { releasedTo: 'Bo', fromCustodian: 'Ana' }, ['Custody (released to): Ana → Bo']],
    [{ toCustodian: 'Bo' }, { releasedTo: 'Cy' }, ['Custody: Bo', 'Released to: Cy']],
    [{ toLocation: 'NAS' }, { outputLocation: 'NAS' }, ['Location (recorded as output location): NAS']],
    [{}, { location: 'Lab', outputLocation: 'NAS' }, ['Output location: NAS', 'Recorded location: Lab']],
    [{}, { tools: 'dd', tool: 'dd' }, ['Tool: dd']],
    [{}, { tools: 'kit', tool: 'dd', version: 0, method: {} }, ['Tools: kit', 'Tool: dd', 'Version: 0']],
    // Earlier versions stored each reference three times.
    [{ eventType: 'transfer' }, THREEFOLD, ['Reference no.: R']],
    [{ eventType: 'released' }, THREEFOLD, ['Court / Auth ref: R']],
    [{ eventType: 'disposed' }, THREEFOLD, ['Authorization ref: R']],
    [{ eventType: 'released' }, { authorization: 'A' }, ['Authorization ref: A']],
    [
      { eventType: 'transfer', toCustodian: 'Lab' },
      { fromCustodian: 'Ana', fromLocation: 'B-12' },
      ['Custody: Ana → Lab', 'Location: B-12 → not recorded'],
    ],
    [
      { eventType: 'released', toLocation: 'B-12' },
      { fromLocation: 'B-12' },
      ['Location: B-12 (last recorded)'],
    ],
    [
      { eventType: 'cannot_locate', resultingState: 'missing', toCustodian: 'Ana' },
      { fromCustodian: 'Ana', location: 'B-12' },
      ['Custody: Ana (last recorded)', 'State: Missing', 'Last known location: B-12'],
    ],
  ];
  for (const [columns, details, expected] of cases) {
    const { rows } = describeCustodyEvent(event({ ...columns, details }));
    // Compares whole lists, so an extra row or a changed order fails as well.
    assert.deepEqual(
      rows.map(({ label, value }) => `${label}: ${value}`),
      expected,
    );
  }
});

test('an unknown type or state is shown as stored, even if an object has a member of that name', () => {
  // Both names are inherited by ordinary objects, so a plain property lookup would find a function
  // instead of nothing. The type falls back to its upper-case form, the state to its stored text
  // with a null key.
  const record = describeCustodyEvent(event({ eventType: 'constructor', resultingState: 'toString' }));
  assert.deepEqual(
    [record.eventLabel, record.stateKey, record.stateLabel],
    ['CONSTRUCTOR', null, 'toString'],
  );
});

test('the check is summarised, and an exception shows only beside a confirmed observation', () => {
  // Seven seconds after the sample's check time, so the interval has two different ends to show.
  const later = '2026-03-05T09:00:07.000Z';
  const others = 'Attachment and photo: not applicable.';
  const older = {
    version: 1,
    scope: 'primary_only',
    observations: [{ role: 'primary', ...MISSING, completedAt: later }],
  };
  // Each case gives the event's members, then the expected tone, summary and interval. A bare
  // `verifiedHash` counts as a legacy observation: it has a recorded time but no interval, as
  // nothing tells which original was read.
  const cases: [object, string, string, string | null][] = [
    [
      { integrity: sampleObservation() },
      'ok',
      `Primary original matched the recorded baseline. ${others}`,
      'Checked 09:00:00',
    ],
    [
      { integrity: sampleObservation({ ...MISSING, completedAt: later }, true) },
      'warning',
      `Primary original missing. ${others}`,
      'Checked 09:00:00 to 09:00:07',
    ],
    [
      { integrity: older },
      'warning',
      'Primary file missing. Scope: primary only; attachment and photo originals not checked.',
      'Checked 09:00:07',
    ],
    [
      { verifiedHash: BASELINE },
      'legacy',
      'Legacy observation: Single-file hash recorded 09:00:00; checked role and baseline comparison unavailable.',
      null,
    ],
    [{}, 'none', 'No integrity check recorded.', null],
  ];
  // The reason is trimmed, a blank actor becomes 'an unrecorded user', and the absent time becomes
  // null.
  const details = { integrityException: { reason: ' Lost ', actor: ' ' } };
  for (const [given, tone, summary, interval] of cases) {
    const { integrity, exception } = describeCustodyEvent(event({ ...given, details }), {
      // Cuts the clock time out of an ISO text: '2026-03-05T09:00:07.000Z' gives '09:00:07'.
      formatTime: (time) => time.slice(11, 19),
    });
    assert.deepEqual([integrity.tone, integrity.summary, integrity.interval], [tone, summary, interval]);
    assert.deepEqual(
      exception,
      'integrity' in given ? { reason: 'Lost', actor: 'an unrecorded user', recordedAt: null } : null,
    );
  }
});

test('a check says nothing of an original that was attached after it', () => {
  const integrity = sampleObservation();
  // Takes the item's present hashes, by role, and follows the path from them through
  // `newerOriginals` to the summary.
  const summaryWith = (baselines: object) => {
    const newer = newerOriginals(integrity, baselines);
    return describeCustodyEvent(event({ integrity, newerOriginals: newer })).integrity.summary;
  };
  const others = 'Attachment and photo: not applicable.';
  const matched = 'matched the recorded baseline.';
  assert.equal(summaryWith({ primary: BASELINE }), `Primary original ${matched} ${others}`);
  // The present hash differs from the one the check compared with, so the finding is kept but tied
  // to the earlier file by the first eight characters of its hash.
  assert.equal(
    summaryWith({ primary: 'f'.repeat(64) }),
    `Primary original: an earlier file, since replaced (SHA-256 ${BASELINE.slice(0, 8)}…), ${matched} ${others}`,
  );
  // The photo was not applicable at the check and has a hash now, so it is newer. The primary hash
  // is unchanged and isn't listed.
  assert.deepEqual(newerOriginals(integrity, { primary: BASELINE, photo: BASELINE }), ['photo']);
});

test('a chain is ordered by time and id, and only more than seven days make a gap', () => {
  // Ids 9 and 10 share a time, so the id decides, compared as a number. The unreadable time goes
  // last although its id is the lowest.
  const events = [
    event({ id: 2, createdAt: 'unreadable' }),
    event({ id: 3, createdAt: '2026-03-15T10:00:00Z', integrity: sampleObservation(MISSING, true) }),
    event({ id: 10, createdAt: '2026-03-08T00:00:00Z', verifiedHash: BASELINE }),
    event({ id: 9, createdAt: '2026-03-08T00:00:00Z' }),
    event({ id: 4, createdAt: '2026-03-01T00:00:00Z' }),
  ];
  assert.deepEqual(
    sortCustodyEventsChronologically(events).map(({ id }) => id),
    [4, 9, 10, 3, 2],
  );
  // From 1 to 8 March is exactly seven days and makes no gap. From there to 15 March at 10:00 is
  // seven days and ten hours, reported as 7 whole days. Of the events, only the missing file
  // counts for review; the bare hash doesn't.
  assert.deepEqual(summarizeCustodyChain(events), {
    count: 5,
    gaps: [{ from: '2026-03-08T00:00:00Z', to: '2026-03-15T10:00:00Z', days: 7, fromId: 10, toId: 3 }],
    integrityReviewCount: 1,
  });
});
