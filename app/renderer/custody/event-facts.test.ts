/*
 * Checks as a table how the texts typed into the event dialog turn into facts. Each row pairs the
 * arguments of one call with the facts that should differ from null, so a row reads as the effect
 * of its event type.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildCustodyFacts } from './event-facts.ts';

test("the dialog's texts become the facts of each event type", () => {
  const rows: readonly (readonly [Parameters<typeof buildCustodyFacts>, object])[] = [
    [['received', { officer: ' ', notes: '' }], {}],
    [['received', { officer: 'Duarte' }], { details: { officer: 'Duarte' } }],
    [
      ['move', { location: ' B-12 ', notes: 'a\nb ' }],
      { toLocation: 'B-12', details: { location: 'B-12' }, notes: 'a\nb' },
    ],
    [['imaging', { outputLocation: 'NAS' }], { details: { outputLocation: 'NAS' } }],
    [['cannot_locate', { location: 'B-12' }], { details: { location: 'B-12' } }],
    [['transfer', { custodian: 'Lab', reference: '7' }], { toCustodian: 'Lab', details: { reference: '7' } }],
    [['released', { custodian: 'Owner' }], { toCustodian: 'Owner', details: { releasedTo: 'Owner' } }],
  ];
  for (const [given, facts] of rows) {
    // The comparison is strict, so a fact that a row leaves out must come back as null; undefined
    // or an absent key would fail.
    const empty = { eventType: given[0], toCustodian: null, toLocation: null, details: null, notes: null };
    assert.deepEqual(buildCustodyFacts(...given), { ...empty, ...facts });
  }
});
