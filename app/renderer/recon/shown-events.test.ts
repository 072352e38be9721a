/*
 * Checks `filterEvents` with four events in real event columns: which ids pass, in which order,
 * and how many the time windows trim. Each case overrides part of a filter that lets everything
 * through.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  joinEventColumns,
  type ReconEventValues,
  splitEventColumns,
} from '../../src/shared/recon/event-columns.ts';
import { RECON_SOURCE_CATEGORIES } from '../../src/shared/recon/source-categories.ts';
import { filterEvents } from './shown-events.ts';

const event = (id: number, minute: number, given: Partial<ReconEventValues> = {}): ReconEventValues => ({
  id,
  sourceId: 1,
  time: Date.UTC(2024, 0, 15, 10, minute),
  manualOrder: 0,
  category: 'access',
  eventType: 'Granted',
  title: 'Door open',
  description: 'Door open',
  device: 'Lobby',
  person: 'Çelik'.normalize('NFD'),
  location: '',
  isExcluded: false,
  ...given,
});

/**
 * Event 1 has no time, and event 2 is excluded, which this filter ignores. The others differ in
 * category, device or source.
 */
const VALUES = [
  event(1, Number.NaN),
  event(2, 5, { isExcluded: true }),
  event(3, 6, { category: 'pos', device: 'Till 2' }),
  event(4, 10, { sourceId: 2 }),
];
const EVENTS = splitEventColumns(joinEventColumns(VALUES.length, VALUES).buffer);
const at = (minute: number) => new Date(Date.UTC(2024, 0, 15, 10, minute)).toISOString();
const OPEN = { session: null, sources: [], categories: RECON_SOURCE_CATEGORIES, query: '' };
/**
 * Source 1 isn't listed, so its events follow the incident window alone.
 */
const untilNine = [{ id: 2, activeStart: null, activeEnd: at(9) }];

// In the third case, event 2 at minute 5 is before the incident and event 4 at minute 10 is after
// its source's end at 9, so two are trimmed. "lobby çelik" spans device and person.
test('filters and windows let the right events through, in their order', () => {
  for (const [filter, ids, trimmedCount] of [
    [{}, [1, 2, 3, 4], 0],
    [{ session: { incidentStart: at(6), incidentEnd: at(10) } }, [1, 3, 4], 1], // The bounds belong to the window.
    [{ session: { incidentStart: at(6), incidentEnd: null }, sources: untilNine }, [1, 3], 2],
    [{ categories: ['pos'], sources: untilNine }, [3], 1],
    [{ categories: [] }, [], 0],
    [{ query: 'lobby çelik' }, [1, 2, 4], 0],
    [{ query: 'till 2' }, [3], 0],
  ] as const) {
    // The next call refills the same arrays, so each result is checked within its round.
    const shown = filterEvents(EVENTS, { ...OPEN, ...filter });
    assert.deepEqual(
      Array.from(shown.rows, (row) => EVENTS.id[row]),
      ids,
    );
    assert.equal(shown.trimmedCount, trimmedCount);
  }
  assert.equal(filterEvents(EVENTS, OPEN).times[0], Number.NEGATIVE_INFINITY);
});
