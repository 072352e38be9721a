/*
 * Checks how facts from a user become the custody event to write. Two tests cover validation: what
 * is trimmed or dropped, and what is refused. The last one runs a table of events, each after a
 * given previous event, and compares the custodian and place that result as well as the record of
 * where the item was before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeCustodyEvent, validateCustodyFacts } from './custody-event-policy.ts';

/**
 * The spaces around the custodian are on purpose: the previous custodian has to come out trimmed.
 */
const IN_LAB = { resultingState: 'in_lab', toCustodian: ' Lab ', toLocation: 'Bench' };

test("facts are trimmed, and blank ones and the host's own are dropped", () => {
  // Exactly at the limit of 8000, which counts before trimming: 1 space, 1999 times 4 characters,
  // then “bb” and a space make 1 + 7996 + 3.
  const notes = ` ${'a\t\r\n'.repeat(1999)}bb `;
  // A leap day, so the date exists. The offset must not shift it to another day in the comparison.
  const occurredAt = '2028-02-29T23:30+02:00';
  const details = { purpose: ' Court ', reference: ' ' };
  const facts = validateCustodyFacts({
    eventType: ' TRANSFER ',
    actor: 'Eve',
    resultingState: 'x',
    toLocation: '',
    notes,
    details,
    occurredAt,
  });
  assert.deepEqual(facts, {
    eventType: 'transfer',
    subType: null,
    toCustodian: null,
    toLocation: null,
    notes: notes.trim(),
    details: { purpose: 'Court' },
    occurredAt,
  });
  // The nulls of the first pass have to be accepted as absent values by the second.
  assert.deepEqual(validateCustodyFacts(facts), facts);
});

test('bad facts are refused, and a carried-over value is no answer to a required one', () => {
  const received = (facts: object) => ({ eventType: 'received', ...facts });
  // `undefined` falls back to empty facts and so fails on the event type. `constructor` is refused
  // because only own keys of the state table count. The notes are one letter and 8000 spaces:
  // short once trimmed, but too long before.
  const cases: [unknown, RegExp][] = [
    [[], /must be an object/],
    [undefined, /Unsupported/],
    [{ eventType: 'constructor' }, /Unsupported/],
    [received({ verifiedHash: 'a' }), /field verifiedHash is not a user fact/],
    [received({ details: [] }), /details must contain bounded user facts/],
    [received({ details: { method: 'Shredded' } }), /detail method is not permitted/],
    [received({ details: { officer: 7 } }), /officer must be bounded text/],
    [received({ notes: 'a'.padEnd(8001) }), /notes must be bounded text/],
    [received({ toCustodian: 'A\u001bB' }), /custodian must be bounded text/],
    [received({ occurredAt: '2026-03-05 09:00' }), /explicit valid date and time/],
    [received({ occurredAt: '2026-13-05T09:00' }), /explicit valid date and time/],
    [received({ occurredAt: '2026-02-30T09:00' }), /explicit valid date and time/],
    [{ eventType: 'transfer' }, /require the receiving custodian/],
    [{ eventType: 'released', toCustodian: ' ' }, /require the recipient/],
    [{ eventType: 'move' }, /require the destination location/],
  ];
  // The previous event has both a custodian and a location, so the last three cases would pass if
  // carried-over values counted.
  for (const [facts, refusal] of cases) assert.throws(() => normalizeCustodyEvent(facts, IN_LAB), refusal);
});

test('whoever receives or finds an item has it, and it lies nowhere that it has left', () => {
  const at = (resultingState: string, toCustodian: string | null, toLocation: string | null = 'B-12') => ({
    resultingState,
    toCustodian,
    toLocation,
  });
  const byCy = { details: { officer: 'Cy' } };
  // An item that comes back drops the old custodian and place: “received” after the lab gives the
  // recorder and no place. “received” while already in custody is no return, so both stay. An
  // officer in the details goes before either custodian.
  const cases: [
    type: string,
    given: object,
    previous: ReturnType<typeof at> | null,
    custodian: string | null,
    place: string | null,
  ][] = [
    ['received', {}, null, 'Ana', null],
    ['located', {}, null, 'Ana', null],
    ['imaging', {}, null, null, null],
    ['received', {}, at('in_custody', 'Bo'), 'Bo', 'B-12'],
    ['received', byCy, at('in_custody', 'Bo'), 'Cy', 'B-12'],
    ['received', {}, IN_LAB, 'Ana', null],
    ['received', byCy, at('released', 'Owner'), 'Cy', null],
    ['received', {}, at('missing', 'Bo'), 'Ana', null],
    ['located', { toLocation: 'Van' }, at('missing', 'Bo', null), 'Ana', 'Van'],
    ['located', byCy, at('missing', 'Bo'), 'Cy', null],
    ['move', { toLocation: 'Safe' }, at('checked_out', 'Bo'), 'Bo', 'Safe'],
    ['move', { toLocation: 'Safe' }, at('released', 'Owner'), 'Ana', 'Safe'],
    ['move', { toLocation: 'Safe', ...byCy }, IN_LAB, 'Cy', 'Safe'],
    ['examination', {}, at('in_custody', 'Bo'), 'Bo', 'B-12'],
    ['transfer', { toCustodian: 'Lab' }, at('in_custody', 'Bo'), 'Lab', null],
    ['transfer', { toCustodian: 'Lab', toLocation: 'Bench' }, at('in_custody', 'Bo'), 'Lab', 'Bench'],
    ['released', { toCustodian: 'Owner' }, at('in_custody', 'Bo'), 'Owner', null],
    ['disposed', {}, at('in_custody', 'Bo'), 'Bo', null],
    ['cannot_locate', {}, at('in_custody', 'Bo'), 'Bo', null],
  ];
  for (const [eventType, given, previous, custodian, place] of cases) {
    const event = normalizeCustodyEvent({ eventType, ...given }, previous, 'Ana');
    const name = `${eventType} after ${previous?.resultingState}`;
    assert.deepEqual([event.toCustodian, event.toLocation], [custodian, place], name);
    const { priorState, fromCustodian, fromLocation } = event.details;
    // Only the custodian is trimmed, since no location in the table has spaces around it.
    const before = [previous?.resultingState, previous?.toCustodian?.trim(), previous?.toLocation];
    assert.deepEqual(
      [priorState, fromCustodian, fromLocation],
      before.map((one) => one ?? null),
      name,
    );
  }
});
