/*
 * Shows the loss figures of the open case, adds them up while the user types, and stores them on
 * request. Each input becomes a draft and leads to a redraw, which marks unsaved and invalid
 * fields and works out the sums. Saving sends the drafts along with the figures they replace, then
 * forgets what was stored and draws again. Drafts and replaced figures are held by case id, so
 * they outlast a change of case.
 */
import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import { formatCurrency, sumLossImpact } from '../../src/shared/reports/loss-impact-summary.ts';
import { readText } from '../../src/shared/values/read.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseSections } from '../page/open-case.ts';
import { onListUnsaved } from '../page/pending-edits.ts';
import { amountText, NOT_AN_AMOUNT, readAmount } from './amounts.ts';
import { saveToCase, withCase } from './case-changes.ts';
import { createFieldDrafts } from './field-drafts.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
const drafts = createFieldDrafts();
/** The stored figure that each draft replaces, by case and field. */
const figuresBefore = new Map<string, unknown>();

/** The Loss & Impact pane. The value of the case's assets comes from the host. */
export const qelLossImpactUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseSections(({ case: { lossImpact } }) => [lossImpact], draw);
    onListUnsaved(() => drafts.hasAny() && 'Loss & Impact figures');
    onMarkup('data-qel-input', { 'loss-recalc': keepDraft });
    onMarkup('data-qel-action', { 'loss-save': save });
  },
});

/**
 * The markup decides which figures there are: data-loss-figure names the member of lossImpact that
 * a field shows and saves.
 */
const fields = (): readonly HTMLInputElement[] => [
  ...el('center-loss').querySelectorAll<HTMLInputElement>('[data-loss-figure]'),
];
const keyOf = ({ dataset }: HTMLInputElement): string => dataset.lossFigure as string;
const isInvalid = ({ value }: HTMLInputElement): boolean => readAmount(value) === undefined;

function draw({ case: { id, lossImpact } }: CaseBundle): void {
  for (const field of fields()) {
    const key = keyOf(field);
    // Labor hours are a plain number, not an amount of money, and 0 hours are passed on as an
    // empty text.
    drafts.show(
      id,
      field,
      key === 'laborHours' ? readText(lossImpact[key] || '') : amountText(lossImpact[key]),
    );
    // The checks follow drafts.show because they read what it leaves: the text in the field, and
    // whether there still is a draft. Going from 5 hours to 56 and back to 5 drops the draft, and
    // the mark with it.
    field.ariaInvalid = isInvalid(field) ? 'true' : null;
    field.classList.toggle('unsaved', field.id in drafts.typedIn(id));
  }
  const isStored = !Object.keys(drafts.typedIn(id)).length;
  const message = el('li-message');
  // An invalid figure is the more urgent news, so it takes the place of the unsaved notice.
  const text = fields().some(isInvalid) ? NOT_AN_AMOUNT : 'These figures are not saved yet.';
  if (message.textContent !== text) message.textContent = text; // A screen reader would repeat it at every key.
  message.hidden = isStored;
  el('ctab-loss-unsaved').hidden = isStored;
  showSums(lossImpact.assetCalc);
}

function keepDraft(field: HTMLInputElement): void {
  const { bundle } = context.state;
  if (!bundle) return;
  const { id, lossImpact } = bundle.case;
  // Only the first key of a draft notes the figure; later ones would put a newly loaded figure in
  // place of the one that the user set out to change.
  if (!(field.id in drafts.typedIn(id))) figuresBefore.set(`${id} ${field.id}`, lossImpact[keyOf(field)]);
  drafts.keep(id, field);
  draw(bundle);
}

function showSums(assetCalc: number): void {
  // A figure that can't be read counts as 0 here, so the sums go on showing the others while one
  // is half typed.
  const figures = fields().map((field) => [keyOf(field), readAmount(field.value) ?? 0]);
  const { laborCost, gross, recovered, net } = sumLossImpact({ ...Object.fromEntries(figures), assetCalc });
  el('li-asset-calc').textContent = formatCurrency(assetCalc);
  el('li-labor-cost').textContent = formatCurrency(laborCost);
  el('li-gross-loss').textContent = formatCurrency(gross);
  el('li-recovered-display').textContent = formatCurrency(recovered);
  el('li-net-loss').textContent = formatCurrency(net);
}

/** Sends only the typed figures, so that those which another user has entered are kept. */
async function save(): Promise<void> {
  const { api, state, showToast } = context;
  if (!state.bundle) return;
  const { id, lossImpact: shown } = state.bundle.case;
  const typed = drafts.typedIn(id);
  const edited = fields().filter((field) => field.id in typed);
  const invalid = edited.find(isInvalid);
  // One invalid figure holds back the whole save, and the cursor goes to the first of them.
  if (invalid) return invalid.focus();

  const placeOf = (field: HTMLInputElement) => `${id} ${field.id}`;
  const figures = Object.fromEntries(edited.map((field) => [keyOf(field), readAmount(field.value)]));
  const before = edited.map((field) => {
    const place = placeOf(field);
    // Asks with has, as a figure may have been noted as undefined. Without a note, which is so
    // after a refusal, the figure in the open case counts.
    return [keyOf(field), figuresBefore.has(place) ? figuresBefore.get(place) : shown[keyOf(field)]];
  });
  // Done before the save is answered, so that another save begun meanwhile expects the figures
  // just sent.
  for (const field of edited) figuresBefore.set(placeOf(field), figures[keyOf(field)]);
  const saved = await saveToCase({
    action: 'Saving Loss & Impact',
    send: () =>
      api.caseUpdate(id, { lossImpact: figures, expected: { lossImpact: Object.fromEntries(before) } }),
    // Lays the sent figures over those of the bundle and leaves its other figures as they are.
    adopt: (bundle) => withCase({ lossImpact: { ...bundle.case.lossImpact, ...figures } })(bundle),
  });
  if (!saved) {
    for (const field of edited) figuresBefore.delete(placeOf(field)); // The refusal has named the present ones.
    return;
  }
  // Compares with the texts from the start of the save, so a figure typed since then stays a
  // draft.
  drafts.forget(id, typed);
  // The case open now may be another one than the case that was saved, hence the bundle from the
  // state.
  if (state.bundle) draw(state.bundle);
  showToast('Loss & Impact saved', 'success');
}
