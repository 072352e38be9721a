/** The figures that the user enters in Loss & Impact. */
export type LossFigures = Readonly<
  Record<'laborHours' | 'laborRate' | 'assetLoss' | 'damage' | 'replacement' | 'vendor' | 'recovered', number>
>;

export function sumLoss(figures: LossFigures, assetValue: number) {
  const { laborHours, laborRate, assetLoss, damage, replacement, vendor, recovered } = figures;
  const labor = laborHours * laborRate;
  const gross = labor + assetValue + assetLoss + damage + replacement + vendor;
  return { labor, gross, net: Math.max(gross - recovered, 0) };
}

/** Created on first use: loading the locale data would slow the page's start. */
let amounts: Intl.NumberFormat | undefined;

/** "$1,234.50". */
export function formatAmount(amount: number): string {
  amounts ??= new Intl.NumberFormat('en-US', {
    minimumFractionDigits: 2,
    maximumFractionDigits: 2,
    signDisplay: 'negative',
  });
  return `$${amounts.format(amount)}`;
}
