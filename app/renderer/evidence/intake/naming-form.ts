/** The naming form of File Intake: reads it, fills it and locks it. */
import { sanitizeToken } from '../../../src/shared/evidence/name-template.ts';
import { type IntakeConfig, normalizeCompact24Hour } from '../../../src/shared/evidence/proposed-name.ts';
import { el, setSwitch } from '../../page/elements.ts';
import type { PageState } from '../../page/state.ts';
import { showToast } from '../../page/toasts.ts';
import { codeChoices, locationChoices, setSelectWithBlank } from '../../settings/settings-options.ts';

const FIELDS = {
  location: 'in-location',
  caseFolder: 'in-case',
  desc: 'in-desc',
  date: 'in-date',
  time: 'in-time',
  docType: 'in-doctype',
  initials: 'in-initials',
  priority: 'in-priority',
  classification: 'in-class',
} as const;

const SWITCHES = {
  includeTime: 'in-time-toggle',
  autoSequence: 'in-seq-toggle',
  autoFolders: 'in-folder-toggle',
} as const;

const field = (name: keyof typeof FIELDS) => el<HTMLInputElement | HTMLSelectElement>(FIELDS[name]);
const textOf = (name: keyof typeof FIELDS): string => field(name).value.trim();
const isOn = (name: keyof typeof SWITCHES): boolean => el(SWITCHES[name]).ariaChecked === 'true';

export const getIntakeConfigFromForm = (): IntakeConfig => ({
  location: textOf('location'),
  caseFolder: sanitizeToken(textOf('caseFolder')),
  desc: textOf('desc'),
  date: textOf('date'),
  time: textOf('time'),
  docType: textOf('docType'),
  initials: sanitizeToken(textOf('initials')),
  priority: textOf('priority'),
  classification: textOf('classification'),
  includeTime: isOn('includeTime'),
  autoSequence: isOn('autoSequence'),
  autoFolders: isOn('autoFolders'),
});

export function documentTypeChoices({ doc_types }: PageState['settings']) {
  const configured = codeChoices(doc_types);
  return configured.length ? configured : [{ value: 'DOC', label: 'DOC — Document' }];
}

/** The code that a name gets when no document type is chosen. */
export const defaultDocumentType = ({ doc_types }: PageState['settings']): string =>
  codeChoices(doc_types)[0]?.value ?? 'EVD';

/** Offers what the settings hold now, and shows the values. A code that no list offers leaves its list blank. */
export function fillNamingForm(values: IntakeConfig, settings: PageState['settings']): void {
  const select = (name: keyof typeof FIELDS) => field(name) as HTMLSelectElement;
  setSelectWithBlank(select('location'), locationChoices(settings), '');
  setSelectWithBlank(select('priority'), codeChoices(settings.priority_tags), '');
  setSelectWithBlank(select('classification'), codeChoices(settings.classifications), '');
  setSelectWithBlank(select('docType'), documentTypeChoices(settings), '', '');
  select('docType').options[0]?.setAttribute('hidden', '');
  for (const [name, id] of Object.entries(FIELDS)) {
    el<HTMLInputElement>(id).value = values[name as keyof typeof FIELDS];
  }
  for (const [name, id] of Object.entries(SWITCHES)) setSwitch(el(id), values[name as keyof typeof SWITCHES]);
  field('time').setCustomValidity('');
}

/** Folder Structure stays usable: it has no part in the name. */
export function setNamingFormLocked(isLocked: boolean): void {
  for (const id of [...Object.values(FIELDS), SWITCHES.includeTime, SWITCHES.autoSequence]) {
    el<HTMLInputElement>(id).disabled = isLocked;
  }
}

/** Returns whether the form's time may go into a name, and tells the user if it may not. */
export function validateIntake24HourTime(): boolean {
  const time = textOf('time');
  const isValid = !isOn('includeTime') || normalizeCompact24Hour(time) === time;
  field('time').setCustomValidity(isValid ? '' : 'Enter a valid 24-hour time from 0000 to 2359.');
  if (isValid) return true;
  if (field('time').checkVisibility()) field('time').reportValidity();
  showToast('Enter a valid 24-hour File Intake time from 0000 to 2359.', 'warning');
  return false;
}
