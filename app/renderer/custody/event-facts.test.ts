import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildCustodyFacts } from './event-facts.ts';

test("the dialog's texts become the facts of each event type", () => {
  const officer = { officer: 'Duarte' };
  const rows: readonly (readonly [Parameters<typeof buildCustodyFacts>, object])[] = [
    [['received', { officer: ' ', notes: '' }], {}],
    [
      ['move', { location: ' B-12 ', notes: 'a\nb ' }],
      { toLocation: 'B-12', details: { location: 'B-12' }, notes: 'a\nb' },
    ],
    [['imaging', { location: 'NAS' }], { details: { outputLocation: 'NAS' } }],
    [
      ['transfer', { custodian: 'Lab', reference: '7' }],
      { toCustodian: 'Lab', details: { reference: '7', courtRef: '7', authorization: '7' } },
    ],
    [['released', { custodian: 'Owner' }], { toCustodian: 'Owner', details: { releasedTo: 'Owner' } }],
    [['received', officer], { toCustodian: 'Duarte', details: officer }],
    [['received', officer, { resultingState: 'missing', toCustodian: 'Novak' }], { details: officer }],
    [['received', { officer: '' }, { resultingState: 'in_lab', toCustodian: 'Lab' }], {}],
    ...(['checked_out', 'in_lab', 'released'] as const).map((resultingState): (typeof rows)[number] => [
      ['received', officer, { resultingState, toCustodian: 'Lab' }],
      { toCustodian: 'Duarte', details: officer },
    ]),
  ];
  for (const [given, facts] of rows) {
    const empty = { eventType: given[0], toCustodian: null, toLocation: null, details: null, notes: null };
    assert.deepEqual(buildCustodyFacts(...given), { ...empty, ...facts });
  }
});
