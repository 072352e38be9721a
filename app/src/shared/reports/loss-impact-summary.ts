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

export function buildLossImpactSummary(caseData: { readonly lossImpact?: unknown }): LossImpactSummary {
  const amountOf = (figure: string) => Number(readText(readRecord(caseData.lossImpact)[figure]));
  const [hours, rate] = [amountOf('laborHours'), amountOf('laborRate')];
  const [assetCalc, assetLoss, recovered] = [
    amountOf('assetCalc'),
    amountOf('assetLoss'),
    amountOf('recovered'),
  ];
  const laborCost = toCents(hours * rate);
  const line = (label: string, value: number, style: LossLine['style'] = 'default'): LossLine => ({
    label,
    value,
    style,
    display: formatCurrency(value),
  });
  const costs = [
    line('From assets (auto)', assetCalc),
    line('Additional loss ($)', assetLoss),
    line('Damage value ($)', amountOf('damage')),
    line('Replacement cost ($)', amountOf('replacement')),
    line('Cleanup / vendor ($)', amountOf('vendor')),
  ];
  const gross = toCents(costs.reduce((sum, { value }) => sum + value, laborCost));
  const net = toCents(Math.max(0, gross - recovered));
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
