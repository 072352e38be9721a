import { numberParties, SHORT_NAMES, withNumber } from '../../src/shared/cases/namesakes.ts';
import type { CasePerson } from '../../src/shared/cases/parties.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import {
  canOpenFile,
  type DraftContent,
  type StatementRecord,
} from '../../src/shared/statements/statement-record.ts';
import { surnameFirst } from '../cases/case-snapshot.ts';
import { noteIn } from '../cases/note-html.ts';
import { showNote, showPlaceholder } from '../cases/note-lines.ts';
import { el } from '../page/elements.ts';
import { providerLabel, statusChip } from './statement-words.ts';
import { collectTakenAt, splitLocalInputValue, zoneOf } from './taken-at.ts';

const FIELD_IDS = {
  providerName: 'provider',
  providerRole: 'role',
  statementForm: 'form',
  method: 'method',
  location: 'location',
  language: 'language',
  interpreterName: 'interpreter',
  signatureMethod: 'signature-method',
  signerName: 'signer',
} as const;
const FIELDS = Object.keys(FIELD_IDS) as (keyof typeof FIELD_IDS)[];

/**
 * One revision with its own controls. The controls are filled once and never rewritten, and neither text nor undo
 * history can pass from one revision to the next.
 */
export interface Sheet {
  readonly element: HTMLElement;
  /** The revision as the host last returned it. */
  record: StatementRecord;
  /** Identifies the last save that was sent from this sheet. */
  lastSaveId?: string;
}

/** Searches the sheet, not the page: a sheet with unsaved edits outlasts the case's view. */
export const partOf = <Kind extends HTMLElement = HTMLInputElement>({ element }: Sheet, name: string): Kind =>
  element.querySelector(`#statement-${name}`) as Kind;

export function createSheet(record: StatementRecord): Sheet {
  const markup = document.importNode(el<HTMLTemplateElement>('statement-sheet-markup').content, true);
  const sheet = { element: markup.firstElementChild as HTMLElement, record };
  const { status, signatureStatus, sourceKind } = record;
  const part = (name: string) => partOf(sheet, name);

  const revision = String(record.revisionNumber).padStart(2, '0');
  part('title').textContent = `${record.statementLabel} Revision ${revision}`;
  part('status').append(statusChip(signatureStatus === 'none' ? status : signatureStatus));
  for (const field of FIELDS) showValue(part(FIELD_IDS[field]), record[field]);
  const { date, time } = splitLocalInputValue(record.takenAt);
  part('taken-date').value = date;
  part('taken-time').value = time;
  showNote(part('editor'), record.bodyHtml);
  showTypedState(sheet);

  part('original').hidden = sourceKind !== 'attached';
  part('original-name').textContent = showHiddenControls(record.originalName ?? '');
  part('editor').hidden = sourceKind === 'attached';
  part('toolbar').hidden = sourceKind === 'attached' || status !== 'draft';
  for (const name of ['void-btn', 'finalize-btn']) part(name).hidden = status !== 'draft';
  for (const name of ['amend-btn', 'export-btn']) part(name).hidden = status !== 'finalized';
  part('wet-copy-btn').hidden = signatureStatus !== 'pending_wet';
  part('open-copy-btn').hidden = !record.signedCopySha256;
  part('open-original-btn').hidden = !canOpenFile(record.originalName);
  if (status !== 'draft') removeHints(sheet.element);
  if (signatureStatus === 'signed_wet') endPendingSignature(sheet);
  return sheet;
}

/** A stored value that isn't among a field's choices becomes an extra one, or the next save would clear it. */
function showValue(control: HTMLInputElement | HTMLSelectElement, value: string): void {
  control.value = value;
  if (control instanceof HTMLSelectElement && control.value !== value) {
    control.add(new Option(value, value, false, true));
  }
}

/** The choice of the draft says that the signature is pending. */
function endPendingSignature(sheet: Sheet): void {
  const [chosen] = partOf<HTMLSelectElement>(sheet, 'signature-method').selectedOptions;
  if (chosen) chosen.textContent = 'Wet signature';
}

/** In a record that can't be edited, a hint in an empty field would read like an entry. */
function removeHints(element: HTMLElement): void {
  for (const field of element.querySelectorAll('input')) field.placeholder = '';
  for (const option of element.querySelectorAll('#statement-fields option[value=""]'))
    option.textContent = '';
}

/** Updates what follows the typing: the provider in the header, the zone of the time and the editor's placeholder. */
export function showTypedState(sheet: Sheet): void {
  showText(sheet, 'provider-line', providerLabel(partOf(sheet, 'provider').value));
  showText(sheet, 'taken-zone', zoneOf(readTakenAt(sheet) ?? ''));
  showPlaceholder(partOf(sheet, 'editor'));
}

/** Keeps the text node: the browser ends a step of undo whenever a node is removed, which would be at every letter. */
export function showText(sheet: Sheet, name: string, text: string): void {
  const part = partOf(sheet, name);
  const node = part.firstChild;
  if (!(node instanceof Text)) part.textContent = text;
  else if (node.data !== text) node.data = text;
}

export function syncEditability(sheet: Sheet, isLocked: boolean): void {
  const isEditable = sheet.record.status === 'draft' && !isLocked;
  for (const name of ['fields', 'toolbar']) partOf(sheet, name).disabled = !isEditable;
  partOf(sheet, 'editor').dataset.qelEditable = String(isEditable && sheet.record.sourceKind === 'authored');
}

/** A linked person who has left the case stays a choice, so that a save never drops the link unasked. */
export function renderProviderPerson(sheet: Sheet, people: readonly CasePerson[]): void {
  const picker = partOf<HTMLSelectElement>(sheet, 'provider-person');
  const { providerEntityType, providerEntityId } = sheet.record;
  const stored = providerEntityType === 'person' ? providerEntityId : '';
  const chosen = picker.length ? picker.value : stored;
  const numbers = numberParties('people', people);
  const choices = people.map(({ id, role, ...person }, place) => {
    const name = withNumber(SHORT_NAMES.people(person), numbers[place]) || `Person ${id}`;
    return new Option(role ? `${name} (${role})` : name, String(id));
  });
  if (chosen && !choices.some(({ value }) => value === chosen)) {
    choices.push(new Option('Linked person is no longer in this case', chosen));
  }
  picker.replaceChildren(new Option('Not linked', ''), ...choices);
  picker.value = chosen;
}

/**
 * Suggests the linked person's name as the provider, unless a name is typed already. The paper shows nothing else of the
 * link, so the name has the number that tells namesakes apart.
 */
export function chooseProviderPerson(sheet: Sheet, people: readonly CasePerson[]): void {
  const place = people.findIndex(({ id }) => String(id) === partOf(sheet, 'provider-person').value);
  const person = people[place];
  const provider = partOf(sheet, 'provider');
  if (!person || provider.value.trim()) return;
  provider.value = withNumber(surnameFirst(person), numberParties('people', people)[place]);
}

/** Returns null for an incomplete date and time, and marks the time field accordingly. */
export function readTakenAt(sheet: Sheet): string | null {
  const [date, time] = [partOf(sheet, 'taken-date'), partOf(sheet, 'taken-time')];
  const takenAt = date.validity.badInput
    ? null
    : collectTakenAt(date.value, time.value, sheet.record.takenAt);
  time.setCustomValidity(takenAt === null ? 'Enter a date and 24-hour time in HH:mm format.' : '');
  time.ariaInvalid = String(takenAt === null);
  return takenAt;
}

/** The draft as its controls hold it, without `takenAt` while the date and time are incomplete. */
export function collectPatch(sheet: Sheet): Partial<DraftContent> {
  const takenAt = readTakenAt(sheet);
  const personId = partOf(sheet, 'provider-person').value;
  return {
    ...Object.fromEntries(FIELDS.map((field) => [field, partOf(sheet, FIELD_IDS[field]).value])),
    providerEntityType: personId && 'person',
    providerEntityId: personId,
    ...(takenAt !== null && { takenAt }),
    bodyHtml:
      sheet.record.sourceKind === 'authored' ? noteIn(partOf(sheet, 'editor')) : sheet.record.bodyHtml,
  };
}
