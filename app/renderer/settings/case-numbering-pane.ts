/*
 * Edits the rule for numbering new cases and previews the next number. Opening the pane fills the
 * form from the settings, and `shown` keeps that first reading. Each input then asks the host for
 * the next number, which the preview shows and which also goes into the number field unless one
 * was typed there. Saving sends the members that differ from `shown`, plus a typed number, and a
 * successful save fills the form again.
 */
import { caseNumberForm } from '../../src/shared/cases/case-number.ts';
import {
  type CaseNumberingSettings,
  DEFAULT_CASE_NUMBERING_SETTINGS,
  normalizeCaseNumberingSettings,
} from '../../src/shared/settings/case-numbering.ts';
import { readRecord } from '../../src/shared/values/read.ts';
import { changeSetting } from '../page/change-setting.ts';
import { changedMembers } from '../page/changed-members.ts';
import type { PageContext } from '../page/context.ts';
import { confirmAsync } from '../page/dialogs.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { createNewestAnswer } from '../page/newest-answer.ts';
import { followSession } from '../page/session.ts';
import { provideSettingsPane } from './settings-shell.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
/**
 * Bound to the session through followSession. The form draws previews through this one object, so
 * that answers to earlier edits can be discarded.
 */
const newestNumber = createNewestAnswer(followSession);
/** What the form showed first. */
let shown = DEFAULT_CASE_NUMBERING_SETTINGS;
/** The field shows the number that the next case gets. Only a typed number is the administrator's choice. */
let isNextNumberTyped = false;

/** The rule by which new cases are numbered, with a live preview. */
export const qelCaseNumberingUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provideSettingsPane('case-numbering', { open: qelLoadCaseNumberingForm });
    // An input event reaches the field before the pane around it. The number is thus marked as
    // typed and corrected by the time askForPreview reads the form. Values set by code fire no
    // input event, so filling the field doesn't count as typing.
    field('next-seq').addEventListener('input', onNextNumberTyped);
    el('stt-pane-case-numbering').addEventListener('input', askForPreview);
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
  // An answer still under way belongs to the edits that were just discarded and must not draw over
  // the fresh form.
  newestNumber.drop();
  // Read back from the controls instead of taken from `scheme`, so that saving compares two
  // readings of the same form.
  shown = readForm();
  drawPreview(scheme.nextSeq);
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
  // The field is held to what the normalized settings would contain, at every keystroke.
  const valid = String(readForm().nextSeq);
  if (input.value === valid) return;
  input.value = valid;
  if (valid === '1') input.select(); // The next digit then replaces the 1 that an emptied field gets.
}

/**
 * Keeps the number apart from the scheme. Unless it was typed, `chosen` is empty, and spreading it
 * adds neither nextSeq nor nextSeqYear.
 */
function readEdits() {
  const { nextSeq, nextSeqYear, ...scheme } = readForm();
  return { scheme, chosen: isNextNumberTyped ? { nextSeq, nextSeqYear } : {} };
}

/** Asks the host which number the next case would get: another scheme may already have reached a higher one. */
function askForPreview(): void {
  const { scheme, chosen } = readEdits();
  void newestNumber.draw(
    context.api.caseGenerateNumber(undefined, { ...scheme, ...chosen }),
    ({ sequence }) => {
      // The host's number may replace its own earlier proposal, but not one that the administrator
      // has typed.
      if (!isNextNumberTyped) field('next-seq').value = String(sequence);
      drawPreview(sequence);
    },
    (error) => {
      console.error('The next case number could not be read.', error);
      el('cn-preview').textContent = '—';
    },
  );
}

/**
 * Writes the number with the scheme that the form holds now. Only the sequence comes from the
 * caller.
 */
function drawPreview(sequence: number): void {
  const scheme = readForm();
  const number = caseNumberForm(scheme, new Date().getFullYear()).write(sequence);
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
  const { scheme, chosen } = readEdits();
  // Members left as first shown are not part of the change, so `store` keeps whatever is stored
  // for them by then.
  if (await store({ ...changedMembers(scheme, shown), ...chosen }))
    context.showToast('Case numbering scheme saved.', 'success');
}

async function caseNumberingReset(): Promise<void> {
  if (!(await confirmAsync('Reset case numbering to defaults?'))) return;
  // The whole set of defaults is stored, its number included, whether or not one was typed.
  if (await store(DEFAULT_CASE_NUMBERING_SETTINGS))
    context.showToast('Case numbering reset to defaults.', 'info');
}

/**
 * Merges the change into the stored record, without the stored number and its year. Both come back
 * only if the change has them: { digits: 4, nextSeq: 12 } changed by { digits: 5 } becomes {
 * digits: 5 }. Resolves to whether it was stored.
 */
async function store(change: Partial<CaseNumberingSettings>): Promise<boolean> {
  const isStored = await changeSetting('case_numbering', 'Saving the case numbering', (stored) => {
    const { nextSeq: _computed, nextSeqYear: _ofThisYear, ...scheme } = readRecord(stored);
    return { ...scheme, ...change };
  });
  // Makes the saved values the new basis for comparison and forgets that a number was typed. After
  // a failure the edits stay in the form.
  if (isStored) qelLoadCaseNumberingForm();
  return isStored;
}
