/*
 * Fills a case form's selects, priority cards and classification rows from the settings, and reads
 * the form back as trimmed texts. The field names tie the two halves together: they find the
 * selects, name the radio buttons and become the keys of the result. A radio group in which
 * nothing is checked has no key there, because FormData leaves it out.
 */
import type { CaseBundleCase } from '../../src/shared/cases/case-bundle.ts';
import { PRIORITIES } from '../../src/shared/cases/priorities.ts';
import { readList, readRecord, readText } from '../../src/shared/values/read.ts';
import { icon, make } from '../page/elements.ts';
import type { PageState } from '../page/state.ts';
import {
  asChoice,
  getCaseTypeOptions,
  locationChoices,
  setSelectWithBlank,
} from '../settings/settings-options.ts';
import { priorityChipClass } from './case-state.ts';

type Chosen = Pick<CaseBundleCase, 'locationCode' | 'type' | 'priority' | 'classificationCode'>;

/** Fills the choices that the New Case and Edit Case Details forms share, and selects the given values. */
export function fillCaseChoices(
  form: HTMLFormElement,
  settings: PageState['settings'],
  { locationCode, type, priority, classificationCode }: Chosen,
  blank?: string,
): void {
  // The form must contain selects named `locationCode` and `type`; the cast hides a missing one
  // from the type checker.
  const select = (name: keyof Chosen) => form.elements.namedItem(name) as HTMLSelectElement;
  setSelectWithBlank(select('locationCode'), locationChoices(settings), locationCode, blank);
  setSelectWithBlank(select('type'), getCaseTypeOptions(settings).map(asChoice), type, blank);

  // The given priority is put in upper case before it is compared with the codes. One that matches
  // no code leaves all cards unchecked.
  const cards = PRIORITIES.map(({ code, label }) =>
    make(
      'label',
      { class: `choice ${priorityChipClass(code)}` },
      radio('priority', code, priority.toUpperCase()),
      icon('flag'),
      label,
    ),
  );
  form.querySelector('.priority-cards')?.replaceChildren(...cards);
  // The classifications in the settings are read as unknown data, so each entry goes through the
  // readers before its members are used.
  const rows = readList(settings.classifications).map((one) =>
    createClassificationRow(readRecord(one), classificationCode),
  );
  form.querySelector('.classification-rows')?.replaceChildren(...rows);
}

function createClassificationRow(
  { code: given, label, desc }: Readonly<Record<string, unknown>>,
  chosen: string,
): HTMLElement {
  const code = readText(given);
  return make(
    'label',
    { class: 'choice' },
    radio('classificationCode', code, chosen),
    make('span', { class: 'mono' }, code),
    make('span', {}, readText(label)),
    make('span', { class: 'muted' }, readText(desc)),
    icon('check'),
  );
}

/**
 * Sets `checked` as a property, because as an HTML attribute its mere presence would check the
 * button, whatever its value.
 */
const radio = (name: keyof Chosen, value: string, chosen: string): HTMLElement =>
  Object.assign(make('input', { type: 'radio', name, value }), { checked: value === chosen });

/** The form's trimmed values by field name. The names are members of the case record. */
export const textsIn = (form: HTMLFormElement): Readonly<Record<string, string>> =>
  Object.fromEntries([...new FormData(form)].map(([name, value]) => [name, String(value).trim()]));
