import type { CaseBundle, CaseBundleCase } from '../../src/shared/cases/case-bundle.ts';
import { caseChannels } from '../../src/shared/channels/cases.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { followCase, onCaseLoaded } from '../page/open-case.ts';
import { onSettleEdits } from '../page/pending-edits.ts';
import { qelTagChipsUi, showRefSaved } from '../page/tag-chips.ts';
import { saveWithinCase } from './case-changes.ts';

type Field = keyof CaseBundleCase['refs'];
/** Those that have a row. */
const FIELDS: readonly Field[] = ['police', 'legal', 'complaint'];

let context: Pick<PageContext, 'state'>;
/** One change after the other, so that each builds on the one before. */
let lastChange = Promise.resolve(true);

/** Under which numbers others know the case, and its tags. */
export const qelCaseReferencesUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLoaded(draw);
    onSettleEdits(() => lastChange);
    onSettleEdits(qelTagChipsUi.flush);
    onMarkup('data-qel-action', {
      'remove-ref': ({ dataset: { refField, ref } }) =>
        changeReferences(refField as Field, (all) => all.filter((one) => one !== ref)),
    });
    onMarkup('data-qel-keydown', { 'ref-input': handleRefKey });
    onMarkup('data-qel-blur', { 'add-ref': addReference });
  },
});

/** A field holds its references in one text. */
const referencesIn = (text: string): readonly string[] =>
  text
    .split(',')
    .map((one) => one.trim())
    .filter(Boolean);

function draw({ case: { id, refs, tags } }: CaseBundle): void {
  for (const field of FIELDS) {
    const references = referencesIn(refs[field]);
    const chips = [...el(`ref-${field}-chips`).querySelectorAll('.tag-chip')];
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
  event.preventDefault();
  addReference(input);
}

/** The field is free for the next one at once; what can't be stored comes back. */
async function addReference(input: HTMLInputElement): Promise<void> {
  const reference = input.value.trim();
  input.value = '';
  if (!reference) return;
  const isCurrent = followCase();
  const isStored = await changeReferences(input.dataset.refField as Field, (all) =>
    all.includes(reference) ? all : [...all, reference],
  );
  if (!isStored && isCurrent()) input.value = [reference, input.value].filter(Boolean).join(', ');
}

function changeReferences(
  field: Field,
  change: (all: readonly string[]) => readonly string[],
): Promise<boolean> {
  const isCurrent = followCase();
  lastChange = lastChange.then(() => isCurrent() && saveReferences(field, change));
  return lastChange;
}

async function saveReferences(
  field: Field,
  change: (all: readonly string[]) => readonly string[],
): Promise<boolean> {
  const refs = context.state.bundle?.case.refs;
  if (!refs) return false;
  const before = referencesIn(refs[field]);
  if (change(before).length === before.length) return true;
  const saved = await saveWithinCase('Saving the references', (stored) => ({
    refs: { ...stored.refs, [field]: change(referencesIn(stored.refs[field])).join(', ') },
  }));
  if (saved) showRefSaved();
  return saved !== undefined;
}
