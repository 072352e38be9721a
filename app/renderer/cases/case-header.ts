/*
 * Draws the head of the case view and saves the changes made in it. The title is a display element
 * that gives way to an input; leaving the input saves the title, and Enter and Escape are handled
 * by way of that same blur. `titleBefore` holds the title the user started from, which goes to the
 * host as the expected one. Each investigator select saves its own field as soon as it changes.
 */
import type { CaseBundle, CaseBundleCase } from '../../src/shared/cases/case-bundle.ts';
import { UNTITLED_CASE } from '../../src/shared/cases/case-title.ts';
import { PRIORITIES } from '../../src/shared/cases/priorities.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon } from '../page/elements.ts';
import { isBeingChosen } from '../page/keyboard-choices.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseSections } from '../page/open-case.ts';
import {
  asChoice,
  getUserDisplayOptions,
  lookupLocationName,
  setSelectWithBlank,
} from '../settings/settings-options.ts';

import { assertCaseEditable, saveCaseTexts } from './case-changes.ts';
import { priorityChipClass } from './case-state.ts';
import { formatDueDate } from './due-date.ts';

let context: Pick<PageContext, 'state' | 'showToast'>;
/**
 * The save begun by the latest blur. Enter waits for it before it decides where the focus belongs.
 */
let titleSave = Promise.resolve();
/** The title that the user has begun to change; undefined after a refusal, which has named the present one. */
let titleBefore: string | undefined;

/** The title, number, priority and investigators at the top of the case view. */
export const qelCaseHeroUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseSections(({ case: record }) => [record, context.state.settings], draw);
    onMarkup('data-qel-action', { 'case-edit-title': caseEditTitle });
    onMarkup('data-qel-keydown', { 'case-title': handleTitleKey });
    onMarkup('data-qel-blur', {
      'case-save-title'(input: HTMLInputElement) {
        titleSave = caseSaveTitle(input);
        return titleSave;
      },
    });
    onMarkup('data-qel-change', { 'case-investigator': saveInvestigator });
  },
});

function draw({ case: record }: CaseBundle): void {
  const { settings } = context.state;
  el('case-title-display').textContent = record.title;
  // The placeholder is kept apart from the text content, because `caseEditTitle` copies that text
  // into the input: an untitled case must open with an empty input.
  el('case-title-display').dataset.placeholder = UNTITLED_CASE;
  titleInput().placeholder = UNTITLED_CASE;
  el('case-number-display').textContent = record.caseNo;
  el('case-meta-investigator').textContent = record.investigator || 'Unassigned';
  el('case-meta-location').textContent = lookupLocationName(record.locationCode, settings) || '-';
  el('case-meta-type').textContent = record.type || '-';
  drawPriority(record.priority);
  drawRetention(record);

  const names = getUserDisplayOptions(settings).map(asChoice);
  for (const select of document.querySelectorAll<HTMLSelectElement>('select[data-case-field]')) {
    // A redraw can come while the user is choosing in this select, and setting its value then
    // would disturb the choice.
    if (isBeingChosen(select)) continue;
    setSelectWithBlank(select, names, record[select.dataset.caseField as InvestigatorField], 'None');
  }
}

function drawPriority(priority: string): void {
  // An unknown priority is drawn as the third entry of the list, so the badge has a label and a
  // colour in any case.
  const known = PRIORITIES.find(({ code }) => code === priority.toUpperCase()) ?? PRIORITIES[2];
  const badge = el('case-priority-badge');
  badge.className = `case-inline-select ${priorityChipClass(known.code)}`;
  badge.replaceChildren(icon('flag'), known.label);
}

function drawRetention({ purgeDueAt }: CaseBundleCase): void {
  el('case-retention-info').hidden = !purgeDueAt;
  // An empty date makes the whole expression empty, which also clears the text of the case shown
  // before.
  el('case-purge-due').textContent = purgeDueAt && `Purge due: ${formatDueDate(purgeDueAt)}`;
}

const titleInput = (): HTMLInputElement => el<HTMLInputElement>('case-title-input');

function caseEditTitle(display: HTMLElement): void {
  if (!assertCaseEditable()) return;
  const input = titleInput();
  titleBefore = display.textContent ?? '';
  input.value = titleBefore;
  // The input must be visible before it is focused, since a hidden element can't take the focus.
  setEditing(input, display, true);
  input.focus();
  input.select();
}

function setEditing(input: HTMLElement, display: HTMLElement, isEditing: boolean): void {
  input.hidden = !isEditing;
  display.hidden = isEditing;
}

async function handleTitleKey(input: HTMLElement, event: KeyboardEvent): Promise<void> {
  const display = el('case-title-display');
  if (event.key === 'Escape') {
    // Hidden before the focus moves, so that the blur finds a hidden input in `caseSaveTitle`,
    // which then returns without saving.
    setEditing(input, display, false);
    display.focus();
  } else if (event.key === 'Enter') {
    event.preventDefault(); // Otherwise this Enter would activate the title when the focus moves there.
    input.blur();
    // The blur has set `titleSave` by now, so this waits for the save of this very Enter and not
    // for an earlier one.
    await titleSave;
    // The body is active only if the user has not moved on to another element during the save.
    // After a failure the input is still open and gets the focus back.
    if (document.activeElement === document.body) (input.hidden ? display : input).focus();
  }
}

/** The input closes once the title is stored; after a failure it keeps the typed text. */
async function caseSaveTitle(input: HTMLInputElement): Promise<void> {
  if (input.hidden) return;
  const display = el('case-title-display');
  const title = input.value.trim();
  // Comparing with `titleBefore` too protects a colleague's change. If the user opens "A", leaves
  // it as it is, and a redraw meanwhile shows "B", then "A" differs from the display but is not
  // saved over "B".
  if (title && title !== display.textContent && title !== titleBefore) {
    const shown = { title: titleBefore ?? display.textContent ?? '' };
    const saved = await saveCaseTexts('Saving the title', { title }, shown);
    // Becomes the new starting point after a success. After a failure it is undefined, so the next
    // attempt expects the title displayed by then, and the same text can be sent again.
    titleBefore = saved && title;
    if (!saved) return;
    display.textContent = title;
    if (input === document.activeElement || input.value.trim() !== title) return; // The user is still typing.
  }
  // Also reached when there was nothing to save: an emptied input closes and the old title stays.
  setEditing(input, display, false);
}

type InvestigatorField = 'investigator' | 'secondaryInvestigator' | 'finalReviewer';

async function saveInvestigator({ dataset, value }: HTMLSelectElement): Promise<void> {
  const { bundle } = context.state;
  if (!bundle) return;
  // Sends only the field of this select. There is no check of the lock here, because `saveToCase`
  // makes it before sending.
  const change = { [dataset.caseField as InvestigatorField]: value };
  const saved = await saveCaseTexts('Saving the investigator details', change, bundle.case);
  if (saved) context.showToast('Investigator details updated', 'success');
}
