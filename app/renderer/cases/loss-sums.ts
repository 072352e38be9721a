/** What an incident has cost, as its people enter it. */
export type LossFigures = Readonly<
  Record<'laborHours' | 'laborRate' | 'assetLoss' | 'damage' | 'replacement' | 'vendor' | 'recovered', number>
>;

export function sumLoss(figures: LossFigures, assetValue: number) {
  const { laborHours, laborRate, assetLoss, damage, replacement, vendor, recovered } = figures;
  const labor = laborHours * laborRate;
  const gross = labor + assetValue + assetLoss + damage + replacement + vendor;
  return { labor, gross, net: Math.max(gross - recovered, 0) };
}

const AMOUNT = new Intl.NumberFormat('en-US', {
  minimumFractionDigits: 2,
  maximumFractionDigits: 2,
  signDisplay: 'negative',
});

/** "$1,234.50". */
export const formatAmount = (amount: number): string => `$${AMOUNT.format(amount)}`;
