import { readRecord, readText } from '../values/read.ts';

export interface LossLine {
  readonly label: string;
  readonly value: number;
  readonly style: 'default' | 'strong' | 'positive' | 'negative';
  readonly display: string;
}

/** Amounts are in dollars. If one entered amount is not a number, the totals are NaN and `hasLoss` is false. */
export interface LossImpactSummary {
  readonly hasLoss: boolean;
  readonly laborCost: number;
  readonly assetCalc: number;
  readonly assetLoss: number;
  readonly gross: number;
  readonly net: number;
  readonly recovered: number;
  readonly grossLossDisplay: string;
  readonly netLossDisplay: string;
  readonly recoveredDisplay: string;
  readonly lines: readonly LossLine[];
}

/** "$1,234.50". */
export const formatCurrency = (amount: number): string =>
  `$${(amount || 0).toLocaleString('en-CA', { minimumFractionDigits: 2, maximumFractionDigits: 2 })}`;

const toCents = (amount: number): number => Number(amount.toFixed(2));

/** The sums alone: to word them takes a hundred times longer, which counts over thousands of cases. */
export function sumLossImpact(lossImpact: unknown) {
  const record = readRecord(lossImpact);
  const amountOf = (figure: string) => Number(readText(record[figure]));
  const [hours, rate, recovered] = [amountOf('laborHours'), amountOf('laborRate'), amountOf('recovered')];
  const laborCost = toCents(hours * rate);
  const costs = {
    assetCalc: amountOf('assetCalc'),
    assetLoss: amountOf('assetLoss'),
    damage: amountOf('damage'),
    replacement: amountOf('replacement'),
    vendor: amountOf('vendor'),
  };
  const gross = toCents(Object.values(costs).reduce((sum, value) => sum + value, laborCost));
  const net = toCents(Math.max(0, gross - recovered));
  return { hours, rate, laborCost, ...costs, gross, net, recovered };
}

export function buildLossImpactSummary(caseData: { readonly lossImpact?: unknown }): LossImpactSummary {
  const sums = sumLossImpact(caseData.lossImpact);
  const { hours, rate, laborCost, assetCalc, assetLoss, gross, net, recovered } = sums;
  const line = (label: string, value: number, style: LossLine['style'] = 'default'): LossLine => ({
    label,
    value,
    style,
    display: formatCurrency(value),
  });
  const costs = [
    line('From assets (auto)', assetCalc),
    line('Additional loss ($)', assetLoss),
    line('Damage value ($)', sums.damage),
    line('Replacement cost ($)', sums.replacement),
    line('Cleanup / vendor ($)', sums.vendor),
  ];
  return {
    hasLoss: gross > 0,
    laborCost,
    assetCalc,
    assetLoss,
    gross,
    net,
    recovered,
    grossLossDisplay: formatCurrency(gross),
    netLossDisplay: formatCurrency(net),
    recoveredDisplay: formatCurrency(recovered),
    lines: [
      ...(hours > 0 ? [line(`Labor (${hours}h × $${rate}/h)`, laborCost)] : []),
      ...costs.filter(({ value }) => value > 0),
      line('Gross Loss', gross, 'strong'),
      ...(recovered > 0 ? [line('Recovered value ($)', recovered, 'positive')] : []),
      line('Net Loss', net, 'negative'),
    ],
  };
}
