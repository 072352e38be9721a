import { caseNumberForm } from '../../src/shared/cases/case-number.ts';
import {
  type CaseNumberingSettings,
  DEFAULT_CASE_NUMBERING_SETTINGS,
  normalizeCaseNumberingSettings,
} from '../../src/shared/settings/case-numbering.ts';
import { changeSetting } from '../page/change-setting.ts';
import type { PageContext } from '../page/context.ts';
import { confirmAsync } from '../page/dialogs.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { provideSettingsPane } from './settings-shell.ts';

let context: Pick<PageContext, 'state' | 'showToast'>;
/** The field shows the number that the next case gets. Only a typed number is the administrator's choice. */
let isNextNumberTyped = false;

/** The rule by which new cases are numbered, with a live preview. */
export const qelCaseNumberingUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provideSettingsPane('case-numbering', { open: qelLoadCaseNumberingForm });
    field('next-seq').addEventListener('input', onNextNumberTyped);
    el('stt-pane-case-numbering').addEventListener('input', drawPreview);
    onMarkup('data-qel-action', {
      'case-numbering-save': caseNumberingSave,
      'case-numbering-reset': caseNumberingReset,
    });
  },
});

const field = (name: string) => el<HTMLInputElement>(`cn-${name}`);

function qelLoadCaseNumberingForm(): void {
  const scheme = normalizeCaseNumberingSettings(context.state.settings.case_numbering);
  field('prefix').value = scheme.prefix;
  field('year').value = scheme.yearFormat;
  field('digits').value = String(scheme.digits);
  field('sep').value = scheme.separator;
  field('next-seq').value = String(scheme.nextSeq);
  field('reset-year').value = scheme.resetOnYear ? 'yes' : 'no';
  isNextNumberTyped = false;
  drawPreview();
}

const readForm = (): CaseNumberingSettings =>
  normalizeCaseNumberingSettings({
    prefix: field('prefix').value,
    yearFormat: field('year').value,
    digits: field('digits').value,
    separator: field('sep').value,
    resetOnYear: field('reset-year').value === 'yes',
    nextSeq: field('next-seq').value,
    nextSeqYear: new Date().getFullYear(),
  });

function onNextNumberTyped(): void {
  isNextNumberTyped = true;
  const input = field('next-seq');
  const valid = String(readForm().nextSeq);
  if (input.value === valid) return;
  input.value = valid;
  if (valid === '1') input.select(); // The next digit then replaces the 1 that an emptied field gets.
}

function drawPreview(): void {
  const scheme = readForm();
  const number = caseNumberForm(scheme, new Date().getFullYear()).write(scheme.nextSeq);
  Object.assign(el('cn-preview'), {
    textContent: number,
    ariaLabel: `Case number preview: ${number}`,
    title: scheme.resetOnYear
      ? 'Preview uses the current Next Number and will reset to 1 on year change.'
      : 'Preview uses the current Next Number and continues across years.',
  });
  el('cn-preview-desc').textContent = scheme.resetOnYear
    ? 'Updates live as you change the scheme. Next Number resets to 1 on year change.'
    : 'Updates live as you change the scheme. Next Number continues across years.';
}

async function caseNumberingSave(): Promise<void> {
  const { nextSeq, nextSeqYear, ...scheme } = readForm();
  const chosen = isNextNumberTyped && { nextSeq, nextSeqYear };
  if (await store({ ...scheme, ...chosen })) context.showToast('Case numbering scheme saved.', 'success');
}

async function caseNumberingReset(): Promise<void> {
  if (!(await confirmAsync('Reset case numbering to defaults?'))) return;
  if (await store(DEFAULT_CASE_NUMBERING_SETTINGS))
    context.showToast('Case numbering reset to defaults.', 'info');
}

async function store(scheme: Partial<CaseNumberingSettings>): Promise<boolean> {
  const isStored = await changeSetting('case_numbering', 'Saving the case numbering', () => scheme);
  if (isStored) qelLoadCaseNumberingForm();
  return isStored;
}
