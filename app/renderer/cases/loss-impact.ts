import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import { readText } from '../../src/shared/values/read.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLoaded } from '../page/open-case.ts';
import { saveWithinCase } from './case-changes.ts';
import { createFieldDrafts } from './field-drafts.ts';
import { showHalfTyped } from './half-typed.ts';
import { formatAmount, type LossFigures, sumLoss } from './loss-sums.ts';

let context: Pick<PageContext, 'state' | 'showToast'>;
const drafts = createFieldDrafts();

/** What an incident has cost. The value of the case's assets comes from the host. */
export const qelLossImpactUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLoaded(draw);
    onMarkup('data-qel-input', { 'loss-recalc': keepDraft });
    onMarkup('data-qel-action', { 'loss-save': save });
  },
});

const fields = (): readonly HTMLInputElement[] => [
  ...el('center-loss').querySelectorAll<HTMLInputElement>('[data-loss-figure]'),
];
const keyOf = ({ dataset }: HTMLInputElement): string => dataset.lossFigure as string;

function draw({ case: { id, lossImpact } }: CaseBundle): void {
  for (const field of fields()) drafts.show(id, field, readText(lossImpact[keyOf(field)] || ''));
  showSums(lossImpact.assetCalc);
}

function keepDraft(field: HTMLInputElement): void {
  const { bundle } = context.state;
  if (!bundle) return;
  drafts.keep(bundle.case.id, field);
  showSums(bundle.case.lossImpact.assetCalc);
}

const readFigures = (): LossFigures =>
  Object.fromEntries(fields().map((field) => [keyOf(field), Number(field.value)])) as LossFigures;

function showSums(assetValue: number): void {
  const figures = readFigures();
  const { labor, gross, net } = sumLoss(figures, assetValue);
  el('li-asset-calc').textContent = formatAmount(assetValue);
  el('li-labor-cost').textContent = formatAmount(labor);
  el('li-gross-loss').textContent = formatAmount(gross);
  el('li-recovered-display').textContent = formatAmount(figures.recovered);
  el('li-net-loss').textContent = formatAmount(net);
}

async function save(): Promise<void> {
  const { bundle } = context.state;
  if (!bundle || showHalfTyped(el('center-loss'))) return;
  const { id } = bundle.case;
  const typed = drafts.typedIn(id);
  const saved = await saveWithinCase('Saving Loss & Impact', ({ lossImpact }) => {
    const figures = fields().map((field) => {
      const key = keyOf(field);
      return [key, Number(typed[field.id] ?? lossImpact[key]) || 0];
    });
    return { lossImpact: { ...lossImpact, ...Object.fromEntries(figures) } };
  });
  if (!saved) return;
  drafts.forget(id, typed);
  context.showToast('Loss & Impact saved', 'success');
}
