import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import { readText } from '../../src/shared/values/read.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLoaded } from '../page/open-case.ts';
import { onSessionStart } from '../page/session.ts';
import { saveToCase, withCase } from './case-changes.ts';
import { showHalfTyped } from './half-typed.ts';
import { formatAmount, type LossFigures, sumLoss } from './loss-sums.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
/** What stands in the fields of each case whose figures have been edited and not been stored since. */
const drafts = new Map<number, Readonly<Record<string, string>>>();
/** Who has typed them. They outlast a locked workstation, but nobody else gets to see them. */
let author = '';

/** What an incident has cost. The value of the case's assets comes from the host. */
export const qelLossImpactUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLoaded(draw);
    onMarkup('data-qel-input', { 'loss-recalc': keepDraft });
    onMarkup('data-qel-action', { 'loss-save': save });
    onSessionStart(({ username }) => {
      if (username !== author) drafts.clear();
      author = username;
    });
  },
});

const fields = (): readonly HTMLInputElement[] => [
  ...el('center-loss').querySelectorAll<HTMLInputElement>('[data-loss-figure]'),
];
const keyOf = ({ dataset }: HTMLInputElement): string => dataset.lossFigure as string;

function draw({ case: { id, lossImpact } }: CaseBundle): void {
  const draft = drafts.get(id);
  for (const field of fields()) {
    const text = draft?.[keyOf(field)] ?? readText(lossImpact[keyOf(field)] || '');
    // A number that is only half typed has no value yet, and would lose what is there.
    if (field.value !== text) field.value = text;
  }
  showSums(lossImpact.assetCalc);
}

function keepDraft(): void {
  const { bundle } = context.state;
  if (!bundle) return;
  drafts.set(bundle.case.id, Object.fromEntries(fields().map((field) => [keyOf(field), field.value])));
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
  const { id, lossImpact } = bundle.case;
  const draft = drafts.get(id);
  const figures = readFigures();
  const saved = await saveToCase({
    action: 'Saving Loss & Impact',
    send: (caseId) => context.api.caseUpdate(caseId, { lossImpact: figures }),
    adopt: withCase({ lossImpact: { ...lossImpact, ...figures } }),
  });
  if (!saved) return;
  if (drafts.get(id) === draft) drafts.delete(id);
  context.showToast('Loss & Impact saved', 'success');
}
