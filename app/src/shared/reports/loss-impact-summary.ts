import { readRecord, readText } from '../values/read.ts';

export interface LossLine {
  readonly label: string;
  readonly value: number;
  readonly style: 'default' | 'strong' | 'positive' | 'negative';
  readonly display: string;
}

/** The figures that users enter, as the page names them. */
export const LOSS_LABELS = {
  laborHours: 'Hours worked',
  laborRate: 'Hourly rate ($)',
  assetLoss: 'Additional loss ($)',
  damage: 'Damage value ($)',
  replacement: 'Replacement cost ($)',
  vendor: 'Cleanup / vendor ($)',
  recovered: 'Recovered value ($)',
};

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

/** Created on first use: loading the locale data would slow the page's start. */
let amounts: Intl.NumberFormat | undefined;

/** "$1,234.50". */
export function formatCurrency(amount: number): string {
  amounts ??= new Intl.NumberFormat('en-CA', { minimumFractionDigits: 2, maximumFractionDigits: 2 });
  return `$${amounts.format(amount || 0)}`;
}

/** Half a cent is rounded up. The detour over 13 digits finds it in 18.775, which is stored as 18.77499…. */
export const toCents = (amount: number): number => Math.round(Number((amount * 100).toPrecision(13))) / 100;

/**
 * Each line is rounded before it is added, so that the printed lines add up to the printed sum. Old cases may hold
 * negative figures, which are no loss. Only the sums: to word them takes a hundred times longer, which counts over
 * thousands of cases.
 */
export function sumLossImpact(lossImpact: unknown) {
  const record = readRecord(lossImpact);
  const figureOf = (name: string) => Math.max(0, Number(readText(record[name])));
  const amountOf = (name: string) => toCents(figureOf(name));
  const [hours, rate, recovered] = [figureOf('laborHours'), figureOf('laborRate'), amountOf('recovered')];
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
    line(LOSS_LABELS.assetLoss, assetLoss),
    line(LOSS_LABELS.damage, sums.damage),
    line(LOSS_LABELS.replacement, sums.replacement),
    line(LOSS_LABELS.vendor, sums.vendor),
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
      ...(recovered > 0 ? [line(LOSS_LABELS.recovered, recovered, 'positive')] : []),
      line('Net Loss', net, 'negative'),
    ],
  };
}
