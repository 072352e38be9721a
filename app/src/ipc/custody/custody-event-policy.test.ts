import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeCustodyEvent, validateCustodyFacts } from './custody-event-policy.ts';

const IN_LAB = { resultingState: 'in_lab', toCustodian: ' Lab ', toLocation: 'Bench' };

test("facts are trimmed, and blank ones and the host's own are dropped", () => {
  const notes = ` ${'a\t\r\n'.repeat(1999)}bb `;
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
  assert.deepEqual(validateCustodyFacts(facts), facts);
});

test('bad facts are refused, and a carried-over value is no answer to a required one', () => {
  const received = (facts: object) => ({ eventType: 'received', ...facts });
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
  for (const [facts, refusal] of cases) assert.throws(() => normalizeCustodyEvent(facts, IN_LAB), refusal);
});

test('custodian and location carry over; without a custodian, who receives or finds the item holds it', () => {
  const cases: [object, typeof IN_LAB | null, unknown[]][] = [
    [{ eventType: 'received' }, null, ['in_custody', 'Ana', null]],
    [{ eventType: 'located' }, null, ['in_custody', 'Ana', null]],
    [{ eventType: 'imaging' }, null, ['in_lab', null, null]],
    [{ eventType: 'received' }, IN_LAB, ['in_custody', 'Lab', 'Bench']],
    [
      { eventType: 'transfer', toCustodian: 'Bo', toLocation: 'Court' },
      IN_LAB,
      ['checked_out', 'Bo', 'Court'],
    ],
  ];
  for (const [facts, previous, expected] of cases) {
    const { resultingState, toCustodian, toLocation, details } = normalizeCustodyEvent(
      facts,
      previous,
      'Ana',
    );
    assert.deepEqual([resultingState, toCustodian, toLocation], expected);
    assert.deepEqual(Object.values(details), previous ? ['in_lab', 'Lab', 'Bench'] : [null, null, null]);
  }
  const moved = { resultingState: 'in_custody', toCustodian: null, toLocation: 'B-12' } as const;
  const received = { eventType: 'received', details: { officer: 'Cy' } };
  assert.equal(normalizeCustodyEvent(received, moved, 'Ana').toCustodian, 'Cy');
});
