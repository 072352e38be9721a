/*
 * Shows a case's reference numbers and tags as chips and saves changes to them. When a case loads,
 * the chips on the page are compared with the stored references, and only the fields that differ
 * are rebuilt. Removing a chip, pressing Enter or comma, and leaving the input all end in one save
 * path, which sends a list change instead of the whole field. `init` must run first, because
 * saving reads the shared `context`.
 */
import type { CaseBundle, CaseBundleCase } from '../../src/shared/cases/case-bundle.ts';
import { type ListChange, splitReferences } from '../../src/shared/cases/list-change.ts';
import { caseChannels } from '../../src/shared/channels/cases.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { followCase, onCaseLoaded } from '../page/open-case.ts';
import { onSettleEdits } from '../page/pending-edits.ts';
import { qelTagChipsUi, showRefSaved } from '../page/tag-chips.ts';
import { saveToCase, withCase } from './case-changes.ts';

type Field = keyof CaseBundleCase['refs'];
/** `other` has no row in the header. */
const FIELDS: readonly Field[] = ['police', 'legal', 'complaint'];

let context: Pick<PageContext, 'api'>;

/** The case's external reference numbers and its tags. */
export const qelCaseReferencesUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLoaded(draw);
    onSettleEdits(qelTagChipsUi.flush);
    onMarkup('data-qel-action', {
      'remove-ref'({ dataset: { refField, ref = '' } }) {
        // Focus moves on before the save, since the clicked button disappears together with its
        // chip.
        el(`ref-${refField}-add`).focus();
        return saveReferences(refField as Field, { remove: [ref] });
      },
    });
    onMarkup('data-qel-keydown', { 'ref-input': handleRefKey });
    onMarkup('data-qel-blur', { 'add-ref': addReference });
  },
});

function draw({ case: { id, refs, tags } }: CaseBundle): void {
  for (const field of FIELDS) {
    const references = splitReferences(refs[field]);
    const chips = [...el(`ref-${field}-chips`).querySelectorAll('.tag-chip')];
    // Both lists are compared as joined text, so chips that already match stay in place and keep
    // the focus. A field with no chips and no references is skipped too.
    if (chips.map(({ textContent }) => textContent).join() === references.join()) continue;
    for (const chip of chips) chip.remove();
    el(`ref-${field}-add`).before(...references.map((reference) => chipOf(field, reference)));
  }
  qelTagChipsUi.draw(id, tags);
}

const chipOf = (field: Field, reference: string): HTMLElement =>
  make(
    'span',
    { class: 'tag-chip' },
    reference,
    make(
      'button',
      {
        type: 'button',
        class: 'tag-remove',
        'aria-label': `Remove ${reference}`,
        'data-qel-action': 'remove-ref',
        'data-ref-field': field,
        'data-ref': reference,
        'data-qel-min-role': caseChannels.caseUpdate.access,
        'data-qel-channel': caseChannels.caseUpdate.name,
      },
      icon('xmark'),
    ),
  );

function handleRefKey(input: HTMLInputElement, event: KeyboardEvent): void {
  if (event.key !== 'Enter' && event.key !== ',') return;
  // Keeps a typed comma out of the input, where it would otherwise start the next reference.
  event.preventDefault();
  void addReference(input);
}

/** Clears the field at once for the next reference, and puts the text back if the save fails. */
async function addReference(input: HTMLInputElement): Promise<void> {
  const text = input.value.trim();
  // This also keeps a blur that follows Enter from adding the same text twice, as it finds the
  // input empty.
  input.value = '';
  if (!text) return;
  const isCurrent = followCase();
  const isStored = await saveReferences(input.dataset.refField as Field, { add: splitReferences(text) });
  // If saving "A" fails after "B" has been typed, the input becomes "A, B". After a switch to
  // another case, the input is left alone.
  if (!isStored && isCurrent()) input.value = [text, input.value].filter(Boolean).join(', ');
}

async function saveReferences(field: Field, change: ListChange): Promise<boolean> {
  const isCurrent = followCase();
  const saved = await saveToCase({
    action: 'Saving the references',
    send: (caseId) => context.api.caseUpdate(caseId, { refs: { [field]: change } }),
    // Lays the returned references over the present ones, so that fields absent from the answer
    // keep their values.
    adopt: (bundle, { refs }) => withCase({ refs: { ...bundle.case.refs, ...refs } })(bundle),
  });
  if (saved && isCurrent()) showRefSaved();
  return saved !== undefined;
}
