import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatAmount, sumLoss } from './loss-sums.ts';

const NOTHING = {
  laborHours: 0,
  laborRate: 0,
  assetLoss: 0,
  damage: 0,
  replacement: 0,
  vendor: 0,
  recovered: 0,
};

test('a loss is what everything has cost, less what came back', () => {
  const cases = [
    [{ laborHours: 7.5, laborRate: 40 }, 0, ['$300.00', '$300.00', '$300.00']],
    [{}, 1500, ['$0.00', '$1,500.00', '$1,500.00']],
    [
      { assetLoss: 1, damage: 20, replacement: 300, vendor: 4000, recovered: 21 },
      50_000,
      ['$0.00', '$54,321.00', '$54,300.00'],
    ],
    [{ damage: 100, recovered: 250 }, 0, ['$0.00', '$100.00', '$0.00']],
    [{ damage: -50 }, 20, ['$0.00', '$-30.00', '$0.00']],
    [{ assetLoss: 1_234_567.891 }, 0, ['$0.00', '$1,234,567.89', '$1,234,567.89']],
  ] as const;
  for (const [figures, assetValue, expected] of cases) {
    const { labor, gross, net } = sumLoss({ ...NOTHING, ...figures }, assetValue);
    assert.deepEqual([labor, gross, net].map(formatAmount), expected);
  }
});
