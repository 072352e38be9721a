/*
 * Builds the form controls of a party from its field descriptions and reads the values back out of
 * them. Writing and reading meet only in the element ids that idOf derives from a field's key, so
 * a key has to be unique among the fields shown together. A role takes two elements, a select and
 * a text field whose id ends in "-custom", and the two are merged into one value on reading. A
 * half-typed date reads as an empty text, so reportInvalidField has to run before readFields for
 * the user to hear of it.
 */
import { formatLocalDateTimeInput } from '../../src/shared/values/local-date.ts';
import { readText } from '../../src/shared/values/read.ts';
import { el, make } from '../page/elements.ts';
import { asChoice, setSelectWithBlank } from '../settings/settings-options.ts';
import { amountText, NOT_AN_AMOUNT, readAmount } from './amounts.ts';
import { PARTY_GATE } from './party-changes.ts';
import type { Party, PartyField } from './party-kinds.ts';

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

const OTHER = 'Other';

const idOf = ({ key }: PartyField): string => `pa-detail-${key}`;

/** The control for one member of a party, with its label. */
export function fieldOf(field: PartyField, party: Party): HTMLElement {
  const { key, label, control } = field;
  if (control === 'checkbox') {
    const box = make('input', {
      ...PARTY_GATE,
      type: control,
      id: idOf(field),
      checked: party[key] === true,
    });
    return make('label', { class: 'check-line' }, box, label);
  }
  // Missing values and other falsy ones, 0 included, show as an empty control.
  const value = readText(party[key] || '');
  const controls = control === 'role' ? roleControls(field, value) : [controlOf(field, value)];
  return make('div', { class: 'field' }, make('label', { for: idOf(field) }, label), ...controls);
}

function controlOf(field: PartyField, value: string): Control {
  const { control = 'text', placeholder, options = [] } = field;
  const attributes = { ...PARTY_GATE, id: idOf(field), placeholder };
  if (control === 'textarea') return make('textarea', attributes, value);
  if (control === 'select') {
    const select = make('select', attributes);
    setSelectWithBlank(select, options.map(asChoice), value, '— Select —');
    return select;
  }
  if (control === 'amount')
    return make('input', { ...attributes, inputmode: 'decimal', value: amountText(value) });
  return make('input', {
    ...attributes,
    type: control,
    value: control === 'datetime-local' ? formatLocalDateTimeInput(value) : value,
  });
}

/** A role that isn't among the options is shown as "Other" with a text field. */
function roleControls(field: PartyField, value: string): readonly HTMLElement[] {
  const { options = [] } = field;
  // With "Plumber" stored and not among the options, the select shows "Other" and the text field
  // "Plumber". A stored "Other" is itself an option, so the text field is shown but empty.
  const isDescribed = value !== '' && !options.includes(value);
  const select = make('select', { ...PARTY_GATE, id: idOf(field), 'data-qel-input': 'pa-role-select' });
  setSelectWithBlank(select, options.map(asChoice), isDescribed ? OTHER : value, '— Select role —');
  const description = make('input', {
    ...PARTY_GATE,
    id: `${idOf(field)}-custom`,
    placeholder: 'Describe role…',
    'aria-label': 'Describe role',
    value: isDescribed ? value : '',
    hidden: select.value !== OTHER,
  });
  return [select, description];
}

/**
 * Applies the same rule as roleControls once the user picks another role. The typed description
 * stays in the hidden field, but readField ignores it unless "Other" is selected.
 */
export function showRoleDescription({ id, value }: HTMLSelectElement): void {
  el(`${id}-custom`).hidden = value !== OTHER;
}

/** Points the user to the first half-typed date or unreadable amount. Returns whether there is one. */
export function reportInvalidField(body: Element): boolean {
  const inputs = [...body.querySelectorAll('input')];
  for (const input of inputs.filter(({ inputMode }) => inputMode === 'decimal')) {
    // A custom validity stays until it is replaced, so a readable amount has to clear it with an
    // empty text. Otherwise a corrected amount would still count as invalid.
    input.setCustomValidity(readAmount(input.value) === undefined ? NOT_AN_AMOUNT : '');
    input.ariaInvalid = input.validity.customError ? 'true' : null;
  }
  // The browser sets badInput itself for a date that is only partly filled in.
  const invalid = inputs.find(({ validity }) => validity.badInput || validity.customError);
  invalid?.reportValidity();
  return invalid !== undefined;
}

/** The controls' current values by field key. `body` holds the controls, and needn't be in the document. */
export const readFields = (fields: readonly PartyField[], body: Element): Party =>
  Object.fromEntries(fields.map((field) => [field.key, readField(field, body)]));

function readField(field: PartyField, body: Element): string | boolean {
  // The id goes into the selector unescaped, so a field's key may hold only characters that a CSS
  // id selector allows.
  const find = (id: string) => body.querySelector(`#${id}`) as HTMLInputElement;
  const control = find(idOf(field));
  if (field.control === 'checkbox') return control.checked;
  const value = control.value.trim();
  if (field.control !== 'role' || value !== OTHER) return value;
  // "Other" with the description "Plumber" is stored as plain "Plumber", which roleControls splits
  // again. An empty description leaves "Other".
  return find(`${idOf(field)}-custom`).value.trim() || OTHER;
}
