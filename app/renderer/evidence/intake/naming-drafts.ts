/**
 * One draft of naming values per file, so that they come back when the user returns to it. The form always holds the
 * values of one file, `formItem`; drafts last until the case is left, also over a workstation lock.
 */
import type { EvidenceItem } from '../../../src/shared/cases/evidence-item.ts';
import { initialsInNames, sanitizeToken } from '../../../src/shared/evidence/name-template.ts';
import {
  deriveEvidenceDateTime,
  type IntakeConfig,
  qelGetMergedFileNamingSettings,
  splitSourceName,
  valuesInName,
} from '../../../src/shared/evidence/proposed-name.ts';
import { changedMembers } from '../../page/changed-members.ts';
import type { PageContext } from '../../page/context.ts';
import { onCaseLeft } from '../../page/open-case.ts';
import { onFindKept } from '../../page/pending-edits.ts';
import { currentSession, getCurrentUser, isLocked, onOtherUser } from '../../page/session.ts';
import type { PageState } from '../../page/state.ts';
import { getNormalizedLocations, matchLocationEntry } from '../../settings/settings-options.ts';
import { createNameProposals, type NameProposals } from './name-proposals.ts';
import { defaultDocumentType, fillNamingForm, getIntakeConfigFromForm } from './naming-form.ts';

let context: Pick<PageContext, 'state'>;
const drafts = new Map<number, IntakeConfig>();
/** What the form held when it first showed each file, or when the file was last locked. */
const untouched = new Map<number, IntakeConfig>();
/** Each file as the form showed it last. */
const shownItems = new Map<number, EvidenceItem>();
/** The settings whose lists the form offers; undefined until the form is filled for this case. */
let formSettings: PageState['settings'] | undefined;
let formItem: EvidenceItem | undefined;
/** Whether the drafts are those of the case that a workstation lock has closed. */
let areKept = false;

export const qelIntakeDrafts = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLeft(() => {
      if (isLocked()) persistSelectedIntakeDraft();
      else if (!areKept) forgetDrafts();
      areKept = isLocked();
      formSettings = undefined;
      formItem = undefined;
    });
    onOtherUser(forgetDrafts);
    onFindKept(() => [...drafts.keys()].some(hasTypedName));
  },
});

function forgetDrafts(): void {
  drafts.clear();
  untouched.clear();
  shownItems.clear();
}

/** Puts the file's values into the form, unless the form already holds them: what is being typed stays. */
export function showDraftOf(item: EvidenceItem | undefined): void {
  const { settings } = context.state;
  if (!formSettings) fillNamingForm(caseDefaults(), settings);
  else if (formSettings !== settings) followSettings(formSettings, settings);
  formSettings = settings;
  if (item) adoptRecord(item);
  const isShown = (['id', 'storedName', 'lockedAt'] as const).every((key) => item?.[key] === formItem?.[key]);
  if (isShown) return;
  if (formItem?.id !== item?.id) persistSelectedIntakeDraft();
  const ownChanges = item ? dropOutdatedDraft(item) : {};
  formItem = item;
  fillNamingForm(item ? (drafts.get(item.id) ?? derivedDraft(item)) : withoutFile(), settings);
  if (item) shownItems.set(item.id, item);
  if (item && !untouched.has(item.id)) untouched.set(item.id, getIntakeConfigFromForm());
  if (Object.keys(ownChanges).length) {
    fillNamingForm({ ...getIntakeConfigFromForm(), ...ownChanges }, settings);
  }
}

/**
 * After a colleague has renamed the file, its draft would give it the old name again. Returns what this user has changed
 * in it, which still holds.
 */
function dropOutdatedDraft(item: EvidenceItem): Partial<IntakeConfig> {
  const before = shownItems.get(item.id);
  if (!before || before.storedName === item.storedName) return {};
  const changes = changesOf(item);
  drafts.delete(item.id);
  untouched.delete(item.id);
  return changes;
}

/** The members of a draft that stand in the file's record, too. */
const RECORDED = [
  ['docType', 'docType'],
  ['priority', 'priorityTag'],
  ['classification', 'classificationCode'],
] as const;

/** What a colleague has changed in the file's record reaches the draft, unless this user has chosen otherwise there. */
function adoptRecord(item: EvidenceItem): void {
  const before = shownItems.get(item.id);
  const values = valuesOf(item.id);
  if (!before || !values) return;
  const changed = RECORDED.filter(
    ([member, key]) => item[key] !== before[key] && values[member] === before[key],
  );
  if (!changed.length) return;
  shownItems.set(item.id, { ...item, storedName: before.storedName });
  changeDraft(item, Object.fromEntries(changed.map(([member, key]) => [member, item[key]])));
}

const valuesOf = (id: number): IntakeConfig | undefined =>
  id === formItem?.id ? getIntakeConfigFromForm() : drafts.get(id);

/** The members in which the user has changed a file's values, of those that the form has shown. */
export function changesOf({ id }: Pick<EvidenceItem, 'id'>): Partial<IntakeConfig> {
  const before = untouched.get(id);
  const now = valuesOf(id);
  return before && now ? changedMembers(now, before) : {};
}

/** Whether locking leaves the file's name alone: it was locked before, and nobody has changed its values since. */
export const keepsName = (item: Pick<EvidenceItem, 'id' | 'unlockedAt'>): boolean =>
  item.unlockedAt !== null && !Object.keys(changesOf(item)).length;

const TYPED = ['caseFolder', 'desc', 'date', 'time'] as const;

/** Whether text was typed that isn't in the file's name yet. An entry of a list is quickly chosen again. */
function hasTypedName(id: number): boolean {
  const changes = changesOf({ id });
  return TYPED.some((member) => member in changes);
}

/** The file has been named from its values. From now on, they count as unchanged. */
export function settleDraft(item: EvidenceItem, storedName: string): void {
  const values = valuesOf(item.id);
  if (values) untouched.set(item.id, values);
  shownItems.set(item.id, { ...item, storedName });
}

/** What the form holds when the search hides every file: nothing of the last one. */
const withoutFile = (): IntakeConfig => ({
  ...getIntakeConfigFromForm(),
  location: '',
  desc: '',
  date: '',
  time: '',
  priority: '',
  classification: '',
});

type TakenIn = Pick<EvidenceItem, 'importedBy' | 'importedByName'>;

/** A file bears the initials of whoever took it in, also when a colleague gives it another name. */
function initialsUnder(settings: PageState['settings'], item?: TakenIn): string {
  const isOwn = !item || item.importedBy === currentSession()?.username;
  const name = isOwn ? getCurrentUser() : item.importedByName;
  return initialsInNames(qelGetMergedFileNamingSettings(settings).defaultInitials, name);
}

/** Offers the changed lists. What the user has entered stays, except that new default initials replace the old. */
function followSettings(before: PageState['settings'], settings: PageState['settings']): void {
  const initials = initialsUnder(settings, formItem);
  const hasNewInitials = initials !== initialsUnder(before, formItem);
  const wasUntouched = formItem && !Object.keys(changesOf(formItem)).length;
  fillNamingForm({ ...getIntakeConfigFromForm(), ...(hasNewInitials && { initials }) }, settings);
  if (wasUntouched) untouched.set(formItem?.id ?? 0, getIntakeConfigFromForm());
}

/** Saves the form as the draft of the file whose values it holds. */
export function persistSelectedIntakeDraft(): void {
  if (formItem) drafts.set(formItem.id, getIntakeConfigFromForm());
}

/** Changes a file's draft, and the form too only if it still holds that file. */
export function changeDraft(item: EvidenceItem, changes: Partial<IntakeConfig>): void {
  const isInForm = formItem?.id === item.id;
  const base = isInForm ? getIntakeConfigFromForm() : (drafts.get(item.id) ?? derivedDraft(item));
  drafts.set(item.id, { ...base, ...changes });
  if (isInForm) fillNamingForm({ ...base, ...changes }, context.state.settings);
}

/** The names that the open case's files would get with the form and the drafts as they are now. */
export const currentNameProposals = (): NameProposals =>
  createNameProposals({
    evidence: context.state.bundle?.evidence ?? [],
    caseNo: caseNumber(),
    naming: qelGetMergedFileNamingSettings(context.state.settings),
    form: getIntakeConfigFromForm(),
    formItemId: formItem?.id,
    drafts,
    initialsOf: (item) => initialsUnder(context.state.settings, item),
    keepsName,
  });

const caseNumber = (): string => context.state.bundle?.case.caseNo.trim() ?? '';

function caseDefaults(): IntakeConfig {
  const { settings } = context.state;
  const { includeTime, autoSequence, autoFolders } = qelGetMergedFileNamingSettings(settings);
  return {
    location: '',
    caseFolder: caseNumber(),
    desc: '',
    date: '',
    time: '',
    docType: defaultDocumentType(settings),
    initials: initialsUnder(settings),
    priority: '',
    classification: '',
    includeTime,
    autoSequence,
    autoFolders,
  };
}

/** The code as the settings hold it. The host stores it as it stands in file names: "HALL_2" for "HALL 2". */
function locationOf({ namingLocationCode: stored }: EvidenceItem): string {
  const locations = getNormalizedLocations(context.state.settings);
  const alike = locations.filter(({ code }) => sanitizeToken(code) === sanitizeToken(stored));
  const match = matchLocationEntry(stored, locations) ?? (alike.length === 1 ? alike[0] : undefined);
  return (stored && match?.code) || stored;
}

/** The values of a file without a draft: its name and record, with the switches that the form has now. */
function derivedDraft(item: EvidenceItem): IntakeConfig {
  const form = getIntakeConfigFromForm();
  const defaults = caseDefaults();
  return {
    ...form,
    ...deriveEvidenceDateTime(item),
    location: locationOf(item),
    caseFolder: sanitizeToken(defaults.caseFolder),
    desc: sanitizeToken(splitSourceName(item).stem),
    initials: sanitizeToken(initialsUnder(context.state.settings, item)) || form.initials,
    docType: item.docType,
    priority: item.priorityTag,
    classification: item.classificationCode,
    ...valuesInName(item, defaults.caseFolder, qelGetMergedFileNamingSettings(context.state.settings)),
  };
}
