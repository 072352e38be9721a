import { formatLocalDateTimeInput } from '../../src/shared/values/local-date.ts';
import { readText } from '../../src/shared/values/read.ts';
import { el, make } from '../page/elements.ts';
import { asChoice, setSelectWithBlank } from '../settings/settings-options.ts';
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
  return make('input', {
    ...attributes,
    type: control,
    value: control === 'datetime-local' ? formatLocalDateTimeInput(value) : value,
    ...(control === 'number' && { min: 0, step: 0.01 }),
  });
}

/** A role in the user's own words stands beside "Other". */
function roleControls(field: PartyField, value: string): readonly HTMLElement[] {
  const { options = [] } = field;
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

export function showRoleDescription({ id, value }: HTMLSelectElement): void {
  el(`${id}-custom`).hidden = value !== OTHER;
}

/** What the controls hold now, by the keys of their fields. */
export const readFields = (fields: readonly PartyField[]): Party =>
  Object.fromEntries(fields.map((field) => [field.key, readField(field)]));

function readField(field: PartyField): string | boolean {
  const control = el<HTMLInputElement>(idOf(field));
  if (field.control === 'checkbox') return control.checked;
  const value = control.value.trim();
  if (field.control !== 'role' || value !== OTHER) return value;
  return el<HTMLInputElement>(`${idOf(field)}-custom`).value.trim() || OTHER;
}
